import type { PackAnalysis } from '../types/contract/content/packs';
import type { LoaderType } from '../types/server-record';
import { loaderAmong, SERVER_KINDS } from './server-kinds';

/* Finds out which loader the start scripts of a modpack install and run. */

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
