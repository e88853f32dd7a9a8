import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { readFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { listensOf, type PortRange, portProperties } from '#shared/rules/listen-ports';
import { type Protocol, SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';

interface Claim {
  readonly ports: readonly PortRange[];
  /** Of the server; a search has none. */
  readonly name?: string;
}

/** The ports of the servers that run, start or come into being, and of searches under way. */
const claims = new Map<string, Claim>();

const overlap = (one: PortRange, other: PortRange): boolean =>
  one.protocol === other.protocol && one.first <= other.last && other.first <= one.last;

interface Conflict {
  readonly port: PortRange;
  readonly holder: Claim;
}

/** Who else has one of these ports, or is about to. */
function conflictOf(ports: readonly PortRange[], owner: string): Conflict | undefined {
  for (const [other, holder] of claims) {
    if (other === owner) continue;
    const taken = ports.find((port) => holder.ports.some((theirs) => overlap(port, theirs)));
    if (taken) return { port: taken, holder };
  }
  return undefined;
}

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

interface Hindrance {
  readonly range: PortRange;
  readonly port: number;
  readonly error: unknown;
}

/** What keeps a program from listening on some of these ports. */
async function hindrancesAt(ports: readonly PortRange[]): Promise<readonly Hindrance[]> {
  const looks = ports.flatMap((range) =>
    Array.from({ length: range.last - range.first + 1 }, async (_, index) => {
      const port = range.first + index;
      return { range, port, error: await hindranceAt(port, range.protocol) };
    }),
  );
  return (await Promise.all(looks)).filter(({ error }) => error);
}

/** Where the player changes a port. */
const settingOf = ({ protocol, first, last }: PortRange): string =>
  protocol === 'udp' && last > first ? 'server-udp-ports' : 'server-port';

/** Takes the ports in a server's properties for its run. Fails with a sentence for the player when somebody has one. */
export async function claimListenPort(server: StoredServer): Promise<void> {
  const { id, name, serverPath = '', serverType } = server;
  const text = await readFile(join(serverPath, 'server.properties'), 'utf8').catch(() => '');
  const ports = listensOf(serverType, parseServerPropertiesRobust(text).properties);
  const conflict = conflictOf(ports, id);
  if (conflict?.holder.name) {
    const { port, holder } = conflict;
    const values = { port: port.first, holder: holder.name ?? '', server: name, setting: settingOf(port) };
    throw new FailureError('portOfOtherServer', values);
  }
  claims.set(id, { ports, name });
  // Any other hindrance is for the game to tell.
  const taken = (await hindrancesAt(ports)).find(({ error }) => codeOf(error) === 'EADDRINUSE');
  if (taken) {
    const { port, range } = taken;
    throw new FailureError('portOfOtherProgram', { port, server: name, setting: settingOf(range) });
  }
}

export function releaseListenPort(owner: string): void {
  claims.delete(owner);
}

const LONGEST_SEARCH = 100;
const LAST_PORT = 65_535;

interface Search {
  readonly owner: string;
  readonly first: number;
  /** Where the asker would listen with this port. */
  readonly listens: (port: number) => readonly PortRange[];
  readonly name?: string;
  /** The first port will do when another server has it that does not listen yet. */
  readonly sharesFirst?: boolean;
}

/** Takes the first port from the wanted one on where no server and no other program listens, or is about to. */
async function claimPort({ owner, first, listens, name, sharesFirst }: Search): Promise<number> {
  for (let port = first; port <= Math.min(first + LONGEST_SEARCH, LAST_PORT); port++) {
    const ports = listens(port);
    if (conflictOf(ports, owner) && !(sharesFirst && port === first)) continue;
    claims.set(owner, { ports, name }); // before the look, so that nobody else takes it meanwhile
    if ((await hindrancesAt(ports)).length === 0) return port;
  }
  claims.delete(owner);
  throw new Error(`No available port found between ${first} and ${first + LONGEST_SEARCH}`);
}

/** The port of a new server, kept for it until it is released. */
export const claimFreePort = ({ id, name, serverType }: StoredServer): Promise<number> =>
  claimPort({
    owner: id,
    name,
    first: (serverKindOf(serverType) ?? SERVER_KINDS.vanilla).usualPort,
    listens: (port) => listensOf(serverType, portProperties(serverType, port)),
  });

/** What those speak who come through a tunnel of this kind. Games reach a NetherNet server over both. */
const PROTOCOLS: Readonly<Record<string, readonly Protocol[]>> = {
  'minecraft-java': ['tcp'],
  'minecraft-bedrock': ['udp'],
  'mc-simple-voice-chat': ['udp'],
};

/** Answers what the window asks for a tunnel. Nobody keeps the port free. */
export async function getAvailablePort({
  preferredPort,
  tunnelType = '',
  skipInitialTunnelCheck,
}: RequestArgs<'get-available-port'>[0]): Promise<number> {
  const protocols = PROTOCOLS[tunnelType] ?? ['tcp', 'udp'];
  const owner = randomUUID();
  return claimPort({
    owner,
    first: preferredPort,
    listens: (port) => protocols.map((protocol) => ({ protocol, first: port, last: port })),
    sharesFirst: skipInitialTunnelCheck,
  }).finally(() => releaseListenPort(owner));
}
