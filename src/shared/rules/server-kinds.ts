import type { LoaderType, ServerType } from '../types/server-record';
import { compareGameVersions } from './game-versions';
import {
  forgeLoaderVersionToMinecraftVersion,
  neoForgeLoaderVersionToMinecraftVersion,
} from './loader-versions';
import { isAcceptedByPaper } from './server-names';

export type Protocol = 'tcp' | 'udp';

/** Java and Bedrock are different games, with other files, settings and players. */
export type Edition = 'java' | 'bedrock';

/** The differences between the kinds of server. Code that depends on the kind uses this table. */
export interface ServerKind {
  readonly label: string;
  readonly edition: Edition;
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
  /** Whether the program is a single jar, which each start replaces by the version that the user has chosen. */
  readonly isOneJar: boolean;
  /** Whether the vendor publishes several builds for each game version. */
  readonly hasBuilds: boolean;
  /** Whether the nether and the end lie in folders beside the world. */
  readonly splitsWorld: boolean;
  /** The first game version in which messages can have any colour. */
  readonly anyColourSince?: string;
  /** The build of the product's own content mod; absent if there is none. */
  readonly contentMod?: ContentModBuild;
  /** Whether servers run in a folder with this path. */
  readonly runsIn?: (path: string) => boolean;
}

export type ContentModBuild = 'fabric' | 'paper' | 'forge';

const JAVA = {
  edition: 'java',
  usualPort: 25565,
  protocols: ['tcp'],
  takesGeyser: false,
  hasSafeLog: false,
  isOneJar: false,
  hasBuilds: false,
  splitsWorld: false,
} as const;

export const SERVER_KINDS: Readonly<Record<ServerType, ServerKind>> = {
  vanilla: {
    ...JAVA,
    label: 'Vanilla',
    isOneJar: true,
    contentMod: 'fabric', // with the mod, a vanilla server runs on Fabric
  },
  paper: {
    ...JAVA,
    label: 'Paper',
    content: 'plugins',
    takesGeyser: true,
    hasSafeLog: true,
    isOneJar: true,
    hasBuilds: true,
    splitsWorld: true,
    anyColourSince: '1.16',
    contentMod: 'paper',
    runsIn: isAcceptedByPaper,
  },
  fabric: {
    ...JAVA,
    label: 'Fabric',
    content: 'mods',
    loader: 'fabric',
    takesGeyser: true,
    contentMod: 'fabric',
  },
  forge: {
    ...JAVA,
    label: 'Forge',
    content: 'mods',
    loader: 'forge',
    gameVersionOf: forgeLoaderVersionToMinecraftVersion,
    contentMod: 'forge',
  },
  neoforge: {
    ...JAVA,
    label: 'NeoForge',
    content: 'mods',
    loader: 'neoforge',
    gameVersionOf: neoForgeLoaderVersionToMinecraftVersion,
    takesGeyser: true,
  },
  quilt: { ...JAVA, label: 'Quilt', content: 'mods', loader: 'quilt', contentMod: 'fabric' },
  bedrock: {
    label: 'Bedrock',
    edition: 'bedrock',
    usualPort: 19132,
    protocols: ['tcp', 'udp'], // current games connect over TCP first, older ones only over UDP
    systems: ['win32', 'linux'],
    transport: 'nethernet',
    takesGeyser: false,
    hasSafeLog: true,
    isOneJar: false,
    hasBuilds: false,
    splitsWorld: false,
  },
};

/** The entry for a type from a record or request; undefined for an unknown type. */
export function serverKindOf(serverType: unknown): ServerKind | undefined {
  const type = String(serverType ?? '')
    .trim()
    .toLowerCase();
  return Object.hasOwn(SERVER_KINDS, type) ? SERVER_KINDS[type as ServerType] : undefined;
}

/** Unknown types count as Java servers. */
export const editionOf = (serverType: unknown): Edition => serverKindOf(serverType)?.edition ?? 'java';

/** The files with a server's lists of players. */
export const PLAYER_FILES = {
  java: { whitelist: 'whitelist.json', operators: 'ops.json', bans: 'banned-players.json' },
  bedrock: { whitelist: 'allowlist.json', operators: 'permissions.json', bans: 'banned-players.json' },
} as const satisfies Readonly<Record<Edition, object>>;

/**
 * Whether a server of this type must be converted to Fabric to load the content mod: its own program loads no mods.
 */
export const needsFabricForContentMod = (serverType: unknown): boolean => {
  const kind = serverKindOf(serverType);
  return kind?.contentMod === 'fabric' && kind.loader === undefined;
};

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
