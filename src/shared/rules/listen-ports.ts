import { editionOf, type Protocol, SERVER_KINDS, serverKindOf } from './server-kinds';
import type { PropertyValue } from './server-properties';

/** A range of successive ports. */
export interface PortRange {
  readonly protocol: Protocol;
  readonly first: number;
  readonly last: number;
}

type Properties = Readonly<Record<string, PropertyValue | undefined>>;

const LAST_PORT = 65_535;
/** The player limit of a new Bedrock server. */
export const BEDROCK_PLAYERS = 20;

/**
 * A property that the game ignores: the public address that the application has written last. Another address in the
 * settings was entered by the user, and stays.
 */
export const OWN_PUBLIC_ADDRESS = 'vezorivarive-public-address';

/** The UDP ports of a Bedrock server, one for each player. */
interface PlayerPorts {
  /** The public address, if the server knows it. */
  readonly address?: string;
  /** The first public port. The router forwards the public ports to the server's, in the same order. */
  readonly outside: number;
  readonly first: number;
  readonly last: number;
}

/** "20000-20019", or "203.0.113.7:30000-30019:20000-20019" with the public address and public ports in front. */
const PLAYER_PORTS = /^(?:(\S+):(\d+)(?:-\d+)?:)?(\d+)\s*(?:-\s*(\d+))?$/;

function readPlayerPorts(text: PropertyValue | undefined): PlayerPorts | undefined {
  const [, address, outside, first, last = first] = PLAYER_PORTS.exec(String(text ?? '').trim()) ?? [];
  if (!first) return undefined;
  return { address, outside: Number(outside ?? first), first: Number(first), last: Number(last) };
}

const publicRange = ({ outside, first, last }: PlayerPorts) => `${outside}-${outside + last - first}`;
const ownRange = ({ first, last }: PlayerPorts) => `${first}-${last}`;

const writePlayerPorts = (ports: PlayerPorts): string =>
  [...(ports.address ? [ports.address, publicRange(ports)] : []), ownRange(ports)].join(':');

/** The public address in the settings of a Bedrock server. */
export const publicAddressIn = (ports: PropertyValue | undefined): string | undefined =>
  readPlayerPorts(ports)?.address;

/** Sets the public address and keeps all ports. */
export function withPublicAddress(
  ports: PropertyValue | undefined,
  address: string | undefined,
): string | undefined {
  const present = readPlayerPorts(ports);
  return present && writePlayerPorts({ ...present, address });
}

/** Replaces public ports that the user has chosen by the server's own: a router forwards a port to only one server. */
export function withoutChosenPublicPorts(properties: Properties): Properties {
  const present = readPlayerPorts(properties['server-udp-ports']);
  if (!present) return properties;
  return { ...properties, 'server-udp-ports': writePlayerPorts({ ...present, outside: present.first }) };
}

/** The public ports that a router forwards to a Bedrock server's players. */
export function publicPortsOf(serverType: unknown, properties: Properties): readonly PortRange[] {
  const ports =
    editionOf(serverType) === 'bedrock' ? readPlayerPorts(properties['server-udp-ports']) : undefined;
  if (!ports) return [];
  const { outside, first, last } = ports;
  return [{ protocol: 'udp', first: outside, last: outside + last - first }];
}

/** The ports of a Bedrock server's players for its owner: on this computer, and as the router has to forward them. */
export function describePlayerPorts(text: PropertyValue | undefined) {
  const ports = readPlayerPorts(text);
  if (!ports) return { own: '', forwarded: '' };
  const own = ownRange(ports);
  return { own, forwarded: ports.outside === ports.first ? own : `${publicRange(ports)} → ${own}` };
}

/** One port for each player from `first` on. Keeps the public address, and public ports that the user has chosen. */
function portsFrom(first: number, properties: Properties): string | undefined {
  if (first <= 0) return undefined; // 0 means any free port
  const players = Math.max(1, Number(properties['max-players'] ?? BEDROCK_PLAYERS) || 1);
  const present = readPlayerPorts(properties['server-udp-ports']);
  const outside = present && present.outside !== present.first ? present.outside : first;
  const count = Math.min(players, LAST_PORT + 1 - Math.max(first, outside));
  return writePlayerPorts({ address: present?.address, outside, first, last: first + count - 1 });
}

/**
 * Each player of a Bedrock server needs a UDP port. Returns the ports in the format of the properties: the present
 * ones if they are sufficient, and otherwise one for each player, from the first present one or the server's port on.
 */
export function playerPorts(properties: Properties): string | undefined {
  const { 'server-port': port = SERVER_KINDS.bedrock.usualPort, 'server-udp-ports': text } = properties;
  const present = readPlayerPorts(text);
  const ports = portsFrom(present?.first ?? Number(port), properties);
  const needed = readPlayerPorts(ports);
  return present && needed && present.last >= needed.last ? String(text) : ports;
}

/** The properties that make a server listen on a port. `present` contains the current ones. */
export function portProperties(
  serverType: unknown,
  port: number,
  present: Properties = {},
): Readonly<Record<string, PropertyValue>> {
  if (serverKindOf(serverType) !== SERVER_KINDS.bedrock) return { 'server-port': port };
  const ports = portsFrom(port, present);
  return { 'server-port': port, 'server-portv6': port + 1, ...(ports && { 'server-udp-ports': ports }) };
}

/** The ports on which a server with these properties listens; empty when it chooses free ports. */
export function listenPortsOf(serverType: unknown, properties: Properties): readonly PortRange[] {
  const { usualPort, protocols } = serverKindOf(serverType) ?? SERVER_KINDS.vanilla;
  const given = Number(properties['server-port'] ?? Number.NaN);
  const port = given >= 0 ? given : usualPort;
  if (port === 0) return [];
  const ofPlayers =
    editionOf(serverType) === 'bedrock' ? readPlayerPorts(properties['server-udp-ports']) : undefined;
  return [
    ...protocols.map((protocol) => ({ protocol, first: port, last: port })),
    ...(ofPlayers ? [{ protocol: 'udp' as const, first: ofPlayers.first, last: ofPlayers.last }] : []),
  ];
}
