/** Texts in groups. A key may contain a dot where a text's key is also the start of other keys. */
export interface Catalogue {
  readonly [name: string]: string | Catalogue;
}

/** The same table in another language: the same keys with other texts. */
export type Translated<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends string ? string : Translated<Table[Name]>;
};
