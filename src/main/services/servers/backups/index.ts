/*
 * Creates, lists, restores and deletes the backups of servers, on request and by schedule. The control service of each
 * server reads and writes the archives.
 */
import { stat } from 'node:fs/promises';
import { formatBackupSize } from '#node/backup-files';
import { errorOf, FailureError, failureOf, knownFailureOf } from '#node/failure';
import type { Failure } from '#shared/texts/failures';
import type { CreatedBackup } from '#shared/types/contract/servers/backups';
import type { BackupType } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle } from '../../../channels';
import { analyticsService } from '../../app/analytics';
import { errorRingBufferService, generateCorrelationId } from '../../app/failures';
import { forgetRestoreState } from '../list';
import { deleteBackup, listBackups, performBackup, untilSettled } from './archives';
import { cancelRestore, type RestoreWorkflow, restoreBackup } from './restore';
import { updateBackupSchedule } from './schedule';
import { registerBackupsSubscriptionHandlers, sendBackups } from './subscriptions';

export { backupsOf, untilSettled } from './archives';
export { checkBackup, type RestoreWorkflow, restoreFiles, startAgain, stopServer } from './restore';
export { followBackupSchedules, runDueBackups } from './schedule';

/** The error message for the user. */
const reasonOf = (error: unknown): string => errorOf(failureOf(error)).message;

/** Records a failure and returns its id for the message to the user. */
function recordBackupFailure(
  code: string,
  event: string,
  error: unknown,
  context: object,
  properties: object,
): string {
  // The same id goes into the recorded failure, the event and the message, so an id that a user
  // reports leads to the record.
  const id = generateCorrelationId('backup');
  errorRingBufferService.recordFailure({
    category: 'backup',
    code,
    correlationId: id,
    error,
    context: { ...context },
  });
  void analyticsService.track(event, { ...properties, error: reasonOf(error), correlation_id: id });
  return id;
}

/**
 * Ends in one of three ways: the new archive, a skipped backup with its reason, or a recorded
 * failure that is thrown with its id. Skipping covers a backup or a restore that is already under
 * way, which is no fault worth recording.
 */
async function createBackup(serverId: string, type: BackupType, keep?: number): Promise<CreatedBackup> {
  try {
    await untilSettled(serverId);
    const { path, size, problem } = await performBackup(serverId, type, keep);
    void analyticsService.track('backup_created', { serverId, type, path, size });
    return { path, size, problem };
  } catch (error) {
    const reason = reasonOf(error);
    // A text, because the control service sends no failure code for this.
    if (reason.includes('Backup already running')) return { skipped: true, reason };
    const failure = knownFailureOf(error);
    if (failure?.code === 'serverBeingRestored') return { skipped: true, reason, failure };
    const id = recordBackupFailure(
      'BACKUP_CREATE_FAILED',
      'backup_failed',
      error,
      { serverId, type },
      { serverId, type },
    );
    throw new FailureError('backupFailed', { detail: reason, id }, { cause: error });
  } finally {
    // Runs after success, skipping and failure alike, so the window gets a current list in any
    // case. It is not awaited, so the answer can arrive before the list.
    void sendBackups(serverId);
  }
}

async function restore(
  workflow: RestoreWorkflow,
  path: string,
  serverId: string,
  fullRestore: boolean,
): Promise<Failure | undefined> {
  try {
    // A question does not mean failure: the files are restored, but the user has to decide
    // something before the server starts, such as opening a newer world with an older game.
    const question = await restoreBackup(workflow, { serverId, backupPath: path, fullRestore });
    // The event has a field for the number of files, which is not counted.
    void analyticsService.track('backup_restored', { serverId, path, restoredItems: 0 });
    return question;
  } catch (error) {
    // A cancellation is the wish of the user, so it is passed on unchanged, without a record or an
    // id.
    if (knownFailureOf(error)?.code === 'restoreCancelled') throw error;
    const request = { serverId, path };
    const id = recordBackupFailure('BACKUP_RESTORE_FAILED', 'backup_restore_failed', error, request, request);
    throw new FailureError('restoreFailed', { detail: reasonOf(error), id }, { cause: error });
  }
}

/** Returns the size of the deleted backup. */
async function remove(path: string, serverId: string): Promise<string> {
  // The size has to be read before the file is gone. A file that cannot be read counts as 0 B and
  // does not stop the deletion here: `deleteBackup` decides whether its absence is acceptable.
  const size = await stat(path).then(
    (stats) => formatBackupSize(stats.size),
    () => formatBackupSize(0),
  );
  try {
    await deleteBackup(path, serverId);
  } catch (error) {
    const detail = reasonOf(error);
    void analyticsService.track('backup_delete_failed', { path, error: detail });
    // Unlike a failed backup or restore, this is not recorded, so the message carries no id.
    throw new FailureError('backupNotDeleted', { detail }, { cause: error });
  }
  void analyticsService.track('backup_deleted', { serverId, path, size });
  void sendBackups(serverId);
  return size;
}

/**
 * The workflow for restoring is handed in by the caller and passed through to `restoreBackup`.
 * Call this before a window sends requests on these channels.
 */
export function registerBackupHandlers({
  restoreWorkflow,
}: {
  readonly restoreWorkflow: RestoreWorkflow;
}): void {
  // The answer is JSON text, which drops undefined fields: a backup without a problem arrives with
  // just `path` and `size`.
  handle(IPC_CHANNELS.CREATE_BACKUP, async (_event, serverId, type = 'manual', keep) =>
    JSON.stringify(await createBackup(serverId, type, keep)),
  );
  handle(IPC_CHANNELS.RESTORE_BACKUP, async (_event, path, serverId, fullRestore = false) => {
    const question = await restore(restoreWorkflow, path, serverId, fullRestore);
    // `question` is added only if there is one, so a plain restore answers with exactly two
    // fields.
    return { success: true, message: 'Backup restored successfully.', ...(question && { question }) };
  });
  handle(IPC_CHANNELS.CANCEL_RESTORE, (_event, serverId) => {
    // Confirms the request without waiting for the restore to end. The outcome reaches the window
    // through the answer to the restore itself.
    cancelRestore(serverId);
    return { success: true };
  });
  handle(IPC_CHANNELS.RESTORE_SHOWN, async (_event, restoreId) => {
    // Takes the id of a restore, not of a server.
    await forgetRestoreState(restoreId);
    return { success: true };
  });
  handle(
    IPC_CHANNELS.DELETE_BACKUP,
    async (_event, path, serverId) => `Successfully deleted backup (${await remove(path, serverId)})`,
  );
  handle(IPC_CHANNELS.LIST_BACKUPS, (_event, serverId) =>
    listBackups(serverId).catch((error) => {
      throw new FailureError('backupsNotListed', { detail: reasonOf(error) }, { cause: error });
    }),
  );
  // `next` is the time of the next automatic backup, or null once they are switched off.
  handle(IPC_CHANNELS.AUTO_BACKUPS_UPDATE, async (_event, { serverId, updates }) => ({
    success: true,
    next: await updateBackupSchedule(serverId, updates),
  }));
  registerBackupsSubscriptionHandlers();
}
