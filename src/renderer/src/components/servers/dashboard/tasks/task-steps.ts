import { CirclePlay, CircleStop, type LucideIcon, RotateCw, SquareTerminal, Timer } from 'lucide-react';
import {
  isStepAllowed,
  normalizeCommands,
  type ScheduledTask,
  type TaskStep,
  taskSteps,
} from '#shared/rules/scheduled-tasks';

export type StepKind = TaskStep['kind'];

/** One row of the form. It keeps what was typed for another kind, in case the user goes back to that. */
export interface StepRow {
  /** Stays while the row is moved and changed. */
  readonly id: number;
  readonly kind: StepKind;
  /** Of a command of the game, without its "/". */
  readonly command: string;
  /** Of a wait. */
  readonly seconds: number;
}

/** Every kind of step, in the order of the menus. */
export const STEP_KINDS = {
  command: { label: 'scheduler.steps.minecraftCommand', Icon: SquareTerminal },
  wait: { label: 'scheduler.steps.wait', Icon: Timer },
  start: { label: 'scheduler.steps.startServer', Icon: CirclePlay },
  stop: { label: 'scheduler.steps.stopServer', Icon: CircleStop },
  restart: { label: 'scheduler.steps.restartServer', Icon: RotateCw },
} as const satisfies Readonly<Record<StepKind, { readonly label: string; readonly Icon: LucideIcon }>>;

export const KINDS_IN_ORDER = ['command', 'wait', 'start', 'stop', 'restart'] as const;

let lastId = 0;

export const newStep = (step: TaskStep | { readonly kind: StepKind }): StepRow => ({
  command: '',
  seconds: 10,
  ...step,
  id: ++lastId,
});

/** The steps of a stored task; one empty command where it has none. */
export function parseCommandsToSteps(commands: string): readonly StepRow[] {
  const steps = taskSteps(commands).map(newStep);
  return steps.length > 0 ? steps : [newStep({ kind: 'command' })];
}

function writeStep({ kind, command, seconds }: StepRow): string {
  if (kind === 'wait') return `!wait ${seconds}`;
  if (kind === 'stop') return '/stop';
  if (kind !== 'command') return `!${kind}`;
  const words = command.trim().replace(/^[/\s]+/, '');
  return words && `/${words}`;
}

/** The steps as a task stores them. */
export const serializeStepsToCommands = (steps: readonly StepRow[]): string =>
  normalizeCommands(steps.map(writeStep).filter(Boolean).join('; '));

/** Why a task with these steps cannot be stored. */
export function stepsProblem(steps: readonly StepRow[], repeatType: ScheduledTask['repeatType']) {
  // A ";" ends a step: what follows must be one, too.
  const typed = steps
    .filter(({ kind }) => kind === 'command')
    .flatMap(({ command }) => command.split(';').slice(1));
  // As the server will understand them: "restart", typed as a command, restarts it.
  const understood = taskSteps(serializeStepsToCommands(steps));
  if (understood.length === 0) return 'scheduler.validation.commandsRequired';
  if (understood.every(({ kind }) => kind === 'wait')) return 'scheduler.validation.nonWaitStepRequired';
  if (steps.some((step) => step.kind === 'command' && !writeStep(step))) {
    return 'scheduler.validation.emptyCommand';
  }
  if (typed.some((part) => part.trim() && !/^\s*[/!]/.test(part))) {
    return 'scheduler.validation.invalidCommandPattern';
  }
  const event = repeatType === 'on_start' || repeatType === 'on_stop' ? repeatType : undefined;
  if (event && understood.some((step) => !isStepAllowed(step, event))) {
    return event === 'on_stop'
      ? 'scheduler.validation.onStopConflict'
      : 'scheduler.validation.onStartConflict';
  }
  return undefined;
}

/** "HH:MM:SS", from what a task has stored. */
export function toTimeInputValue(text: string): string {
  const parts = /^(\d{1,2}):(\d\d)(?::(\d\d))?$/.exec(text.trim())?.slice(1) ?? [];
  return [23, 59, 59]
    .map((most, place) => String(Math.min(most, Number(parts[place] ?? 0))).padStart(2, '0'))
    .join(':');
}

/** The time of day as a clock in the user's language shows it; nothing while it cannot be read. */
export function readTime(time: string): Date | undefined {
  const [, hours, minutes, seconds] = /^([01]?\d|2[0-3]):([0-5]\d):([0-5]\d)$/.exec(time.trim()) ?? [];
  return hours ? new Date(2000, 0, 1, Number(hours), Number(minutes), Number(seconds)) : undefined;
}

export const timeOneHourFrom = (now: number): string => {
  const later = new Date(now + 3_600_000);
  return toTimeInputValue(
    [later.getHours(), later.getMinutes(), later.getSeconds()]
      .map((part) => String(part).padStart(2, '0'))
      .join(':'),
  );
};
