/*
 * Pins down the two limits on events, per minute and per day, with times passed in by hand instead
 * of a real clock.
 */
import { expect, it } from 'vitest';
import { EventRateLimit } from './rate-limit';

const MINUTE = 60_000;

it('allows ten events per minute, counted from the first one', () => {
  const limit = new EventRateLimit();
  const admitted = [0, 1, 2, 3, 4, 5, 6, 7, 8, 59_998, 59_999, MINUTE, MINUTE + 1].map((at) =>
    limit.admit('a', at),
  );
  expect(admitted).toEqual([...Array(10).fill(true), false, true, true]);
  // Another event name has its own count.
  expect(limit.admit('b', 59_999)).toBe(true);
});

it('allows 120 events per day, and does not count refused ones', () => {
  const limit = new EventRateLimit();
  const admittedIn = (minute: number) =>
    Array.from({ length: 11 }, () => limit.admit('a', minute * MINUTE)).filter(Boolean).length;
  // Each minute tries eleven and gets ten, so 12 × 10 uses up the 120.
  expect(Array.from({ length: 14 }, (_, minute) => admittedIn(minute))).toEqual([
    ...Array(12).fill(10),
    0,
    0,
  ]);
  // The day runs from the first event, at minute 0.
  expect(admittedIn(24 * 60 - 1)).toBe(0);
  expect(admittedIn(24 * 60)).toBe(10);
});
