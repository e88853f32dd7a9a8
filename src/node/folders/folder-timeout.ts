import { stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { abortable, Deadline, TimeoutError, throwIfAborted } from '../cancellation';
import { FailureError } from '../failure';
import { readGameText } from '../game-text';
import { canonicalPath } from '../paths';

/** How long a folder may take to respond. A disk in standby needs some seconds. */
const ANSWER_MS = 5000;
/** How long a drive with backups may take at first. Some disks sleep between two backups. */
export const WAKE_MS = 15_000;

interface PendingRequest {
  /** On the clock of `performance`. */
  readonly since: number;
  readonly answer: Promise<unknown>;
}

/**
 * Requests that have not been answered, by path. A request to a disconnected drive never ends and blocks one of the few
 * threads for file operations, so there is only one per path.
 */
const pendingRequests = new Map<string, PendingRequest>();

/** Never rejects: a missing file is an answer too. */
function followRequest(path: string, work: Promise<unknown>, since = performance.now()): PendingRequest {
  const answer = work
    .catch(() => {})
    .finally(() => {
      if (pendingRequests.get(path) === request) pendingRequests.delete(path);
    });
  const request = { since, answer };
  pendingRequests.set(path, request);
  return request;
}

/** A folder after all of its parents. The first one on a silent drive stands for everything on that drive. */
function withParents(folder: string): readonly string[] {
  const parent = dirname(folder);
  return parent === folder ? [folder] : [...withParents(parent), folder];
}

function folderTimeoutError(folder: string): TimeoutError {
  const cause = new FailureError('folderSilent', { folder });
  return new TimeoutError(`${folder} does not answer`, { cause });
}

function within<Value>(work: Promise<Value>, folder: string, limitMs: number): Promise<Value> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_resolve, reject) => {
    const giveUp = () => reject(folderTimeoutError(folder));
    // On a busy computer, the answer may have arrived in the meantime. It is read before this callback runs.
    timer = setTimeout(() => setImmediate(() => setImmediate(giveUp)), Math.max(limitMs, 0));
  });
  return Promise.race([work, limit]).finally(() => clearTimeout(timer));
}

/** The limit counts from the beginning of the request, which another caller may have sent. */
const waitForAnswer = ({ since, answer }: PendingRequest, folder: string, limitMs: number) =>
  within(answer, folder, since + limitMs - performance.now());

/**
 * Runs short work in a folder that may be on a disconnected drive. Rejects with a `TimeoutError` after the limit, or
 * earlier if the drive has been silent for so long already. The work then continues in the background.
 */
export async function withFolderTimeout<Value>(
  folder: string,
  work: () => Promise<Value>,
  limitMs: number = ANSWER_MS,
): Promise<Value> {
  for (const place of withParents(resolve(folder))) {
    const request = pendingRequests.get(place) ?? followRequest(place, stat(place));
    await waitForAnswer(request, folder, limitMs);
  }
  return within(work(), folder, limitMs);
}

/**
 * Reads a text file that may be on a disconnected drive. Such a drive may still list its folders but return no files:
 * while one read is pending, no other is started.
 */
export async function readTextWithTimeout(path: string, limitMs: number = ANSWER_MS): Promise<string> {
  const folder = dirname(path);
  const earlier = pendingRequests.get(path);
  if (earlier) await waitForAnswer(earlier, folder, limitMs);
  const read = () => {
    const text = readGameText(path);
    followRequest(path, text);
    return text;
  };
  return withFolderTimeout(folder, read, limitMs);
}

/** Begins the next step of long work, which then waits for this folder. Throws once the work was given up. */
export type BeginStep = (folder: string) => void;

/**
 * Runs long work in folders whose drives may stop responding. Rejects with a `TimeoutError` when a step exceeds the
 * limit. The work then ends at its next step; until then, its folder has not answered.
 */
export async function withStepTimeout<Value>(
  folder: string,
  work: (beginStep: BeginStep) => Promise<Value>,
  limitMs: number,
): Promise<Value> {
  const deadline = new Deadline();
  let place = folder;
  let since = performance.now();
  const beginStep = (next: string) => {
    throwIfAborted(deadline.signal);
    place = next;
    since = performance.now();
    deadline.setLimit(limitMs);
  };
  beginStep(folder);
  const running = work(beginStep);
  try {
    return await abortable(running, deadline.signal);
  } catch (error) {
    if (!deadline.hasTimedOut) throw error;
    followRequest(resolve(place), running, since);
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
