import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { createServer } from 'node:net';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';
import { readServerList } from '../serverList';
import { getCachedServerProperties } from '../serverProperties';
import { isServerActive } from '../serverRuntime';

const LONGEST_SEARCH = 100;
const LAST_PORT = 65_535;

/** The ports of the servers that are being created, whose games do not listen yet, and of searches under way. */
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

const IS_FREE = { tcp: isTcpFree, udp: isUdpFree };
type Protocol = keyof typeof IS_FREE;

/** What those speak who come through a tunnel of this kind. */
const PROTOCOLS: Readonly<Record<string, Protocol>> = {
  'minecraft-java': 'tcp',
  'minecraft-bedrock': 'udp',
  nethernet: 'udp',
  'mc-simple-voice-chat': 'udp',
};

interface Search {
  readonly first: number;
  readonly protocols: readonly Protocol[];
  /** Whether the first port will do when another server wants it that does not listen yet. */
  readonly sharesFirst?: boolean;
}

/** Finds a port on which no other server and no other program listens, or is about to. */
async function claimPort(owner: string, { first, protocols, sharesFirst }: Search): Promise<number> {
  const active = (await readServerList()).filter(
    ({ id, serverType }) =>
      isServerActive(id) && protocols.includes(serverType === 'bedrock' ? 'udp' : 'tcp'),
  );
  const taken = new Set(active.map(({ id }) => getCachedServerProperties(id)?.['server-port']));
  for (let port = first; port <= Math.min(first + LONGEST_SEARCH, LAST_PORT); port++) {
    const isWanted = taken.has(port) || [...claims.values()].includes(port);
    if (isWanted && !(sharesFirst && port === first)) continue;
    claims.set(owner, port); // before the look, so that nobody else takes it meanwhile
    const free = await Promise.all(protocols.map((protocol) => IS_FREE[protocol](port)));
    if (free.every(Boolean)) return port;
  }
  claims.delete(owner);
  throw new Error(`No available port found between ${first} and ${first + LONGEST_SEARCH}`);
}

export const releasePort = (owner: string): boolean => claims.delete(owner);

/** The port of a new server, kept for it until it is released. */
export const claimFreePort = ({ id, serverType }: StoredServer): Promise<number> =>
  claimPort(
    id,
    serverType === 'bedrock' ? { first: 19132, protocols: ['udp'] } : { first: 25565, protocols: ['tcp'] },
  );

/** Answers what the window asks for a tunnel. Nobody keeps the port free. */
export async function getAvailablePort({
  preferredPort,
  tunnelType = '',
  skipInitialTunnelCheck,
}: RequestArgs<'get-available-port'>[0]): Promise<number> {
  const protocol = PROTOCOLS[tunnelType];
  const search: Search = {
    first: preferredPort,
    protocols: protocol ? [protocol] : ['tcp', 'udp'],
    sharesFirst: skipInitialTunnelCheck,
  };
  const asker = randomUUID();
  return claimPort(asker, search).finally(() => releasePort(asker));
}
