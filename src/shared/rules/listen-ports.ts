import { type Protocol, SERVER_KINDS, serverKindOf } from './server-kinds';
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

/** "20000-20019", or "203.0.113.7:30000-30019:20000-20019" with the public address and public ports in front. */
const PLAYER_PORTS = /^\s*(?:(.+):(\d+(?:-\d+)?):)?(\d+)\s*(?:-\s*(\d+)\s*)?$/;

function readRange(text: PropertyValue | undefined): Pick<PortRange, 'first' | 'last'> | undefined {
  const [, , , first, last = first] = PLAYER_PORTS.exec(String(text ?? '')) ?? [];
  return first ? { first: Number(first), last: Number(last) } : undefined;
}

/** The public address in the settings of a Bedrock server. */
export const publicAddressIn = (ports: PropertyValue | undefined): string | undefined =>
  PLAYER_PORTS.exec(String(ports ?? ''))?.[1];

/** Sets or removes the public address and keeps the ports, which the router forwards unchanged. */
export function withPublicAddress(
  ports: PropertyValue | undefined,
  address: string | undefined,
): string | undefined {
  const range = readRange(ports);
  const text = range && `${range.first}-${range.last}`;
  return text && address ? `${address}:${text}:${text}` : text;
}

/**
 * Each player of a Bedrock server needs a UDP port. Returns the ports in the format of the properties: the present
 * ones if they are sufficient, and otherwise one for each player from the server's port on.
 */
export function playerPorts(properties: Properties): string | undefined {
  const port = Number(properties['server-port'] ?? SERVER_KINDS.bedrock.usualPort);
  const players = Math.max(1, Number(properties['max-players'] ?? BEDROCK_PLAYERS) || 1);
  const present = readRange(properties['server-udp-ports']);
  if (present && present.last - present.first + 1 >= players) return String(properties['server-udp-ports']);
  const first = present?.first ?? port;
  if (first <= 0) return undefined; // 0 means any free port
  const range = `${first}-${Math.min(first + players - 1, LAST_PORT)}`;
  return withPublicAddress(range, publicAddressIn(properties['server-udp-ports']));
}

/** The properties that make a server listen on a port. `present` contains the current ones. */
export function portProperties(
  serverType: unknown,
  port: number,
  present: Properties = {},
): Readonly<Record<string, PropertyValue>> {
  if (serverKindOf(serverType) !== SERVER_KINDS.bedrock) return { 'server-port': port };
  const range = playerPorts({ 'server-port': port, 'max-players': present['max-players'] });
  const ports = withPublicAddress(range, publicAddressIn(present['server-udp-ports']));
  return { 'server-port': port, 'server-portv6': port + 1, ...(ports && { 'server-udp-ports': ports }) };
}

/** The ports on which a server with these properties listens; empty when it chooses free ports. */
export function listensOf(serverType: unknown, properties: Properties): readonly PortRange[] {
  const { usualPort, protocols } = serverKindOf(serverType) ?? SERVER_KINDS.vanilla;
  const given = Number(properties['server-port'] ?? Number.NaN);
  const port = given >= 0 ? given : usualPort;
  if (port === 0) return [];
  const ofPlayers = serverType === 'bedrock' ? readRange(properties['server-udp-ports']) : undefined;
  return [
    ...protocols.map((protocol) => ({ protocol, first: port, last: port })),
    ...(ofPlayers ? [{ protocol: 'udp' as const, ...ofPlayers }] : []),
  ];
}
