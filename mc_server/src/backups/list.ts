import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { BackupInfo, BackupType } from '#shared/types/control/backups';
import { config } from '../configuration';
import { findBackup, resolveBackupsDir } from './places';

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

export function formatBackupSize(bytes: number): string {
  let size = bytes;
  let unit = 0;
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024;
  return `${Math.round(size * 10) / 10} ${UNITS[unit]}`;
}

/** Whatever does not say that it was made by itself was made, or put there, by the user. */
const typeOf = (name: string): BackupType =>
  /backup-.*-(manual|automatic)(?:-[\w.-]+)?\.zip$/.exec(name)?.[1] === 'automatic' ? 'automatic' : 'manual';

export async function describeBackup(path: string): Promise<BackupInfo> {
  const { size, mtime, mtimeMs } = await stat(path);
  const name = basename(path);
  const ts = Math.floor(mtimeMs);
  return {
    id: `backup-${name}-${ts}`,
    name,
    timestamp: mtime.toLocaleString(),
    ts,
    size: formatBackupSize(size),
    type: typeOf(name),
    path,
  };
}

/** Newest first. Files that cannot be read are left out. */
async function backupsIn(folder: string): Promise<BackupInfo[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.zip') && !name.startsWith('temp-'));
  const found = await Promise.all(
    names.map((name) => describeBackup(join(folder, name)).catch(() => undefined)),
  );
  return found.filter((backup) => backup !== undefined).sort((a, b) => b.ts - a.ts);
}

/** A folder that cannot be read holds none; one that must not hold any is a failure. */
export async function listBackupArchives(backupsRoot?: unknown): Promise<readonly BackupInfo[]> {
  const folder = resolveBackupsDir(config().serverDir, backupsRoot);
  try {
    await mkdir(folder, { recursive: true });
    return await backupsIn(folder);
  } catch {
    return [];
  }
}

/** Deletes the oldest automatic backups, and never the one just made, whatever the clock said to the others. */
export async function pruneAutomaticBackups(backupsDir: string, keep: number, made: string): Promise<void> {
  const backups = await backupsIn(backupsDir).catch(() => []);
  const automatic = backups.filter(({ type }) => type === 'automatic');
  const older = automatic.filter(({ path }) => path !== made);
  const kept = keep - (automatic.length - older.length);
  for (const { path } of older.slice(Math.max(0, kept))) await rm(path).catch(() => {});
}

export async function deleteBackupArchive(backupPath: string, backupsRoot?: unknown): Promise<void> {
  await rm(await findBackup(config().serverDir, backupPath, backupsRoot));
}
