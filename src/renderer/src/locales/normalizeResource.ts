/** A table of texts. Sections may be written as groups; a key may hold dots. */
export interface Catalogue {
  readonly [key: string]: string | Catalogue;
}

function* rowsOf(table: Catalogue, path = ''): Generator<[key: string, text: string]> {
  for (const [key, value] of Object.entries(table)) {
    if (typeof value === 'string') yield [path + key, value];
    else yield* rowsOf(value, `${path}${key}.`);
  }
}

/** One flat table in which every text is found with and without its namespace in front. */
export function normalizeResource(resource: Catalogue, prefix: string): Record<string, string> {
  const flat: Record<string, string> = {};
  for (const [key, text] of rowsOf(resource)) {
    flat[key] = text;
    if (key.startsWith(`${prefix}.`)) flat[key.slice(prefix.length + 1)] = text;
    else flat[`${prefix}.${key}`] ??= text;
  }
  return flat;
}

/** The same table in another language: the same keys, any wording. */
export type Translated<Table> = {
  readonly [Key in keyof Table]: Table[Key] extends string ? string : Translated<Table[Key]>;
};
