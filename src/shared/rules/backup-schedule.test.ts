/*
 * Checks how the backup schedule turns stored settings into an interval, a next time and the
 * values to store after a change. All times are offsets in hours from one fixed moment that is
 * passed in as the current time, so the results do not depend on the clock. The tables cover
 * damaged settings, overdue plans and plans too far ahead, and the difference between a running
 * and a stopped server.
 */
import { expect, test } from 'vitest';
import {
  afterAutoBackup,
  type BackupSchedule,
  backupIntervalMs,
  changeBackupSchedule,
  nextAutoBackup,
} from './backup-schedule';

const HOUR = 3_600_000;
const NOW = Date.UTC(2026, 4, 10, 12);
/**
 * Gives the same text format as the rules do, so times can be compared as strings.
 */
const at = (hours: number) => new Date(NOW + hours * HOUR).toISOString();
/**
 * The cast lets through values of a wrong type, as a damaged record may hold.
 */
const custom = (value: unknown, unit?: string) =>
  ({
    backupFrequency: 'custom',
    customBackupIntervalValue: value,
    customBackupIntervalUnit: unit,
  }) as BackupSchedule;

// Unknown frequencies count as daily. Custom values that are zero or no number become 1, and
// smaller ones are raised to 1, so -3 minutes is one minute. The last row hits the cap of 36,500
// days, which is 876,000 hours.
test.each<[schedule: BackupSchedule, hours: number]>([
  [{ backupFrequency: 'perminute' }, 1 / 60],
  [{ backupFrequency: 'every6hours' }, 6],
  [{ backupFrequency: 'weekly' }, 168],
  [{}, 24],
  [{ backupFrequency: 'yearly' } as object, 24],
  [custom(0, 'days'), 24],
  [custom(0.5, 'hours'), 1],
  [custom(-3, 'minutes'), 1 / 60],
  [custom('often', 'hours'), 1],
  [custom(1.5, 'hours'), 1.5],
  [custom(30, 'days'), 720],
  [custom(2), 2],
  [custom(1e200, 'days'), 876_000],
])('the interval of %o', (schedule, hours) => expect(backupIntervalMs(schedule)).toBe(hours * HOUR));

const hourly: BackupSchedule = { autoBackupEnabled: true, backupFrequency: 'hourly' };

// A missed time is returned unchanged, however old. A plan 50,000 hours ahead exceeds the hourly
// interval and is cut to one hour from now.
test.each<[what: string, schedule: BackupSchedule, due: string | undefined]>([
  ['is off', { ...hourly, autoBackupEnabled: false, nextAutoBackup: at(1) }, undefined],
  ['has no plan yet', hourly, at(1)],
  ['has a plan that is no time', { ...hourly, nextAutoBackup: 'soon' }, at(1)],
  ['is due', { ...hourly, nextAutoBackup: at(0.5) }, at(0.5)],
  ['was missed', { ...hourly, nextAutoBackup: at(-100) }, at(-100)],
  ['was planned by a clock years ahead', { ...hourly, nextAutoBackup: at(50_000) }, at(1)],
])('the next backup of a schedule that %s', (_what, schedule, due) => {
  expect(nextAutoBackup(schedule, NOW)).toBe(due);
});

// The new plan counts from now, not from the missed time; otherwise a hundred hourly backups would
// follow one another.
test('a missed backup is made once', () => {
  const missed = { ...hourly, nextAutoBackup: at(-100) };
  expect(nextAutoBackup({ ...missed, ...afterAutoBackup(missed, NOW) }, NOW)).toBe(at(1));
});

// The same overdue plan survives on a stopped server but moves one interval ahead on a running
// one. Choosing the interval that is already set keeps the plan.
test.each<
  [what: string, before: BackupSchedule, updates: BackupSchedule, isRunning: boolean, next: string | null]
>([
  ['a new schedule', {}, hourly, true, at(1)],
  ['another number to keep', { ...hourly, nextAutoBackup: at(0.2) }, { maxBackupsToKeep: 9 }, true, at(0.2)],
  ['another interval', { ...hourly, nextAutoBackup: at(0.2) }, { backupFrequency: 'daily' }, true, at(24)],
  ['the same interval', { ...hourly, nextAutoBackup: at(0.2) }, { backupFrequency: 'hourly' }, true, at(0.2)],
  ['off', { ...hourly, nextAutoBackup: at(0.2) }, { autoBackupEnabled: false }, true, null],
  ['off, overdue', { ...hourly, nextAutoBackup: at(-1) }, { autoBackupEnabled: false }, false, at(-1)],
  [
    'on, overdue, offline',
    { ...hourly, autoBackupEnabled: false, nextAutoBackup: at(-1) },
    { autoBackupEnabled: true },
    false,
    at(-1),
  ],
  [
    'on, overdue, while it runs',
    { ...hourly, autoBackupEnabled: false, nextAutoBackup: at(-1) },
    { autoBackupEnabled: true },
    true,
    at(1),
  ],
])('a change: %s', (_what, before, updates, isRunning, next) => {
  // Switched off, the plan is null and not left out, so that merging the result overwrites the
  // stored time.
  expect(changeBackupSchedule(before, updates, { now: NOW, isRunning })).toEqual({
    ...updates,
    nextAutoBackup: next,
  });
});

// Fields outside the schedule are dropped, while the plan is added even though the updates lack
// it.
test('a change affects only the schedule', () => {
  const updates = { ...hourly, name: 'Other', serverPath: '/' } as BackupSchedule;
  expect(Object.keys(changeBackupSchedule({}, updates, { now: NOW, isRunning: false }))).toEqual([
    'autoBackupEnabled',
    'backupFrequency',
    'nextAutoBackup',
  ]);
});
