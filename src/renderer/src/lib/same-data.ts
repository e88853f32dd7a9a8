type Members = Readonly<Record<string, unknown>>;

const isObject = (value: unknown): value is Members => typeof value === 'object' && value !== null;

/** Whether two plain values are deeply equal. A member that is undefined counts as absent. */
export function isSameData(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true;
  if (!isObject(one) || !isObject(other) || Array.isArray(one) !== Array.isArray(other)) return false;
  for (const key in one) if (!isSameData(one[key], other[key])) return false;
  for (const key in other) if (other[key] !== undefined && one[key] === undefined) return false;
  return true;
}

/**
 * The host sends whole lists for every change. Equal items keep their identity, and so does an unchanged
 * list, so that only changed items render again.
 */
export function keepUnchanged<Item>(
  current: readonly Item[],
  next: readonly Item[],
  idOf: (item: Item) => string,
): readonly Item[] {
  const currentById = new Map(current.map((item) => [idOf(item), item]));
  const kept = next.map((item) => {
    const before = currentById.get(idOf(item));
    return before && isSameData(before, item) ? before : item;
  });
  return kept.length === current.length && kept.every((item, index) => item === current[index])
    ? current
    : kept;
}
