import { Clock, type LucideIcon, Play, Power, RefreshCw } from 'lucide-react';
import type { ScheduledTask } from '#shared/rules/scheduled-tasks';

export type RepeatType = ScheduledTask['repeatType'];

export const REPEAT_KINDS = {
  once: { label: 'scheduler.repeatOnce', Icon: Clock },
  interval: { label: 'scheduler.form.repeatInterval', Icon: RefreshCw },
  on_start: { label: 'scheduler.repeatOnStart', Icon: Play },
  on_stop: { label: 'scheduler.repeatOnStop', Icon: Power },
  daily: { label: 'scheduler.repeatDaily', Icon: RefreshCw },
  on_empty: { label: 'scheduler.repeatOnEmpty', Icon: Clock },
  cron: { label: 'scheduler.repeatCron', Icon: Clock },
} as const satisfies Readonly<Record<RepeatType, { readonly label: string; readonly Icon: LucideIcon }>>;

/** Files edited by hand may contain unknown types. */
export const repeatKindOf = (repeatType: RepeatType | undefined) =>
  REPEAT_KINDS[repeatType ?? 'once'] ?? REPEAT_KINDS.once;

/** The types in the form. A task of another type keeps it until the user chooses one of these. */
export const OFFERED_REPEATS = [
  'once',
  'interval',
  'on_start',
  'on_stop',
] as const satisfies readonly RepeatType[];

export const needsTime = (repeatType: RepeatType): boolean =>
  ['once', 'interval', 'daily'].includes(repeatType);
