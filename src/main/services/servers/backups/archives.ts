import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { backupsIn, isUnfinishedBackup } from '#node/backup-files';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { folderState } from '#node/folders/folder-state';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import { DEFAULT_BACKUPS_TO_KEEP } from '#shared/rules/backup-schedule';
import type { Failure } from '#shared/texts/failures';
import type { BackupInfo, BackupType } from '#shared/types/control/backups';
import type { StoredServer } from '#shared/types/server-record';
import { askService, getOrSpawnMcConnectionForServerId } from '../control-service';
import {
  checkServerFolder,
  findServerWithBackupsIn,
  getServerRecord,
  isBackupUnderWay,
  withFolderBackupLock,
} from '../list';
import { addStatusListener, getCachedServerStatus } from '../live';

/** How long a backup waits for a server that is starting or stopping. */
const MAX_SETTLE_MS = 30_000;

export async function findServerWithFolder(
  serverId: string,
): Promise<StoredServer & { readonly serverPath: string }> {
  const server = await getServerRecord(serverId);
  if (!server?.serverPath) throw new FailureError('serverNotFound', { serverId });
  return { ...server, serverPath: server.serverPath };
}

export const backupsFolderOf = ({ backupPath, serverPath = '' }: StoredServer): string =>
  backupPath || join(serverPath, 'backups');

/**
 * The backups of a server on disk, newest first. Empty if nothing was backed up yet; a folder on a disconnected drive is an
 * error.
 */
export async function backupsOf(serverId: string): Promise<readonly BackupInfo[]> {
  const folder = backupsFolderOf(await findServerWithFolder(serverId));
  return withFolderTimeout(
    folder,
    async () => {
      try {
        await removeUnfinished(folder);
        return await backupsIn(folder);
      } catch (error) {
        if (codeOf(error) !== 'ENOENT') throw error;
        if ((await folderState(folder)) === 'deleted') return [];
        throw new FailureError('folderMissing', { folder }, { cause: error });
      }
    },
    WAKE_MS,
  );
}

/** Deletes incomplete archives after a crash. */
async function removeUnfinished(folder: string): Promise<void> {
  if (isBackupUnderWay()) return; // another server may be writing an archive to the same folder
  for (const name of (await readdir(folder)).filter(isUnfinishedBackup)) {
    await rm(join(folder, name)).catch((error) =>
      console.error(`[BackupsHub] Failed to delete temp backup file ${name}:`, messageOf(error)),
    );
  }
}

/**
 * Makes a backup. The control service makes a running game save and pause its writes first. `problem` is a warning
 * about the finished backup.
 */
export async function performBackup(
  serverId: string,
  type: BackupType,
  keep?: number,
): Promise<BackupInfo & { readonly problem?: Failure }> {
  const server = await findServerWithFolder(serverId);
  return withFolderBackupLock(server, async () => {
    await checkServerFolder(server);
    const folder = backupsFolderOf(server);
    const other = await findServerWithBackupsIn(folder, serverId);
    const limit = Math.max(1, Number(keep ?? server.maxBackupsToKeep) || DEFAULT_BACKUPS_TO_KEEP);
    const { required_mods, selectedPlugins, vezorivariveContentEnabled } = server;
    const { serverType, loaderType, loaderVersion, version } = server;
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const { backup, problem } = await askService(service, 'POST /backups', {
      body: {
        type,
        maxBackupsToKeep: other ? Number.MAX_SAFE_INTEGER : limit, // the older ones may belong to the other server
        backupsRoot: folder,
        isFolderShared: other !== undefined,
        content: {
          required_mods,
          selectedPlugins,
          vezorivariveContentEnabled,
          serverType,
          loaderType,
          loaderVersion,
          version,
        },
      },
    });
    const shared: Failure | undefined = other && {
      code: 'backupFolderShared',
      values: { folder, server: other.name },
    };
    return { ...backup, problem: problem ?? shared };
  });
}

/** Waits, up to a time limit, while the server starts or stops, because that could interrupt a backup. */
export function untilSettled(serverId: string): Promise<void> {
  const isSettled = () =>
    ['online', 'offline'].includes(getCachedServerStatus(serverId)?.status ?? 'offline');
  return new Promise((done) => {
    const look = () => {
      if (!isSettled()) return;
      clearTimeout(timer);
      stop();
      done();
    };
    const stop = addStatusListener(look);
    const timer = setTimeout(() => {
      stop();
      done();
    }, MAX_SETTLE_MS);
    look();
  });
}

export async function deleteBackup(backupPath: string, serverId: string): Promise<void> {
  const backupsRoot = backupsFolderOf(await findServerWithFolder(serverId));
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  await askService(service, 'DELETE /backups', { body: { backupPath, backupsRoot } });
}

/** Like `backupsOf`, but through the control service, which creates a missing backup folder. */
export async function listBackups(serverId: string): Promise<readonly BackupInfo[]> {
  const backupsRoot = backupsFolderOf(await findServerWithFolder(serverId));
  const service = await getOrSpawnMcConnectionForServerId(serverId);
  return (await askService(service, 'POST /backups/list', { body: { backupsRoot } })).backups;
}
