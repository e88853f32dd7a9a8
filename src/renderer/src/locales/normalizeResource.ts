/** A table of texts. Sections may be written as groups; a key may hold dots. */
export interface Catalogue {
  readonly [key: string]: string | Catalogue;
}

type Rows<Table, Path extends string = ''> = {
  [Key in keyof Table & string]: Table[Key] extends string
    ? [key: `${Path}${Key}`, text: Table[Key]]
    : Rows<Table[Key], `${Path}${Key}.`>;
}[keyof Table & string];

type Text = readonly [key: string, text: string];

type OtherForm<Key extends string, Prefix extends string> = Key extends `${Prefix}.${infer Bare}`
  ? Bare
  : `${Prefix}.${Key}`;

/** One flat table in which every text is found with and without its namespace in front. */
export type Normalized<Table, Prefix extends string> = {
  readonly [Row in Rows<Table> & Text as Row[0] | OtherForm<Row[0], Prefix>]: Row[1];
};

function* rowsOf(table: Catalogue, path = ''): Generator<[key: string, text: string]> {
  for (const [key, value] of Object.entries(table)) {
    if (typeof value === 'string') yield [path + key, value];
    else yield* rowsOf(value, `${path}${key}.`);
  }
}

export function normalizeResource<const Table extends Catalogue, Prefix extends string>(
  resource: Table,
  prefix: Prefix,
): Normalized<Table, Prefix> {
  const flat: Record<string, string> = {};
  for (const [key, text] of rowsOf(resource)) {
    flat[key] = text;
    if (key.startsWith(`${prefix}.`)) flat[key.slice(prefix.length + 1)] = text;
    else flat[`${prefix}.${key}`] ??= text;
  }
  return flat as Normalized<Table, Prefix>;
}

/** The same table in another language: the same keys, any wording. */
export type Translated<Table> = {
  readonly [Key in keyof Table]: Table[Key] extends string ? string : Translated<Table[Key]>;
};
