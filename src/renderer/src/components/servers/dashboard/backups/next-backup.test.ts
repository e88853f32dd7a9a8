/*
 * Checks the countdown and the wait after a crash against a fixed time, so the results do not
 * depend on when the tests run.
 */
import { expect, it } from 'vitest';
import { nextBackupState } from './next-backup';

const NOW = Date.parse('2027-01-01T12:00:00Z');
const inMs = (ms: number) => new Date(NOW + ms).toISOString();

// 90,061 seconds are 86,400 + 3,600 + 60 + 1, hence one of each unit. 59,999 ms give 0:59 because
// a started second is cut off.
it.each([
  [inMs(90_061_000), '1d 1:01:01'],
  [inMs(86_400_000), '1d 0:00:00'],
  [inMs(3_600_000), '1:00:00'],
  [inMs(3_599_000), '59:59'],
  [inMs(59_999), '0:59'],
  [inMs(0), 'due'],
  [null, 'none'],
  ['soon', 'none'],
])('counts down to %s', (planned, expected) => {
  const next = nextBackupState(planned, NOW);
  expect(next.kind === 'planned' ? next.countdown : next.kind).toBe(expected);
});

// In the second row the backup falls due after one minute, inside the wait of nine, so the wait
// decides.
it.each([
  ['overdue', -60_000, 540_000, '9:00', true],
  ['due meanwhile', 60_000, 540_000, '9:00', true],
  ['due later', 600_000, 540_000, '10:00', false],
  ['due, and the wait is over', -60_000, -1, undefined, undefined],
])('after a crash, counts down to the end of the wait: %s', (_case, due, end, countdown, isWaiting) => {
  const next = nextBackupState(inMs(due), NOW, inMs(end));
  expect(next).toMatchObject(countdown ? { kind: 'planned', countdown, isWaiting } : { kind: 'due' });
});
