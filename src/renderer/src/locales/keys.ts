import type { tables } from './en';

/* Types of the text keys and their placeholders, derived from the English tables. */

type Tables = typeof tables;
export type Namespace = keyof Tables;

type KeysOf<Table> = {
  [Name in keyof Table & string]: Table[Name] extends string ? Name : `${Name}.${KeysOf<Table[Name]>}`;
}[keyof Table & string];
type WithoutPlural<Key> = Key extends `${infer Stem}_other` ? Stem : Exclude<Key, `${string}_one`>;
type ShortKeys = { [Name in Namespace]: WithoutPlural<KeysOf<Tables[Name]>> };
type Keys = { [Name in Namespace]: ShortKeys[Name] | `${Name}.${ShortKeys[Name]}` };
type KeysWithNamespace = { [Name in Namespace]: `${Name}:${ShortKeys[Name]}` }[Namespace];

/** The keys available to a screen with these namespaces, with or without the namespace in front. */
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

/** `site` is always filled in by the library. */
type Placeholder<Text> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Exclude<Name, 'site'> | Placeholder<Rest>
  : never;
type Values<Name extends string> = {
  readonly [Each in Name]: Each extends 'count' ? number : string | number;
};
/**
 * An unknown key has the type of all keys here. Requiring no values then lets the compiler report the key
 * itself.
 */
type Arguments<Name extends Namespace, Key extends string> = ['save' | 'cancel'] extends [Key]
  ? []
  : [Placeholder<TextOf<Name, Key>>] extends [never]
    ? []
    : [values: Values<Placeholder<TextOf<Name, Key>>>];

export interface Lookup<Name extends Namespace> {
  /** For keys built from data: the default is used when no table has the key. */
  (key: string, options: Values<string> & { readonly defaultValue: string }): string;
  <Key extends TextKey<Name>>(key: Key, ...values: Arguments<Name, Key>): string;
}
