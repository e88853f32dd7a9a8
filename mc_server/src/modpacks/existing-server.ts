import { existsSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findInstalledLoader, LOADER_NOTE } from '#node/installed-loader';
import { isStartedByOwnScript, notePackScripts, type PackScripts } from '#node/launch-file';
import { PACK_OF_PLAYERS } from '#node/pack-index';
import { replaceWithCopy } from '#node/safe-file';
import { findJavaCompatibility } from '#shared/rules/java-compatibility';
import { isLauncherScript, isManagedStartScript } from '#shared/rules/launch-files';
import type { LoaderOfScript } from '#shared/rules/loader-of-scripts';
import { stageOf } from '#shared/texts/stages';
import type { UpdatedPack } from '#shared/types/control/modpacks';
import type { LoaderType } from '#shared/types/server-record';
import { config } from '../configuration';
import { putModpackJars } from '../content';
import { writeEulaFile } from '../game';
import { forgetInstalledJars } from '../jars';
import { javaAtLeast } from '../java';
import { hasLauncherScript, installLoader } from '../loaders';
import type { PackFilesOptions } from './curseforge-files';
import { jarsIn } from './folders';
import { findUnneededFiles, recordPackFiles, removeKeptFiles } from './pack-files';
import { findPackProgram } from './pack-program';
import { removeLauncherScripts, unpackServerPack } from './prepare-mrpack';
import { inUpdateFolder, replaceFiles } from './replace-files';

/** Programs that a start prefers to the script of a mod loader. */
const SERVER_JARS = ['server.jar', 'fabric-server-launch.jar', 'quilt-server-launch.jar'];

/** Keeps scripts that the user has written for the former loader, under other names. */
async function keepOwnScripts(names: readonly string[], pack: string): Promise<void> {
  for (const name of names.filter(isLauncherScript)) {
    const script = await readFile(join(config().serverDir, name));
    if (!isManagedStartScript(script.toString('latin1'))) await writeFile(join(pack, `${name}.old`), script);
  }
}

/** Returns the installed version. */
async function installLoaderInto(
  pack: string,
  loader: LoaderType,
  { minecraftVersion = '', loaderVersion }: LoaderOfScript,
  { onStage, signal }: PackFilesOptions,
): Promise<string> {
  onStage(stageOf('installingLoader', { loader }));
  let { javaPath } = config();
  if (loader.endsWith('forge')) {
    // Their installers prepare the game with programs that need the same Java as the game.
    const [oldest = 8] = findJavaCompatibility(minecraftVersion, loader)?.works_with ?? [];
    javaPath = await javaAtLeast(oldest, javaPath, onStage);
  }
  const request = { loader, minecraftVersion, loaderVersion, javaPath };
  const installed = await installLoader({ ...request, destDir: pack, onProgress: onStage, signal });
  if (installed.success) return installed.chosen.loaderVersion;
  throw new Error(`${loader} installation failed: ${installed.message}`, { cause: installed.cause });
}

interface Launch {
  /** Files that would start the former version. */
  readonly removed: readonly string[];
  /** What the server runs from now on. Empty if the pack does not say. */
  readonly program: LoaderOfScript;
}

/**
 * Makes the server start with the game and the loader of the new pack. A server that its pack's script starts gets the new
 * script. Any other gets the loader itself, because the user would have to agree to a script.
 */
async function prepareLaunch(
  pack: string,
  scripts: PackScripts,
  program: LoaderOfScript,
  options: PackFilesOptions,
): Promise<Launch> {
  const { serverDir } = config();
  const present = await readdir(serverDir);
  if ((await hasLauncherScript(pack)) && (await isStartedByOwnScript(serverDir))) {
    await notePackScripts(pack, scripts);
    const originals = Object.values(scripts); // older, unpacked by the user
    return { program, removed: present.filter((name) => originals.includes(name)) };
  }
  await removeLauncherScripts(pack);
  const loader = program.loader ?? (await findInstalledLoader(serverDir))?.loader;
  const hasProgram = existsSync(join(pack, 'server.jar'));
  const canInstall = loader && program.minecraftVersion;
  if (!hasProgram && !canInstall) return { program: {}, removed: [] };
  const programs = present.filter((name) => SERVER_JARS.includes(name) || isLauncherScript(name));
  await keepOwnScripts(programs, pack);
  const removed = existsSync(join(serverDir, LOADER_NOTE)) ? [...programs, LOADER_NOTE] : programs;
  if (hasProgram || !canInstall) return { program, removed };
  const loaderVersion = await installLoaderInto(pack, loader, program, options);
  return { removed, program: { ...program, loader, loaderVersion } };
}

/**
 * Replaces the pack of the server by another version or another pack. The folder stays unchanged until the whole pack is
 * prepared. Worlds, player lists and what the user has changed are kept.
 */
export const updateFromPack = (archive: string, options: PackFilesOptions): Promise<UpdatedPack> =>
  inUpdateFolder(async (scratch) => {
    const modsInPlace = join(config().serverDir, 'mods');
    const unpacked = await unpackServerPack(archive, scratch, { ...options, modsInPlace });
    const { pack, scripts = {}, dependencies, contents } = unpacked;
    const packProgram = await findPackProgram(pack, dependencies);
    await writeEulaFile(pack); // some packs refuse the licence, which the user has accepted
    const jars = await jarsIn(pack);
    const packFiles = await recordPackFiles(pack);
    const { program, removed } = await prepareLaunch(pack, scripts, packProgram, options);
    const keepsLaunch = Object.keys(program).length === 0;
    const unneeded = await findUnneededFiles([...packFiles, ...jars], { keepsLaunch });
    await removeKeptFiles(pack);
    await replaceWithCopy(join(pack, PACK_OF_PLAYERS), archive, { signal: options.signal });
    await putModpackJars(pack, jars, () => replaceFiles(pack, [...removed, ...unneeded]));
    await forgetInstalledJars(unneeded.map((path) => path.replace('-disabled/', '/')));
    const { minecraftVersion: mcVersion, loader, loaderVersion } = program;
    return { totalMods: jars.length, ...contents, mcVersion, loader, loaderVersion };
  });
