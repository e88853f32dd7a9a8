import { setMaxListeners } from 'node:events';
import { throwIfAborted } from './cancellation';

/**
 * Processes this number of items at a time and returns the results in the order of the items. The first failure stops
 * further items and aborts running ones, and is thrown after all of them have ended.
 */
export async function mapConcurrently<Item, Result>(
  items: readonly Item[],
  width: number,
  signal: AbortSignal,
  work: (item: Item, signal: AbortSignal) => Promise<Result>,
): Promise<Result[]> {
  const failed = new AbortController();
  const shared = AbortSignal.any([signal, failed.signal]);
  setMaxListeners(0, shared);
  const results: Result[] = [];
  const failures: unknown[] = [];
  const left = items.entries();
  const worker = async () => {
    for (const [index, item] of left) {
      if (shared.aborted) return;
      try {
        results[index] = await work(item, shared);
      } catch (error) {
        failures.push(error);
        failed.abort();
      }
    }
  };
  await Promise.all(Array.from({ length: Math.min(width, items.length) }, worker));
  throwIfAborted(signal);
  if (failures.length > 0) throw failures[0];
  return results;
}

/** Splits items into groups of at most this size. */
export function inGroups<Item>(items: readonly Item[], size: number): readonly (readonly Item[])[] {
  return Array.from({ length: Math.ceil(items.length / size) }, (_, index) =>
    items.slice(index * size, (index + 1) * size),
  );
}
