/*
 * Checks the two pure rules of a measurement, when it ends and which samples count, with plain
 * numbers and no network.
 */
import { expect, it } from 'vitest';
import { isBurstOver, summarize } from './measure';

it.each([
  [900, 500, false],
  [1001, 9, false],
  [1001, 10, true],
  [4900, 9, false],
  [5001, 4, true],
  [10, 100_000, true],
])('after %i ms with %i samples, the measurement is complete: %s', (age, samples, isOver) => {
  expect(isBurstOver(age, samples)).toBe(isOver);
});

it.each([
  [3, 3],
  [20, 20],
  [21, 20],
  [41, 20],
  [42, 21],
  [100, 50],
])('uses, of %i samples, the %i fastest', (count, kept) => {
  // The samples run from `count` down to 1, so the fastest are 1 to `kept`, with the mean (kept +
  // 1) / 2.
  const samples = Array.from({ length: count }, (_, index) => count - index);
  expect(summarize(samples)).toMatchObject({ latencyMin: 1, latencyMax: kept, latencyAvg: (kept + 1) / 2 });
});

it('calculates how much the samples vary', () => {
  expect(summarize([2, 4, 4, 4, 5, 5, 7, 9]).latencyJitter).toBe(2);
});
