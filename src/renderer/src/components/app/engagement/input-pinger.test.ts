/*
 * Runs the input pinger on a fake clock that starts at 0, so that send times and ages can be
 * compared exactly.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createInputPinger } from './input-pinger';

beforeEach(() => void vi.useFakeTimers({ now: 0 }));
afterEach(() => void vi.useRealTimers());

/** The messages sent for these inputs: the time of each, and the age of the input in it. */
function sentFor(inputs: readonly number[], disposeAt = 10_000) {
  const sent: (readonly [at: number, ago: number])[] = [];
  const pinger = createInputPinger((ago) => sent.push([Date.now(), ago]), Date.now);
  for (const at of inputs) setTimeout(pinger.ping, at);
  setTimeout(pinger.dispose, disposeAt);
  vi.advanceTimersByTime(20_000);
  return sent;
}

it('reports input at most once a second, with the age of the latest', () => {
  // The inputs at 300 and 600 share the message at 1000, whose age counts from the later one: 1000
  // - 600 = 400.
  expect(sentFor([0, 300, 600, 1500])).toEqual([
    [0, 0],
    [1000, 400],
    [2000, 500],
  ]);
  expect(sentFor([0, 1000, 2000]).map(([, ago]) => ago)).toEqual([0, 0, 0]);
});

it('reports nothing after dispose', () => {
  // The input at 300 would be reported at 1000, but dispose at 500 cancels it.
  expect(sentFor([0, 300], 500)).toHaveLength(1);
});
