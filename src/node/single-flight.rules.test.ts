/*
 * Counts how often `start` really runs, to show that parallel calls share a result or an error and
 * that later calls start anew.
 */
import { expect, it } from 'vitest';
import { abortableSleep } from './cancellation';
import { SingleFlight } from './single-flight';

it('parallel callers share one run', async () => {
  const flight = new SingleFlight<string, number>();
  let runs = 0;
  const start = async () => {
    await abortableSleep(10);
    runs += 1;
    if (runs === 2) throw new Error('second');
    return runs;
  };
  expect(await Promise.all([flight.run('a', start), flight.run('a', start)])).toEqual([1, 1]);
  const failing = [flight.run('a', start), flight.run('a', start)];
  expect(flight.has('a')).toBe(true);
  for (const run of failing) await expect(run).rejects.toThrow('second');
  expect(flight.has('a')).toBe(false);
  // 3 means one new run after the shared failure, which was not kept.
  expect(await flight.run('a', start)).toBe(3);
});
