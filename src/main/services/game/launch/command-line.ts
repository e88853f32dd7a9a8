import { isIP } from 'node:net';
import { newestVersion } from '#shared/rules/loader-versions';
import { SERVER_KINDS } from '#shared/rules/server-kinds';
import type { PropertyValue } from '#shared/rules/server-properties';

/** The address that the game joins. IPv6 addresses are in brackets, because the launcher appends the port. */
export interface JoinAddress {
  readonly host: string;
  readonly port?: number;
}

const isPort = (port: number) => Number.isInteger(port) && port > 0 && port < 65_536;

/**
 * Parses an address that a user typed. Undefined when it is invalid, because it may come from another
 * user's server.
 */
export function parseJoinAddress(given: string): JoinAddress | undefined {
  const address = given.trim();
  if (isIP(address) === 6) return { host: `[${address}]` };
  const [, bracketed, name, digits] = /^(?:\[([^\]]+)\]|([^:]+))(?::(\d{1,5}))?$/.exec(address) ?? [];
  const host = bracketed ? `[${bracketed}]` : (name ?? '');
  const isHost = bracketed ? isIP(bracketed) === 6 : /^[a-z\d_](?:[\w.-]{0,251}[\w.])?$/i.test(host);
  if (!isHost) return undefined;
  if (digits === undefined) return { host };
  return isPort(Number(digits)) ? { host, port: Number(digits) } : undefined;
}

const DEFAULT_PORT = 25565;

/** Where a server on this computer listens: at the address in its properties, or else at all of them. */
export function localAddressOf(properties: Readonly<Record<string, PropertyValue>> = {}): JoinAddress {
  const port = Number(properties['server-port']);
  const { host = '0.0.0.0' } = parseJoinAddress(String(properties['server-ip'] ?? '')) ?? {};
  return {
    host: ['0.0.0.0', '[::]'].includes(host) ? '127.0.0.1' : host,
    port: port > 0 ? port : DEFAULT_PORT,
  };
}

/** The addresses that a friend has published for direct connections. */
export interface PeerAddresses {
  readonly port?: string | null;
  readonly ipv4?: string | null;
  readonly ipv6?: string | null;
  readonly ICE_ufrag?: string | null;
  readonly ICE_pwd?: string | null;
  readonly ICE_ip?: string | null;
  readonly ICE_port?: string | null;
}

const isPortText = (value: string) => /^\d+$/.test(value) && isPort(Number(value));
const isAddress = (value: string) => isIP(value) !== 0;
const isIceText = (value: string) => /^[A-Za-z\d+/]{4,256}$/.test(value);

const PEER_PROPERTIES: readonly (readonly [
  property: string,
  column: keyof PeerAddresses,
  isSound: (value: string) => boolean,
])[] = [
  ['p2p.local_port', 'port', isPortText],
  ['p2p.node_ip', 'ipv4', (value) => isIP(value) === 4],
  ['p2p.node_ip6', 'ipv6', (value) => isIP(value) === 6],
  ['p2p.remote_ufrag', 'ICE_ufrag', isIceText],
  ['p2p.remote_pwd', 'ICE_pwd', isIceText],
  ['p2p.ice_ip', 'ICE_ip', isAddress],
  ['p2p.ice_port', 'ICE_port', isPortText],
];

/**
 * Java arguments that pass these addresses to the game. Invalid values are left out, because they could be
 * read as other arguments.
 */
export function peerArguments(
  addresses: PeerAddresses,
  serverAddress: string | undefined,
): readonly string[] {
  const properties = PEER_PROPERTIES.flatMap(([property, column, isSound]) => {
    const value = String(addresses[column] ?? '').trim();
    return isSound(value) ? [`-D${property}=${value}`] : [];
  });
  const address = serverAddress?.trim();
  const isJoinable = address && parseJoinAddress(address);
  return isJoinable ? [...properties, `-Dp2p.playit_addr=${address}`] : properties;
}

/** The game's default memory in MiB: grows with the number of mods, and is limited by the computer's memory. */
export function defaultClientHeapFromModCount(modJarCount: number, totalRamMb: number) {
  const usualMb = Math.min(12_288, Math.max(2048, 2560 + 28 * modJarCount));
  const maxMemoryMb = Math.min(usualMb, Math.max(2048, Math.floor(0.45 * totalRamMb)));
  return { maxMemoryMb, minMemoryMb: startingHeap(maxMemoryMb) };
}

const startingHeap = (max: number): number => Math.min(max, Math.max(256, Math.floor(0.25 * max)));

const isSize = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) > 0;

/** The memory that the player has chosen, if it is valid, or else the default. */
export function heapFor(
  { maxMemoryMb, minMemoryMb }: { readonly maxMemoryMb?: number; readonly minMemoryMb?: number },
  modJarCount: number,
  totalRamMb: number,
) {
  if (!isSize(maxMemoryMb)) return defaultClientHeapFromModCount(modJarCount, totalRamMb);
  const min = isSize(minMemoryMb) ? minMemoryMb : startingHeap(maxMemoryMb);
  return { maxMemoryMb, minMemoryMb: Math.min(min, maxMemoryMb) };
}

type Fields = Readonly<Record<string, unknown>>;
const fieldsOf = (value: unknown): Fields => Object(value);
const isVersion = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w.+-]{1,80}$/.test(value);

/** The loader version that a modpack was made with, according to its own list. */
export function loaderVersionOf(
  { mrpack, manifest }: { readonly mrpack?: Fields; readonly manifest?: Fields },
  loader: string,
): string | undefined {
  if (mrpack) {
    const dependencies = fieldsOf(mrpack.dependencies);
    return [dependencies[loader], dependencies[`${loader}-loader`]].find(isVersion);
  }
  const { modLoaders } = fieldsOf(manifest?.minecraft);
  const loaders = (Array.isArray(modLoaders) ? modLoaders : []).map(fieldsOf);
  const { id } = loaders.find(({ primary }) => primary === true) ?? loaders[0] ?? {};
  const version = /^[^-]+-(.+)$/.exec(String(id))?.[1];
  return isVersion(version) ? version : undefined;
}

export const isForgeLike = (loader: string): loader is 'forge' | 'neoforge' =>
  loader === 'forge' || loader === 'neoforge';

/**
 * The full version of Forge or NeoForge: the one that the server or the pack names, or else the newest for
 * the game version. The launcher does not find preview versions itself.
 */
export function fullLoaderVersion(
  loader: 'forge' | 'neoforge',
  gameVersion: string,
  named: string | undefined,
  versions: readonly string[],
): string | undefined {
  const isForGame = (version: string) => SERVER_KINDS[loader].gameVersionOf?.(version) === gameVersion;
  if (named && isForGame(named)) return named;
  const fitting = versions.filter(isForGame);
  // A pack names Forge 47.4.10, whose full version is 1.20.1-47.4.10, or 1.7.10-10.13.4.1614-1.7.10 for the
  // oldest games.
  const whole = `${gameVersion}-${named}`;
  return fitting.find((version) => `${version}-`.startsWith(`${whole}-`)) ?? newestVersion(fitting);
}

interface GameCommand {
  readonly gameVersion: string;
  readonly loader: string;
  readonly loaderVersion?: string;
  readonly instanceDir: string;
  readonly javaPath?: string;
  /** The file with the sign-in, and the player's id. Without it the player joins as a guest. */
  readonly account?: { readonly file: string; readonly uuid: string };
  readonly join?: JoinAddress;
  readonly peerArguments: readonly string[];
  readonly maxMemoryMb: number;
  readonly minMemoryMb: number;
}

/** The launcher's command line. */
export function launcherArguments(command: GameCommand): readonly string[] {
  const { gameVersion, loader, loaderVersion, instanceDir, javaPath, account, join } = command;
  const forJava = [
    ...command.peerArguments,
    `-Xmx${command.maxMemoryMb}M`,
    `-Xms${command.minMemoryMb}M`,
    // Some Forge mods change the game's classes in ways that Java's verification rejects.
    ...(loader === 'forge' ? ['-noverify'] : []),
  ];
  const version = [
    ...(loader === 'vanilla' ? [] : [loader]),
    // The full version of Forge and NeoForge includes the game version.
    loaderVersion && isForgeLike(loader) ? '' : gameVersion,
    ...(loaderVersion ? [loaderVersion] : []),
  ];
  return [
    ...(account ? ['--msa-db-file', account.file] : []),
    'start',
    version.join(':'),
    '--mc-dir',
    instanceDir,
    ...(javaPath ? ['--jvm', javaPath] : []),
    ...(account ? ['-a', '-i', account.uuid] : []),
    ...(join ? ['--join-server', join.host] : []),
    ...(join?.port ? ['--join-server-port', String(join.port)] : []),
    ...forJava.map((argument) => `--jvm-arg=${argument}`),
  ];
}
