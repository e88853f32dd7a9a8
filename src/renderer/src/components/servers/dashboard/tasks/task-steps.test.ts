/*
 * Checks how the task form turns stored command strings into step rows and back, which step lists
 * it refuses for a given trigger, and how it reads times. The cases use plain values and build
 * their rows with `newStep`, so no component is rendered. Commands are compared after a full round
 * trip, because the ids of rows are a running count and differ between runs.
 */
import { expect, it } from 'vitest';
import {
  newStep,
  parseCommandsToSteps,
  readTime,
  serializeStepsToCommands,
  stepsProblem,
  timeOneHourFrom,
  toTimeInputValue,
} from './task-steps';

// Keywords match in any case and lose extra arguments, so "!START now" is stored as "!start",
// while "/stopwatch" is not mistaken for "/stop".
it.each([
  ['!wait 30; /say hi; !restart', '!wait 30; /say hi; !restart'],
  ['!START now; /STOP 10; /stopwatch;; ', '!start; /stop; /stopwatch'],
  ['say  hi', '/say hi'],
  ['/restart; /wait 5', '!restart; !wait 5'],
  [' ; ;', ''],
])('opens %j and stores it as %j', (stored, expected) => {
  const steps = parseCommandsToSteps(stored);
  // Even " ; ;" opens with one empty command row, so the form has something to edit.
  expect(steps.length).toBeGreaterThan(0);
  expect(serializeStepsToCommands(steps)).toBe(expected);
});

const command = (text: string) => newStep({ kind: 'command', command: text });

it.each([
  ['an empty task', [command(' / ')], 'once', 'commandsRequired'],
  ['a task that only waits', [newStep({ kind: 'wait' }), command('')], 'once', 'nonWaitStepRequired'],
  ['a wait typed as a command', [command('wait 5')], 'once', 'nonWaitStepRequired'],
  ['a second command without its slash', [command('say a;b')], 'once', 'invalidCommandPattern'],
  ['two commands in one field', [command('say a; /say b')], 'once', undefined],
  [
    'an empty command after another step',
    [newStep({ kind: 'restart' }), command(' / ')],
    'once',
    'emptyCommand',
  ],
  ['a restart whenever the server stops', [newStep({ kind: 'restart' })], 'on_stop', 'onStopConflict'],
  ['a restart typed as a command', [command('restart')], 'on_stop', 'onStopConflict'],
  ['a restart whenever the server starts', [newStep({ kind: 'restart' })], 'on_start', 'onStartConflict'],
  ['a restart at an interval', [newStep({ kind: 'restart' })], 'interval', undefined],
] as const)('accepts or refuses %s', (_, steps, repeatType, problem) => {
  // The `&&` keeps undefined for the accepted cases instead of building a key from it.
  expect(stepsProblem(steps, repeatType)).toBe(problem && `scheduler.validation.${problem}`);
});

it('reads times as they are stored and as they are typed', () => {
  // "25:70:99" is clamped in each place, but "7:30:5" does not match the pattern and becomes
  // midnight.
  const stored = ['8:05', ' 7:30 ', '25:70:99', '7:30:5', '07:30 PM', ''].map(toTimeInputValue);
  expect(stored).toEqual(['08:05:00', '07:30:00', '23:59:59', '00:00:00', '00:00:00', '00:00:00']);
  expect(['8:30:00', '23:59:59'].map(readTime)).not.toContain(undefined);
  expect(['08:30', '24:00:00', '', 'soon'].map(readTime)).toEqual(Array(4).fill(undefined));
  // One hour after 23:30:05 wraps past midnight.
  expect(timeOneHourFrom(new Date(2027, 0, 1, 23, 30, 5).getTime())).toBe('00:30:05');
});
