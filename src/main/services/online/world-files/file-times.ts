import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { seconds } from '#node/durable';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { hasKnownContent } from './file-content';
import { forEachFile } from './for-each-file';
import { isSameFile, type KnownFile, type KnownFiles, statLocalFile } from './local-world';

/** Sets the modification time of a file, which is its version. */
export const stamp = (path: string, ms: number): Promise<void> => utimes(path, seconds(ms), seconds(ms));

/**
 * Gives uploaded files the version that the cloud has. Files that changed since they were read keep another time, and the
 * next upload sends them. Returns the files that have this version now.
 */
export async function stampUnchanged(
  folder: string,
  files: Iterable<readonly [path: string, file: KnownFile]>,
  ms: number,
): Promise<KnownFiles> {
  const stamped: Record<string, KnownFile> = {};
  await forEachFile(files, async ([path, file]) => {
    const localFile = await statLocalFile(folder, path);
    // An interrupted attempt may have given the file its new time already.
    const before = localFile?.ms === ms ? { ...localFile, ms: file.ms } : localFile;
    const isUnchanged =
      before !== undefined &&
      (file.content === undefined
        ? isSameFile(before, file)
        : await hasKnownContent(folder, path, before, file));
    // A changed file saved in exactly this millisecond would look like the uploaded one.
    if (!isUnchanged && localFile?.ms !== ms) return;
    await stamp(join(folder, path), isUnchanged ? ms : ms + 1).catch((error) => {
      if (codeOf(error) !== 'ENOENT')
        console.warn(`[Files] ${path} keeps its old modification time:`, messageOf(error));
    });
    const now = isUnchanged ? await statLocalFile(folder, path) : undefined;
    if (now?.ms === ms) stamped[path] = { ...now, content: file.content };
  });
  return stamped;
}

/** Fails for a drive that rounds modification times, because every file would look changed there. */
export async function checkTimesAreKept(folder: string): Promise<void> {
  const place = await mkdtemp(join(folder, '.vezorivarive-times-')).catch((cause) => {
    throw codeOf(cause) === 'ENOENT' ? new FailureError('folderMissing', { folder }, { cause }) : cause;
  });
  try {
    await writeFile(join(place, 'file'), '');
    const ms = Date.UTC(2025, 0, 1, 0, 0, 1, 237);
    await stamp(join(place, 'file'), ms);
    if ((await statLocalFile(place, 'file'))?.ms !== ms)
      throw new FailureError('driveRoundsTimes', { folder });
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}
