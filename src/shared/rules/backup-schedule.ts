import type { StoredServer } from '../types/server-record';

const SETTINGS = [
  'autoBackupEnabled',
  'backupFrequency',
  'customBackupIntervalValue',
  'customBackupIntervalUnit',
  'maxBackupsToKeep',
  'nextAutoBackup',
] as const satisfies readonly (keyof StoredServer)[];

/** The settings for automatic backups in a server's record. */
export type BackupSchedule = Pick<StoredServer, (typeof SETTINGS)[number]>;

export const DEFAULT_BACKUPS_TO_KEEP = 5;

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;
/** A century, because dates do not reach much further. */
const LONGEST_MS = 36_500 * DAY_MS;

const INTERVALS: Readonly<Record<string, number>> = {
  perminute: MINUTE_MS,
  hourly: HOUR_MS,
  every6hours: 6 * HOUR_MS,
  daily: DAY_MS,
  weekly: 7 * DAY_MS,
};
const UNITS: Readonly<Record<string, number>> = { minutes: MINUTE_MS, hours: HOUR_MS, days: DAY_MS };

export function backupIntervalMs(schedule: BackupSchedule): number {
  const {
    backupFrequency = 'daily',
    customBackupIntervalValue,
    customBackupIntervalUnit = 'hours',
  } = schedule;
  if (backupFrequency !== 'custom') return INTERVALS[backupFrequency] ?? DAY_MS;
  const value = Math.max(1, Number(customBackupIntervalValue) || 1);
  return Math.min(LONGEST_MS, value * (UNITS[customBackupIntervalUnit] ?? HOUR_MS));
}

const inOneInterval = (schedule: BackupSchedule, now: number, maxMs = LONGEST_MS): string =>
  new Date(now + Math.min(backupIntervalMs(schedule), maxMs)).toISOString();

/**
 * The time of the next backup, or undefined while the schedule is off. A time that is further away than one interval
 * was planned with a wrong clock and is corrected.
 */
export function nextAutoBackup(schedule: BackupSchedule, now: number): string | undefined {
  if (!schedule.autoBackupEnabled) return undefined;
  const planned = schedule.nextAutoBackup ?? '';
  const latest = inOneInterval(schedule, now);
  return Date.parse(planned) <= Date.parse(latest) ? planned : latest;
}

/** The values to store after a successful or failed backup. The next one follows after `maxMs` at the latest. */
export const afterAutoBackup = (schedule: BackupSchedule, now: number, maxMs?: number): BackupSchedule => ({
  nextAutoBackup: inOneInterval(schedule, now, maxMs),
});

const INTERVAL_SETTINGS = [
  'backupFrequency',
  'customBackupIntervalValue',
  'customBackupIntervalUnit',
] as const satisfies readonly (keyof BackupSchedule)[];

/** Applies the user's changes to a schedule. */
export function changeBackupSchedule(
  before: BackupSchedule,
  updates: BackupSchedule,
  { now, isRunning }: { readonly now: number; readonly isRunning: boolean },
): BackupSchedule {
  const given = Object.fromEntries(
    SETTINGS.flatMap((name) => (name in updates ? [[name, updates[name]]] : [])),
  );
  const changed: BackupSchedule = { ...before, ...given };
  const plan = (next: string | null | undefined) => ({ ...given, nextAutoBackup: next ?? null });

  const isOverdue = Date.parse(changed.nextAutoBackup ?? '') <= now;
  // An overdue backup is made at the server's next start, even if the schedule was off in between.
  if (!changed.autoBackupEnabled) return plan(isOverdue ? changed.nextAutoBackup : null);
  const hasOtherInterval = INTERVAL_SETTINGS.some((name) => name in given && given[name] !== before[name]);
  // A user who switches backups on while playing does not expect one immediately.
  const comesTooSoon = !before.autoBackupEnabled && isRunning && isOverdue;
  if (hasOtherInterval || comesTooSoon) return plan(inOneInterval(changed, now));
  return plan(nextAutoBackup(changed, now));
}
