/*
 * Checks the rules for scheduled tasks: how command texts are stored and split into steps, when a
 * task runs next, and how changing or planning a task affects its stored times. The expected times
 * are local, so the suite sets a time zone before its tests and restores the previous one
 * afterwards. Small builders create tasks from a daily default, and the current time is passed in
 * as an argument, so no test depends on the clock.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { nextCronRun } from './cron';
import {
  changedTask,
  dueTime,
  isStepAllowed,
  nextRunTime,
  normalizeCommands,
  planTask,
  type ScheduledTask,
  taskSteps,
} from './scheduled-tasks';

const { TZ } = process.env;
beforeAll(() => {
  // The tables of `test.each` are built before this hook runs. They therefore hold times as text,
  // which is parsed only inside the tests, when the zone is set.
  process.env.TZ = 'Europe/Berlin'; // a time zone with daylight saving time
});
afterAll(() => {
  // Assigning undefined to a variable of `process.env` would store the text 'undefined', so a
  // variable that was not set must be deleted.
  if (TZ === undefined) delete process.env.TZ;
  else process.env.TZ = TZ;
});

// Only wait, restart and start take "!"; other words with a prefix take "/", so "!Stop" becomes
// "/Stop". Upper and lower case are kept, empty parts vanish, and a line break or non-breaking
// space becomes one plain space.
test.each([
  [undefined, ''],
  [' ; ;', ''],
  ['!say hi; !Stop; /RESTART;;/wait 10', '/say hi; /Stop; !RESTART; !wait 10'],
  ['say\u00a0one\nop Mara', 'say one op Mara'],
])('%j is stored as %j', (given, stored) => expect(normalizeCommands(given)).toBe(stored));

test('reads the steps of a task', () => {
  // Near misses are included: "!wait" without seconds stays a command with its "!", and
  // "/stop-lag" is no stop, because the word must end after "stop". Text after "!Restart" is
  // ignored.
  const commands = '/say a;b; !wait 5; !wait; !Restart now; /stop please; stop; /stop-lag; !start';
  expect(taskSteps(commands)).toEqual([
    { kind: 'command', command: 'say a' },
    { kind: 'command', command: 'b' },
    { kind: 'wait', seconds: 5 },
    { kind: 'command', command: '!wait' },
    { kind: 'restart' },
    { kind: 'stop' },
    { kind: 'stop' },
    { kind: 'command', command: 'stop-lag' },
    { kind: 'start' },
  ]);
  // Returns the kinds of step that remain for an event, from a list with one step of each kind but
  // wait.
  const allowed = (event?: 'on_start' | 'on_stop' | 'on_empty') =>
    taskSteps('!start; !restart; /stop; say a')
      .filter((step) => isStepAllowed(step, event))
      .map(({ kind }) => kind);
  // An empty server forbids nothing, just like a task without an event.
  expect(allowed()).toEqual(allowed('on_empty'));
  expect([allowed('on_start'), allowed('on_stop')]).toEqual([['start', 'stop', 'command'], ['command']]);
});

const task = (fields: Partial<ScheduledTask>): ScheduledTask => ({
  id: 'task-1',
  name: 'A task',
  commands: 'say hi',
  enabled: true,
  repeatType: 'daily',
  time: '03:00:00',
  ...fields,
});
/**
 * A date with a time but no offset is read as local time; one that ends in Z is UTC.
 */
const time = (text: string) => new Date(text).getTime();
const every = (intervalValue: number, intervalUnit: 'hours' | 'days', at: string, lastRun?: string) =>
  task({ repeatType: 'interval', intervalValue, intervalUnit, time: at, lastRun });
/**
 * The default `time` stays in the task, but a filled expression takes precedence over it.
 */
const cron = (cronExpression: string) => task({ repeatType: 'cron', cronExpression });

// In the row for 14 May, 82.4 hours have passed since the last run, which is 41 whole intervals;
// the 42nd ends 84 hours after it, at 13:36. In the row with 01:38:12, the run is first moved back
// to 01:36, the minute given by 23:36, and two hours are added to that.
test.each<[task: ScheduledTask, after: string, next: string | undefined]>([
  [task({}), '2026-05-10T04:00', '2026-05-11T03:00'],
  [task({}), '2026-05-10T02:00', '2026-05-10T03:00'],
  [task({}), '2026-05-10T03:00', '2026-05-11T03:00'],
  // The clocks change on these days, which have 23 and 25 hours. The repeated 2:30 does not run the task again.
  [task({}), '2026-03-28T03:00', '2026-03-29T03:00'],
  [task({ time: '02:30:00' }), '2026-10-25T02:30', '2026-10-26T02:30'],
  // The first run is at the given time of day; the following ones count from the last run.
  [every(2, 'hours', '09:00:00'), '2026-05-10T08:00', '2026-05-10T09:00'],
  [every(2, 'hours', '09:00:00'), '2026-05-10T12:30', '2026-05-11T09:00'],
  [every(7, 'days', '09:00:00'), '2026-05-10T10:00', '2026-05-11T09:00'],
  [every(2, 'hours', '23:36:00', '2026-05-10T23:36'), '2026-05-10T23:36', '2026-05-11T01:36'],
  [every(2, 'hours', '23:36:00', '2026-05-11T01:36'), '2026-05-11T01:40', '2026-05-11T03:36'],
  [every(2, 'hours', '23:36:00', '2026-05-11T01:36'), '2026-05-14T12:00', '2026-05-14T13:36'],
  [every(7, 'days', '09:00:00', '2026-05-10T09:00'), '2026-05-11T08:00', '2026-05-17T09:00'],
  [every(1, 'days', '02:30:00', '2026-03-28T02:30'), '2026-03-29T12:00', '2026-03-30T02:30'],
  [every(7, 'days', '03:00:00', '2026-03-22T03:00'), '2026-03-29T03:00', '2026-04-05T03:00'],
  [every(7, 'days', '03:00:00', '2026-10-18T03:00'), '2026-10-25T02:30', '2026-10-25T03:00'],
  // Earlier versions stored the end of a run instead of its start, and kept it when the time was changed.
  [every(1, 'days', '18:00:00', '2026-05-10T04:00:37'), '2026-05-10T12:00', '2026-05-10T18:00'],
  [every(2, 'hours', '23:36:00', '2026-05-11T01:38:12'), '2026-05-11T01:40', '2026-05-11T03:36'],
  [every(0, 'hours', '09:00:00'), '2026-05-10T10:00', '2026-05-11T09:00'],
  [task({ repeatType: 'once', date: '2027-01-02' }), '2026-05-10T10:00', '2027-01-02T03:00'],
  [task({ repeatType: 'once', date: '2026-01-02' }), '2026-05-10T10:00', '2026-01-02T03:00'],
  [task({ repeatType: 'once' }), '2026-05-10T10:00', '2026-05-11T03:00'],
  [every(1e200, 'days', '09:00:00', '2026-05-10T09:00'), '2026-05-10T10:00', undefined],
  [task({ time: 'at night' }), '2026-05-10T10:00', undefined],
  [task({ repeatType: 'cron', time: '0 12 * * *' }), '2026-05-10T10:00', '2026-05-10T12:00'],
  [cron('*/20 8-9 * * mon-fri'), '2026-05-09T10:00', '2026-05-11T08:00'],
  [cron('*/20 8-9 * * mon-fri'), '2026-05-11T08:20', '2026-05-11T08:40'],
  [cron('15 30 4 1,15 * 7'), '2026-05-02T00:00', '2026-05-03T04:30:15'],
  [cron('0 0 29 feb *'), '2026-05-10T10:00', '2028-02-29T00:00'],
  [cron('30 2 * * *'), '2026-10-25T02:30', '2026-10-26T02:30'],
  // On the night without a 2:30, the task runs immediately after the change of the clocks.
  [cron('30 2 * * *'), '2026-03-28T03:00', '2026-03-29T03:00'],
  [cron('0 0 */2 * 1'), '2026-03-28T03:00', '2026-04-13T00:00'],
  [cron('0 0 31 2 *'), '2026-05-10T10:00', undefined],
  [cron('60 * * * *'), '2026-05-10T10:00', undefined],
  [cron('* * * *'), '2026-05-10T10:00', undefined],
  [cron('*/0 * * * *'), '2026-05-10T10:00', undefined],
  [task({ repeatType: 'on_start' }), '2026-05-10T10:00', undefined],
  [task({ repeatType: 'weekly' as never }), '2026-05-10T10:00', undefined], // of a newer version
])('%o runs after %s at %s', (given, after, next) => {
  // `next &&` keeps undefined for tasks that never run, instead of parsing it.
  expect(nextRunTime(given, time(after))).toBe(next && time(next));
});

test('a repeated hour does not delay a task', () => {
  // The text means the first 02:10 of that night; one hour more gives the second.
  const second = time('2026-10-25T02:10') + 3_600_000;
  const halfPast = second + 20 * 60_000;
  expect(nextCronRun('*/30 * * * *', second)).toBe(halfPast);
  const once = task({ repeatType: 'once', time: '02:30:00' });
  // The first 02:30 has already passed at this point, so the task must take the second one, 20
  // minutes later, and not wait for the next day.
  expect(nextRunTime(once, second)).toBe(halfPast);
  expect(nextRunTime({ ...once, date: '2026-10-25' }, second)).toBe(halfPast);
  expect(nextRunTime(once, halfPast)).toBe(time('2026-10-26T02:30'));
});

test('a new time resets a task, other changes do not', () => {
  const hasRun = every(2, 'hours', '09:00:00', '2026-05-10T07:00:00.000Z');
  // Giving the same time again is no change: the values are compared, not the presence of the
  // field.
  expect(changedTask(hasRun, { intervalValue: 3, time: '09:00:00' }).lastRun).toBe(hasRun.lastRun);
  expect(changedTask(hasRun, { time: '10:00:00' })).not.toHaveProperty('lastRun');
});

test('plans the next run, and ends a task whose time has passed', () => {
  const now = time('2026-05-10T10:00');
  const planned = planTask(task({}), now);
  // 03:00 in Berlin's summer time is 01:00 in UTC, the form in which runs are stored.
  expect(planned.nextRun).toBe('2026-05-11T01:00:00.000Z');
  expect(dueTime(planned)).toBe(time('2026-05-11T03:00'));
  // These four have no run ahead: a date that has passed, a task that is switched off, an event,
  // and an unreadable time. The last three carry an old `nextRun`, which must not make them due.
  const never = [
    planTask(task({ repeatType: 'once', date: '2026-05-09' }), now),
    planTask(task({ enabled: false, nextRun: planned.nextRun }), now),
    planTask(task({ repeatType: 'on_stop', nextRun: planned.nextRun }), now),
    planTask(task({ time: '', nextRun: planned.nextRun }), now),
  ];
  // Only the passed date switches a task off here; the second was off before, and the event and
  // the unreadable time stay enabled.
  expect(never.map(({ enabled }) => enabled)).toEqual([false, false, true, true]);
  expect(never.map(dueTime)).toEqual(Array(4).fill(Number.POSITIVE_INFINITY));
});
