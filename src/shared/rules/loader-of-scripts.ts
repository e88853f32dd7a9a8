import type { PackAnalysis } from '../types/contract/content/packs';
import type { LoaderType } from '../types/server-record';
import { loaderAmong, SERVER_KINDS } from './server-kinds';

/* Finds out which loader the start scripts of a modpack install and run. */

/** Longer scripts contain an archive. */
export const LONGEST_SCRIPT = 256 * 1024;

export type LoaderOfScript = Pick<PackAnalysis, 'minecraftVersion' | 'loader' | 'loaderVersion'>;

/** In this order, because "neoforge" contains "forge". */
export const LOADERS: readonly LoaderType[] = ['neoforge', 'forge', 'fabric', 'quilt'];

/** Loaders with their versions in the names and addresses of their files. */
const LOADER_FILES: readonly (readonly [loader: LoaderType, form: RegExp])[] = [
  ['neoforge', /(?<![\w-])neoforge[-/](?<version>\d+(?:\.\d+){2,3}(?:-beta)?)/i],
  ['neoforge', /neoforged[-/]forge[-/](?<game>1\.20\.1)-(?<version>47(?:\.\d+){2})/i],
  ['forge', /(?<![\w-])forge[-/](?<game>\d+\.\d+(?:\.\d+)?)-(?<version>\d+(?:\.\d+){2,3})/i],
  ['fabric', /fabric-server-mc\.(?<game>\d+(?:\.\d+)+)-loader\.(?<version>\d+(?:\.\d+)+)/i],
  ['fabric', /fabric-loader[-/](?<version>\d+(?:\.\d+)+)/i],
  ['quilt', /quilt-loader[-/](?<version>\d+(?:\.\d+)+)/i],
];

/** Finds a loader by the name of one of its files, such as the installer that a start script downloads. */
export function findLoaderFile(text: string): LoaderOfScript {
  for (const [loader, form] of LOADER_FILES) {
    const { version: loaderVersion, game } = form.exec(text)?.groups ?? {};
    if (!loaderVersion) continue;
    return {
      loader,
      loaderVersion,
      minecraftVersion: game ?? SERVER_KINDS[loader].gameVersionOf?.(loaderVersion),
    };
  }
  return {};
}

/** The first versions of NeoForge had the numbers of Forge. */
const gameOfNeoForge = (version: string): string | undefined =>
  version.startsWith('47.') ? '1.20.1' : SERVER_KINDS.neoforge.gameVersionOf?.(version);

/** Reads loader and game version from the modpack's start scripts and their settings. */
export function readVariables(content: string): LoaderOfScript {
  const value = (name: string) => {
    const form = String.raw`^[ \t]*(?:(?:export|set)[ \t]+)?["']?${name}[ \t]*[=:][ \t]*["']?([^"'\r\n]*)`;
    const text = new RegExp(form, 'im').exec(content)?.[1]?.trim();
    return text && /^[\w.+-]+$/.test(text) ? text : undefined;
  };
  const file = findLoaderFile(content);
  const named = LOADERS.map((loader) => ({ loader, version: value(`${loader}(?:_?loader)?_?version`) }));
  const own = named.find(({ version }) => /^\d/.test(version ?? ''));
  const version = own?.version ?? value('(?:mod)?_?loader_?version') ?? file.loaderVersion;
  const [, game, withoutGame] = /^(\d+\.\d+(?:\.\d+)?)-(\d.*)$/.exec(version ?? '') ?? [];
  const loader = loaderAmong(value('modloader')?.toLowerCase(), own?.loader, file.loader);
  const ofLoader = loader === 'neoforge' && version ? gameOfNeoForge(version) : undefined;
  return {
    minecraftVersion: value('(?:minecraft|mc)_?version') ?? game ?? file.minecraftVersion ?? ofLoader,
    loader,
    loaderVersion: withoutGame ?? version,
  };
}

/** How clearly a file says what the pack runs. */
const clarityOf = (name: string): number =>
  Number(/start|run/i.test(name)) + 2 * Number(/variables\.txt$/i.test(name));

/** The start scripts among the names of a pack's top files, and their settings. The clearest file comes last. */
export const scriptsAmong = (names: readonly string[]): readonly string[] =>
  names
    .filter((name) => /\.(?:sh|bat|ps1|ya?ml)$|variables\.txt$/i.test(name))
    .toSorted((one, other) => clarityOf(one) - clarityOf(other));

/** Without the details that are missing or blank, so that they replace none. */
export const withoutBlanks = <Details extends object>(details: Details): Partial<Details> =>
  Object.fromEntries(Object.entries(details).filter(([, value]) => value)) as Partial<Details>;

/** What several scripts run. The later ones count more. */
export const readScripts = (texts: readonly string[]): LoaderOfScript =>
  Object.assign({}, ...texts.map((text) => withoutBlanks(readVariables(text))));
