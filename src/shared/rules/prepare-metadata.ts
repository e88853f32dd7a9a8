/** What members need to prepare a shared server, by key. */
export type MultihostPrepareMetadata = ReadonlyMap<string, unknown>;

/** Parses a JSON text. Returns undefined for anything else. */
export function parseJson(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined;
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
