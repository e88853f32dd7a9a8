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
import { normalizeResolvedUrls } from './curseforge-files';
import { isServerPackCreatorManifest, type PackManifest } from './curseforge-manifest';
import { hasMods, prepareCurseForgeServerPack, readPackManifest } from './curseforge-pack';
import { jarsIn, removeRefusedFiles } from './folders';
import { extractAndInstallMrpack, type PackDependencies } from './mrpack';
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
    const { pack, dependencies, scripts } = await unpack(archive, scratch, request, onStage, signal);
    const isStarter = scripts !== undefined && !(await hasMods(pack));
    const manifest = await readPackManifest(pack).catch(() => undefined);
    const properties = await readPackProperties(pack);
    const worldName = request.worldName || (await findPackWorld(pack, properties));
    onStage(stageOf('copyingModpack'));
    await removeRefusedFiles(pack);
    await putModpackJars(pack, await jarsIn(pack), async () => {
      await moveInto(pack, serverDir, keptFiles(serverDir, request));
      await removeClientSideMods(serverDir);
    });
    const hasScriptFailed = request.stripLauncherScriptsForLoaderInstall === true;
    const loader = loaderAmong(request.loaderType, request.serverType);
    if (isServerPackCreatorManifest(manifest) || (hasScriptFailed && !isStarter)) {
      await removeLauncherScripts(serverDir);
    }
    const hasServer = existsSync(join(serverDir, 'server.jar')) || (await hasLauncherScript(serverDir));
    // Only the script of a starter finds the mods. Many such scripts fetch no loader if there is one already.
    const needsHelp = isStarter && hasScriptFailed && (loader === 'forge' || loader === 'neoforge');
    if (!hasServer || needsHelp) {
      const loaderVersion = request.loaderVersion || loaderVersionOf(loader, dependencies, manifest);
      await installLoaderFor(serverDir, loader, { ...request, loaderVersion }, onStage, signal);
    }
    await notePackScripts(serverDir, hasServer && !existsSync(join(serverDir, 'server.jar')) ? scripts : {});
    await writeBasicFiles(serverDir, { ...request, worldName }, properties);
    await syncPrepareRequiredMods(request, onStage, signal, { skipStaleJarRemoval: true });
  });
};

interface UnpackedPack {
  readonly pack: string;
  readonly dependencies: PackDependencies;
  /** Absent for packs of Modrinth, which only list files. */
  readonly scripts?: PackScripts;
}

async function unpack(
  archive: string,
  scratch: string,
  { resolvedCfModUrls }: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<UnpackedPack> {
  const workspace = join(scratch, 'workspace');
  if (!/\.(?:mrpack|zip)$/i.test(archive)) throw new Error('Modpack must be a .mrpack or .zip file.');
  if (await isModrinthPack(archive)) {
    const dependencies = await extractAndInstallMrpack(archive, scratch, workspace, onStage, signal);
    return { pack: workspace, dependencies };
  }
  const resolved = normalizeResolvedUrls(resolvedCfModUrls);
  const { root, scripts } = await prepareCurseForgeServerPack(archive, workspace, {
    onStage,
    resolved,
    signal,
  });
  return { pack: root, scripts, dependencies: {} };
}

/** The loader version in the pack's dependencies. Its mods may not run on a newer one. */
function loaderVersionOf(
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

/** Keeps the user's worlds, and the properties if the request says so, when the pack is copied. */
function keptFiles(serverDir: string, request: PrepareRequest): IsKept {
  const { isImportedWorld, worldPath, worldName, skipServerProperties } = request;
  const kept = [
    ...(isImportedWorld && worldPath && worldName ? [safeWorldFolderName(worldName).toLowerCase()] : []),
    ...(skipServerProperties ? ['server.properties'] : []),
  ];
  const hasLevel = (folder: string) => existsSync(join(serverDir, folder, 'level.dat'));
  return (path, isFolder) => kept.includes(path.toLowerCase()) || (isFolder && isWorldFolder(path, hasLevel));
}

async function removeLauncherScripts(serverDir: string): Promise<void> {
  for (const name of await readdir(serverDir)) {
    if (isLauncherScript(name) || name === 'variables.txt') await rm(join(serverDir, name), { force: true });
  }
}

async function installLoaderFor(
  serverDir: string,
  loader: LoaderType | undefined,
  request: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  if (!loader) throw new Error('The modpack brings no server, and no mod loader was chosen for it');
  // These launchers do not work without the game's jar, but a start would prefer them to the new installation.
  for (const name of ['fabric-server-launch.jar', 'quilt-server-launch.jar']) {
    await rm(join(serverDir, name), { force: true });
  }
  onStage(stageOf('installingLoader', { loader }));
  const installed = await installRequestedLoader(loader, request, onStage, signal);
  if (installed.success) return;
  await removeLauncherScripts(serverDir); // a script left by an installer would be mistaken for a server at the next start
  throw new Error(`${loader} installation failed: ${installed.message}`, { cause: installed.cause });
}

/** Client mods that many packs include by mistake and that prevent a server from starting. */
const CLIENT_SIDE_MOD = /^(?:betterchunkloading|cull-less-leaves|legendarytooltips|tickprofiler).*\.jar$/i;

async function removeClientSideMods(serverDir: string): Promise<void> {
  const mods = join(serverDir, 'mods');
  for (const name of await readdir(mods).catch(() => [])) {
    const isUnwanted = name.endsWith('.disabled') || CLIENT_SIDE_MOD.test(name);
    if (isUnwanted) await rm(join(mods, name), { recursive: true, force: true });
  }
}
