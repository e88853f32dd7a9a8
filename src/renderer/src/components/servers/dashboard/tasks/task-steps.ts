import { CirclePlay, CircleStop, type LucideIcon, RotateCw, SquareTerminal, Timer } from 'lucide-react';
import {
  isStepAllowed,
  normalizeCommands,
  type ScheduledTask,
  type TaskStep,
  taskSteps,
} from '#shared/rules/scheduled-tasks';

export type StepKind = TaskStep['kind'];

/** One step in the form. It keeps the values of the other types, in case the user switches back. */
export interface StepRow {
  /** Stable while the step is moved or changed. */
  readonly id: number;
  readonly kind: StepKind;
  /** The game command without its "/", for command steps. */
  readonly command: string;
  /** The duration of a wait step. */
  readonly seconds: number;
}

/** All types of steps, in the order of the menus. */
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

/** Parses the steps of a stored task; a single empty command if there are none. */
export function parseCommandsToSteps(commands: string): readonly StepRow[] {
  const steps = taskSteps(commands).map(newStep);
  return steps.length > 0 ? steps : [newStep({ kind: 'command' })];
}

function writeStep({ kind, command, seconds }: StepRow): string {
  if (kind === 'wait') return `!wait ${seconds}`;
  if (kind === 'stop') return '/stop'; // the game's own command
  if (kind !== 'command') return `!${kind}`;
  const words = command.trim().replace(/^[/\s]+/, '');
  return words && `/${words}`;
}

/** The steps in their stored form. */
export const serializeStepsToCommands = (steps: readonly StepRow[]): string =>
  normalizeCommands(steps.map(writeStep).filter(Boolean).join('; '));

/** Why a task with these steps cannot be saved. */
export function stepsProblem(steps: readonly StepRow[], repeatType: ScheduledTask['repeatType']) {
  // A ";" ends a step, so the text after it must be a valid step too.
  const typed = steps
    .filter(({ kind }) => kind === 'command')
    .flatMap(({ command }) => command.split(';').slice(1));
  // Checks the steps as the server will read them: "restart" typed as a command restarts the server.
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

/** Converts a stored time to "HH:MM:SS". */
export function toTimeInputValue(text: string): string {
  const parts = /^(\d{1,2}):(\d\d)(?::(\d\d))?$/.exec(text.trim())?.slice(1) ?? [];
  return [23, 59, 59]
    .map((most, place) => String(Math.min(most, Number(parts[place] ?? 0))).padStart(2, '0'))
    .join(':');
}

/** The time of day as a date, for formatting; undefined for an invalid time. */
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
