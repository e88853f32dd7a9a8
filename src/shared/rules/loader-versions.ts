/** A version of a loader or of the game, for the user to choose. */
export interface VersionChoice {
  readonly version: string;
  readonly stable: boolean;
}

/** A loader version in a catalogue. Entries are external and may be incomplete. */
export interface LoaderVersionEntry {
  readonly version?: unknown;
  readonly stable?: boolean;
}

const textOf = (value: unknown): string => String(value ?? '').trim();
const beforeHyphen = (text: string): string => text.split('-', 1)[0] ?? '';
const isNumeric = (part: string | undefined): part is string => part !== undefined && /^\d+$/.test(part);

/**
 * The game version of a NeoForge version: 21.1.77 is for 1.21.1, and 21.0.167 for 1.21. Since game versions begin
 * with the year, they are contained completely: 26.1.2.5 is for 26.1.2, and 26.1.0.5 for 26.1. A game preview is at
 * the end: 26.1.0.0-alpha.1+snapshot-1 is for 26.1-snapshot-1. Only the loaders for 1.20.1 are named like Forge's.
 */
export function neoForgeLoaderVersionToMinecraftVersion(loaderVersion: unknown): string | undefined {
  const text = textOf(loaderVersion);
  if (text.startsWith('1.20.1-')) return '1.20.1';
  const [major, minor, patch] = beforeHyphen(text).split('.');
  if (!isNumeric(major) || !isNumeric(minor)) return undefined;
  const isByYears = Number(major) >= 26;
  const last = isByYears ? patch : minor;
  const game = [
    ...(isByYears ? [major, minor] : ['1', major]),
    ...(isNumeric(last) && last !== '0' ? [last] : []),
  ];
  const [, preview] = /\+(.+)$/.exec(text) ?? [];
  return [game.join('.'), ...(preview ? [preview] : [])].join('-');
}

/** Forge versions begin with the game version and a hyphen. */
export const forgeLoaderVersionToMinecraftVersion = (loaderVersion: unknown): string | undefined =>
  beforeHyphen(textOf(loaderVersion)) || undefined;

/**
 * A word such as "beta" sorts before the release that it precedes. Some old numbers have a suffix, such as "10_pre4".
 */
function numberOf(part: string): number {
  const number = Number.parseInt(part, 10);
  return Number.isNaN(number) ? -1 : number;
}

/** Sorts version numbers of any program, the newest first. The numbers before a hyphen are compared first. */
export function compareNewestFirst(one: string, other: string): number {
  const [a, b] = [one, other].map((version) =>
    version.split('-').map((part) => part.split('.').map(numberOf)),
  ) as [number[][], number[][]];
  for (let place = 0; place < Math.max(a.length, b.length); place += 1) {
    const [left = [], right = []] = [a[place], b[place]];
    for (let index = 0; index < Math.max(left.length, right.length); index += 1) {
      const difference = (right[index] ?? 0) - (left[index] ?? 0);
      if (difference !== 0) return difference;
    }
  }
  return 0;
}

export const isFinishedVersion = (version: string): boolean => !/alpha|beta|snapshot|pre|rc/i.test(version);

/** Whether a build's channel marks it as stable. */
export const isFinishedPaperBuild = (channel: unknown): boolean =>
  channel === 'STABLE' || channel === 'RECOMMENDED';

/** The newest stable version or, if there is none, the newest version. */
export function newestVersion(versions: readonly string[]): string | undefined {
  const sorted = [...versions].sort(compareNewestFirst);
  return sorted.find(isFinishedVersion) ?? sorted[0];
}

/** The game versions with a NeoForge loader, the newest first. A version is stable when one of its loaders is. */
export function neoForgeGameVersions(loaders: readonly LoaderVersionEntry[]): VersionChoice[] {
  const stable = new Map<string, boolean>();
  for (const loader of loaders) {
    const version = neoForgeLoaderVersionToMinecraftVersion(loader.version);
    if (version) stable.set(version, stable.get(version) || loader.stable === true);
  }
  return [...stable.keys()]
    .sort(compareNewestFirst)
    .map((version) => ({ version, stable: stable.get(version) === true }));
}

/** The game versions with a Forge loader, the newest first. */
export function forgeGameVersions(loaders: readonly LoaderVersionEntry[]): VersionChoice[] {
  const versions = new Set(
    loaders.flatMap(({ version }) => forgeLoaderVersionToMinecraftVersion(version) ?? []),
  );
  return [...versions].sort(compareNewestFirst).map((version) => ({ version, stable: true }));
}
