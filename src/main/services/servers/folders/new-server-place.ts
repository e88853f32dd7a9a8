import { mkdtemp, rmdir, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { inAnsweringFolder } from '#node/folders/answering';
import type { ForbiddenFolderReason } from '#shared/rules/forbidden-folders';
import { isReadableForJava } from '#shared/rules/server-names';
import type { Failure, FailureCode } from '#shared/texts/failures';

/** A small server with a new world. Mods and years of play need more. */
const LEAST_FREE_MB = 1024;

const KINDS_OF_PLACE: { readonly [Reason in ForbiddenFolderReason]?: FailureCode } = {
  cloudSyncedFolder: 'folderInCloud',
  pathWithSpaces: 'folderWithSpaces',
};

/** Why servers must not live in a folder, whoever may write there. */
export const forbiddenFolderFailure = (folder: string, reason: ForbiddenFolderReason): Failure =>
  ({ code: KINDS_OF_PLACE[reason] ?? 'folderOfOthers', values: { folder } }) as Failure;

/** The folder itself or the nearest one above it that exists: there the missing ones will be made. */
async function nearestFolder(path: string): Promise<string> {
  const parent = dirname(path);
  const isThere = await stat(path).then(
    () => true,
    (error) => codeOf(error) !== 'ENOENT',
  );
  return isThere || parent === path ? path : nearestFolder(parent);
}

/** What the system says where it makes no folder. Some places take none from anybody, such as "/proc". */
const REFUSALS: readonly unknown[] = ['EACCES', 'EPERM', 'ENOENT', 'ENOTDIR'];

/** Fails when a new server cannot be made under a folder: for want of rights, of room, or of an answer. */
export async function checkPlaceForServer(folder: string): Promise<void> {
  if (!isReadableForJava(folder)) throw new FailureError('folderNotForJava', { folder });
  try {
    await inAnsweringFolder(folder, async () => {
      const place = await nearestFolder(folder);
      await rmdir(await mkdtemp(join(place, '.vezorivarive-')));
      const { bavail, bsize } = await statfs(place);
      const freeMb = Math.floor((bavail * bsize) / 1024 ** 2);
      if (freeMb < LEAST_FREE_MB) {
        throw new FailureError('folderWithoutRoom', { folder, free: freeMb, needed: LEAST_FREE_MB });
      }
    });
  } catch (error) {
    if (error instanceof TimeoutError) throw new FailureError('folderSilent', { folder });
    if (REFUSALS.includes(codeOf(error))) {
      throw new FailureError('folderNotWritable', { folder }, { cause: error });
    }
    throw error;
  }
}
