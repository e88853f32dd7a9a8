import { setImmediate as pause } from 'node:timers/promises';

/** A long computation that can pause at each `yield`. */
export type Steps<Result> = Generator<undefined, Result>;

/** Items between two possible pauses. */
const STEP = 500;
/** Other work of the host waits at most this long, apart from single steps that take longer. */
const MAX_BLOCK_MS = 10;

export function* eachInSteps<Item>(items: Iterable<Item>, work: (item: Item) => void): Steps<void> {
  let count = 0;
  for (const item of items) {
    work(item);
    count += 1;
    if (count % STEP === 0) yield;
  }
}

export function* filterInSteps<Item>(
  items: Iterable<Item>,
  test: (item: Item) => boolean,
): Steps<readonly Item[]> {
  const matches: Item[] = [];
  yield* eachInSteps(items, (item) => {
    if (test(item)) matches.push(item);
  });
  return matches;
}

/** A record for any names, "__proto__" included. */
export const emptyRecord = <Value>(): Record<string, Value> => Object.create(null);

type Entries<Value> = Iterable<readonly [key: string, value: Value]>;

/** Creates the entries one by one, which `Object.entries` does all at once. */
export function* entriesOf<Value>(record: Readonly<Record<string, Value>>): Entries<Value> {
  for (const key of Object.keys(record)) yield [key, record[key] as Value];
}

/** One record with all entries. Later ones win. */
export function* recordInSteps<Value>(...lists: readonly Entries<Value>[]): Steps<Record<string, Value>> {
  const record = emptyRecord<Value>();
  for (const list of lists) {
    yield* eachInSteps(list, ([key, value]) => {
      record[key] = value;
    });
  }
  return record;
}

export function runSynchronously<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const { done, value } = steps.next();
    if (done) return value;
  }
}

/** Lets the host process do other work in between. */
export async function runInSteps<Result>(steps: Steps<Result>): Promise<Result> {
  for (;;) {
    await pause();
    const begunAt = performance.now();
    do {
      const { done, value } = steps.next();
      if (done) return value;
    } while (performance.now() - begunAt < MAX_BLOCK_MS);
  }
}
