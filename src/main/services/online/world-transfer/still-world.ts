import { constants } from 'node:fs';
import { copyFile, truncate } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { ParallelWork } from '#node/folders/parallel-work';
import { makeFolder } from '#node/paths';
import { type SavedLengths, savedLength } from '#shared/rules/saved-lengths';
import { askService, getMcConnectionForServerId } from '../../servers/control-service';

/** The service lets the game go on after a minute without a word. */
const RENEWAL_MS = 20_000;

export interface StillWorld {
  /** Copies files to another folder as the game has saved them, and answers those that are there. */
  readonly copy: (paths: readonly string[], to: string, signal: AbortSignal) => Promise<readonly string[]>;
}

const MOST_ATTEMPTS = 3;

/**
 * Does short work while a running game has saved its world and holds still, and does it again when the game has written
 * meanwhile, as it does when it stops. Without a game there is nothing to copy: what lies in the folder stays as it is.
 */
export async function whileWorldIsStill<Result>(
  serverId: string,
  work: (still: StillWorld | undefined) => Promise<Result>,
): Promise<Result> {
  for (let attempt = 1; attempt <= MOST_ATTEMPTS; attempt++) {
    const { result, wasStill } = await holdingStill(serverId, work);
    if (wasStill) return result;
  }
  throw new FailureError('worldKeepsChanging');
}

async function holdingStill<Result>(
  serverId: string,
  work: (still: StillWorld | undefined) => Promise<Result>,
): Promise<{ readonly result: Result; readonly wasStill: boolean }> {
  const service = await getMcConnectionForServerId(serverId);
  if (!service) return { result: await work(undefined), wasStill: true };
  const hold = () => askService(service, 'POST /backups/hold');
  const { isHeld, savedLengths } = await hold();
  if (!isHeld) return { result: await work(undefined), wasStill: true };
  const renewal = setInterval(() => void hold().catch(() => {}), RENEWAL_MS);
  // A service that does not hear this lets the game go on by itself.
  const release = () => askService(service, 'DELETE /backups/hold').catch(() => ({ wasStill: false }));
  try {
    const lengths = savedLengths && new Map(Object.entries(savedLengths));
    const result = await work({
      copy: (paths, to, signal) => copyAsSaved(service.serverPath, paths, to, lengths, signal),
    });
    clearInterval(renewal);
    return { result, ...(await release()) };
  } catch (error) {
    clearInterval(renewal);
    await release();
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
      await copyFile(join(from, path), target, constants.COPYFILE_FICLONE);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return; // plugins delete what they need no longer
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
