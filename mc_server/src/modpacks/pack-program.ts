import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { readGameText } from '#node/game-text';
import { findLoaderFile, LOADERS, type LoaderOfScript, readVariables } from '#shared/rules/loader-of-scripts';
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
  const named = dependencies[loader] ?? dependencies[`${loader}-loader`];
  if (typeof named === 'string') return named;
  const ids = (manifest?.minecraft?.modLoaders ?? []).map(({ id }) => String(id));
  return ids.find((id) => id.startsWith(`${loader}-`))?.slice(loader.length + 1);
}

const withoutBlanks = (loader: LoaderOfScript): LoaderOfScript =>
  Object.fromEntries(Object.entries(loader).filter(([, value]) => value));

/** Longer scripts contain an archive. */
const LONGEST_SCRIPT = 256 * 1024;

/** What the start scripts run. Their settings in `variables.txt` come last, because they count most. */
async function readScripts(root: string): Promise<LoaderOfScript> {
  const names = (await readdir(root)).filter((name) => /\.(?:sh|bat|ps1)$|^variables\.txt$/i.test(name));
  const isSettings = (name: string) => Number(/\.txt$/i.test(name));
  let loader: LoaderOfScript = {};
  for (const name of names.sort((one, other) => isSettings(one) - isSettings(other))) {
    if ((await stat(join(root, name))).size > LONGEST_SCRIPT) continue;
    loader = { ...loader, ...withoutBlanks(readVariables(await readGameText(join(root, name)))) };
  }
  return loader;
}

/** The game and the loader that an unpacked pack names. The version of Forge begins with that of the game. */
export async function findPackProgram(root: string, dependencies: PackDependencies): Promise<LoaderOfScript> {
  const manifest = await readPackManifest(root).catch((): PackManifest => ({}));
  const { mcVersion, loader: named } = identityOf(manifest, '');
  const listed = LOADERS.find((one) => loaderVersionOf(one, dependencies, undefined)) ?? loaderAmong(named);
  const { minecraft } = dependencies;
  const program: LoaderOfScript = {
    ...withoutBlanks(findLoaderFile((await readdir(root)).join('\n'))),
    ...withoutBlanks({
      minecraftVersion: typeof minecraft === 'string' ? minecraft : mcVersion,
      loader: listed,
      loaderVersion: loaderVersionOf(listed, dependencies, manifest),
    }),
    ...(await readScripts(root)),
  };
  const { loader, loaderVersion, minecraftVersion } = program;
  if (loader !== 'forge' || !loaderVersion || loaderVersion.includes('-')) return program;
  return { ...program, loaderVersion: `${minecraftVersion}-${loaderVersion}` };
}
