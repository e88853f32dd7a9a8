import { stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import { isWithin } from '#node/paths';

/** The backup folder of a server: its own `backups`, or a folder that the user has chosen. */
export function resolveBackupsDir(serverDir: string, backupsRoot?: unknown): string {
  const server = resolve(serverDir);
  const usual = join(server, 'backups');
  if (typeof backupsRoot !== 'string' || backupsRoot.trim() === '') return usual;
  const chosen = resolve(backupsRoot.trim());
  if (chosen !== usual && isWithin(chosen, server)) {
    throw new Error(
      'Invalid backupsRoot: use the default server/backups directory or a folder outside the server directory',
    );
  }
  return chosen;
}

/** Returns the whole path of an archive. Throws unless it lies in the backup folder. */
export function checkedBackupPath(serverDir: string, backupPath: string, backupsRoot?: unknown): string {
  const path = resolve(backupPath);
  if (!/\.zip$/i.test(backupPath)) throw new Error('Backup path must be a .zip file');
  if (!isWithin(path, resolveBackupsDir(serverDir, backupsRoot))) {
    throw new Error('Backup file is not under the configured backups directory');
  }
  return path;
}

/** Returns the archive that a request names. Throws when the file does not exist. */
export async function findBackup(
  serverDir: string,
  backupPath: string,
  backupsRoot?: unknown,
): Promise<string> {
  const path = checkedBackupPath(serverDir, backupPath, backupsRoot);
  const stats = await withFolderTimeout(dirname(path), () => stat(path), WAKE_MS);
  if (!stats.isFile()) throw new Error(`${path} is no file`);
  return path;
}
