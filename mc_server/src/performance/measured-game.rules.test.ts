/*
 * Checks which process is measured, using a search function that counts its calls and times that
 * are passed in instead of awaited.
 */
import { expect, test, vi } from 'vitest';
import { MeasuredGame } from './measured-game';

const launched = (command: string) => ({ pid: 4_000_000, command });

test('looks for the Java process of a script less and less often, and stops when it is found', async () => {
  const findJava = vi.fn(async (): Promise<number | undefined> => undefined);
  const game = new MeasuredGame(launched('bash'), findJava);
  const pass = async (from: number, to: number) => {
    for (let second = from; second < to; second += 1) await game.find(second * 1000);
  };
  // The pauses of 2, 4, 8 and then 15 seconds allow seven searches in this minute: at 0, 2, 6, 14,
  // 29, 44 and 59.
  await pass(0, 60);
  expect(findJava.mock.calls.length).toBeLessThan(9);
  // The test's own process id is certainly alive, so the found process is kept without another
  // search.
  findJava.mockClear().mockResolvedValue(process.pid);
  await pass(60, 120);
  expect(findJava).toHaveBeenCalledOnce();
  expect(await game.find(120_000)).toBe(process.pid);
});

test('without a script, the launched process is the game', async () => {
  const findJava = vi.fn();
  expect(await new MeasuredGame(launched('/opt/jdk-21/bin/java'), findJava).find()).toBe(4_000_000);
  expect(findJava).not.toHaveBeenCalled();
});
