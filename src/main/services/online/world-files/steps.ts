import { setImmediate as pause } from 'node:timers/promises';

/** A long computation that can pause at each `yield`. */
export type Steps<Result> = Generator<undefined, Result>;

/** Items in each step. */
const STEP = 5000;

export function* filterInSteps<Item>(
  items: readonly Item[],
  test: (item: Item) => boolean,
): Steps<readonly Item[]> {
  const found: Item[] = [];
  for (let start = 0; start < items.length; start += STEP) {
    found.push(...items.slice(start, start + STEP).filter(test));
    yield;
  }
  return found;
}

export function runSynchronously<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/** Lets the host process do other work after each step. */
export async function runInSteps<Result>(steps: Steps<Result>): Promise<Result> {
  for (;;) {
    await pause();
    const { done, value } = steps.next();
    if (done) return value;
  }
}
