/** What members need to know to prepare a shared server, by its key. */
export type MultihostPrepareMetadata = ReadonlyMap<string, unknown>;

/** What a text says; nothing for one that is no JSON, or no text. */
export function parseJson(text: unknown): unknown {
  try {
    return typeof text === 'string' ? JSON.parse(text) : undefined;
  } catch {
    return undefined;
  }
}

/** Each element is the text of an object with `key` and `value`; of two with one key the later counts. */
export function parseMultihostPrepareMetadata(stored: unknown): MultihostPrepareMetadata {
  const elements = Array.isArray(stored) ? stored.map(parseJson) : [];
  return new Map(
    elements.flatMap((element): readonly (readonly [string, unknown])[] => {
      const { key, value } = Object(element) as { readonly key?: unknown; readonly value?: unknown };
      return typeof key === 'string' && key !== '' ? [[key, value]] : [];
    }),
  );
}
