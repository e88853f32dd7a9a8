/*
 * Checks that waits end through their signal, and that a cancellation and a time-out reject with
 * different errors. Short real timers cause the time-outs, while the work under test never settles
 * or would far outlast them. Listeners left on a caller's signal and replaced limits are covered
 * too.
 */
import { getEventListeners } from 'node:events';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { expect, it } from 'vitest';
import {
  AbortError,
  abortable,
  abortableSleep,
  Deadline,
  isAbort,
  TimeoutError,
  timeLimit,
} from './cancellation';

const never = new Promise<never>(() => {});

it.each([
  ['abortableSleep', (signal: AbortSignal) => abortableSleep(60_000, signal)],
  ['abortable', (signal: AbortSignal) => abortable(never, signal)],
])('ends %s at a cancellation and distinguishes it from a time-out', async (_, wait) => {
  const cancelled = new AbortController();
  const waiting = wait(cancelled.signal);
  cancelled.abort();
  await expect(waiting).rejects.toEqual(new AbortError());
  // The signal is already aborted here, so no further abort event comes and the wait must check
  // the state itself.
  await expect(wait(cancelled.signal)).rejects.toThrow('Aborted');
  const timedOut = await wait(timeLimit(10)).catch((error) => error);
  expect(timedOut.name).toBe('TimeoutError');
  expect(isAbort(timedOut)).toBe(false);
});

it('keeps a time limit after a garbage collection', async () => {
  setFlagsFromString('--expose-gc');
  // The flag adds `gc` only to contexts created after it was set, hence the new one.
  const collectGarbage = runInNewContext('gc') as () => void;
  const caller = new AbortController();
  const work = abortable(never, timeLimit(100, caller.signal)).catch((error) => error);
  await abortableSleep(10);
  collectGarbage();
  // If the limit were lost, the sleep would win with undefined after 2 s and fail the match
  // instead of hanging.
  expect(await Promise.race([work, abortableSleep(2000)])).toMatchObject({ name: 'TimeoutError' });
});

it('removes its listener from the signal after the work', async () => {
  const { signal } = new AbortController();
  await abortableSleep(1, signal);
  await abortable(Promise.resolve(), signal);
  new Deadline(signal).end();
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});

it('aborts work at its deadline, which can be changed', async () => {
  const caller = new AbortController();
  const deadline = new Deadline(caller.signal);
  deadline.setLimit(10);
  deadline.setLimit(undefined);
  // Sleeping 30 ms outlasts the removed 10 ms limit, so a timer still running would reject here.
  await abortableSleep(30, deadline.signal);
  deadline.setLimit(10, 'too slow');
  await expect(abortable(never, deadline.signal)).rejects.toEqual(new TimeoutError('too slow'));
  const other = new Deadline(caller.signal);
  caller.abort();
  await expect(abortable(never, other.signal)).rejects.toThrow('Aborted');
  expect(() => new Deadline(caller.signal)).toThrow('Aborted');
});
