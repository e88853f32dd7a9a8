import { createSocket } from 'node:dgram';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { ServerRecord } from '#shared/types/server-record';

interface ListenPort {
  readonly port: number;
  readonly isBedrock: boolean;
}

/** The ports of the servers that run or are being started. */
const claims = new Map<string, { readonly server: ServerRecord; readonly listen: ListenPort }>();

/** Where the game will listen. */
async function readListenPort({ serverPath = '', serverType }: ServerRecord): Promise<ListenPort> {
  const isBedrock = serverType === 'bedrock';
  const text = await readFile(join(serverPath, 'server.properties'), 'utf8').catch(() => '');
  const port = Number(parseServerPropertiesRobust(text).properties['server-port'] ?? Number.NaN);
  return { port: port >= 0 ? port : isBedrock ? 19132 : 25565, isBedrock };
}

const isTaken = ({ port, isBedrock }: ListenPort): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = isBedrock ? createSocket('udp4') : createServer();
    const answer = (taken: boolean) => socket.close(() => resolve(taken));
    // Any other hindrance is for the game to tell.
    socket.once('error', (error) => answer(codeOf(error) === 'EADDRINUSE'));
    socket.once('listening', () => answer(false));
    if ('bind' in socket) socket.bind({ port, exclusive: true });
    else socket.listen({ port, exclusive: true });
  });

/** Takes the port in a server's properties for its run. Fails with a sentence for the player when somebody has it. */
export async function claimListenPort(server: ServerRecord): Promise<void> {
  const listen = await readListenPort(server);
  const { port, isBedrock } = listen;
  if (port === 0) return; // any free one
  const holder = [...claims.values()].find(
    (claim) =>
      claim.server.id !== server.id && claim.listen.port === port && claim.listen.isBedrock === isBedrock,
  )?.server;
  if (holder) {
    throw new Error(
      `Port ${port} is already used by your server ${holder.name}. Stop that one first, or give ${server.name} another port in its settings.`,
    );
  }
  claims.set(server.id, { server, listen });
  if (await isTaken(listen)) {
    throw new Error(
      `Port ${port} is already used by another program on this computer, perhaps by another Minecraft server. Close it, or give ${server.name} another port in its settings.`,
    );
  }
}

export function releaseListenPort(serverId: string): void {
  claims.delete(serverId);
}
