/** A version that the user can choose: of a loader, or of the game that a loader serves. */
export interface VersionChoice {
  readonly version: string;
  readonly stable: boolean;
}

/** What the host's catalogues tell of one loader version. Entries come from outside and may be incomplete. */
export interface LoaderVersionEntry {
  readonly version?: unknown;
  readonly stable?: boolean;
}

const textOf = (value: unknown): string => String(value ?? '');
const beforeHyphen = (text: string): string => text.split('-', 1)[0] ?? '';
const isNumeric = (part: string | undefined): part is string => part !== undefined && /^\d+$/.test(part);

/**
 * NeoForge names its versions after the game version they serve: 21.1.77 is for 1.21.1. Since the game counts
 * by years, the version stands there whole: 26.1.0.5 is for 26.1.0.
 */
export function neoForgeLoaderVersionToMinecraftVersion(loaderVersion: unknown): string | undefined {
  const [major, minor, patch] = beforeHyphen(textOf(loaderVersion).trim()).split('.');
  if (!isNumeric(major) || !isNumeric(minor)) return undefined;
  if (Number(major) < 26) return `1.${major}.${minor}`;
  return isNumeric(patch) ? `${major}.${minor}.${patch}` : `${major}.${minor}`;
}

function compareNewestFirst(one: string, other: string): number {
  // Some old versions carry a suffix, such as "10_pre4"; their number still counts.
  const [a, b] = [one, other].map((version) =>
    version.split('.').map((part) => Number.parseInt(part, 10) || 0),
  ) as [number[], number[]];
  for (let index = 0; index < Math.max(a.length, b.length); index += 1) {
    const difference = (b[index] ?? 0) - (a[index] ?? 0);
    if (difference !== 0) return difference;
  }
  return 0;
}

/** The game versions that have a NeoForge loader, newest first; stable where one of their loaders is. */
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

/** The game versions that have a Forge loader, newest first. Forge puts the game version before the hyphen. */
export function forgeGameVersions(loaders: readonly LoaderVersionEntry[]): VersionChoice[] {
  const versions = new Set(loaders.map((loader) => beforeHyphen(textOf(loader.version))));
  versions.delete('');
  return [...versions].sort(compareNewestFirst).map((version) => ({ version, stable: true }));
}
