import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { type AddressInfo, createServer } from 'node:net';
import { abortableSleep } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { listensOf, type PortRange, portProperties } from '#shared/rules/listen-ports';
import { type Protocol, SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { portsBehindOtherTunnels, tunnelsSnapshot } from '../../network/tunnels';
import { getServerListSnapshot } from '../list';
import { getCachedServerProperties, readServerProperties, updateServerProperties } from '../properties';

/** The ports of the servers that run, start or come into being, and of searches under way. */
const claims = new Map<string, readonly PortRange[]>();

/** What listens beside the server that it belongs to, on a port of its own. */
const COMPANIONS = {
  geyser: SERVER_KINDS.bedrock.protocols,
  voiceChat: ['udp'],
  friends: ['tcp'],
} as const satisfies Readonly<Record<string, readonly Protocol[]>>;

type Companion = keyof typeof COMPANIONS;

const companionOf = (serverId: string, companion: Companion) => `${companion} of ${serverId}`;

const overlap = (one: PortRange, other: PortRange): boolean =>
  one.protocol === other.protocol && one.first <= other.last && other.first <= one.last;

/** The first of some ports that are among others. */
const firstAmong = (ports: readonly PortRange[], others: readonly PortRange[]): PortRange | undefined =>
  ports.find((port) => others.some((other) => overlap(port, other)));

/** One of these ports that somebody else has, or is about to take. */
const conflictOf = (ports: readonly PortRange[], owner: string): PortRange | undefined =>
  firstAmong(
    ports,
    [...claims].flatMap(([other, theirs]) => (other === owner ? [] : theirs)),
  );

const holds = (owner: string, ports: readonly PortRange[]): boolean =>
  JSON.stringify(claims.get(owner)) === JSON.stringify(ports);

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

/** Whichever port the system gives out. */
const anyPort = (): Promise<number> =>
  new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen(0, () => {
      const { port } = server.address() as AddressInfo;
      server.close(() => resolve(port));
    });
  });

interface Hindrance {
  readonly port: number;
  readonly error: unknown;
}

/** What keeps a program from listening on some of these ports. */
async function hindrancesAt(ports: readonly PortRange[]): Promise<readonly Hindrance[]> {
  const looks = ports.flatMap(({ protocol, first, last }) =>
    Array.from({ length: last - first + 1 }, async (_, index) => {
      const port = first + index;
      return { port, error: await hindranceAt(port, protocol) };
    }),
  );
  return (await Promise.all(looks)).filter(({ error }) => error);
}

/** The first of these ports on which somebody listens. */
const takenAmong = async (ports: readonly PortRange[]): Promise<number | undefined> =>
  (await hindrancesAt(ports)).find(({ error }) => codeOf(error) === 'EADDRINUSE')?.port;

const LOOKS = 5;
const PAUSE_MS = 100;

/** Takes these ports, unless somebody has one of them, which is returned. */
async function claim(owner: string, ports: readonly PortRange[]): Promise<number | undefined> {
  const conflict = conflictOf(ports, owner);
  if (conflict) return conflict.first;
  claims.set(owner, ports);
  for (let look = 1; ; look++) {
    // Any other hindrance is for the game to tell.
    const taken = await takenAmong(ports);
    // Whoever looks for a free port, as we do, holds each for a moment.
    if (taken === undefined || look === LOOKS) return taken;
    await abortableSleep(PAUSE_MS);
  }
}

interface MovedPort {
  readonly from: number;
  readonly to: number;
}

/**
 * Takes the ports in a server's properties for its run. When another server or program has one of them, the server gets
 * the next free ones, which are written there, and its new port is returned. A server that comes back by itself, is
 * restarted or was just created holds its ports already and keeps them: players know them. A fresh copy leaves those of
 * its original alone, and no player has to be told.
 */
export async function claimListenPort(server: StoredServer): Promise<MovedPort | undefined> {
  const { id, name, serverPath = '', serverType, isFreshCopy } = server;
  const text = await readServerProperties(serverPath).catch(() => '');
  const { properties } = parseServerPropertiesRobust(text);
  const ports = listensOf(serverType, properties);
  const impossible = ports.find(({ last }) => last > LAST_PORT)?.last;
  if (impossible) throw new FailureError('portImpossible', { port: impossible, server: name });
  if (ports.length === 0 && server.tunnels?.length) {
    // It takes any port, but its tunnels have to lead to one.
    const fixed = portProperties(serverType, await anyPort(), properties);
    claims.set(id, listensOf(serverType, fixed));
    await updateServerProperties({ id, serverPath }, fixed);
    return undefined;
  }
  const isKept = holds(id, ports);
  const ofOthers = isFreshCopy ? portsOfOthers(id) : openPortsOfOthers(id);
  const taken = (isKept ? undefined : firstAmong(ports, ofOthers)?.first) ?? (await claim(id, ports));
  const [{ first: from } = { first: 0 }] = ports;
  if (taken === undefined) return undefined;
  if (isKept) throw new FailureError('portOfOtherProgram', { port: taken, server: name });

  const moved = (port: number) => portProperties(serverType, port, properties);
  const to = await claimPort({
    owner: id,
    first: from,
    listens: (port) => listensOf(serverType, moved(port)),
    reserved: portsOfOthers(id),
  });
  await updateServerProperties({ id, serverPath }, moved(to));
  return to === from || isFreshCopy ? undefined : { from, to };
}

/** Takes the port on which Geyser or the voice chat of a server listens: the wanted one, or else the next free one. */
export async function claimPortBeside(
  companion: Companion,
  { id, isFreshCopy }: StoredServer,
  wanted: number,
): Promise<number> {
  const owner = companionOf(id, companion);
  const listens = (port: number) => companionPorts(companion, port);
  if (holds(owner, listens(wanted))) return wanted;
  const isOfOther = isFreshCopy || firstAmong(listens(wanted), openPortsOfOthers(id)) !== undefined;
  if (!isOfOther && (await claim(owner, listens(wanted))) === undefined) return wanted;
  return claimPort({ owner, first: wanted + 1, listens, reserved: portsOfOthers(id) });
}

/** Takes a port beside the game for friends who come another way. No server on the list has to give way to them. */
export const claimRelayPort = ({ id }: StoredServer, gamePort: number): Promise<number> =>
  claimPort({
    owner: companionOf(id, 'friends'),
    first: gamePort + 1,
    listens: (port) => companionPorts('friends', port),
    reserved: portsOfOthers(id),
  });

/** Where Geyser or the voice chat of a server listens, while it runs. */
export const portBeside = (companion: Companion, serverId: string): number | undefined =>
  claims.get(companionOf(serverId, companion))?.[0]?.first;

/** Whether another program listens where a server was to, after its game has ended. */
export const hasLostListenPort = async (serverId: string): Promise<boolean> =>
  (await takenAmong(claims.get(serverId) ?? [])) !== undefined;

export function releaseListenPort(owner: string): void {
  claims.delete(owner);
  for (const companion of Object.keys(COMPANIONS)) claims.delete(companionOf(owner, companion as Companion));
}

const companionPorts = (companion: Companion, port: number): readonly PortRange[] =>
  COMPANIONS[companion].map((protocol) => ({ protocol, first: port, last: port }));

const portsBehind = (tunnels: readonly TunnelInfo[]): readonly PortRange[] =>
  tunnels.flatMap(({ tunnelType, localPort }) =>
    ((tunnelType && TUNNEL_KINDS[tunnelType]?.listens) ?? []).map((protocol) => ({
      protocol,
      first: localPort,
      last: localPort,
    })),
  );

/** A tunnel that could not be switched off with its server would let that server's players in here. */
const openPortsOfOthers = (serverId: string) => portsBehind(portsBehindOtherTunnels(serverId));

/** Where the other servers on the list listen when they run. They want to find their ports free. */
const portsOfOthers = (serverId: string): readonly PortRange[] => [
  ...openPortsOfOthers(serverId),
  ...getServerListSnapshot().flatMap(({ id, serverType, bedrockPort }) => {
    const properties = id === serverId ? undefined : getCachedServerProperties(id);
    if (!properties) return [];
    return [
      ...listensOf(serverType, properties),
      ...(bedrockPort ? companionPorts('geyser', bedrockPort) : []),
    ];
  }),
];

const LONGEST_SEARCH = 100;
const LAST_PORT = 65_535;

interface Search {
  readonly owner: string;
  readonly first: number;
  /** Where the asker would listen with this port. */
  readonly listens: (port: number) => readonly PortRange[];
  /** Taken only when there is no other. */
  readonly reserved?: readonly PortRange[];
  /** The first port will do when another server has it that does not listen yet. */
  readonly sharesFirst?: boolean;
}

/** Takes the first port from the wanted one on where no server and no other program listens, or is about to. */
async function claimPort(search: Search): Promise<number> {
  const { owner, first, listens, reserved = [], sharesFirst } = search;
  for (let port = first; port <= Math.min(first + LONGEST_SEARCH, LAST_PORT); port++) {
    const ports = listens(port);
    const isShared = sharesFirst && port === first;
    if (!isShared && (firstAmong(ports, reserved) || conflictOf(ports, owner))) continue;
    claims.set(owner, ports); // before the look, so that nobody else takes it meanwhile
    if ((await hindrancesAt(ports)).length === 0) return port;
  }
  claims.delete(owner);
  if (reserved.length > 0) return claimPort({ ...search, reserved: [] });
  throw new Error(`No available port found between ${first} and ${first + LONGEST_SEARCH}`);
}

/** The port of a new server, kept for it until it is released. */
export const claimFreePort = ({ id, serverType }: StoredServer): Promise<number> =>
  claimPort({
    owner: id,
    first: (serverKindOf(serverType) ?? SERVER_KINDS.vanilla).usualPort,
    listens: (port) => listensOf(serverType, portProperties(serverType, port)),
    reserved: portsOfOthers(id),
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
    reserved: portsBehind(tunnelsSnapshot().tunnels),
  }).finally(() => releaseListenPort(owner));
}
