import { nextCronRun } from './cron';

/** The file of a server's tasks, and its places in earlier versions of the application. */
export const SCHEDULED_TASKS_FILES = ['vezorivarive/scheduled-tasks.json', 'scheduled-tasks.json'] as const;

/** Events that start a task without a time. */
const TASK_EVENTS = ['on_start', 'on_stop', 'on_empty'] as const;
export type TaskEvent = (typeof TASK_EVENTS)[number];

/** Commands that the server runs at a certain time or event. Times are local unless marked otherwise. */
export interface ScheduledTask {
  readonly id: string;
  readonly name: string;
  /** Steps separated by ";". */
  readonly commands: string;
  readonly enabled: boolean;
  readonly repeatType: 'once' | 'daily' | 'interval' | 'cron' | TaskEvent;
  /** "HH:MM:SS"; the first run of a repeating task. */
  readonly time: string;
  /** "YYYY-MM-DD". */
  readonly date?: string;
  readonly intervalValue?: number;
  readonly intervalUnit?: 'minutes' | 'hours' | 'days';
  /** When missing, `time` contains the expression. */
  readonly cronExpression?: string;
  /** The planned or actual start of the last run, in UTC like `nextRun`. Intervals are counted from here. */
  readonly lastRun?: string;
  readonly nextRun?: string;
}

const CONTROL_WORDS = ['wait', 'restart', 'start'];

/** The stored form of the steps: server actions begin with "!", game commands with "/". */
export function normalizeCommands(commands: string | undefined): string {
  const parts = (commands ?? '').split(';').map((part) => part.replace(/\s+/g, ' ').trim());
  return parts
    .filter((part) => part !== '')
    .map((part) => {
      const [, word] = /^[!/](\S*)/.exec(part) ?? [];
      if (word === undefined) return part;
      return (CONTROL_WORDS.includes(word.toLowerCase()) ? '!' : '/') + part.slice(1);
    })
    .join('; ');
}

export type TaskStep =
  | { readonly kind: 'wait'; readonly seconds: number }
  | { readonly kind: 'start' | 'restart' | 'stop' }
  /** `command` is sent to the game's console. */
  | { readonly kind: 'command'; readonly command: string };

function readStep(step: string): TaskStep {
  const [, seconds] = /^!wait (\d+)/i.exec(step) ?? [];
  if (seconds) return { kind: 'wait', seconds: Number(seconds) };
  if (/^!start(?!\S)/i.test(step)) return { kind: 'start' };
  if (/^!restart(?!\S)/i.test(step)) return { kind: 'restart' };
  if (/^\/?stop(?!\S)/i.test(step)) return { kind: 'stop' };
  return { kind: 'command', command: step.replace(/^\//, '') };
}

export const taskSteps = (commands: string): readonly TaskStep[] =>
  normalizeCommands(commands)
    .split('; ')
    .filter((step) => step !== '')
    .map(readStep);

/** A task that runs at the server's start or end must not trigger the same event again or wait for itself. */
const FORBIDDEN: Readonly<Record<TaskEvent, readonly TaskStep['kind'][]>> = {
  on_start: ['restart'],
  on_stop: ['start', 'restart', 'stop'],
  on_empty: [],
};

export const isStepAllowed = ({ kind }: TaskStep, event: TaskEvent | undefined): boolean =>
  event === undefined || !FORBIDDEN[event].includes(kind);

const HOUR_MS = 3_600_000;
const UNITS: Readonly<Record<string, number>> = { minutes: 60_000, hours: HOUR_MS, days: 24 * HOUR_MS };

/** A time of day on the day of `day`; NaN for an invalid time. */
function atTime(day: Date, time: string, daysLater = 0): number {
  const [, hours, minutes, seconds = 0] = /^\s*(\d{1,2}):(\d{1,2})(?::(\d{1,2}))?\s*$/.exec(time) ?? [];
  return new Date(
    day.getFullYear(),
    day.getMonth(),
    day.getDate() + daysLater,
    Number(hours),
    Number(minutes),
    Number(seconds),
  ).getTime();
}

/** The second occurrence of a time in the hour that is repeated when the clocks go back; otherwise the same time. */
const secondOccurrence = (at: number): number =>
  new Date(at + HOUR_MS).getHours() === new Date(at).getHours() ? at + HOUR_MS : at;

/**
 * The planned start of the last run. Earlier versions have stored the end of the run instead, and kept it after a
 * change of the time.
 */
function dueBefore({ time, intervalUnit }: ScheduledTask, last: number): number {
  const unit = UNITS[intervalUnit ?? ''] ?? 60_000;
  const offset = (last - atTime(new Date(last), time)) % unit;
  return Number.isNaN(offset) ? last : last - (offset < 0 ? offset + unit : offset);
}

/** The first time after `after` that is a whole number of intervals from the last run. */
function afterLastRun(last: number, value: number, unit: string, after: number): number {
  const length = value * (UNITS[unit] ?? 60_000);
  const passed = Math.floor((after - last) / length);
  if (unit !== 'days') return last + (passed + 1) * length;
  // Intervals in days keep the time of day when the clocks change.
  const afterDays = (intervals: number) => {
    const at = new Date(last);
    return at.setDate(at.getDate() + intervals * value);
  };
  return [passed, passed + 1].map(afterDays).find((at) => at > after) ?? afterDays(passed + 2);
}

/** The time of a task that runs once. For a day in the past, returns that day. */
function onceAt({ time = '', date }: ScheduledTask, after: number): number {
  const [, year, month, day] = /^(\d{4})-(\d\d?)-(\d\d?)$/.exec(date ?? '') ?? [];
  const onDay = year ? new Date(Number(year), Number(month) - 1, Number(day)) : new Date(after);
  const first = atTime(onDay, time);
  const next = first > after ? first : secondOccurrence(first);
  return next > after || year ? next : atTime(onDay, time, 1);
}

function nextDay({ time = '' }: ScheduledTask, after: number): number {
  const today = new Date(after);
  const next = atTime(today, time);
  return next <= after ? atTime(today, time, 1) : next;
}

/** Until its first run, an interval starts like a daily task. */
function nextInterval(task: ScheduledTask, after: number): number {
  const { intervalValue = 0, intervalUnit } = task;
  const lastRun = Date.parse(task.lastRun ?? '');
  if (!(intervalValue > 0) || !intervalUnit || !lastRun) return nextDay(task, after);
  return afterLastRun(dueBefore(task, lastRun), intervalValue, intervalUnit, after);
}

const never = () => undefined;

const NEXT_RUNS: Readonly<
  Record<ScheduledTask['repeatType'], (task: ScheduledTask, after: number) => number | undefined>
> = {
  once: onceAt,
  daily: nextDay,
  interval: nextInterval,
  cron: ({ cronExpression, time = '' }, after) => nextCronRun(cronExpression || time, after),
  on_start: never,
  on_stop: never,
  on_empty: never,
};

/** The next run after a given time; undefined for never, and for a kind of task that only a newer version knows. */
export function nextRunTime(task: ScheduledTask, after: number): number | undefined {
  const next = Object.hasOwn(NEXT_RUNS, task.repeatType)
    ? NEXT_RUNS[task.repeatType](task, after)
    : undefined;
  return Number.isNaN(new Date(next ?? Number.NaN).getTime()) ? undefined : next; // also for times beyond the range of dates
}

/** Applies the user's changes to a task. A changed time resets the task as if it had never run. */
export function changedTask(task: ScheduledTask, updates: Partial<ScheduledTask>): ScheduledTask {
  const { lastRun, ...changed } = { ...task, ...updates, id: task.id };
  const isSameTime = changed.time === task.time && changed.repeatType === task.repeatType;
  return isSameTime && lastRun ? { ...changed, lastRun } : changed;
}

const isEvent = (kind: string): kind is TaskEvent => (TASK_EVENTS as readonly string[]).includes(kind);

/** Plans the next run after a given time, and switches off a task whose only time has passed. */
export function planTask(task: ScheduledTask, after: number): ScheduledTask {
  if (!task.enabled) return task;
  const next = nextRunTime(task, after);
  if (task.repeatType === 'once' && next !== undefined && next <= after) return { ...task, enabled: false };
  const { nextRun, ...unplanned } = task;
  return next === undefined ? unplanned : { ...unplanned, nextRun: new Date(next).toISOString() };
}

/** The time of the next planned run, or infinity. */
export const dueTime = ({ enabled, repeatType, nextRun }: ScheduledTask): number =>
  enabled && !isEvent(repeatType) && nextRun ? Date.parse(nextRun) : Number.POSITIVE_INFINITY;
