import { describeBackup } from '#node/backup-files';
import { withFullDriveName } from '#node/failure';
import { WAKE_MS, withFolderTimeout, withStepTimeout } from '#node/folders/folder-timeout';
import { checkWorldsAreFree } from '#node/open-worlds';
import type { BackupInfo, BackupRequest } from '#shared/types/control/backups';
import { config } from '../configuration';
import { isGameInBackground, isServerRunning } from '../game';
import {
  type ArchiveOptions,
  createBackupArchive,
  prepareBackupsFolder,
  removeUnfinishedBackups,
} from './archive';
import { resolveBackupsDir } from './backup-paths';
import { pruneAutomaticBackups } from './list';
import { askSavedLengths, flushWorldForBackup, resumeAutosaveAfterBackup } from './save-barrier';
import { trace } from './trace';
import { waitForStop, worldWriteSignal } from './world-writes';

let isUnderWay = false;

/** Only one backup or restore runs at a time; a second one is refused. */
export async function runExclusively<Result>(work: () => Promise<Result>): Promise<Result> {
  if (isUnderWay) throw new Error('Backup already running');
  isUnderWay = true;
  try {
    return await work();
  } finally {
    isUnderWay = false;
  }
}

export interface FinishedBackup {
  readonly backup: BackupInfo;
  /** Files that are missing in the backup, because a running program has locked them. */
  readonly locked: readonly string[];
}

export async function createBackup(request: BackupRequest): Promise<FinishedBackup> {
  const { serverDir } = config();
  const type = request.type === 'automatic' ? 'automatic' : 'manual';
  const limit = Number(request.maxBackupsToKeep ?? 5);
  const keep = Number.isNaN(limit) ? 5 : Math.max(1, Math.floor(limit));
  const backupsDir = resolveBackupsDir(serverDir, request.backupsRoot);
  return runExclusively(async () => {
    trace('createBackup start', { type, maxBackupsToKeep: keep, backupsDir, serverDir });
    const prepare = async () => {
      await prepareBackupsFolder(backupsDir).catch(withFullDriveName(backupsDir));
      if (!request.isFolderShared) await removeUnfinishedBackups(backupsDir);
    };
    await withFolderTimeout(backupsDir, prepare, WAKE_MS);
    const { content } = request;
    const archive = (options: PausedWorld) =>
      withStepTimeout(
        backupsDir,
        (beginStep) =>
          createBackupArchive(type, serverDir, backupsDir, { ...options, content, beginStep }).catch(
            withFullDriveName(backupsDir),
          ),
        STEP_MS,
      );
    const { path, locked } = await archivePausedWorld(request.skipSaveBarrier === true, archive);
    const finish = async () => {
      await pruneAutomaticBackups(backupsDir, keep, path);
      return { backup: await describeBackup(path), locked };
    };
    return withStepTimeout(backupsDir, finish, STEP_MS);
  });
}

/** How long a backup, and a game that waits for it, may wait for a single access to a drive. */
const STEP_MS = 60_000;
const MOST_ATTEMPTS = 3;

type PausedWorld = Pick<ArchiveOptions, 'savedLengths' | 'signal' | 'mayMixStates'>;

/**
 * Archives the world while a running game pauses its saves, and starts again when the game writes meanwhile. The last
 * attempt is always finished: a backup that may mix two states is better than none.
 */
async function archivePausedWorld<Archive>(
  callerHoldsGame: boolean,
  archive: (options: PausedWorld) => Promise<Archive>,
): Promise<Archive> {
  for (let attempt = 1; ; attempt++) {
    await waitForStop();
    const isHeldByCaller = callerHoldsGame && attempt === 1; // the caller has paused only the game of the first attempt
    const isHeld = isServerRunning() && !isHeldByCaller;
    const signal = worldWriteSignal();
    try {
      if (!isServerRunning()) await checkWorldsAreFree(config().serverDir);
      const savedLengths = isHeld ? await flushWorldForBackup() : await askSavedLengths();
      // A game in the background cannot pause its saves, so the archive counts as mixed from the beginning.
      if (isGameInBackground()) return await archive({ signal: AbortSignal.abort(), mayMixStates: true });
      return await archive({ savedLengths, signal, mayMixStates: attempt === MOST_ATTEMPTS });
    } catch (error) {
      if (!signal.aborted || attempt === MOST_ATTEMPTS) throw error;
      trace('the game has written to its world: restarting the archive');
    } finally {
      if (isHeld) resumeAutosaveAfterBackup();
    }
  }
}
