import { createSocket } from 'node:dgram';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { StoredServer } from '#shared/types/server-record';
import { readServerList } from '../serverList';
import { isServerActive } from '../serverRuntime';

const LONGEST_SEARCH = 100;

/** The ports of the servers that are being created. Their games do not listen yet. */
const claims = new Map<string, number>();

const isTcpFree = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const server = createServer().once('error', () => resolve(false));
    server.listen({ port, exclusive: true }, () => server.close(() => resolve(true)));
  });

const isUdpFree = (port: number): Promise<boolean> =>
  new Promise((resolve) => {
    const socket = createSocket('udp4').once('error', () => socket.close(() => resolve(false)));
    socket.bind({ port, exclusive: true }, () => socket.close(() => resolve(true)));
  });

async function portInProperties({ serverPath = '' }: StoredServer): Promise<unknown> {
  const text = await readFile(join(serverPath, 'server.properties'), 'utf8').catch(() => '');
  return parseServerPropertiesRobust(text).properties['server-port'];
}

/** Finds a port on which no other server and no other program listens, or is about to. */
export async function claimFreePort({ id, serverType }: StoredServer): Promise<number> {
  const active = (await readServerList()).filter((server) => isServerActive(server.id));
  const taken = new Set<unknown>(await Promise.all(active.map(portInProperties)));
  const [first, isFree] = serverType === 'bedrock' ? [19132, isUdpFree] : [25565, isTcpFree];
  for (let port = first; port <= first + LONGEST_SEARCH; port++) {
    if (taken.has(port) || [...claims.values()].includes(port)) continue;
    claims.set(id, port); // before the look, so that no other creation takes it meanwhile
    if (await isFree(port)) return port;
  }
  claims.delete(id);
  throw new Error(`No available port found between ${first} and ${first + LONGEST_SEARCH}`);
}

export const releasePort = (serverId: string): boolean => claims.delete(serverId);
