import { existsSync, statSync } from 'node:fs';
import { join, parse } from 'node:path';
import { entryPath, extractZip } from '#node/archive';
import { FailureError, knownFailureOf } from '#node/failure';
import { readServerPropertiesIn } from '#node/game-text';
import { isStartedByOwnScript } from '#node/launch-file';
import { ZipReader } from '#node/zip-reader';
import { isModpackRow } from '#shared/rules/installed-content';
import { isRefusedFromPacks, keptFromPacks } from '#shared/rules/kept-from-packs';
import { isLauncherScript } from '#shared/rules/launch-files';
import { requiredModsOf } from '#shared/rules/required-mods';
import type { UpdatedPack } from '#shared/types/control/modpacks';
import type { ServerChange, StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../../servers/control-service';
import {
  checkFolderTakesChanges,
  getServerRecord,
  getServersPath,
  updateServerInList,
  withIdleFolderLock,
} from '../../servers/list';
import { isServerActive } from '../../servers/running';
import { segmentsOf, withoutWrappers } from '../packs';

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

/** Updates the record, because the next start chooses Java by it, and players need the mods of the new pack. */
function withPack(server: StoredServer, archive: string, pack: UpdatedPack): ServerChange {
  const { mcVersion = server.version, loader, loaderVersion } = pack;
  const modpackName = pack.name ?? parse(archive).name;
  const others = (server.required_mods ?? []).filter((row) => !isModpackRow(row));
  return {
    version: mcVersion,
    ...(loader && { serverType: loader, loaderType: loader }),
    ...(loaderVersion && { loaderVersion }),
    playedVersion: undefined, // the folder contains another program now
    required_mods: [...requiredModsOf(mcVersion ?? '', { modpackPath: archive, modpackName }), ...others],
  };
}

/**
 * Installs a modpack on an existing server, in place of its present one. An archive without mods, for example with
 * settings, is only unpacked.
 */
export async function installPackOnServer(
  serverId: string,
  zipPath: string,
): Promise<{ readonly usedPlainExtractFallback?: true }> {
  const outputDir = await getServersPath(serverId);
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  await checkFolderTakesChanges(server);
  const install = async () => {
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    try {
      const pack = await askService(service, 'POST /modpack', { body: { type: 'curseforge', zipPath } });
      await updateServerInList(serverId, (now) => withPack(now, zipPath, pack));
      return {};
    } catch (error) {
      if (knownFailureOf(error)?.code !== 'packWithoutMods') throw error;
    }
    await extractServerPackZipToDirectory(zipPath, outputDir);
    return { usedPlainExtractFallback: true } as const;
  };
  return withIdleFolderLock(server, { isServerActive }, install, 'update');
}
