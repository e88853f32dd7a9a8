import { constants } from 'node:fs';
import { copyFile, truncate } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { ParallelWork } from '#node/folders/parallel-work';
import { makeFolder } from '#node/paths';
import { whenFree } from '#node/safe-file';
import { type SavedLengths, savedLength } from '#shared/rules/saved-lengths';
import { askService, getMcConnectionForServerId } from '../../servers/control-service';

/** The control service resumes the game after a minute without a renewal. */
const RENEWAL_MS = 20_000;

interface PausedWorld {
  /** Copies the saved state of files to another folder. Returns the copied paths, without files deleted meanwhile. */
  readonly copy: (paths: readonly string[], to: string, signal: AbortSignal) => Promise<readonly string[]>;
}

const MAX_ATTEMPTS = 3;

/**
 * Runs short work while a running game has saved its world and pauses writing. Repeats the work when the game has written
 * anyway, as it does when it stops. Without a running game, `work` gets undefined and can use the folder directly.
 */
export async function withPausedWorld<Result>(
  serverId: string,
  work: (paused: PausedWorld | undefined) => Promise<Result>,
): Promise<Result> {
  for (let attempt = 1; attempt <= MAX_ATTEMPTS; attempt++) {
    const { result, wasStill } = await tryWithPausedWorld(serverId, work);
    if (wasStill) return result;
  }
  throw new FailureError('worldKeepsChanging');
}

/** `wasStill`: the game has written nothing during the work. */
async function tryWithPausedWorld<Result>(
  serverId: string,
  work: (paused: PausedWorld | undefined) => Promise<Result>,
): Promise<{ readonly result: Result; readonly wasStill: boolean }> {
  const service = await getMcConnectionForServerId(serverId);
  if (!service) return { result: await work(undefined), wasStill: true };
  const pauseGame = () => askService(service, 'POST /backups/hold');
  const { isHeld, savedLengths } = await pauseGame();
  if (!isHeld) return { result: await work(undefined), wasStill: true };
  // The game saves again while its folder does not respond and the work cannot continue.
  const renewPause = () => withFolderTimeout(service.serverPath, pauseGame, RENEWAL_MS).catch(() => {});
  const renewal = setInterval(renewPause, RENEWAL_MS);
  // If this request fails, the control service resumes the game by itself.
  const resumeGame = () => askService(service, 'DELETE /backups/hold').catch(() => ({ wasStill: false }));
  try {
    const lengths = savedLengths && new Map(Object.entries(savedLengths));
    const result = await work({
      copy: (paths, to, signal) => copyAsSaved(service.serverPath, paths, to, lengths, signal),
    });
    clearInterval(renewal);
    return { result, ...(await resumeGame()) };
  } catch (error) {
    clearInterval(renewal);
    await resumeGame();
    throw error;
  }
}

async function copyAsSaved(
  from: string,
  paths: readonly string[],
  to: string,
  lengths: SavedLengths | undefined,
  signal: AbortSignal,
): Promise<readonly string[]> {
  const copied: string[] = [];
  const files = new ParallelWork();
  const copy = async (path: string, target: string, length: number) => {
    try {
      await whenFree(() => copyFile(join(from, path), target, constants.COPYFILE_FICLONE));
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return; // plugins may delete files at any time
      throw error;
    }
    if (length !== Number.POSITIVE_INFINITY) await truncate(target, length);
    copied.push(path);
  };
  const copyAll = async () => {
    const folders = new Set<string>();
    for (const path of paths) {
      throwIfAborted(signal);
      const length = savedLength(path, lengths);
      if (length === undefined) continue;
      const target = join(to, path);
      if (!folders.has(dirname(target))) await makeFolder(dirname(target));
      folders.add(dirname(target));
      const isWhole = length === Number.POSITIVE_INFINITY;
      await files.begin(
        () => copy(path, target, length),
        isWhole ? { kind: 'copy', from: join(from, path), to: target, isWritable: false } : undefined,
        () => void copied.push(path),
      );
    }
  };
  await copyAll().finally(() => files.end());
  return copied;
}
