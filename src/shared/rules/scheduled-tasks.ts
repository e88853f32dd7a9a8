import { nextCronRun } from './cron';

/** Where the tasks of a server lie in its folder, and where earlier versions of the application kept them. */
export const SCHEDULED_TASKS_FILES = ['vezorivarive/scheduled-tasks.json', 'scheduled-tasks.json'] as const;

/** What makes a task run that has no time of its own. */
const TASK_EVENTS = ['on_start', 'on_stop', 'on_empty'] as const;
export type TaskEvent = (typeof TASK_EVENTS)[number];

/** What somebody wants a server to do, and when. Times are local, unless they say otherwise. */
export interface ScheduledTask {
  readonly id: string;
  readonly name: string;
  /** Steps, separated by ";". */
  readonly commands: string;
  readonly enabled: boolean;
  readonly repeatType: 'once' | 'daily' | 'interval' | 'cron' | TaskEvent;
  /** As "HH:MM:SS": of a task that repeats, when it first runs. */
  readonly time: string;
  /** As "YYYY-MM-DD". */
  readonly date?: string;
  readonly intervalValue?: number;
  readonly intervalUnit?: 'minutes' | 'hours' | 'days';
  /** Without it, `time` holds the expression. */
  readonly cronExpression?: string;
  /** When it last began, or was to begin, in UTC like `nextRun`. A task that repeats after an interval counts from here. */
  readonly lastRun?: string;
  readonly nextRun?: string;
}

const CONTROL_WORDS = ['wait', 'restart', 'start'];

/** The steps as they are stored: those that control the server begin with "!", commands of the game with "/". */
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
  /** `command` is what the console of the game gets. */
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

/** A task that runs when the server starts or ends must not begin the same again, or wait for itself. */
const FORBIDDEN: Readonly<Record<TaskEvent, readonly TaskStep['kind'][]>> = {
  on_start: ['restart'],
  on_stop: ['start', 'restart', 'stop'],
  on_empty: [],
};

export const isStepAllowed = ({ kind }: TaskStep, event: TaskEvent | undefined): boolean =>
  event === undefined || !FORBIDDEN[event].includes(kind);

const HOUR_MS = 3_600_000;
const UNITS: Readonly<Record<string, number>> = { minutes: 60_000, hours: HOUR_MS, days: 24 * HOUR_MS };

/** The instant of a time of day on the day of `day`; not a number when the time cannot be read. */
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

/** The same time of day once more, in the hour that comes twice when clocks go back; else the same instant. */
const secondOf = (at: number): number =>
  new Date(at + HOUR_MS).getHours() === new Date(at).getHours() ? at + HOUR_MS : at;

/** When a run was due. Earlier versions have stored its end, also when the task has got another time since. */
function dueBefore({ time, intervalUnit }: ScheduledTask, last: number): number {
  const unit = UNITS[intervalUnit ?? ''] ?? 60_000;
  const offset = (last - atTime(new Date(last), time)) % unit;
  return Number.isNaN(offset) ? last : last - (offset < 0 ? offset + unit : offset);
}

/** The first instant after `after` that lies whole intervals from the last run. */
function afterLastRun(last: number, value: number, unit: string, after: number): number {
  const length = value * (UNITS[unit] ?? 60_000);
  const passed = Math.floor((after - last) / length);
  if (unit !== 'days') return last + (passed + 1) * length;
  // Days keep the time of day when clocks change.
  const afterDays = (intervals: number) => {
    const at = new Date(last);
    return at.setDate(at.getDate() + intervals * value);
  };
  return [passed, passed + 1].map(afterDays).find((at) => at > after) ?? afterDays(passed + 2);
}

/** When a task for one moment runs. One for a day that is over gives that day. */
function onceAt({ time = '', date }: ScheduledTask, after: number): number {
  const [, year, month, day] = /^(\d{4})-(\d\d?)-(\d\d?)$/.exec(date ?? '') ?? [];
  const onDay = year ? new Date(Number(year), Number(month) - 1, Number(day)) : new Date(after);
  const first = atTime(onDay, time);
  const next = first > after ? first : secondOf(first);
  return next > after || year ? next : atTime(onDay, time, 1);
}

/** When a task runs next after an instant; undefined: never. */
export function nextRunTime(task: ScheduledTask, after: number): number | undefined {
  const { repeatType, time = '', intervalValue = 0, intervalUnit, cronExpression } = task;
  if (repeatType === 'cron') return nextCronRun(cronExpression || time, after);
  const today = new Date(after);
  const lastRun = Date.parse(task.lastRun ?? '');
  let next = atTime(today, time);
  if (repeatType === 'once') next = onceAt(task, after);
  else if (repeatType === 'interval' && intervalValue > 0 && intervalUnit && lastRun) {
    next = afterLastRun(dueBefore(task, lastRun), intervalValue, intervalUnit, after);
  } else if (next <= after) next = atTime(today, time, 1);
  return Number.isNaN(new Date(next).getTime()) ? undefined : next; // also when it is beyond all dates
}

/** A task as the user has changed it. Another time begins the task anew, as if it had never run. */
export function changedTask(task: ScheduledTask, updates: Partial<ScheduledTask>): ScheduledTask {
  const { lastRun, ...changed } = { ...task, ...updates, id: task.id };
  const isSameTime = changed.time === task.time && changed.repeatType === task.repeatType;
  return isSameTime && lastRun ? { ...changed, lastRun } : changed;
}

const isEvent = (kind: string): kind is TaskEvent => (TASK_EVENTS as readonly string[]).includes(kind);

/** Plans the next run after an instant. A task for a moment that has passed is over. */
export function planTask(task: ScheduledTask, after: number): ScheduledTask {
  if (!task.enabled) return task;
  const next = isEvent(task.repeatType) ? undefined : nextRunTime(task, after);
  if (task.repeatType === 'once' && next !== undefined && next <= after) return { ...task, enabled: false };
  const { nextRun, ...unplanned } = task;
  return next === undefined ? unplanned : { ...unplanned, nextRun: new Date(next).toISOString() };
}

/** When a task is due: as planned, or never. */
export const dueTime = ({ enabled, repeatType, nextRun }: ScheduledTask): number =>
  enabled && !isEvent(repeatType) && nextRun ? Date.parse(nextRun) : Number.POSITIVE_INFINITY;
