import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { isAbort, throwIfAborted } from '#node/cancellation';
import { FailureError, failureOf } from '#node/failure';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import { exists, isWithin } from '#node/paths';
import { runSteps, type Step } from '#node/steps';
import type { Failure } from '#shared/texts/failures';
import type { RestoreState } from '#shared/types/contract/servers/backups';
import type { StartResult } from '#shared/types/contract/servers/running';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';
import {
  askService,
  getOrSpawnMcConnectionForServerId,
  McServerHttpError,
  stopMcServerForDir,
} from '../control-service';
import {
  checkFolderNotLocked,
  checkGetsNoContent,
  checkServerFolder,
  getServerListSnapshot,
  inFolderWorkQueue,
  isBackupUnderWay,
  saveRestoreState,
  withFolderLock,
} from '../list';
import { startWatchers, stopWatchersAsync } from '../live';
import {
  finishInterruptedRestore,
  followRestore,
  isServerActive,
  pauseServer,
  settleRestore,
  startExistingServer,
} from '../running';
import { backupsFolderOf, findServerWithFolder } from './archives';

/** The steps of a restore, which the caller provides. */
export interface RestoreWorkflow {
  /** After a failure or a cancellation, the server has its old content. */
  readonly restore: readonly Step<Restore>[];
  /** Run afterwards, also after a failure. */
  readonly end: readonly Step<Restore>[];
}

interface RestoreRequest {
  readonly serverId: string;
  readonly backupPath: string;
  /** Also restores settings and player lists that are missing on the server. */
  readonly fullRestore: boolean;
}

/** A running restore. It belongs to the host, so it continues when the window is closed. */
export class Restore {
  readonly id = randomUUID();
  readonly #cancellation = new AbortController();
  #state: RestoreState;
  /** What the next start asks before the game may open the restored world. */
  question: Failure | undefined;

  constructor(
    readonly server: StoredServer,
    readonly request: RestoreRequest,
  ) {
    const { serverId, backupPath } = request;
    const begun = { stage: 'restoring', wasRunning: false, isRestored: false } as const;
    this.#state = { restoreId: this.id, serverId, backupPath, ...begun };
  }

  get state(): RestoreState {
    return this.#state;
  }

  /** Aborted when the user cancels the restore. */
  get signal(): AbortSignal {
    return this.#cancellation.signal;
  }

  cancel(): void {
    this.#cancellation.abort();
  }

  /** Changes the state that the window shows, and that a later run of the application finds after a crash. */
  async report(change: Partial<RestoreState>): Promise<void> {
    this.#state = { ...this.#state, ...change };
    await saveRestoreState(this.#state);
  }
}

/** The running restores by server id. */
const running = new Map<string, Restore>();

/** Cancels a restore, which is possible until the first file changes. */
export const cancelRestore = (serverId: string): void => running.get(serverId)?.cancel();

/**
 * Restores a backup. Resolves when the files are in place, and starts a server that was running again in the background.
 * Returns the question that its next start asks, if there is one.
 */
export async function restoreBackup(
  workflow: RestoreWorkflow,
  request: RestoreRequest,
): Promise<Failure | undefined> {
  const { serverId } = request;
  // Without waiting, so that a cancellation finds the restore.
  const server = getServerListSnapshot().find(({ id }) => id === serverId);
  if (!server?.serverPath) throw new FailureError('serverNotFound', { serverId });
  if (running.has(serverId)) throw new FailureError('serverBeingRestored', { server: server.name });
  const restore = new Restore(server, request);
  running.set(serverId, restore);
  const { signal } = restore;
  let problem: unknown;
  try {
    await restore.report({});
    await runSteps('Restore', workflow.restore, { context: restore, signal });
  } catch (error) {
    problem = isAbort(error) ? new FailureError('restoreCancelled') : error;
    await restore.report({ failure: failureOf(problem) });
  }
  const end = runSteps('Restore', workflow.end, { context: restore }).finally(() => running.delete(serverId));
  if (problem || !restore.state.wasRunning) await end;
  if (problem) throw problem;
  return restore.question;
}

/** Finds out whether the restore is possible, before the server stops for it. */
export async function checkBackup({ server, request, signal }: Restore): Promise<void> {
  checkFolderNotLocked(server);
  checkGetsNoContent(server);
  // Only a deleted folder is made anew, because a missing one may lie on a disconnected drive.
  if ((await folderState(server.serverPath ?? '', WAKE_MS)) !== 'deleted') await checkServerFolder(server);
  if (isBackupUnderWay(server.id)) throw new FailureError('serverBeingBackedUp', { server: server.name });
  const backupsRoot = backupsFolderOf(server);
  const backupPath = resolve(request.backupPath);
  if (!isWithin(backupPath, resolve(backupsRoot))) {
    throw new FailureError('backupOfOthers', { path: request.backupPath, server: server.name });
  }
  await checkFolderExists(backupsRoot, WAKE_MS);
  if (!(await withFolderTimeout(backupsRoot, () => exists(backupPath), WAKE_MS))) {
    throw new FailureError('backupNotThere', { path: request.backupPath });
  }
  const service = await getOrSpawnMcConnectionForServerId(server.id);
  await askService(service, 'POST /backups/check', { body: { backupPath, backupsRoot }, signal });
}

export async function stopServer(restore: Restore): Promise<void> {
  let reported: Promise<void> | undefined;
  await pauseServer(restore.server.id, (wasRunning) => {
    reported = restore.report({ stage: 'stopping', wasRunning });
  });
  await reported;
}

export async function restoreFiles(restore: Restore): Promise<void> {
  const { server, request, signal } = restore;
  await restore.report({ stage: 'restoring' });
  const replaceFolder = async () => {
    await stopWatchersAsync(server.id);
    try {
      await finishInterruptedRestore(server);
      const service = await getOrSpawnMcConnectionForServerId(server.id);
      throwIfAborted(signal);
      const { id: restoreId } = restore;
      const cancel = () =>
        askService(service, 'DELETE /backups/restore', { body: { restoreId } }).catch((error) =>
          console.error('[Restore] The restore was not cancelled:', error),
        );
      signal.addEventListener('abort', cancel, { once: true });
      const body = {
        restoreId,
        backupPath: resolve(request.backupPath),
        fullRestore: request.fullRestore,
        backupsRoot: backupsFolderOf(server),
        serverType: server.serverType,
      };
      const failure = await askService(service, 'POST /backups/restore', { body }).then(
        () => undefined,
        (error: Error) => error,
      );
      signal.removeEventListener('abort', cancel);
      await updateRecord(restore, failure);
    } finally {
      startWatchers(server.id).catch((error) =>
        console.error('[Restore] The files of the server are not watched:', error),
      );
    }
  };
  const whileStopped = async () => {
    if (isServerActive(server.id)) throw new FailureError('serverMustStop', { server: server.name });
    checkGetsNoContent(server); // may have begun while the server was stopping
    await inFolderWorkQueue(server, replaceFolder, 'restore');
  };
  await withFolderLock(server, whileStopped, 'serverBeingRestored');
  await restore.report({ isRestored: true, failure: restore.question });
}

/**
 * Updates the record after a restore. Throws the failure of the control service, unless the folder was replaced in spite
 * of it.
 */
async function updateRecord(restore: Restore, failure: Error | undefined): Promise<void> {
  const server = await findServerWithFolder(restore.server.id); // the record may have changed during the restore
  const leaveToNextStart = (error: unknown) => {
    console.error(
      `[Restore] The version and mods of ${server.name} were not updated and will be at its next start:`,
      error,
    );
    return undefined;
  };
  // Without an HTTP response, the service itself has ended.
  const hasDied = failure && ![failure, failure.cause].some((error) => error instanceof McServerHttpError);
  if (hasDied) await stopMcServerForDir(server.serverPath); // a new service finishes or undoes the restore
  const restored = await settleRestore(server).catch(leaveToNextStart);
  if (failure && restored?.restoreId !== restore.id) throw failure;
  restore.question =
    restored && (await followRestore(server, restored, { canAsk: false }).catch(leaveToNextStart));
}

export async function startAgain(restore: Restore): Promise<void> {
  let start: StartResult | undefined;
  if (restore.state.wasRunning && !application.isQuiting) {
    await restore.report({ stage: 'starting' });
    start = await startExistingServer(restore.server.id);
  }
  await restore.report({ stage: 'ended', start });
}
