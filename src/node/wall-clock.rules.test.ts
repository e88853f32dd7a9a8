/*
 * Runs `WallClock` on fake timers to check that its repeated short waits end exactly at the due
 * time, and that a jump of the clock delays a task by one wait at most.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { WallClock } from './wall-clock';

const DAY = 86_400_000;
beforeEach(() => {
  vi.useFakeTimers({ now: Date.UTC(2026, 0, 1) });
});
afterEach(() => {
  vi.useRealTimers();
});

/** Returns the times at which a task was run that is due at an instant. */
function ringing(due: number): number[] {
  const rung: number[] = [];
  new WallClock((now) => {
    if (now >= due && rung.length === 0) rung.push(now);
    return rung.length > 0 ? undefined : due;
  }).wake();
  return rung;
}

it('runs a task on time, even beyond the range of a timer', async () => {
  // 25 days are 2,160,000,000 ms, above the timer maximum of 2,147,483,647. The odd rest makes the
  // last wait 12,345 ms instead of a full 30 s.
  const due = Date.now() + 25 * DAY + 12_345;
  const rung = ringing(due);
  await vi.advanceTimersByTimeAsync(26 * DAY);
  expect(rung).toEqual([due]);
});

it('runs a task once that was due while the computer was suspended', async () => {
  const rung = ringing(Date.now() + DAY);
  const awake = Date.now() + 3 * DAY;
  // This moves the clock without firing timers, so the pending wait of 30 s still has to pass.
  vi.setSystemTime(awake);
  await vi.advanceTimersByTimeAsync(DAY);
  expect(rung).toEqual([awake + 30_000]);
});
