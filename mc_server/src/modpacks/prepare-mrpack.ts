/*
 * Turns a Modrinth or CurseForge archive into a server in the configured server folder. The pack
 * is unpacked into a workspace inside the scratch folder, cleaned of unwanted files, inspected
 * there, and then moved over. Whatever is read from the pack itself, such as its manifest,
 * properties and world, must be read before that move, because the move takes the files away. Only
 * after it can the code tell whether the folder already holds something to start, or whether a mod
 * loader has to be installed.
 */
import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type IsKept, moveInto } from '#node/folders/move-into';
import { notePackScripts, type PackScripts } from '#node/launch-file';
import { isModrinthPack } from '#node/pack-index';
import { safeWorldFolderName } from '#node/world-folder-name';
import { isWorldFolder } from '#shared/rules/kept-from-packs';
import { isLauncherScript } from '#shared/rules/launch-files';
import { loaderAmong } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import type { LoaderType } from '#shared/types/server-record';
import { config } from '../configuration';
import { putModpackJars } from '../content';
import type { OnStage } from '../jars';
import { hasLauncherScript, installRequestedLoader, syncPrepareRequiredMods } from '../loaders';
import { logDebug } from '../log';
import { type Preparation, writeBasicFiles } from '../new-server';
import { prepareWorldFolder } from '../worlds';
import { resolveModpackArchivePath } from './archive';
import { normalizeResolvedUrls, type PackFilesOptions } from './curseforge-files';
import { isServerPackCreatorManifest } from './curseforge-manifest';
import {
  type AppliedManifest,
  hasMods,
  prepareCurseForgeServerPack,
  readPackManifest,
} from './curseforge-pack';
import { jarsIn, removeRefusedFiles } from './folders';
import { extractAndInstallMrpack, type PackDependencies } from './mrpack';
import { recordPackFiles } from './pack-files';
import { loaderVersionOf } from './pack-program';
import { findPackWorld, readPackProperties } from './pack-settings';
import { inScratchFolder } from './scratch-folder';

/** Creates a server from a Modrinth or CurseForge pack. */
export const prepareMrpack: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  const { serverType, isModrinth, modpackVersionId, loaderType } = request;
  logDebug(
    `[prepareMrpack] type=${serverType} isModrinth=${isModrinth} versionId=${modpackVersionId} loaderType=${loaderType}`,
  );
  await prepareWorldFolder(serverDir, 'modpack', request, onStage, signal);
  await inScratchFolder(serverDir, async (scratch) => {
    const archive = await resolveModpackArchivePath(request, scratch, onStage, signal);
    const resolved = normalizeResolvedUrls(request.resolvedCfModUrls);
    const options = { onStage, resolved, signal };
    const { pack, dependencies, scripts } = await unpackServerPack(archive, scratch, options);
    // `scripts` is never set for a Modrinth pack, so only a CurseForge pack can be a starter.
    // `hasMods` has to look now, while the jars still lie in `pack`.
    const isStarter = scripts !== undefined && !(await hasMods(pack));
    // An unreadable manifest does not end the installation; the later steps receive `undefined`
    // instead.
    const manifest = await readPackManifest(pack).catch(() => undefined);
    const properties = await readPackProperties(pack);
    // A name in the request wins, and the pack is searched only if that name is empty or absent.
    // The result replaces the request's own name in `writeBasicFiles` below, so that `level-name`
    // can point to the world that the pack brings.
    const worldName = request.worldName || (await findPackWorld(pack, properties));
    onStage(stageOf('copyingModpack'));
    await recordPackFiles(pack);
    // The jars are listed before the callback can run, because the move takes them out of `pack`.
    // The same holds for the record of the pack's files above.
    await putModpackJars(pack, await jarsIn(pack), () =>
      moveInto(pack, serverDir, keptFiles(serverDir, request)),
    );
    const hasScriptFailed = request.stripLauncherScriptsForLoaderInstall === true;
    const loader = loaderAmong(request.loaderType, request.serverType);
    // This must precede the check for a server below: a script that is still there counts as a
    // server, and no loader would be installed. After a failed script a starter keeps its scripts,
    // unless its manifest passes the first test.
    if (isServerPackCreatorManifest(manifest) || (hasScriptFailed && !isStarter)) {
      await removeLauncherScripts(serverDir);
    }
    const hasServer = existsSync(join(serverDir, 'server.jar')) || (await hasLauncherScript(serverDir));
    // Only the script of a starter finds the mods. Many such scripts fetch no loader if there is one already.
    const needsHelp = isStarter && hasScriptFailed && (loader === 'forge' || loader === 'neoforge');
    // Example: the script of a Forge starter has failed. The script stays, so `hasServer` is true,
    // but `needsHelp` is true as well and Forge is installed beside it. With a loader other than
    // these two, the same pack would skip the installation.
    if (!hasServer || needsHelp) {
      const loaderVersion = request.loaderVersion || loaderVersionOf(loader, dependencies, manifest);
      await installLoaderFor(serverDir, loader, { ...request, loaderVersion }, onStage, signal);
    }
    // `hasServer` dates from before the loader installation, while `server.jar` is looked up again
    // after it. So the scripts are noted only if the folder had a script from the start and still
    // has no `server.jar`. In the other cases an empty note is written.
    await notePackScripts(serverDir, hasServer && !existsSync(join(serverDir, 'server.jar')) ? scripts : {});
    // Follows the move, so that the merged properties replace the pack's own `server.properties`
    // in the server folder.
    await writeBasicFiles(serverDir, { ...request, worldName }, properties);
    await syncPrepareRequiredMods(request, onStage, signal, { skipStaleJarRemoval: true });
  });
};

interface UnpackedPack {
  readonly pack: string;
  /**
   * Empty for CurseForge packs, whose loader version has to come from the request or the manifest.
   */
  readonly dependencies: PackDependencies;
  /** Absent for packs of Modrinth, which only list files. */
  readonly scripts?: PackScripts;
  /** What the manifest of a CurseForge pack names. */
  readonly contents?: Pick<AppliedManifest, 'name' | 'totalMods'>;
}

/** Unpacks the archive of any pack into a folder of its own, and downloads the files that it lists. */
export async function unpackServerPack(
  archive: string,
  scratch: string,
  options: PackFilesOptions,
): Promise<UnpackedPack> {
  const { onStage, signal } = options;
  const workspace = join(scratch, 'workspace');
  // Only the ending of the name is checked here, in any case, so `Pack.ZIP` passes. The next step
  // decides which kind of pack it is.
  if (!/\.(?:mrpack|zip)$/i.test(archive)) throw new Error('Modpack must be a .mrpack or .zip file.');
  if (await isModrinthPack(archive)) {
    const dependencies = await extractAndInstallMrpack(archive, scratch, workspace, onStage, signal);
    await removeUnwantedFiles(workspace);
    return { pack: workspace, dependencies };
  }
  // The pack's root is whatever folder this call reports, so that one is cleaned and returned
  // instead of `workspace`.
  const { root, ...details } = await prepareCurseForgeServerPack(archive, workspace, options);
  await removeUnwantedFiles(root);
  return { ...details, pack: root, dependencies: {} };
}

/** Keeps the user's worlds, and the properties if the request says so, when the pack is copied. */
function keptFiles(serverDir: string, request: PrepareRequest): IsKept {
  const { isImportedWorld, worldPath, worldName, skipServerProperties } = request;
  // Names are compared in lower case and as whole paths: an imported world `Alpha` protects
  // `alpha` and `ALPHA`, but not `config/alpha`.
  const kept = [
    ...(isImportedWorld && worldPath && worldName ? [safeWorldFolderName(worldName).toLowerCase()] : []),
    ...(skipServerProperties ? ['server.properties'] : []),
  ];
  // Looks into the server folder and not into the pack, so the worlds that already exist there are
  // what counts.
  const hasLevel = (folder: string) => existsSync(join(serverDir, folder, 'level.dat'));
  return (path, isFolder) => kept.includes(path.toLowerCase()) || (isFolder && isWorldFolder(path, hasLevel));
}

/**
 * Looks only at the top level of the folder, so scripts in subfolders stay. `variables.txt` goes
 * along with the scripts.
 */
export async function removeLauncherScripts(folder: string): Promise<void> {
  for (const name of await readdir(folder)) {
    if (isLauncherScript(name) || name === 'variables.txt') await rm(join(folder, name), { force: true });
  }
}

/**
 * Returns only after a successful installation. A reported failure becomes an exception, so that
 * `prepareMrpack` stops before it notes scripts or writes the basic files.
 */
async function installLoaderFor(
  serverDir: string,
  loader: LoaderType | undefined,
  request: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  if (!loader) throw new Error('The modpack brings no server, and no mod loader was chosen for it');
  onStage(stageOf('installingLoader', { loader }));
  const installed = await installRequestedLoader(loader, request, onStage, signal);
  if (installed.success) return;
  await removeLauncherScripts(serverDir); // a script left by an installer would be mistaken for a server at the next start
  throw new Error(`${loader} installation failed: ${installed.message}`, { cause: installed.cause });
}

/** Client mods that many packs include by mistake and that prevent a server from starting. */
const CLIENT_SIDE_MOD = /^(?:betterchunkloading|cull-less-leaves|legendarytooltips|tickprofiler).*\.jar$/i;

async function removeUnwantedFiles(pack: string): Promise<void> {
  await removeRefusedFiles(pack);
  const mods = join(pack, 'mods');
  // A pack without a `mods` folder counts as one with no mods.
  for (const name of await readdir(mods).catch(() => [])) {
    // The pattern is bound to the start of the name: `TickProfiler-1.2.jar` is removed, while
    // `my-tickprofiler.jar` stays.
    const isUnwanted = name.endsWith('.disabled') || CLIENT_SIDE_MOD.test(name);
    if (isUnwanted) await rm(join(mods, name), { recursive: true, force: true });
  }
}
