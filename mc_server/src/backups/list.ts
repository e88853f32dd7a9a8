import { rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { backupsIn, describeBackup, hasDefaultName, isSoundBackup } from '#node/backup-files';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import { makeFolder } from '#node/paths';
import type { BackupInfo } from '#shared/types/control/backups';
import { config } from '../configuration';
import { checkedBackupPath, resolveBackupsDir } from './backup-paths';

/** An unreadable folder counts as empty; a folder that is not allowed for backups is an error. */
export async function listBackupArchives(backupsRoot?: unknown): Promise<readonly BackupInfo[]> {
  const folder = resolveBackupsDir(config().serverDir, backupsRoot);
  const list = async () => {
    if ((await folderState(folder)) === 'deleted') await makeFolder(folder);
    return backupsIn(folder);
  };
  try {
    return await withFolderTimeout(folder, list, WAKE_MS);
  } catch {
    return [];
  }
}

/**
 * Deletes the oldest automatic backups, but never `newBackup`. Backups that may mix two states of the world, or lack
 * it, are deleted first and never displace a sound one. Of the others, those from the future come first: the clock was
 * ahead when they were made.
 */
export async function pruneAutomaticBackups(
  backupsDir: string,
  keep: number,
  newBackup: string,
): Promise<void> {
  const backups = await backupsIn(backupsDir).catch(() => []);
  const automatic = backups.filter(({ type, name }) => type === 'automatic' && hasDefaultName(name));
  const now = Date.now();
  const oldestFirst = automatic
    .filter(({ path }) => path !== newBackup)
    .reverse()
    .sort((one, other) => Number(other.ts > now) - Number(one.ts > now));
  const unsound = oldestFirst.filter((backup) => !isSoundBackup(backup));
  const sound = isSoundBackup(await describeBackup(newBackup)) ? oldestFirst.filter(isSoundBackup) : [];
  const surplus = Math.max(0, automatic.length - keep);
  for (const { path } of [...unsound, ...sound].slice(0, surplus)) await rm(path).catch(() => {});
}

/** A missing file counts as deleted, unless its whole folder is missing, as on a disconnected drive. */
export async function deleteBackupArchive(backupPath: string, backupsRoot?: unknown): Promise<void> {
  const path = checkedBackupPath(config().serverDir, backupPath, backupsRoot);
  await checkFolderExists(dirname(path), WAKE_MS);
  await withFolderTimeout(dirname(path), () => rm(path, { force: true }), WAKE_MS);
}
