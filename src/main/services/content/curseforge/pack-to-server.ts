import { existsSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { entryPath, extractZip } from '#node/archive';
import { FailureError } from '#node/failure';
import { readServerPropertiesIn } from '#node/game-text';
import { isStartedByOwnScript } from '#node/launch-file';
import { ZipReader } from '#node/zip-reader';
import { isRefusedFromPacks, keptFromPacks } from '#shared/rules/kept-from-packs';
import { isLauncherScript } from '#shared/rules/launch-files';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import {
  checkFolderTakesChanges,
  getServerRecord,
  getServersPath,
  withIdleFolderLock,
} from '../../servers/list';
import { isServerActive } from '../../servers/running';
import { segmentsOf, withoutWrappers } from '../packs';
import { isCfRequiresBrowserError } from './marker';

/** Returns a check for paths with existing worlds or settings, which a modpack must not overwrite. */
async function getProtectedPaths(folder: string): Promise<(path: readonly string[]) => boolean> {
  const properties = await readServerPropertiesIn(folder).catch(() => '');
  const isKept = keptFromPacks(properties, (world) => existsSync(join(folder, world, 'level.dat')));
  return (path) =>
    path.some((_, index) => {
      const within = path.slice(0, index + 1);
      const present = statSync(join(folder, ...within), { throwIfNoEntry: false });
      return present !== undefined && isKept(within.join('/'), present.isDirectory());
    });
}

/**
 * Unpacks a server pack into an existing folder, without its wrapper folders. Keeps existing worlds and settings.
 */
export async function extractServerPackZipToDirectory(zipPath: string, folder: string): Promise<void> {
  const zip = await ZipReader.open(zipPath);
  const paths = zip.entries.map(({ path }) => segmentsOf(entryPath(path)));
  await zip.close();
  const { wrappers } = withoutWrappers(paths);
  const stays = await getProtectedPaths(folder);
  // The scripts would replace the way in which any other server starts.
  const keepsStart = existsSync(folder) && !(await isStartedByOwnScript(folder));
  await extractZip(zipPath, folder, {
    rename(name) {
      const path = segmentsOf(entryPath(name));
      const target = path.slice(wrappers);
      const place = target.join('/');
      const isUnwanted = path[0]?.toLowerCase() === '__macosx' || isRefusedFromPacks(place) || stays(target);
      return isUnwanted || (keepsStart && isLauncherScript(place)) ? undefined : place;
    },
  });
}

/** Whether a modpack lists additional files to download, so that unpacking alone would leave out its mods. */
async function namesFurtherFiles(zipPath: string): Promise<boolean> {
  const zip = await ZipReader.open(zipPath);
  try {
    const manifests = zip.entries.filter(
      ({ path }) => segmentsOf(path).at(-1)?.toLowerCase() === 'manifest.json',
    );
    for (const manifest of manifests) {
      if (/"fileI[dD]"\s*:/.test((await zip.read(manifest)).toString())) return true;
    }
    return false;
  } finally {
    await zip.close();
  }
}

/**
 * Installs a modpack on an existing server. If the control service does not support it, the archive is only unpacked.
 */
export async function installPackOnServer(
  serverId: string,
  zipPath: string,
): Promise<{ readonly usedPlainExtractFallback?: true }> {
  const outputDir = await getServersPath(serverId);
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  await checkFolderTakesChanges(server);
  return withIdleFolderLock(server, { isServerActive }, async () => {
    try {
      const service = await getOrSpawnMcConnectionForServerId(serverId);
      await askService(service, 'POST /modpack', { body: { type: 'curseforge', zipPath, outputDir } });
      return {};
    } catch (error) {
      if (isCfRequiresBrowserError(error) || (await namesFurtherFiles(zipPath))) throw error;
      console.warn('[CF Extract] mc_server POST /modpack failed; falling back to plain zip extract:', error);
    }
    await extractServerPackZipToDirectory(zipPath, outputDir);
    return { usedPlainExtractFallback: true };
  });
}
