import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { seconds } from '#node/durable';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { forEachFile } from './each-file';
import { isKnownFile } from './file-content';
import { isSameFile, type KnownFile, type KnownFiles, lookAt } from './local-world';

/** Gives a file its version. Every time that is compared later is written here. */
export const stamp = (path: string, ms: number): Promise<void> => utimes(path, seconds(ms), seconds(ms));

/**
 * Gives files the version under which the cloud has them, but only those that nobody has changed since they were read:
 * the others count as changed, and go with the next upload. Returns what has that version now.
 */
export async function stampUnchanged(
  folder: string,
  files: Iterable<readonly [path: string, file: KnownFile]>,
  ms: number,
): Promise<KnownFiles> {
  const stamped: Record<string, KnownFile> = {};
  await forEachFile(files, async ([path, file]) => {
    const found = await lookAt(folder, path);
    const isUnchanged =
      found !== undefined &&
      (file.content === undefined ? isSameFile(found, file) : await isKnownFile(folder, path, found, file));
    // Saved in that very millisecond, a changed file would look like the one that was sent.
    if (!isUnchanged && found?.ms !== ms) return;
    await stamp(join(folder, path), isUnchanged ? ms : ms + 1).catch((error) => {
      if (codeOf(error) !== 'ENOENT') console.warn(`[Files] ${path} keeps its time:`, messageOf(error));
    });
    const now = isUnchanged ? await lookAt(folder, path) : undefined;
    if (now?.ms === ms) stamped[path] = { ...now, content: file.content };
  });
  return stamped;
}

/** Some drives round the times of files, and every file would look changed there. Asked before a folder is shared. */
export async function checkTimesAreKept(folder: string): Promise<void> {
  const place = await mkdtemp(join(folder, '.vezorivarive-times-')).catch((cause) => {
    throw codeOf(cause) === 'ENOENT' ? new FailureError('folderMissing', { folder }, { cause }) : cause;
  });
  try {
    await writeFile(join(place, 'file'), '');
    const ms = Date.UTC(2025, 0, 1, 0, 0, 1, 237);
    await stamp(join(place, 'file'), ms);
    if ((await lookAt(place, 'file'))?.ms !== ms) throw new FailureError('driveRoundsTimes', { folder });
  } finally {
    await rm(place, { recursive: true, force: true });
  }
}
