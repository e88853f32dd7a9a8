import { readdir, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { BackupInfo, BackupType } from '#shared/types/control/backups';

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];

export function formatBackupSize(bytes: number): string {
  let size = bytes;
  let unit = 0;
  for (; size >= 1024 && unit < UNITS.length - 1; unit++) size /= 1024;
  return `${Math.round(size * 10) / 10} ${UNITS[unit]}`;
}

/** All backups without "automatic" in their names were made or added by the user. */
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
    ...(name.endsWith(MIXED_SUFFIX) && { isMixed: true as const }),
    ...(name.endsWith(WORLDLESS_SUFFIX) && { isWorldless: true as const }),
  };
}

/** Whether a backup holds one state of the world. */
export const isSoundBackup = ({ isMixed, isWorldless }: BackupInfo): boolean => !isMixed && !isWorldless;

/**
 * Lists the linked folders that a restore is changing, so that an interrupted restore can be finished. Excluded from
 * backups.
 */
export const RESTORED_LINKS = '.mc_server-restored-links.json';

/**
 * Arrives with the folder of a restored backup and names its content, until the host has updated the server's record.
 * Excluded from backups and uploads.
 */
export const RESTORED_CONTENT = '.mc_server-restored-content.json';

/** Marks a backup during which the game has saved, so that it may mix two states of the world. */
const MIXED_SUFFIX = '-saved-meanwhile.zip';
/** Marks a backup without the world, which lies outside the server's folder. */
const WORLDLESS_SUFFIX = '-without-world.zip';

export function nameOfBackup(
  at: Date,
  type: BackupType,
  { isMixed, isWorldless }: Pick<BackupInfo, 'isMixed' | 'isWorldless'> = {},
): string {
  const name = `backup-${at.toISOString().replace(/[:.]/g, '-')}-${type}`;
  return name + (isWorldless ? WORLDLESS_SUFFIX : isMixed ? MIXED_SUFFIX : '.zip');
}

/** Whether the application has created the name. Backups that the user has renamed are never deleted automatically. */
export const hasDefaultName = (name: string): boolean =>
  /^backup-[\dTZ-]+-(?:manual|automatic)(?:-saved-meanwhile|-without-world)?\.zip$/.test(name);

/** An archive that is being written or was left unfinished by a crash. */
export const isUnfinishedBackup = (name: string): boolean =>
  name.startsWith('temp-') && hasDefaultName(name.slice('temp-'.length));

/** The newest first, without unreadable files. */
export async function backupsIn(folder: string): Promise<readonly BackupInfo[]> {
  const names = (await readdir(folder)).filter((name) => name.endsWith('.zip') && !isUnfinishedBackup(name));
  const backups = await Promise.all(
    names.map((name) => describeBackup(join(folder, name)).catch(() => undefined)),
  );
  return backups.filter((backup) => backup !== undefined).sort((a, b) => b.ts - a.ts);
}
