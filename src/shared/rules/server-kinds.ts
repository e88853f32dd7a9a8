import type { LoaderType, ServerType } from '../types/server-record';
import { compareGameVersions } from './game-versions';
import {
  forgeLoaderVersionToMinecraftVersion,
  neoForgeLoaderVersionToMinecraftVersion,
} from './loader-versions';

export type Protocol = 'tcp' | 'udp';

/** What differs between the kinds of server. Whatever depends on the kind is asked here. */
export interface ServerKind {
  readonly label: string;
  /** What the user can add to it, which is also the name of the folder for that. */
  readonly content?: 'mods' | 'plugins';
  readonly loader?: LoaderType;
  readonly usualPort: number;
  /** What it listens for on its port. */
  readonly protocols: readonly Protocol[];
  /** The game version for which a version of its program was made, where the program counts in its own way. */
  readonly gameVersionOf?: (programVersion: string) => string | undefined;
  /** As Node names them; absent where it runs on any. */
  readonly systems?: readonly string[];
  /** What it speaks with the game, where its settings name it. */
  readonly transport?: 'nethernet';
  /** Bedrock players can join it through Geyser. */
  readonly takesGeyser: boolean;
  /** Its makers closed the hole in the log library themselves, in all versions that they offer. */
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
    protocols: ['tcp', 'udp'],
    systems: ['win32', 'linux'],
    transport: 'nethernet',
    takesGeyser: false,
    hasSafeLog: true,
  },
};

/** What is known of a type as records and requests write it; nothing of one that does not exist. */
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
 * Whether players can come through a tunnel to a server that speaks this, as its kind or its own settings say. NetherNet
 * would need a program between the server and the tunnel, which there is not.
 */
export const canHaveTunnel = ({ transport }: { readonly transport?: unknown }): boolean =>
  transport !== 'nethernet';

/** Geyser has never worked on older servers. */
export const OLDEST_FOR_GEYSER = '1.20.5';

/** Whether Bedrock players can join such a server through Geyser. Of a version that is unknown nothing is held against it. */
export const canHaveGeyser = (serverType: unknown, gameVersion = ''): boolean =>
  serverKindOf(serverType)?.takesGeyser === true &&
  !(gameVersion !== '' && compareGameVersions(gameVersion, OLDEST_FOR_GEYSER) < 0);
