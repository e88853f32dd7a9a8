import { existsSync } from 'node:fs';
import { readdir, readFile, rm, rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { type InstalledLoader, listInstalledLoaders } from '#node/installed-loader';
import { replaceFile } from '#node/safe-file';
import { readVariables } from '#shared/rules/loader-of-scripts';

/*
 * Many start scripts of modpacks install their loader only if there is no folder `libraries`. After an update of the
 * pack, the folder contains the loader of the earlier version.
 */

const readText = (path: string) => readFile(path, 'utf8').catch(() => '');

/** The version of Forge or NeoForge that a script installs by itself. */
async function findWantedVersion(serverDir: string, script: string): Promise<string | undefined> {
  if (!/--installServer\b/i.test(script)) return undefined;
  const settings = readVariables(await readText(join(serverDir, 'variables.txt')));
  return settings.loaderVersion ?? readVariables(script).loaderVersion;
}

/** The folders of Forge's versions begin with the game version. */
const isVersion = ({ loaderVersion }: InstalledLoader, version: string) =>
  loaderVersion === version || loaderVersion.split('-').includes(version);

/** Removes the files that installers store as "artifact/version/artifact-version.jar", and then empty folders. */
async function removeLibraries(folder: string): Promise<void> {
  const library = `${basename(dirname(folder))}-${basename(folder)}`;
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) await removeLibraries(path);
    else if (entry.name.startsWith(library)) await rm(path);
  }
  if ((await readdir(folder)).length === 0) await rmdir(folder);
}

/** Removes the installers' own start scripts, which start the loader that was removed. */
async function removeScriptsOf(loaders: readonly InstalledLoader[], serverDir: string, started: string) {
  for (const name of ['run.sh', 'run.bat'].filter((script) => script !== started)) {
    const text = await readText(join(serverDir, name));
    const isOfLoader = loaders.some(({ loaderVersion }) => text.includes(`/${loaderVersion}/`));
    if (isOfLoader && text.includes('@libraries/')) await rm(join(serverDir, name));
  }
}

const hasArgsFile = async ({ folder }: InstalledLoader): Promise<boolean> =>
  (await readdir(folder)).some((name) => name.endsWith('_args.txt'));

/**
 * Removes the installed loader if the start script needs another version, so that the script installs that one. Files
 * of the pack and of the user stay.
 */
export async function removeOtherLoader(serverDir: string, script: string): Promise<void> {
  const libraries = join(serverDir, 'libraries');
  const text = await readText(join(serverDir, script));
  const version = await findWantedVersion(serverDir, text);
  if (!version || !existsSync(libraries)) return;
  const loaders = (await listInstalledLoaders(serverDir)).filter(({ loader }) => loader.endsWith('forge'));
  const isComplete = await Promise.all(loaders.map((one) => !text.includes('_args.txt') || hasArgsFile(one)));
  const installed = loaders.filter((_, index) => isComplete[index]);
  const note = join(serverDir, '.vezorivarive', 'loader-of-script');
  if (installed.some((loader) => isVersion(loader, version))) return rm(note, { force: true });
  const wasRemoved = (await readText(note)) === version;
  // A loader that the script has installed after a removal stays. Without one, the rest of a failed installation is removed.
  if (wasRemoved === installed.length > 0) return;
  await replaceFile(note, version);
  for (const { folder } of loaders) await rm(folder, { recursive: true });
  await removeScriptsOf(loaders, serverDir, script);
  await rm(join(libraries, 'README.txt'), { force: true });
  await removeLibraries(libraries);
}
