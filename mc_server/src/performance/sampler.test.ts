/*
 * Checks that sampling survives failures of the measurement and of a listener, using real seconds.
 */
import { afterEach, expect, test } from 'vitest';
import { getPerformanceHistory } from './history';
import { addPerformanceListener, startPerformanceSampling, stopPerformanceSampling } from './sampler';

afterEach(stopPerformanceSampling);

test('continues after a failed reading, and ignores a second start', async () => {
  const game = { pid: 2 ** 30 + 1, command: 'java' }; // no process has such an id
  startPerformanceSampling(game);
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(getPerformanceHistory()).toEqual([]);
  // The meter reads the id from this same object each time, so the next reading succeeds.
  game.pid = process.pid;
  addPerformanceListener(() => {
    throw new Error('A listener that fails');
  });
  const point = await new Promise((resolve) => addPerformanceListener(resolve));
  startPerformanceSampling(game);
  // A second start that was not ignored would have cleared the history.
  expect(getPerformanceHistory()).toEqual([point]);
});
