import { randomUUID } from 'node:crypto';
import { readdir, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { backupsIn, isUnfinishedBackup } from '#node/backup-files';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import { exists, isWithin } from '#node/paths';
import { DEFAULT_BACKUPS_TO_KEEP } from '#shared/rules/backup-schedule';
import type { Failure } from '#shared/texts/failures';
import type { BackupInfo, BackupType } from '#shared/types/control/backups';
import type { StoredServer } from '#shared/types/server-record';
import {
  askService,
  getOrSpawnMcConnectionForServerId,
  type McServerConnection,
  McServerHttpError,
  stopMcServerForDir,
} from '../control-service';
import {
  findServerWithBackupsIn,
  getServerRecord,
  inFolderWorkQueue,
  isBackupUnderWay,
  withFolderBackupLock,
  withFolderLock,
} from '../list';
import { addStatusListener, getCachedServerStatus, startWatchers, stopWatchersAsync } from '../live';
import {
  finishInterruptedRestore,
  followRestore,
  settleRestore,
  startExistingServer,
  stopExistingServer,
} from '../running';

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

/** The backups of a server on disk, newest first. Empty if the backup folder does not exist. */
export async function backupsOf(serverId: string): Promise<readonly BackupInfo[]> {
  const folder = backupsFolderOf(await findServerWithFolder(serverId));
  return withFolderTimeout(folder, async () => {
    try {
      await removeUnfinished(folder);
      return await backupsIn(folder);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return [];
      throw error;
    }
  });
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
    if (!(await withFolderTimeout(server.serverPath, () => exists(server.serverPath)))) {
      throw new FailureError('serverFolderMissing', { server: server.name, folder: server.serverPath });
    }
    const folder = backupsFolderOf(server);
    const other = await findServerWithBackupsIn(folder, serverId);
    const wanted = Math.max(1, Number(keep ?? server.maxBackupsToKeep) || DEFAULT_BACKUPS_TO_KEEP);
    const service = await getOrSpawnMcConnectionForServerId(serverId);
    const { backup, problem } = await askService(service, 'POST /backups', {
      body: {
        type,
        maxBackupsToKeep: other ? Number.MAX_SAFE_INTEGER : wanted, // the older ones may belong to the other server
        backupsRoot: folder,
        content: { required_mods: server.required_mods, selectedPlugins: server.selectedPlugins },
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

interface Restore {
  readonly id: string;
  isCancelled: boolean;
  /** The control service, once it has received the request. */
  service?: McServerConnection;
}

/** The running restores by server id. */
const restores = new Map<string, Restore>();

/** Cancels a restore, which is possible until the first file changes. The caller of the restore receives the result. */
export async function cancelRestore(serverId: string): Promise<void> {
  const restore = restores.get(serverId);
  if (!restore) return;
  restore.isCancelled = true;
  const { id: restoreId, service } = restore;
  if (service) await askService(service, 'DELETE /backups/restore', { body: { restoreId } });
}

/**
 * Restores a backup. A running server is stopped first and started again afterwards. If the restore fails or is
 * cancelled, the server keeps its old content and stays offline. It also stays offline if the user must first decide
 * whether the game may open the restored world; then this question is returned.
 */
export async function restoreBackup(
  path: string,
  serverId: string,
  fullRestore: boolean,
): Promise<Failure | undefined> {
  const restore: Restore = { id: randomUUID(), isCancelled: false };
  const isFirst = !restores.has(serverId); // a second restore is refused by the folder lock
  if (isFirst) restores.set(serverId, restore);
  try {
    return await restoreUnlessCancelled(restore, path, serverId, fullRestore);
  } finally {
    if (isFirst) restores.delete(serverId);
  }
}

async function restoreUnlessCancelled(
  restore: Restore,
  path: string,
  serverId: string,
  fullRestore: boolean,
): Promise<Failure | undefined> {
  const server = await findServerWithFolder(serverId);
  const backupsRoot = backupsFolderOf(server);
  const backupPath = resolve(path);
  if (!(await withFolderTimeout(backupsRoot, () => exists(backupPath), WAKE_MS)))
    throw new FailureError('backupNotThere', { path });
  // Checked before the server is stopped.
  if (!isWithin(backupPath, resolve(backupsRoot))) {
    throw new FailureError('backupOfOthers', { path, server: server.name });
  }
  const status = getCachedServerStatus(serverId)?.status ?? 'offline';
  const run = async () => {
    await stopWatchersAsync(serverId);
    try {
      await finishInterruptedRestore(server);
      const service = await getOrSpawnMcConnectionForServerId(serverId);
      if (restore.isCancelled) throw new FailureError('restoreCancelled');
      restore.service = service;
      const { serverType } = server;
      const body = { restoreId: restore.id, backupPath, fullRestore, backupsRoot, serverType };
      const failure = await askService(service, 'POST /backups/restore', { body }).then(
        () => undefined,
        (error: Error) => error,
      );
      return await endRestore(serverId, restore.id, failure);
    } finally {
      startWatchers(serverId).catch((error) =>
        console.error('[RESTORE_BACKUP] Failed to restart watchers:', error),
      );
    }
  };
  const stopAndRun = async () => {
    if (status !== 'offline') {
      const stopped = await stopExistingServer(serverId, { waitForFullState: true });
      if (!stopped.success && stopped.failure?.code !== 'serverNotActive') throw new Error(stopped.error);
    }
    return inFolderWorkQueue(server, run, true);
  };
  const question = await withFolderLock(server, stopAndRun, 'serverBeingRestored');
  if (question || (status !== 'online' && status !== 'starting')) return question;
  void startExistingServer(serverId).then((result) => {
    if (!result.success) console.error(`[RESTORE_BACKUP] ${server.name} did not start again:`, result.error);
  });
  return undefined;
}

/**
 * Updates the record after a restore. Throws the failure of the control service, unless the folder was replaced in spite
 * of it.
 */
async function endRestore(
  serverId: string,
  restoreId: string,
  failure: Error | undefined,
): Promise<Failure | undefined> {
  const server = await findServerWithFolder(serverId); // the record may have changed during the restore
  const leaveToNextStart = (error: unknown) => {
    console.error(
      `[RESTORE_BACKUP] The version and mods of ${server.name} were not updated and will be at its next start:`,
      error,
    );
    return undefined;
  };
  // Without an HTTP response, the service itself has ended.
  const hasDied = failure && ![failure, failure.cause].some((error) => error instanceof McServerHttpError);
  if (hasDied) await stopMcServerForDir(server.serverPath); // a new service finishes or undoes the restore
  const restored = await settleRestore(server).catch(leaveToNextStart);
  if (failure && restored?.restoreId !== restoreId) throw failure;
  return restored && followRestore(server, restored, { canAsk: true }).catch(leaveToNextStart);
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
