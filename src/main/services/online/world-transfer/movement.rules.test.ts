/*
 * Runs four kinds of work through `Movement.watch` for one simulated minute and checks whether it
 * asks to give up, and with which error. Each case runs twice, with a `givesUp` that declines and
 * one that agrees, so that being asked and being ended are tested apart. An undefined error in the
 * table means that nothing may count as a standstill.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FailureError } from '#node/failure';
import { Movement } from './movement';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SERVICE = 'storage.example';
const silence = new FailureError('serviceSilent', { service: SERVICE });
const refusal = new Error('The storage is full');
const after = (seconds: number) => new Promise<void>((resolve) => setTimeout(resolve, seconds * 1000));

it.each<[what: string, why: Error | undefined, work: (movement: Movement) => Promise<void>]>([
  ['files that take long to prepare', undefined, () => after(60)],
  [
    'a large file on a slow line',
    undefined,
    (movement) =>
      movement.carry(SERVICE, async () => {
        // Gaps of 10 s stay below the limit of 15 s, so the whole minute passes without a
        // question.
        for (let piece = 0; piece < 6; piece++) await after(10).then(() => movement.moved());
      }),
  ],
  ['a file without an answer', silence, (movement) => movement.carry(SERVICE, () => after(60))],
  [
    'a file that is refused again and again',
    refusal,
    (movement) =>
      movement.carry(SERVICE, async () => {
        // `failed` does not renew the time of the last movement, so the look at 16 s finds a
        // standstill and reports this refusal instead of silence.
        for (let attempt = 0; attempt < 6; attempt++) await after(10).then(() => movement.failed(refusal));
      }),
  ],
])('knows whether anything moves: %s', async (_what, why, work) => {
  for (const isHurried of [false, true]) {
    const movement = new Movement();
    const givesUp = vi.fn((_why: unknown) => isHurried);
    const { signal } = new AbortController();
    const watched = movement.watch(signal, givesUp, async (shared) => {
      // The work itself ignores the signal. Without this race it would run to its end, and `watch`
      // would return normally after giving up.
      const end = new Promise<never>((_resolve, reject) =>
        shared.addEventListener('abort', () => reject(new Error('It was aborted'))),
      );
      await Promise.race([work(movement), end]);
    });
    const outcome = watched.then(
      () => undefined,
      (error: Error) => error.message,
    );
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await outcome).toBe(isHurried ? why?.message : undefined);
    expect(givesUp.mock.calls.length > 0).toBe(why !== undefined);
  }
});
