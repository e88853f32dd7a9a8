/*
 * What the programs behind the window have to tell the player travels as a code with values; the window puts it into
 * words, in the player's language. The English tables say which codes there are and which values each one needs.
 */

/** Sentences by code, with `{{placeholders}}` for their values. */
type PhraseTable = Readonly<Record<string, string>>;

type Placeholder<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | Placeholder<Rest>
  : never;

export type PhraseValues<Text extends string = string> = Readonly<
  Record<string extends Text ? string : Placeholder<Text>, string | number>
>;

/** Any phrase of a table: a code with exactly the values that its sentence names. */
export type Phrase<Table extends PhraseTable> = {
  [Code in keyof Table & string]: { readonly code: Code; readonly values: PhraseValues<Table[Code]> };
}[keyof Table & string];

/** The values of one code; where its sentence needs none they may be left out. */
export type PhraseArguments<Table extends PhraseTable, Code extends keyof Table> = [
  Placeholder<Table[Code]>,
] extends [never]
  ? [values?: Readonly<Record<string, never>>]
  : [values: PhraseValues<Table[Code]>];

/** The sentence of a code, with its values in place. */
export const wordPhrase = <Table extends PhraseTable>(
  table: Table,
  { code, values }: { readonly code: keyof Table & string; readonly values: PhraseValues },
): string =>
  (table[code] ?? code).replace(/\{\{(\w+)\}\}/g, (unfilled, name: string) =>
    String(values[name] ?? unfilled),
  );
