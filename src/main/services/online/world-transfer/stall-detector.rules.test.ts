/*
 * Puts four kinds of work under a stall detector for one simulated minute, each with a callback
 * that declines to give up and with one that agrees. Slow preparation and slow progress must never
 * raise the question. Silence and repeated errors must raise it, and end the work with their
 * reason only if the callback agrees.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { FailureError } from '#node/failure';
import { StallDetector } from './stall-detector';

// The detector measures with `performance.now()`, so the fake clock has to drive that as well as
// the timers.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const SERVICE = 'storage.example';
const silence = new FailureError('serviceSilent', { service: SERVICE });
const refusal = new Error('The storage is full');
const after = (seconds: number) => new Promise<void>((resolve) => setTimeout(resolve, seconds * 1000));

it.each<[what: string, why: Error | undefined, work: (detector: StallDetector) => Promise<void>]>([
  ['files that take long to prepare', undefined, () => after(60)],
  [
    'a large file on a slow connection',
    undefined,
    (detector) =>
      detector.track(SERVICE, async () => {
        // Six pieces fill the minute, but each gap of 10 seconds stays below the 15 that count as
        // a stall.
        for (let piece = 0; piece < 6; piece++) await after(10).then(() => detector.recordProgress());
      }),
  ],
  ['a file without a response', silence, (detector) => detector.track(SERVICE, () => after(60))],
  [
    'a file that the storage always rejects',
    refusal,
    (detector) =>
      detector.track(SERVICE, async () => {
        // Errors are no progress: the first comes after 10 seconds, and the check at 16 seconds
        // finds a stall with this error as its reason.
        for (let attempt = 0; attempt < 6; attempt++)
          await after(10).then(() => detector.recordError(refusal));
      }),
  ],
])('tells a stalled upload from a slow one: %s', async (_what, why, work) => {
  for (const isHurried of [false, true]) {
    const detector = new StallDetector();
    const shouldGiveUp = vi.fn((_why: unknown) => isHurried);
    const { signal } = new AbortController();
    const watched = detector.watch(signal, shouldGiveUp, async (shared) => {
      // The simulated work ignores the signal, so this promise has to end it.
      const end = new Promise<never>((_resolve, reject) =>
        shared.addEventListener('abort', () => reject(new Error('The upload was aborted'))),
      );
      await Promise.race([work(detector), end]);
    });
    const outcome = watched.then(
      () => undefined,
      (error: Error) => error.message,
    );
    await vi.advanceTimersByTimeAsync(60_000);
    expect(await outcome).toBe(isHurried ? why?.message : undefined);
    expect(shouldGiveUp.mock.calls.length > 0).toBe(why !== undefined);
  }
});
