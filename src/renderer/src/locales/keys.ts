import type { tables } from './en';

/* Types only: which texts there are and what they ask for. The English tables say it for every language. */

type Tables = typeof tables;
export type Namespace = keyof Tables;

type KeysOf<Table> = {
  [Name in keyof Table & string]: Table[Name] extends string ? Name : `${Name}.${KeysOf<Table[Name]>}`;
}[keyof Table & string];
type WithoutPlural<Key> = Key extends `${infer Stem}_other` ? Stem : Exclude<Key, `${string}_one`>;
type ShortKeys = { [Name in Namespace]: WithoutPlural<KeysOf<Tables[Name]>> };
type Keys = { [Name in Namespace]: ShortKeys[Name] | `${Name}.${ShortKeys[Name]}` };
type KeysWithNamespace = { [Name in Namespace]: `${Name}:${ShortKeys[Name]}` }[Namespace];

/** What a screen of these namespaces may ask for, with or without the namespace in front. */
export type TextKey<Name extends Namespace> = Keys[Name] | Keys['common'] | KeysWithNamespace;

type TextIn<Table, Key extends string> = Key extends keyof Table
  ? Table[Key]
  : `${Key}_other` extends keyof Table
    ? Table[`${Key}_other`]
    : Key extends `${infer Name}.${infer Rest}`
      ? Name extends keyof Table
        ? TextIn<Table[Name], Rest>
        : never
      : never;
type TextOf<
  Name extends Namespace,
  Key extends string,
> = Key extends `${infer Named extends Namespace}:${infer Rest}`
  ? TextIn<Tables[Named], Rest>
  : {
      [Each in Name | 'common']:
        | TextIn<Tables[Each], Key>
        | (Key extends `${Each}.${infer Rest}` ? TextIn<Tables[Each], Rest> : never);
    }[Name | 'common'];

/** `site` is filled by itself. */
type Placeholder<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Exclude<Name, 'site'> | Placeholder<Rest>
  : never;
type Values<Name extends string> = {
  readonly [Each in Name]: Each extends 'count' ? number : string | number;
};
/** A key that no table holds stands for all of them here. Asking for nothing more lets the checker name the key. */
type Arguments<Name extends Namespace, Key extends string> = ['save' | 'cancel'] extends [Key]
  ? []
  : [Placeholder<TextOf<Name, Key>>] extends [never]
    ? []
    : [values: Values<Placeholder<TextOf<Name, Key>>>];

export interface Lookup<Name extends Namespace> {
  /** For a key that is put together from data: the default stands where the tables hold no such text. */
  (key: string, options: Values<string> & { readonly defaultValue: string }): string;
  <Key extends TextKey<Name>>(key: Key, ...values: Arguments<Name, Key>): string;
}
