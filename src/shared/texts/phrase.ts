/*
 * Messages from the host and the services to the player are sent as a code with values, and the window translates
 * them. The English tables define the codes and the values of each one.
 */

/** Sentences by code, with `{{placeholders}}` for their values. */
type PhraseTable = Readonly<Record<string, string>>;

type Placeholder<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | Placeholder<Rest>
  : never;

export type PhraseValues<Text extends string = string> = Readonly<
  Record<string extends Text ? string : Placeholder<Text>, string | number>
>;

/** A code of the table with exactly the values that its sentence contains. */
export type Phrase<Table extends PhraseTable> = {
  [Code in keyof Table & string]: { readonly code: Code; readonly values: PhraseValues<Table[Code]> };
}[keyof Table & string];

/** The values of a code; optional when its sentence contains none. */
export type PhraseArguments<Table extends PhraseTable, Code extends keyof Table> = [
  Placeholder<Table[Code]>,
] extends [never]
  ? [values?: Readonly<Record<string, never>>]
  : [values: PhraseValues<Table[Code]>];

/** The sentence of a code with its values inserted. */
export const formatPhrase = <Table extends PhraseTable>(
  table: Table,
  { code, values }: { readonly code: keyof Table & string; readonly values: PhraseValues },
): string =>
  (table[code] ?? code).replace(/\{\{(\w+)\}\}/g, (unfilled, name: string) =>
    String(values[name] ?? unfilled),
  );
