/*
 * Checks the order of queued tasks through a log that they write themselves. The task queued first
 * sleeps longest, so it would end last if nothing waited.
 */
import { expect, it } from 'vitest';
import { abortableSleep } from './cancellation';
import { KeyedQueue, SerialQueue } from './serial-queue';

it('runs queued tasks in order, also after a failure', async () => {
  const queue = new SerialQueue();
  const log: string[] = [];
  const task = (name: string, ms: number) => async () => {
    log.push(`${name} begins`);
    await abortableSleep(ms);
    log.push(`${name} ends`);
    if (name === 'a') throw new Error(name);
    return name;
  };
  const first = queue.run(task('a', 20));
  const second = queue.run(task('b', 0));
  await expect(first).rejects.toThrow('a');
  // Resolves despite the failure of 'a', because the queue keeps only a promise whose error is
  // caught.
  await queue.idle();
  expect(await second).toBe('b');
  expect(log).toEqual(['a begins', 'a ends', 'b begins', 'b ends']);
});

it('lets only tasks of the same key wait for each other', async () => {
  const queue = new KeyedQueue();
  const log: string[] = [];
  const task = (name: string, ms: number) => async () => {
    await abortableSleep(ms);
    log.push(name);
  };
  await Promise.all([
    queue.run('one', task('one, first', 20)),
    queue.run('one', task('one, second', 0)),
    queue.run('other', task('other', 0)),
  ]);
  // 'other' was queued last but has its own queue, so it does not wait the 20 ms.
  expect(log).toEqual(['other', 'one, first', 'one, second']);
});
