import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';

type Protocol = 'tcp' | 'udp';

interface Claim {
  readonly port: number;
  readonly protocols: readonly Protocol[];
  /** Of the server; a search has none. */
  readonly name?: string;
}

/** The ports of the servers that run, start or come into being, and of searches under way. */
const claims = new Map<string, Claim>();

/** Who else has a port, or is about to. */
const holderOf = (wanted: Claim, owner: string): Claim | undefined =>
  [...claims].find(
    ([other, { port, protocols }]) =>
      other !== owner &&
      port === wanted.port &&
      protocols.some((protocol) => wanted.protocols.includes(protocol)),
  )?.[1];

/** What keeps a program from listening on a port; nothing when it could. */
const hindranceAt = (port: number, protocol: Protocol): Promise<unknown> =>
  new Promise((resolve) => {
    const socket = protocol === 'udp' ? createSocket('udp4') : createServer();
    const answer = (hindrance?: unknown) => socket.close(() => resolve(hindrance));
    socket.once('error', answer);
    socket.once('listening', () => answer());
    if ('bind' in socket) socket.bind({ port, exclusive: true });
    else socket.listen({ port, exclusive: true });
  });

const listenOf = ({ serverType }: StoredServer) =>
  serverType === 'bedrock'
    ? ({ port: 19132, protocols: ['udp'] } as const)
    : ({ port: 25565, protocols: ['tcp'] } as const);

/** Takes the port in a server's properties for its run. Fails with a sentence for the player when somebody has it. */
export async function claimListenPort(server: StoredServer): Promise<void> {
  const { id, name, serverPath = '' } = server;
  const text = await readFile(join(serverPath, 'server.properties'), 'utf8').catch(() => '');
  const given = Number(parseServerPropertiesRobust(text).properties['server-port'] ?? Number.NaN);
  const { protocols, port: usual } = listenOf(server);
  const port = given >= 0 ? given : usual;
  if (port === 0) return; // any free one
  const claim = { port, protocols, name };
  const holder = holderOf(claim, id)?.name;
  if (holder) {
    throw new Error(
      `Port ${port} is already used by your server ${holder}. Stop that one first, or change server-port in the server.properties of ${name}.`,
    );
  }
  claims.set(id, claim);
  const hindrances = await Promise.all(protocols.map((protocol) => hindranceAt(port, protocol)));
  // Any other hindrance is for the game to tell.
  if (hindrances.some((hindrance) => codeOf(hindrance) === 'EADDRINUSE')) {
    throw new Error(
      `Port ${port} is already used by another program on this computer, perhaps by another Minecraft server. Close it, or change server-port in the server.properties of ${name}.`,
    );
  }
}

export function releaseListenPort(owner: string): void {
  claims.delete(owner);
}

const LONGEST_SEARCH = 100;
const LAST_PORT = 65_535;

/**
 * Takes the first port from the wanted one on where no server and no other program listens, or is about to. With
 * `sharesFirst`, the wanted one will do when another server has it that does not listen yet.
 */
async function claimPort(owner: string, wanted: Claim, sharesFirst = false): Promise<number> {
  const first = wanted.port;
  for (let port = first; port <= Math.min(first + LONGEST_SEARCH, LAST_PORT); port++) {
    const claim = { ...wanted, port };
    if (holderOf(claim, owner) && !(sharesFirst && port === first)) continue;
    claims.set(owner, claim); // before the look, so that nobody else takes it meanwhile
    const hindrances = await Promise.all(wanted.protocols.map((protocol) => hindranceAt(port, protocol)));
    if (!hindrances.some(Boolean)) return port;
  }
  claims.delete(owner);
  throw new Error(`No available port found between ${first} and ${first + LONGEST_SEARCH}`);
}

/** The port of a new server, kept for it until it is released. */
export const claimFreePort = (server: StoredServer): Promise<number> =>
  claimPort(server.id, { ...listenOf(server), name: server.name });

/** What those speak who come through a tunnel of this kind. */
const PROTOCOLS: Readonly<Record<string, Protocol>> = {
  'minecraft-java': 'tcp',
  'minecraft-bedrock': 'udp',
  nethernet: 'udp',
  'mc-simple-voice-chat': 'udp',
};

/** Answers what the window asks for a tunnel. Nobody keeps the port free. */
export async function getAvailablePort({
  preferredPort,
  tunnelType = '',
  skipInitialTunnelCheck,
}: RequestArgs<'get-available-port'>[0]): Promise<number> {
  const protocol = PROTOCOLS[tunnelType];
  const wanted: Claim = { port: preferredPort, protocols: protocol ? [protocol] : ['tcp', 'udp'] };
  const asker = randomUUID();
  return claimPort(asker, wanted, skipInitialTunnelCheck).finally(() => releaseListenPort(asker));
}
