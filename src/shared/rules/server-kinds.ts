import type { LoaderType, ServerType } from '../types/server-record';
import { compareGameVersions } from './game-versions';
import {
  forgeLoaderVersionToMinecraftVersion,
  neoForgeLoaderVersionToMinecraftVersion,
} from './loader-versions';

export type Protocol = 'tcp' | 'udp';

/** The differences between the kinds of server. Code that depends on the kind uses this table. */
export interface ServerKind {
  readonly label: string;
  /** The content that the user can add, and the name of its folder. */
  readonly content?: 'mods' | 'plugins';
  readonly loader?: LoaderType;
  readonly usualPort: number;
  /** The protocols on the server's port. */
  readonly protocols: readonly Protocol[];
  /** Returns the game version for a program version, if the program has its own numbers. */
  readonly gameVersionOf?: (programVersion: string) => string | undefined;
  /** Node's names of the supported systems; absent when all are supported. */
  readonly systems?: readonly string[];
  /** The transport protocol, if the settings name one. */
  readonly transport?: 'nethernet';
  /** Whether Bedrock players can join through Geyser. */
  readonly takesGeyser: boolean;
  /** Whether all offered versions contain the vendor's fix for the log4j vulnerability. */
  readonly hasSafeLog: boolean;
}

const JAVA = { usualPort: 25565, protocols: ['tcp'], takesGeyser: false, hasSafeLog: false } as const;

export const SERVER_KINDS: Readonly<Record<ServerType, ServerKind>> = {
  vanilla: { ...JAVA, label: 'Vanilla' },
  paper: { ...JAVA, label: 'Paper', content: 'plugins', takesGeyser: true, hasSafeLog: true },
  fabric: { ...JAVA, label: 'Fabric', content: 'mods', loader: 'fabric', takesGeyser: true },
  forge: {
    ...JAVA,
    label: 'Forge',
    content: 'mods',
    loader: 'forge',
    gameVersionOf: forgeLoaderVersionToMinecraftVersion,
  },
  neoforge: {
    ...JAVA,
    label: 'NeoForge',
    content: 'mods',
    loader: 'neoforge',
    gameVersionOf: neoForgeLoaderVersionToMinecraftVersion,
    takesGeyser: true,
  },
  quilt: { ...JAVA, label: 'Quilt', content: 'mods', loader: 'quilt' },
  bedrock: {
    label: 'Bedrock',
    usualPort: 19132,
    protocols: ['tcp', 'udp'], // current games connect over TCP first, older ones only over UDP
    systems: ['win32', 'linux'],
    transport: 'nethernet',
    takesGeyser: false,
    hasSafeLog: true,
  },
};

/** The entry for a type from a record or request; undefined for an unknown type. */
export function serverKindOf(serverType: unknown): ServerKind | undefined {
  const type = String(serverType ?? '')
    .trim()
    .toLowerCase();
  return Object.hasOwn(SERVER_KINDS, type) ? SERVER_KINDS[type as ServerType] : undefined;
}

/** The first mod loader among some types. */
export const loaderAmong = (...types: readonly unknown[]): LoaderType | undefined =>
  types.map((type) => serverKindOf(type)?.loader).find((loader) => loader !== undefined);

export const runsOn = (serverType: unknown, system: string): boolean =>
  serverKindOf(serverType)?.systems?.includes(system) ?? true;

/**
 * Whether a tunnel can forward players to a server with this transport. NetherNet would need an additional program
 * between the server and the tunnel, which does not exist.
 */
export const canHaveTunnel = ({ transport }: { readonly transport?: unknown }): boolean =>
  transport !== 'nethernet';

/** Geyser does not work with older servers. */
export const OLDEST_FOR_GEYSER = '1.20.5';

/** Whether Bedrock players can join such a server through Geyser. An unknown version is accepted. */
export const canHaveGeyser = (serverType: unknown, gameVersion = ''): boolean =>
  serverKindOf(serverType)?.takesGeyser === true &&
  !(gameVersion !== '' && compareGameVersions(gameVersion, OLDEST_FOR_GEYSER) < 0);
