import { mkdir, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { backupsIn, hasDefaultName, isMixedBackup } from '#node/backup-files';
import { WAKE_MS, withFolderTimeout } from '#node/folders/folder-timeout';
import type { BackupInfo } from '#shared/types/control/backups';
import { config } from '../configuration';
import { findBackup, resolveBackupsDir } from './backup-paths';

/** An unreadable folder counts as empty; a folder that is not allowed for backups is an error. */
export async function listBackupArchives(backupsRoot?: unknown): Promise<readonly BackupInfo[]> {
  const folder = resolveBackupsDir(config().serverDir, backupsRoot);
  const list = async () => {
    await mkdir(folder).catch(() => {}); // never creates the server folder itself, whose drive may be disconnected
    return backupsIn(folder);
  };
  try {
    return await withFolderTimeout(folder, list, WAKE_MS);
  } catch {
    return [];
  }
}

/**
 * Deletes the oldest automatic backups, but never `newBackup`, even if the clock was changed. Backups that may mix
 * two states of the world are deleted first and never displace a sound one.
 */
export async function pruneAutomaticBackups(
  backupsDir: string,
  keep: number,
  newBackup: string,
): Promise<void> {
  const backups = await backupsIn(backupsDir).catch(() => []);
  const automatic = backups.filter(({ type, name }) => type === 'automatic' && hasDefaultName(name));
  const oldestFirst = automatic.filter(({ path }) => path !== newBackup).reverse();
  const mixed = oldestFirst.filter(({ isMixed }) => isMixed);
  const sound = isMixedBackup(newBackup) ? [] : oldestFirst.filter(({ isMixed }) => !isMixed);
  const surplus = Math.max(0, automatic.length - keep);
  for (const { path } of [...mixed, ...sound].slice(0, surplus)) await rm(path).catch(() => {});
}

export async function deleteBackupArchive(backupPath: string, backupsRoot?: unknown): Promise<void> {
  const path = await findBackup(config().serverDir, backupPath, backupsRoot);
  await withFolderTimeout(dirname(path), () => rm(path), WAKE_MS);
}
