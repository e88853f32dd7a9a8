import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { abortable, Deadline, TimeoutError, throwIfAborted, timeLimit } from '../cancellation';
import { FailureError } from '../failure';
import { readGameText } from '../game-text';
import { canonicalPath } from '../paths';
import { SingleFlight } from '../single-flight';

/** How long a folder may take to respond. A disk in standby needs some seconds. */
const ANSWER_MS = 5000;
/** How long a drive with backups may take at first. Some disks sleep between two backups. */
export const WAKE_MS = 15_000;

/**
 * Pending requests by path. A request to a disconnected drive never ends and blocks one of the few threads for file
 * operations, so there is only one per path.
 */
const checks = new SingleFlight<string, void>();
const pendingPaths = new Set<string>();
/** Paths that have exceeded a caller's limit and still do not respond. */
const silentPaths = new Set<string>();

/** A folder after all of its parents. The first one on a silent drive stands for everything on that drive. */
function withParents(folder: string): readonly string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [...withParents(parent), folder];
}

const checkPath = (place: string): Promise<void> =>
  checks.run(place, async () => {
    pendingPaths.add(place);
    await stat(place).catch(() => {}); // a missing folder is a response too
    pendingPaths.delete(place);
    silentPaths.delete(place);
  });

/** Checks one path after another, and remembers the one that exceeds the limit. */
async function checkPaths(
  folderAndParents: readonly string[],
  folder: string,
  limitMs: number,
): Promise<void> {
  let place = '';
  const checkAll = async () => {
    for (place of folderAndParents) await checkPath(place);
  };
  await within(checkAll(), folder, limitMs).catch((error) => {
    if (pendingPaths.has(place)) silentPaths.add(place);
    throw error;
  });
}

function folderTimeoutError(folder: string): TimeoutError {
  const cause = new FailureError('folderSilent', { folder });
  return new TimeoutError(`${folder} does not answer`, { cause });
}

const within = <Value>(work: Promise<Value>, folder: string, limitMs: number): Promise<Value> =>
  abortable(work, timeLimit(limitMs)).catch((error) => {
    throw error?.name === 'TimeoutError' ? folderTimeoutError(folder) : error;
  });

/**
 * Runs short work in a folder that may be on a disconnected drive. Rejects with a `TimeoutError` after the limit, or
 * at once while the folder is known to be silent. The work then continues in the background.
 */
export async function withFolderTimeout<Value>(
  folder: string,
  work: () => Promise<Value>,
  limitMs: number = ANSWER_MS,
): Promise<Value> {
  const folderAndParents = withParents(resolve(folder));
  if (folderAndParents.some((place) => silentPaths.has(place))) throw folderTimeoutError(folder);
  await checkPaths(folderAndParents, folder, limitMs);
  return within(work(), folder, limitMs);
}

/**
 * Reads a text file that may be on a disconnected drive. Such a drive may still list its folders but return no files:
 * while one read is pending, no other is started.
 */
export async function readTextWithTimeout(path: string, limitMs: number = ANSWER_MS): Promise<string> {
  if (silentPaths.has(path)) throw folderTimeoutError(dirname(path));
  let reading: Promise<unknown> | undefined;
  const read = () => {
    const text = readGameText(path);
    reading = text.catch(() => {});
    return text;
  };
  try {
    return await withFolderTimeout(dirname(path), read, limitMs);
  } catch (error) {
    if (reading && error instanceof TimeoutError) {
      silentPaths.add(path);
      void reading.then(() => silentPaths.delete(path));
    }
    throw error;
  }
}

/** Begins the next step of long work, which then waits for this folder. Throws once the work was given up. */
export type BeginStep = (folder: string) => void;

/**
 * Runs long work in folders whose drives may stop responding. Rejects with a `TimeoutError` when a step exceeds the
 * limit. The work then ends at its next step; until then, its folder counts as silent.
 */
export async function withStepTimeout<Value>(
  folder: string,
  work: (beginStep: BeginStep) => Promise<Value>,
  limitMs: number,
): Promise<Value> {
  const deadline = new Deadline();
  let place = folder;
  const beginStep = (next: string) => {
    throwIfAborted(deadline.signal);
    place = next;
    deadline.setLimit(limitMs);
  };
  beginStep(folder);
  const running = work(beginStep);
  try {
    return await abortable(running, deadline.signal);
  } catch (error) {
    if (!deadline.hasTimedOut) throw error;
    const silent = resolve(place);
    silentPaths.add(silent);
    void running.catch(() => {}).finally(() => silentPaths.delete(silent));
    throw folderTimeoutError(place);
  } finally {
    deadline.end();
  }
}

/** Like `canonicalPath`, but returns the path unchanged when its folder does not respond. */
export const canonicalPathWithTimeout = (path: string): Promise<string> =>
  withFolderTimeout(path, () => canonicalPath(path), 2000).catch(() => {
    const written = resolve(path);
    return process.platform === 'linux' ? written : written.toLowerCase();
  });
