/** Texts in groups. A name may hold a dot where a text's own name is the beginning of others. */
export interface Catalogue {
  readonly [name: string]: string | Catalogue;
}

/** The same table in another language: the same names, any wording. */
export type Translated<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends string ? string : Translated<Table[Name]>;
};
