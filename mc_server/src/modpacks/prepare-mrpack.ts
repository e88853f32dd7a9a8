import { existsSync } from 'node:fs';
import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { type IsKept, moveInto } from '#node/folders/move-into';
import { readServerPropertiesIn } from '#node/game-text';
import { safeWorldFolderName } from '#node/world-folder-name';
import { loaderAmong } from '#shared/rules/server-kinds';
import { stageOf } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { config } from '../configuration';
import { putModpackJars } from '../content';
import type { OnStage } from '../jars';
import {
  hasLauncherScript,
  installRequestedLoader,
  isLauncherScript,
  syncPrepareRequiredMods,
} from '../loaders';
import { logDebug } from '../log';
import { type Preparation, writeBasicFiles } from '../new-server';
import { beginServerFolder } from '../worlds';
import { resolveModpackArchivePath } from './archive';
import { normalizeResolvedUrls } from './curseforge-files';
import { isServerPackCreatorManifest, type PackManifest } from './curseforge-manifest';
import { prepareCurseForgeServerPack, readPackManifest } from './curseforge-pack';
import { jarsIn } from './folders';
import { extractAndInstallMrpack, type PackDependencies } from './mrpack';
import { inScratchFolder } from './scratch-folder';

/** Makes a server of a modpack, of either kind. */
export const prepareMrpack: Preparation = async (request, onStage, signal) => {
  const { serverDir } = config();
  const { serverType, isModrinth, modpackVersionId, loaderType } = request;
  logDebug(
    `[prepareMrpack] type=${serverType} isModrinth=${isModrinth} versionId=${modpackVersionId} loaderType=${loaderType}`,
  );
  await beginServerFolder(serverDir, 'modpack', request, onStage, signal);
  await inScratchFolder(serverDir, async (scratch) => {
    const archive = await resolveModpackArchivePath(request, scratch, onStage, signal);
    const { pack, dependencies } = await unpack(archive, scratch, request, onStage, signal);
    const manifest = await readPackManifest(pack).catch(() => undefined);
    const properties = await readServerPropertiesIn(pack);
    onStage(stageOf('copyingModpack'));
    await putModpackJars(pack, await jarsIn(pack), async () => {
      await moveInto(pack, serverDir, whatStays(request));
      await removeClientSideMods(serverDir);
    });
    if (request.stripLauncherScriptsForLoaderInstall === true || isServerPackCreatorManifest(manifest)) {
      await removeLauncherScripts(serverDir);
    }
    const versionOf = (loader: string) =>
      request.loaderVersion || loaderVersionOf(loader, dependencies, manifest);
    await ensureLoader(serverDir, request, versionOf, onStage, signal);
    await writeBasicFiles(serverDir, request, properties);
    await syncPrepareRequiredMods(request, onStage, signal, { skipStaleJarRemoval: true });
  });
};

async function unpack(
  archive: string,
  scratch: string,
  { resolvedCfModUrls }: PrepareRequest,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<{ readonly pack: string; readonly dependencies: PackDependencies }> {
  const workspace = join(scratch, 'workspace');
  if (/\.mrpack$/i.test(archive)) {
    const dependencies = await extractAndInstallMrpack(archive, scratch, workspace, onStage, signal);
    return { pack: workspace, dependencies };
  }
  if (!/\.zip$/i.test(archive)) throw new Error('Modpack must be a .mrpack or .zip file.');
  const resolved = normalizeResolvedUrls(resolvedCfModUrls);
  const pack = await prepareCurseForgeServerPack(archive, workspace, { onStage, resolved, signal });
  return { pack, dependencies: {} };
}

/** The version of a loader that a pack was made with. Its mods may not run on a newer one. */
function loaderVersionOf(
  loader: string,
  dependencies: PackDependencies,
  manifest: PackManifest | undefined,
): string | undefined {
  const named = dependencies[loader] ?? dependencies[`${loader}-loader`];
  if (typeof named === 'string') return named;
  const ids = (manifest?.minecraft?.modLoaders ?? []).map(({ id }) => String(id));
  return ids.find((id) => id.startsWith(`${loader}-`))?.slice(loader.length + 1);
}

/** The user's world, and their properties where the request spares them, are not for the pack to change. */
function whatStays(request: PrepareRequest): IsKept {
  const { isImportedWorld, worldPath, worldName, skipServerProperties } = request;
  const kept = [
    ...(isImportedWorld && worldPath && worldName ? [safeWorldFolderName(worldName).toLowerCase()] : []),
    ...(skipServerProperties ? ['server.properties'] : []),
  ];
  return (path) => kept.includes(path.toLowerCase());
}

async function removeLauncherScripts(serverDir: string): Promise<void> {
  for (const name of await readdir(serverDir)) {
    if (isLauncherScript(name) || name === 'variables.txt') await rm(join(serverDir, name), { force: true });
  }
}

/** Many packs hold mods alone, and no server that runs them. */
async function ensureLoader(
  serverDir: string,
  request: PrepareRequest,
  versionOf: (loader: string) => string | undefined,
  onStage: OnStage,
  signal: AbortSignal,
): Promise<void> {
  if (existsSync(join(serverDir, 'server.jar')) || (await hasLauncherScript(serverDir))) return;
  const loader = loaderAmong(request.loaderType, request.serverType);
  if (!loader) throw new Error('The modpack brings no server, and no mod loader was chosen for it');
  // Of no use without the game's jar beside them, but a start would prefer them to what is installed now.
  for (const name of ['fabric-server-launch.jar', 'quilt-server-launch.jar']) {
    await rm(join(serverDir, name), { force: true });
  }
  onStage(stageOf('installingLoader', { loader }));
  const wanted = { ...request, loaderVersion: versionOf(loader) };
  const installed = await installRequestedLoader(loader, wanted, onStage, signal);
  if (installed.success) return;
  await removeLauncherScripts(serverDir); // an installer's own, which would pass for a server next time
  throw new Error(`${loader} installation failed: ${installed.message}`, { cause: installed.cause });
}

/** Mods that many packs hold by mistake and with which no server starts. */
const CLIENT_SIDE_MOD = /^(?:betterchunkloading|cull-less-leaves|legendarytooltips|tickprofiler).*\.jar$/i;

async function removeClientSideMods(serverDir: string): Promise<void> {
  const mods = join(serverDir, 'mods');
  for (const name of await readdir(mods).catch(() => [])) {
    const isUnwanted = name.endsWith('.disabled') || CLIENT_SIDE_MOD.test(name);
    if (isUnwanted) await rm(join(mods, name), { recursive: true, force: true });
  }
}
