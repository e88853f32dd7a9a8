/**
 * Entries from outside with keys for React, which loses track of entries that share one: a name that comes again gets
 * another number.
 */
export function keyed<Entry>(
  entries: readonly Entry[],
  nameOf: (entry: Entry) => string,
): readonly (readonly [key: string, entry: Entry])[] {
  const counts = new Map<string, number>();
  return entries.map((entry) => {
    const name = nameOf(entry);
    const count = (counts.get(name) ?? 0) + 1;
    counts.set(name, count);
    return [`${name} ${count}`, entry];
  });
}
