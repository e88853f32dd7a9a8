import { type Protocol, SERVER_KINDS, serverKindOf } from './server-kinds';
import type { PropertyValue } from './server-properties';

/** Ports that follow each other. */
export interface PortRange {
  readonly protocol: Protocol;
  readonly first: number;
  readonly last: number;
}

type Properties = Readonly<Record<string, PropertyValue | undefined>>;

const LAST_PORT = 65_535;
/** For as many players a new Bedrock server is set up. */
export const BEDROCK_PLAYERS = 20;

function readRange(text: PropertyValue | undefined): Pick<PortRange, 'first' | 'last'> | undefined {
  const [, first, last = first] = /^\s*(\d+)\s*(?:-\s*(\d+)\s*)?$/.exec(String(text ?? '')) ?? [];
  return first ? { first: Number(first), last: Number(last) } : undefined;
}

/**
 * Each player of a Bedrock server has a UDP port of their own. Answers the ports for that as the properties name them:
 * those that stand there if they are enough, and otherwise as many from the server's port on as players have room.
 */
export function playerPorts(properties: Properties): string | undefined {
  const port = Number(properties['server-port'] ?? SERVER_KINDS.bedrock.usualPort);
  const players = Math.max(1, Number(properties['max-players'] ?? BEDROCK_PLAYERS) || 1);
  const present = readRange(properties['server-udp-ports']);
  if (present && present.last - present.first + 1 >= players) return String(properties['server-udp-ports']);
  const first = present?.first ?? port;
  return first > 0 ? `${first}-${Math.min(first + players - 1, LAST_PORT)}` : undefined; // 0 is any free one
}

/** What has to stand in the properties for a server to listen on a port. `present`: what they say until now. */
export function portProperties(
  serverType: unknown,
  port: number,
  present: Properties = {},
): Readonly<Record<string, PropertyValue>> {
  if (serverKindOf(serverType) !== SERVER_KINDS.bedrock) return { 'server-port': port };
  const range = playerPorts({ 'server-port': port, 'max-players': present['max-players'] });
  return { 'server-port': port, 'server-portv6': port + 1, ...(range && { 'server-udp-ports': range }) };
}

/** Where a server listens with these properties; nowhere that could be told while it takes any free port. */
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
