import { toast } from 'sonner';
import { create } from 'zustand';
import type { BackupSchedule } from '#shared/rules/backup-schedule';
import type { Failure } from '#shared/texts/failures';
import type { CreatedBackup, RestoreState } from '#shared/types/contract/servers/backups';
import type { BackupInfo } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { controlServer } from '../../../../hooks/server-controls';
import { BUTTON_BELOW, failureText, longTextOptions, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import { failureIn } from '../../../../locales/useHostTexts';

/** 'choose' is the time in which the user picks a folder for a move. */
type BackupWork = 'backup' | 'choose' | 'move' | 'restore';

interface RunningWork {
  readonly work: BackupWork;
  /** The path of the backup that is being restored. */
  readonly backup?: string;
}

/** The running work for each server. It continues when the user leaves the tab. */
const useBackupsStore = create<ReadonlyMap<string, RunningWork>>()(() => new Map());

export const useBackupWork = (serverId: string): BackupWork | undefined =>
  useBackupsStore((works) => works.get(serverId)?.work);

export const useIsRestoring = (serverId: string, { path }: BackupInfo): boolean =>
  useBackupsStore((works) => works.get(serverId)?.backup === path);

/** Whether a restore stops and starts the server. */
export const isRestoringServer = (serverId: string): boolean =>
  useBackupsStore.getState().get(serverId)?.work === 'restore';

const mark = (serverId: string, running: RunningWork) =>
  useBackupsStore.setState(new Map(useBackupsStore.getState()).set(serverId, running), true);

function unmark(serverId: string): void {
  const works = new Map(useBackupsStore.getState());
  works.delete(serverId);
  useBackupsStore.setState(works, true);
}

/** Runs one work at a time for each server, because each needs exclusive access to the backups. */
async function during(serverId: string, running: RunningWork, run: () => Promise<unknown>): Promise<void> {
  if (useBackupsStore.getState().has(serverId)) return;
  mark(serverId, running);
  try {
    await run();
  } finally {
    unmark(serverId);
  }
}

export const backUp = ({ id, name, maxBackupsToKeep }: ServerRecord): Promise<void> =>
  during(id, { work: 'backup' }, async () => {
    try {
      const created = JSON.parse(await host().createBackup(id, 'manual', maxBackupsToKeep)) as CreatedBackup;
      if ('skipped' in created) {
        const { failure = { code: 'serverBeingBackedUp', values: { server: name } } } = created;
        toast.warning(failureText({ failure }));
        return;
      }
      if (created.problem) {
        toast.warning(
          t('dashboard:backups.backupCreated'),
          longTextOptions(failureText({ failure: created.problem })),
        );
        return;
      }
      toast.success(t('dashboard:backups.backupCreated'), {
        description: t('dashboard:backups.backupCreatedDesc'),
      });
    } catch (error) {
      toastFailure(t('dashboard:backups.backupFailed'), error);
    }
  });

/** Problems of backups that do not hold one whole state of the world. */
const UNSOUND: readonly Failure['code'][] = ['worldNotInBackup', 'worldDriveAway', 'worldSavedMeanwhile'];

/** Makes a backup before a risky change. Throws when the world is not in a backup afterwards. */
export async function backUpBefore({ id, name }: ServerRecord): Promise<void> {
  const created = JSON.parse(await host().createBackup(id, 'manual')) as CreatedBackup;
  if (!('skipped' in created)) {
    if (created.problem && UNSOUND.includes(created.problem.code)) throw { failure: created.problem };
    return;
  }
  throw { failure: created.failure ?? { code: 'serverBeingBackedUp', values: { server: name } } };
}

/** Cancels a restore, unless it has already begun to replace the server's files. */
export async function cancelRestore(serverId: string): Promise<void> {
  await host()
    .ipc.invoke(IPC_CHANNELS.CANCEL_RESTORE, serverId)
    .catch((problem) => toastFailure(t('common.error'), problem));
}

/**
 * Restores a backup. The host runs the restore, and `onRestoreUpdated` shows it. Resolves with true when the files are
 * restored or the user has cancelled.
 */
export async function restore(
  { id }: ServerRecord,
  { path }: BackupInfo,
  fullRestore: boolean,
): Promise<boolean> {
  if (useBackupsStore.getState().has(id)) return false;
  return host()
    .restoreBackup(path, id, fullRestore)
    .then(
      () => true,
      (problem) => failureIn(problem).code === 'restoreCancelled',
    );
}

/** Shows a running restore and how it ended, also in a page that was loaded later. */
export function onRestoreUpdated(restoring: RestoreState): void {
  const { restoreId, serverId, backupPath, stage } = restoring;
  const id = `restore ${restoreId}`;
  if (stage === 'ended') {
    unmark(serverId);
    showRestoreEnd(id, restoring);
    void host()
      .ipc.invoke(IPC_CHANNELS.RESTORE_SHOWN, restoreId)
      .catch(() => {});
    return;
  }
  mark(serverId, { work: 'restore', backup: backupPath });
  if (stage === 'stopping') {
    toast.loading(t('dashboard:backups.stoppingServer'), {
      id,
      description: t('dashboard:backups.stoppingServerDesc'),
    });
  } else if (stage === 'restoring') {
    toast.loading(t('dashboard:backups.restoringBackupToast'), {
      id,
      description: t('dashboard:backups.restoringBackupDesc', { name: nameOf(backupPath) }),
    });
  } else {
    toast.loading(t('dashboard:backups.startingServer'), {
      id,
      description: restoring.isRestored
        ? t('dashboard:backups.startingServerWithRestoredData')
        : failureText(restoring),
    });
  }
}

const nameOf = (path: string): string => path.replace(/^.*[/\\]/, '');

function showRestoreEnd(
  id: string,
  { serverId, backupPath, isRestored, failure, start }: RestoreState,
): void {
  if (!isRestored) {
    const isCancelled = failure?.code === 'restoreCancelled';
    const started =
      start &&
      t(
        start.success
          ? 'dashboard:backups.serverStartedDesc'
          : 'dashboard:backups.restoreFailedManualRestart',
      );
    const showToast = isCancelled ? toast.info : toast.error;
    showToast(t(isCancelled ? 'dashboard:backups.restoreCancelled' : 'dashboard:backups.restoreFailed'), {
      id,
      description: [failureText({ failure }), started].filter(Boolean).join(' '),
      duration: isCancelled ? undefined : Number.POSITIVE_INFINITY,
    });
    return;
  }
  const problem = start?.success === false ? start : failure && { failure };
  if (problem) {
    const isOff = start?.success === false || failure?.code === 'restoredServerIsOff';
    const label = t(
      failureIn(problem).code === 'restoredWorldIsNewer' ? 'javaSecurity.startAnyway' : 'serverControl.start',
    );
    toast.warning(t('dashboard:backups.backupRestored'), {
      id,
      description: failureText(problem),
      duration: Number.POSITIVE_INFINITY,
      classNames: BUTTON_BELOW,
      action: isOff ? { label, onClick: () => void controlServer(serverId, 'start') } : undefined,
    });
    return;
  }
  if (!start) {
    toast.success(t('dashboard:backups.backupRestored'), { id, description: nameOf(backupPath) });
    return;
  }
  const warnings = (start.success && start.warnings) || [];
  const showToast = warnings.length > 0 ? toast.warning : toast.success;
  const texts = [
    t('dashboard:backups.serverStartedDesc'),
    ...warnings.map((one) => failureText({ failure: one })),
  ];
  showToast(t('dashboard:backups.serverStarted'), { id, ...longTextOptions(texts.join(' ')) });
}

/** Resolves with true on success. */
export async function deleteBackup(serverId: string, { path, name }: BackupInfo): Promise<boolean> {
  try {
    await host().deleteBackup(path, serverId);
    // In red, because a deleted backup is gone for good.
    toast.error(t('dashboard:backups.backupDeleted'), {
      description: t('dashboard:backups.backupDeletedDesc', { name }),
    });
    return true;
  } catch (error) {
    toastFailure(t('dashboard:backups.deleteFailed'), error);
    return false;
  }
}

/** Lets the user choose a folder and moves the backups there. */
export const moveBackups = (serverId: string, location: string): Promise<void> =>
  during(serverId, { work: 'choose' }, async () => {
    let path: string | null | undefined;
    try {
      path = await host().pickDirectory({ directory: location.replace(/[/\\][^/\\]*$/, '') });
    } catch (error) {
      return toastFailure(t('dashboard:backups.errorSelectingLocation'), error);
    }
    if (!path) return;
    mark(serverId, { work: 'move' });
    const id = toast.loading(t('dashboard:backups.movingBackups'), {
      description: t('dashboard:backups.transferringBackups', { path }),
    });
    try {
      const request = { serverId, newBackupPath: path };
      const servers = await host().ipc.invoke(IPC_CHANNELS.UPDATE_BACKUP_PATH, request);
      // The backups are in a subfolder of the chosen folder.
      const { backupPath = path, leftBackupPaths } = servers.find(({ id }) => id === serverId) ?? {};
      if (leftBackupPaths?.includes(location)) {
        const failure = { code: 'backupsLeftBehind', values: { folder: location } } as const;
        const options = longTextOptions(failureText({ failure }));
        toast.warning(t('dashboard:backups.locationUpdated'), { id, ...options });
        return;
      }
      toast.success(t('dashboard:backups.locationUpdated'), {
        id,
        description: t('dashboard:backups.locationUpdatedDesc', { path: backupPath }),
      });
    } catch (error) {
      toastFailure(t('dashboard:backups.failedToMoveLocation'), error, { id });
    }
  });

export async function openBackupsFolder(path: string): Promise<void> {
  try {
    await host().ipc.invoke(IPC_CHANNELS.OPEN_FOLDER, path);
    toast(t('dashboard:backups.openingBackupsFolder'), {
      description: t('dashboard:backups.backupsFolderOpened'),
    });
  } catch (error) {
    toastFailure(t('dashboard:server.errorOpeningFolder'), error);
  }
}

/** Changes the automatic backups. The tab shows the new values when the host has stored them. */
export async function changeSchedule(serverId: string, updates: BackupSchedule): Promise<void> {
  try {
    await host().autoBackups.update({ serverId, updates });
  } catch (error) {
    toastFailure(t('common.error'), error);
  }
}
