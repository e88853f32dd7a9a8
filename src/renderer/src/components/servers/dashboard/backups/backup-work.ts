import { toast } from 'sonner';
import { create } from 'zustand';
import type { BackupSchedule } from '#shared/rules/backup-schedule';
import type { Failure } from '#shared/texts/failures';
import type { CreatedBackup } from '#shared/types/contract/servers/backups';
import type { BackupInfo } from '#shared/types/control/backups';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { ServerRecord } from '#shared/types/server-record';
import { BUTTON_BELOW, failureText, longTextOptions, toastFailure } from '../../../../lib/failure-text';
import { host } from '../../../../lib/host';
import { t } from '../../../../locales/i18n';
import { failureIn } from '../../../../locales/useHostTexts';
import { controlServer } from '../../shared/server-controls';
import { isRunningOrStarting, stopCompletely } from '../../shared/stop-completely';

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

/** Runs one work at a time for each server, because each needs exclusive access to the backups. */
async function during(serverId: string, running: RunningWork, run: () => Promise<unknown>): Promise<void> {
  if (useBackupsStore.getState().has(serverId)) return;
  mark(serverId, running);
  try {
    await run();
  } finally {
    const works = new Map(useBackupsStore.getState());
    works.delete(serverId);
    useBackupsStore.setState(works, true);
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

/** Makes a backup before a risky change. Throws when the world is not in a backup afterwards. */
export async function backUpBefore({ id, name }: ServerRecord): Promise<void> {
  const created = JSON.parse(await host().createBackup(id, 'manual')) as CreatedBackup;
  if (!('skipped' in created)) {
    const isWorldMissing = created.problem && created.problem.code !== 'filesNotInBackup';
    if (isWorldMissing) throw { failure: created.problem };
    return;
  }
  throw { failure: created.failure ?? { code: 'serverBeingBackedUp', values: { server: name } } };
}

const CANCELLED: { readonly failure: Failure } = { failure: { code: 'restoreCancelled', values: {} } };

/** The servers whose restore was cancelled. */
const cancelled = new Set<string>();

/** Cancels a restore, unless it has already begun to replace the server's files. */
export async function cancelRestore(serverId: string): Promise<void> {
  cancelled.add(serverId);
  await host()
    .ipc.invoke(IPC_CHANNELS.CANCEL_RESTORE, serverId)
    .catch((problem) => toastFailure(t('common.error'), problem));
}

/**
 * Restores a backup, and starts the server again if it was running, also after a failure. `onEnd` is called
 * when the files are restored or the restore was cancelled.
 */
export const restore = (
  { id: serverId }: ServerRecord,
  { path, name }: BackupInfo,
  fullRestore: boolean,
  onEnd: () => void,
): Promise<void> =>
  during(serverId, { work: 'restore', backup: path }, async () => {
    const id = `restore ${serverId}`;
    const questionId = `${id} question`;
    toast.dismiss(questionId); // from the previous restore
    const wasRunning = isRunningOrStarting(serverId);
    cancelled.delete(serverId);
    try {
      const { exists } = await host().ipc.invoke(IPC_CHANNELS.CHECK_PATH_EXISTS, path);
      if (!exists) throw { failure: { code: 'backupNotThere', values: { path } } satisfies Failure };
    } catch (problem) {
      return toastFailure(t('dashboard:backups.restoreFailed'), problem, { id });
    }
    try {
      if (wasRunning) {
        toast.loading(t('dashboard:backups.stoppingServer'), {
          id,
          description: t('dashboard:backups.stoppingServerDesc'),
        });
        await stopCompletely(serverId);
      }
    } catch (problem) {
      return toastFailure(t('dashboard:backups.errorStoppingServer'), problem, { id });
    }
    let question: Failure | undefined;
    try {
      toast.loading(t('dashboard:backups.restoringBackupToast'), {
        id,
        description: t('dashboard:backups.restoringBackupDesc', { name }),
      });
      if (cancelled.has(serverId)) throw CANCELLED;
      question = (await host().restoreBackup(path, serverId, fullRestore)).question;
    } catch (problem) {
      const reason = failureText(problem);
      const isCancelled = failureIn(problem).code === 'restoreCancelled';
      if (isCancelled) onEnd();
      const title = t(isCancelled ? 'dashboard:backups.restoreCancelled' : 'dashboard:backups.restoreFailed');
      const showToast = isCancelled ? toast.info : toast.error;
      if (!wasRunning) return showToast(title, { id, description: reason });
      // A failed restore leaves the folder unchanged, so the server can start again.
      toast.loading(t('dashboard:backups.startingServer'), { id, description: reason });
      const end = (await controlServer(serverId, 'start'))
        ? t('dashboard:backups.serverStartedDesc')
        : t('dashboard:backups.restoreFailedManualRestart');
      return showToast(title, { id, description: `${reason} ${end}` });
    }
    onEnd();
    if (question) {
      const start = () => void controlServer(serverId, 'start');
      toast.dismiss(id);
      return toast.warning(t('dashboard:backups.backupRestored'), {
        id: questionId,
        description: failureText({ failure: question }),
        duration: Number.POSITIVE_INFINITY,
        classNames: BUTTON_BELOW,
        action: { label: t('javaSecurity.startAnyway'), onClick: start },
      });
    }
    const showRestored = () =>
      toast.success(t('dashboard:backups.backupRestored'), { id, description: name });
    if (!wasRunning) return showRestored();
    toast.loading(t('dashboard:backups.startingServer'), {
      id,
      description: t('dashboard:backups.startingServerWithRestoredData'),
    });
    // `controlServer` itself tells the user why the server does not start.
    if (!(await controlServer(serverId, 'start'))) return showRestored();
    toast.success(t('dashboard:backups.serverStarted'), {
      id,
      description: t('dashboard:backups.serverStartedDesc'),
    });
  });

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
      const { backupPath = path } = servers.find(({ id }) => id === serverId) ?? {};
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
