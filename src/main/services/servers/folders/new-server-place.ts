import { mkdtemp, rmdir, stat, statfs } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { folderState } from '#node/folders/folder-state';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import type { ForbiddenFolderReason } from '#shared/rules/forbidden-folders';
import { serverKindOf } from '#shared/rules/server-kinds';
import { isReadableForJava } from '#shared/rules/server-names';
import type { Failure, FailureCode } from '#shared/texts/failures';

/** Enough for a small server with a new world. */
const MIN_FREE_MB = 1024;

const FAILURE_CODES: { readonly [Reason in ForbiddenFolderReason]?: FailureCode } = {
  cloudSyncedFolder: 'folderInCloud',
  pathWithSpaces: 'folderWithSpaces',
};

/** The failure for a forbidden server folder. */
export const forbiddenFolderFailure = (folder: string, reason: ForbiddenFolderReason): Failure =>
  ({ code: FAILURE_CODES[reason] ?? 'folderOfOthers', values: { folder } }) as Failure;

/** The folder itself, or its nearest existing parent. */
async function nearestFolder(path: string): Promise<string> {
  const parent = dirname(path);
  const isThere = await stat(path).then(
    () => true,
    (error) => codeOf(error) !== 'ENOENT',
  );
  return isThere || parent === path ? path : nearestFolder(parent);
}

/** Error codes for folders without write access, including special ones such as "/proc". */
const NO_WRITE_ACCESS_CODES: readonly unknown[] = ['EACCES', 'EPERM', 'ENOENT', 'ENOTDIR'];

/** Throws if the path of a folder contains characters with which servers of this type do not run. */
export function checkPathForServer(folder: string, serverType?: string): void {
  if (!isReadableForJava(folder)) throw new FailureError('folderNotForJava', { folder });
  if (serverKindOf(serverType)?.runsIn?.(folder) === false) {
    throw new FailureError('folderNotForPaper', { folder });
  }
}

/** Throws if a new server cannot be created in a folder: without write access or space, or on an unresponsive drive. */
export async function checkPlaceForServer(folder: string, serverType?: string): Promise<void> {
  checkPathForServer(folder, serverType);
  try {
    await withFolderTimeout(folder, async () => {
      const place = await nearestFolder(folder);
      await rmdir(await mkdtemp(join(place, '.vezorivarive-')));
      const { bavail, bsize } = await statfs(place);
      const freeMb = Math.floor((bavail * bsize) / 1024 ** 2);
      if (freeMb < MIN_FREE_MB) {
        throw new FailureError('folderWithoutRoom', { folder, free: freeMb, needed: MIN_FREE_MB });
      }
    });
  } catch (error) {
    if (error instanceof TimeoutError) throw new FailureError('folderSilent', { folder });
    if (NO_WRITE_ACCESS_CODES.includes(codeOf(error))) {
      const isAway = (await folderState(folder)) === 'away';
      throw new FailureError(isAway ? 'folderMissing' : 'folderNotWritable', { folder }, { cause: error });
    }
    throw error;
  }
}
