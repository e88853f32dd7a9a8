/** What members need to prepare a shared server, by key. */
export type MultihostPrepareMetadata = ReadonlyMap<string, unknown>;

const isShallow = (value: unknown, levels = 50): boolean =>
  typeof value !== 'object' ||
  value === null ||
  (levels > 0 && Object.values(value).every((part) => isShallow(part, levels - 1)));

/**
 * Parses a JSON text. Returns undefined for anything else, and for a value with so many levels that `JSON.stringify` could
 * fail.
 */
export function parseJson(text: unknown): unknown {
  try {
    const value: unknown = typeof text === 'string' ? JSON.parse(text) : undefined;
    return isShallow(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Each element is a JSON object with `key` and `value`. The last value of a repeated key applies. */
export function parseMultihostPrepareMetadata(stored: unknown): MultihostPrepareMetadata {
  const elements = Array.isArray(stored) ? stored.map(parseJson) : [];
  return new Map(
    elements.flatMap((element): readonly (readonly [string, unknown])[] => {
      const { key, value } = Object(element) as { readonly key?: unknown; readonly value?: unknown };
      return typeof key === 'string' && key !== '' ? [[key, value]] : [];
    }),
  );
}
