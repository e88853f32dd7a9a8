import { rmdir, stat } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { codeOf, messageOf } from '../errors';
import { FailureError, withFullDriveName } from '../failure';
import { isWithin, makeFolder } from '../paths';
import { renameWhenFree } from '../safe-file';
import { copyTree } from './copy';
import { type FolderJournal, removeFolder } from './journal';
import { rewriteLinksForMove } from './links';

/** A copy may succeed where a move fails: on another disk, with files in use, or without space to record the move. */
const COPY_INSTEAD = new Set(['EXDEV', 'EPERM', 'EACCES', 'EBUSY', 'ENOSPC', 'EDQUOT']);

/** Identifies a folder independently of the spelling of its path. Undefined when it does not exist. */
async function identityOf(path: string): Promise<string | undefined> {
  const stats = await stat(path, { bigint: true }).catch(() => undefined);
  return stats && `${stats.dev}:${stats.ino}`;
}

export const missingSourceError = (folder: string): Error =>
  new Error(`Source path does not exist: ${folder}`, {
    cause: new FailureError('folderMissing', { folder }),
  });

/** Removes an empty folder. Throws for one with files, which belong to the user. */
export async function removeIfEmpty(folder: string): Promise<void> {
  try {
    await rmdir(folder);
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return;
    throw new FailureError('folderTaken', { folder }, { cause: error });
  }
}

/**
 * Moves a folder to an unused place. `store` records the new path as soon as the folder is there, and is told whether
 * it is a copy whose source still exists. After a failure, the source is complete and the target is removed. After an
 * interruption, the journal decides by the recorded path.
 */
export async function moveFolder<Value>(
  journal: FolderJournal,
  from: string,
  to: string,
  store: (isCopy: boolean) => Promise<Value>,
): Promise<Value> {
  const source = resolve(from);
  const target = resolve(to);
  if (source === target) return store(false);
  if (isWithin(target, source)) throw new FailureError('folderIntoItself');
  const identity = await identityOf(source);
  if (!identity) throw missingSourceError(source);
  // Many file systems ignore upper and lower case, so that a new spelling names the same folder.
  if (identity === (await identityOf(target))) return renameCase(source, target, store);
  await makeFolder(dirname(target));
  await removeIfEmpty(target);
  try {
    await rewriteLinksForMove(source, target);
    await journal.rename(source, target);
  } catch (error) {
    // The system names the file that it could not write, which the user does not know.
    if (codeOf(error) === 'EROFS')
      throw new FailureError('driveReadOnly', { path: source }, { cause: error });
    if (!COPY_INSTEAD.has(codeOf(error) ?? '')) throw error;
    return moveByCopy(journal, source, target, store);
  }
  const stored = await store(false).catch(async (error) => {
    await journal.renameBack(source, target).catch((error) => report(target, error));
    throw error;
  });
  await journal.finish(target);
  return stored;
}

async function renameCase<Value>(
  source: string,
  target: string,
  store: (isCopy: boolean) => Promise<Value>,
): Promise<Value> {
  await renameWhenFree(source, target);
  return store(false).catch(async (error) => {
    await renameWhenFree(target, source).catch((error) => report(target, error));
    throw error;
  });
}

async function moveByCopy<Value>(
  journal: FolderJournal,
  source: string,
  target: string,
  store: (isCopy: boolean) => Promise<Value>,
): Promise<Value> {
  let stored: Value;
  try {
    await journal.begin(target, 'move').catch(withFullDriveName(target));
    await copyTree(source, target, { outerLinks: 'keep', isNewTarget: true, isDurable: true }).catch(
      withFullDriveName(target),
    );
    await journal.markForRemoval(source);
    stored = await store(true);
  } catch (error) {
    await journal.finish(source).catch((error) => report(source, error));
    await journal.discard(target).catch((error) => report(target, error));
    throw error;
  }
  await journal.finish(target);
  // Files that cannot be deleted now are marked and deleted at the next start.
  await removeFolder(source)
    .then(() => journal.forget(source))
    .catch((error) => report(source, error));
  return stored;
}

const report = (folder: string, error: unknown) =>
  console.error(`[Files] Work on ${folder} was not finished:`, messageOf(error));
