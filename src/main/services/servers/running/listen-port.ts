import { randomUUID } from 'node:crypto';
import { createSocket } from 'node:dgram';
import { type AddressInfo, createServer } from 'node:net';
import { abortableSleep } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import {
  listenPortsOf,
  type PortRange,
  portProperties,
  publicPortsOf,
  withoutChosenPublicPorts,
} from '#shared/rules/listen-ports';
import { type Protocol, SERVER_KINDS, serverKindOf } from '#shared/rules/server-kinds';
import { parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { TUNNEL_KINDS } from '#shared/rules/tunnel-kinds';
import type { RequestArgs } from '#shared/types/core/ipc-contract';
import type { StoredServer } from '#shared/types/server-record';
import type { TunnelInfo } from '#shared/types/tunnels';
import { tunnelsOfOtherServers, tunnelsSnapshot } from '../../network/tunnels';
import { getServerListSnapshot } from '../list';
import {
  getCachedServerProperties,
  readServerProperties,
  refreshServerProperties,
  updateServerProperties,
} from '../properties';

/** The ports reserved for servers that run, start or are being created, and for searches in progress. */
const claims = new Map<string, readonly PortRange[]>();

const LOOPBACK = '127.0.0.1';

/** A server's companions: services that listen on ports of their own beside it. */
const COMPANIONS = {
  geyser: SERVER_KINDS.bedrock.protocols,
  voiceChat: ['udp'],
  /** Friends' direct access. */
  friends: ['tcp'],
} as const satisfies Readonly<Record<string, readonly Protocol[]>>;

type Companion = keyof typeof COMPANIONS;

const companionOf = (serverId: string, companion: Companion) => `${companion} of ${serverId}`;

const overlap = (one: PortRange, other: PortRange): boolean =>
  one.protocol === other.protocol && one.first <= other.last && other.first <= one.last;

/** The first port range that overlaps one of the others. */
const findOverlap = (ports: readonly PortRange[], others: readonly PortRange[]): PortRange | undefined =>
  ports.find((port) => others.some((other) => overlap(port, other)));

/** The first of these ports that another owner has reserved. */
const findClaimConflict = (ports: readonly PortRange[], owner: string): PortRange | undefined =>
  findOverlap(
    ports,
    [...claims].flatMap(([other, theirs]) => (other === owner ? [] : theirs)),
  );

const holds = (owner: string, ports: readonly PortRange[]): boolean =>
  JSON.stringify(claims.get(owner)) === JSON.stringify(ports);

/** The error of an attempt to listen on a port, or undefined if that is possible. */
const tryToListen = (port: number, protocol: Protocol, address?: string): Promise<unknown> =>
  new Promise((resolve) => {
    const socket = protocol === 'udp' ? createSocket('udp4') : createServer();
    const answer = (error?: unknown) => socket.close(() => resolve(error));
    socket.once('error', answer);
    socket.once('listening', () => answer());
    if ('bind' in socket) socket.bind({ port, address, exclusive: true });
    else socket.listen({ port, host: address, exclusive: true });
  });

/** The reason why a server could not listen on a port, or undefined if the port is free. */
async function getBindError(port: number, protocol: Protocol): Promise<unknown> {
  if (process.platform !== 'win32') return tryToListen(port, protocol);
  const isListed = await import('./windows-ports')
    .then(({ isListenedOn }) => isListenedOn(port, protocol))
    .catch(() => undefined); // Windows may block the library that reads its list
  if (isListed) return Object.assign(new Error('Port in use'), { code: 'EADDRINUSE' });
  // On other addresses, the firewall would ask the user about this program.
  return tryToListen(port, protocol, isListed === undefined ? undefined : LOOPBACK);
}

/** A free port that the operating system chooses. */
const findEphemeralPort = (): Promise<number> =>
  new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen(0, LOOPBACK, () => {
      const { port } = server.address() as AddressInfo;
      server.close(() => resolve(port));
    });
  });

interface BindFailure {
  readonly port: number;
  readonly error: unknown;
}

/** The errors of attempts to listen on these ports. */
async function getBindErrors(ports: readonly PortRange[]): Promise<readonly BindFailure[]> {
  const checks = ports.flatMap(({ protocol, first, last }) =>
    Array.from({ length: last - first + 1 }, async (_, index) => {
      const port = first + index;
      return { port, error: await getBindError(port, protocol) };
    }),
  );
  return (await Promise.all(checks)).filter(({ error }) => error);
}

/** The first of these ports on which a program listens. */
const findTakenPort = async (ports: readonly PortRange[]): Promise<number | undefined> =>
  (await getBindErrors(ports)).find(({ error }) => codeOf(error) === 'EADDRINUSE')?.port;

const CHECK_ATTEMPTS = 5;
const CHECK_INTERVAL_MS = 100;

/** Reserves these ports. Returns the first port that is already taken, if any. */
async function claim(owner: string, ports: readonly PortRange[]): Promise<number | undefined> {
  const conflict = findClaimConflict(ports, owner);
  if (conflict) return conflict.first;
  claims.set(owner, ports);
  for (let attempt = 1; ; attempt++) {
    // The game reports other errors itself.
    const taken = await findTakenPort(ports);
    // Other programs may hold a port for a moment while they search for a free one.
    if (taken === undefined || attempt === CHECK_ATTEMPTS) return taken;
    await abortableSleep(CHECK_INTERVAL_MS);
  }
}

interface MovedPort {
  readonly from: number;
  readonly to: number;
}

/**
 * Reserves the ports in a server's properties for its run. If another server or program uses one of them, the server
 * moves to the next free ports, which are saved in the properties, and the new port is returned. A server that restarts
 * or was just created keeps its reserved ports, because players know them. A fresh copy always gets new ports, without
 * a notice, because no player knows its old ones.
 */
export async function claimListenPort(server: StoredServer): Promise<MovedPort | undefined> {
  const { id, name, serverPath = '', serverType, isFreshCopy } = server;
  const text = await readServerProperties(serverPath).catch(() => '');
  const { properties } = parseServerPropertiesRobust(text, serverType);
  const ports = listenPortsOf(serverType, properties);
  const impossible = ports.find(({ last }) => last > LAST_PORT)?.last;
  if (impossible) throw new FailureError('portImpossible', { port: impossible, server: name });
  if (ports.length === 0 && server.tunnels?.length) {
    // A server without a fixed port needs one for its tunnels.
    const fixed = portProperties(serverType, await findEphemeralPort(), properties);
    claims.set(id, listenPortsOf(serverType, fixed));
    await updateServerProperties({ id, serverPath, serverType }, fixed);
    return undefined;
  }
  const isKept = holds(id, ports);
  if (!isKept) await readMissingProperties();
  const ofOthers = isFreshCopy ? portsOfOtherServers(id) : tunnelPortsOfOtherServers(id);
  const taken = (isKept ? undefined : findOverlap(ports, ofOthers)?.first) ?? (await claim(id, ports));
  const [{ first: from } = { first: 0 }] = ports;
  if (taken === undefined) return undefined;
  if (isKept) throw new FailureError('portOfOtherProgram', { port: taken, server: name });

  const kept = isFreshCopy ? withoutChosenPublicPorts(properties) : properties;
  const moved = (port: number) => portProperties(serverType, port, kept);
  const to = await claimNextFreePort({
    owner: id,
    first: from,
    listens: (port) => listenPortsOf(serverType, moved(port)),
    reserved: portsOfOtherServers(id),
  });
  await updateServerProperties({ id, serverPath, serverType }, moved(to));
  return to === from || isFreshCopy ? undefined : { from, to };
}

/** Reserves the wanted port for Geyser or the voice chat of a server, or else the next free one. */
export async function claimCompanionPort(
  companion: Companion,
  { id, isFreshCopy }: StoredServer,
  port: number,
): Promise<number> {
  const owner = companionOf(id, companion);
  const listens = (port: number) => companionPorts(companion, port);
  if (holds(owner, listens(port))) return port;
  const isOfOther = isFreshCopy || findOverlap(listens(port), tunnelPortsOfOtherServers(id)) !== undefined;
  if (!isOfOther && (await claim(owner, listens(port))) === undefined) return port;
  return claimNextFreePort({ owner, first: port + 1, listens, reserved: portsOfOtherServers(id) });
}

/** Reserves a port for friends' direct access. Avoids the ports of all servers in the list. */
export const claimRelayPort = ({ id }: StoredServer, gamePort: number): Promise<number> =>
  claimNextFreePort({
    owner: companionOf(id, 'friends'),
    first: gamePort + 1,
    listens: (port) => companionPorts('friends', port),
    reserved: portsOfOtherServers(id),
  });

/** The reserved port of a server's Geyser or voice chat. */
export const getCompanionPort = (companion: Companion, serverId: string): number | undefined =>
  claims.get(companionOf(serverId, companion))?.[0]?.first;

/** Whether another program listens on a port of a server whose game has ended. */
export const hasLostListenPort = async (serverId: string): Promise<boolean> =>
  (await findTakenPort(claims.get(serverId) ?? [])) !== undefined;

export function releaseListenPort(owner: string): void {
  claims.delete(owner);
  for (const companion of Object.keys(COMPANIONS)) claims.delete(companionOf(owner, companion as Companion));
}

const companionPorts = (companion: Companion, port: number): readonly PortRange[] =>
  COMPANIONS[companion].map((protocol) => ({ protocol, first: port, last: port }));

const portsOfTunnels = (tunnels: readonly TunnelInfo[]): readonly PortRange[] =>
  tunnels.flatMap(({ tunnelType, localPort }) =>
    ((tunnelType && TUNNEL_KINDS[tunnelType]?.listens) ?? []).map((protocol) => ({
      protocol,
      first: localPort,
      last: localPort,
    })),
  );

/** Ports with open tunnels of other servers, which would lead those servers' players to this one. */
const tunnelPortsOfOtherServers = (serverId: string) => portsOfTunnels(tunnelsOfOtherServers(serverId));

/** The ports of servers that were just added are not known yet. */
const readMissingProperties = (): Promise<unknown> =>
  Promise.all(
    getServerListSnapshot().flatMap(({ id, serverPath }) =>
      serverPath && !getCachedServerProperties(id) ? refreshServerProperties({ id, serverPath }) : [],
    ),
  );

/** The ports of all other servers in the list, also of stopped ones, which need their ports at the next start. */
const portsOfOtherServers = (serverId: string): readonly PortRange[] => [
  ...tunnelPortsOfOtherServers(serverId),
  ...getServerListSnapshot().flatMap(({ id, serverType, bedrockPort }) => {
    const properties = id === serverId ? undefined : getCachedServerProperties(id);
    if (!properties) return [];
    return [
      ...listenPortsOf(serverType, properties),
      ...publicPortsOf(serverType, properties),
      ...(bedrockPort ? companionPorts('geyser', bedrockPort) : []),
    ];
  }),
];

const MAX_PORTS_TO_TRY = 100;
const LAST_PORT = 65_535;

interface Search {
  readonly owner: string;
  readonly first: number;
  /** All port ranges that the owner needs for a given first port. */
  readonly listens: (port: number) => readonly PortRange[];
  /** Ports to use only if no other port is free. */
  readonly reserved?: readonly PortRange[];
  /** Allows the first port even if it is reserved, as long as no program listens on it. */
  readonly sharesFirst?: boolean;
}

/** Reserves the first free port, beginning with the wanted one. */
async function claimNextFreePort(search: Search): Promise<number> {
  const { owner, first, listens, reserved = [], sharesFirst } = search;
  for (let port = first; port <= Math.min(first + MAX_PORTS_TO_TRY, LAST_PORT); port++) {
    const ports = listens(port);
    const isShared = sharesFirst && port === first;
    if (!isShared && (findOverlap(ports, reserved) || findClaimConflict(ports, owner))) continue;
    claims.set(owner, ports); // before the check, so that no other search takes it meanwhile
    if ((await getBindErrors(ports)).length === 0) return port;
  }
  claims.delete(owner);
  if (reserved.length > 0) return claimNextFreePort({ ...search, reserved: [] });
  throw new Error(`No available port found between ${first} and ${first + MAX_PORTS_TO_TRY}`);
}

/** Reserves a port for a new server until `releaseListenPort`. */
export const claimPortForNewServer = ({ id, serverType }: StoredServer): Promise<number> =>
  claimNextFreePort({
    owner: id,
    first: (serverKindOf(serverType) ?? SERVER_KINDS.vanilla).usualPort,
    listens: (port) => listenPortsOf(serverType, portProperties(serverType, port)),
    reserved: portsOfOtherServers(id),
  });

/** The protocols of each tunnel type. Other types use both, such as for NetherNet, Bedrock's newer connections. */
const PROTOCOLS: Readonly<Record<string, readonly Protocol[]>> = {
  'minecraft-java': ['tcp'],
  'minecraft-bedrock': ['udp'],
  'mc-simple-voice-chat': ['udp'],
};

/** Finds a free port for a tunnel, without reserving it. */
export async function getAvailablePort({
  preferredPort,
  tunnelType = '',
  skipInitialTunnelCheck,
}: RequestArgs<'get-available-port'>[0]): Promise<number> {
  const protocols = PROTOCOLS[tunnelType] ?? ['tcp', 'udp'];
  const owner = randomUUID();
  return claimNextFreePort({
    owner,
    first: preferredPort,
    listens: (port) => protocols.map((protocol) => ({ protocol, first: port, last: port })),
    sharesFirst: skipInitialTunnelCheck,
    reserved: portsOfTunnels(tunnelsSnapshot().tunnels),
  }).finally(() => releaseListenPort(owner));
}
