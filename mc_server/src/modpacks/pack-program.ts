/*
 * Works out which game version, loader and loader version an unpacked pack runs. Clues come from
 * the names in its root folder, the dependencies handed in, a CurseForge manifest and the start
 * scripts, and are merged so that a later source overrides an earlier one. Nothing is written or
 * run here.
 */
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readGameText } from '#node/game-text';
import {
  findLoaderFile,
  LOADERS,
  LONGEST_SCRIPT,
  type LoaderOfScript,
  readScripts,
  scriptsAmong,
  withoutBlanks,
} from '#shared/rules/loader-of-scripts';
import { loaderAmong } from '#shared/rules/server-kinds';
import { identityOf, type PackManifest } from './curseforge-manifest';
import { readPackManifest } from './curseforge-pack';
import type { PackDependencies } from './mrpack';

/** The loader version in the pack's dependencies. Its mods may not run on a newer one. */
export function loaderVersionOf(
  loader: string | undefined,
  dependencies: PackDependencies,
  manifest: PackManifest | undefined,
): string | undefined {
  if (!loader) return undefined;
  // The key may be the bare loader name or carry a suffix, so "fabric" also finds "fabric-loader".
  const named = dependencies[loader] ?? dependencies[`${loader}-loader`];
  if (typeof named === 'string') return named;
  const ids = (manifest?.minecraft?.modLoaders ?? []).map(({ id }) => String(id));
  // For "forge", the id "forge-47.2.0" gives "47.2.0".
  return ids.find((id) => id.startsWith(`${loader}-`))?.slice(loader.length + 1);
}

/** What the start scripts of an unpacked pack run. */
async function readTopScripts(root: string): Promise<LoaderOfScript> {
  const texts: string[] = [];
  for (const name of scriptsAmong(await readdir(root))) {
    const path = join(root, name);
    const stats = await stat(path);
    if (stats.isFile() && stats.size <= LONGEST_SCRIPT) texts.push(await readGameText(path));
  }
  return readScripts(texts);
}

/** The game and the loader that an unpacked pack names. The version of Forge begins with that of the game. */
export async function findPackProgram(root: string, dependencies: PackDependencies): Promise<LoaderOfScript> {
  // An unreadable manifest counts as an empty one, so the other sources still decide.
  const manifest = await readPackManifest(root).catch((): PackManifest => ({}));
  const { mcVersion, loader: named } = identityOf(manifest, '');
  // Passing no manifest makes the dependencies alone choose here; the manifest's loader is only
  // the fallback.
  const listed = LOADERS.find((one) => loaderVersionOf(one, dependencies, undefined)) ?? loaderAmong(named);
  const { minecraft } = dependencies;
  // Order matters: scripts are spread last and win over declared versions, which win over file
  // names.
  const program: LoaderOfScript = {
    ...withoutBlanks(findLoaderFile((await readdir(root)).join('\n'))),
    ...withoutBlanks({
      minecraftVersion: typeof minecraft === 'string' ? minecraft : mcVersion,
      loader: listed,
      loaderVersion: loaderVersionOf(listed, dependencies, manifest),
    }),
    ...(await readTopScripts(root)),
  };
  const { loader, loaderVersion, minecraftVersion } = program;
  if (loader !== 'forge' || !loaderVersion || loaderVersion.includes('-')) return program;
  // Game 1.20.1 with Forge 47.2.0 becomes "1.20.1-47.2.0"; a version that already has a hyphen was
  // returned unchanged above.
  return { ...program, loaderVersion: `${minecraftVersion}-${loaderVersion}` };
}
