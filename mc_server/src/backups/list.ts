import { mkdir, rm } from 'node:fs/promises';
import { backupsIn, isMixedBackup, isNamedAsMade } from '#node/backup-files';
import type { BackupInfo } from '#shared/types/control/backups';
import { config } from '../configuration';
import { findBackup, resolveBackupsDir } from './places';

/** A folder that cannot be read holds none; one that must not hold any is a failure. */
export async function listBackupArchives(backupsRoot?: unknown): Promise<readonly BackupInfo[]> {
  const folder = resolveBackupsDir(config().serverDir, backupsRoot);
  try {
    await mkdir(folder).catch(() => {}); // never with the server's own, which may be away
    return await backupsIn(folder);
  } catch {
    return [];
  }
}

/**
 * Deletes the oldest automatic backups, and never the one just made, whatever the clock said to the others. Those that may
 * mix two states of the world go first, and push out no sound one.
 */
export async function pruneAutomaticBackups(backupsDir: string, keep: number, made: string): Promise<void> {
  const backups = await backupsIn(backupsDir).catch(() => []);
  const automatic = backups.filter(({ type, name }) => type === 'automatic' && isNamedAsMade(name));
  const oldestFirst = automatic.filter(({ path }) => path !== made).reverse();
  const mixed = oldestFirst.filter(({ isMixed }) => isMixed);
  const sound = isMixedBackup(made) ? [] : oldestFirst.filter(({ isMixed }) => !isMixed);
  const surplus = Math.max(0, automatic.length - keep);
  for (const { path } of [...mixed, ...sound].slice(0, surplus)) await rm(path).catch(() => {});
}

export async function deleteBackupArchive(backupPath: string, backupsRoot?: unknown): Promise<void> {
  await rm(await findBackup(config().serverDir, backupPath, backupsRoot));
}
