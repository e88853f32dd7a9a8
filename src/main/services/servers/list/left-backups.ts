import { readdir, rm, rmdir, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { exists } from '#node/paths';
import { renameWhenFree, replaceWithCopy } from '#node/safe-file';

/**
 * Moves backups into a folder that already has others of the same server. Returns false if the old folder still has files,
 * for example others with the same names. May be repeated after an interruption.
 */
export async function joinBackups(from: string, to: string): Promise<boolean> {
  for (const name of await readdir(from)) {
    const isBackup = name.endsWith('.zip') && !(await exists(join(to, name)));
    if (isBackup) await moveFile(join(from, name), join(to, name));
  }
  return rmdir(from).then(
    () => true,
    () => false,
  );
}

async function moveFile(from: string, to: string): Promise<void> {
  try {
    await renameWhenFree(from, to);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error;
    const { atime, mtime } = await stat(from);
    await replaceWithCopy(to, from);
    await utimes(to, atime, mtime); // the time of the backup
    await rm(from);
  }
}
