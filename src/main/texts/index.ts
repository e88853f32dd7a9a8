import { languageOf } from '#shared/texts/languages';
import { CATALOGUES, type ENGLISH } from './catalogue';

let chosenLanguage: () => string | undefined = () => undefined;

/** Tells where the user's language is found; any that the host does not speak is answered in English. */
export function findLanguageWith(find: () => string | undefined): void {
  chosenLanguage = find;
}

type TextKey = keyof typeof ENGLISH;

type Placeholders<Text extends string> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | Placeholders<Rest>
  : never;

/** The values that a text needs: a lookup that leaves one out does not compile. */
type Values<Key extends TextKey> = [Placeholders<(typeof ENGLISH)[Key]>] extends [never]
  ? []
  : [values: Readonly<Record<Placeholders<(typeof ENGLISH)[Key]>, string | number>>];

/**
 * What the host itself says to the user, outside the window: the tray, native dialogs, folder checks. Look a text
 * up each time it is shown.
 */
export function text<Key extends TextKey>(key: Key, ...[values]: Values<Key>): string {
  const given: Readonly<Record<string, string | number>> = values ?? {};
  return CATALOGUES[languageOf(chosenLanguage())][key].replace(/\{\{(\w+)\}\}/g, (_, name: string) =>
    String(given[name]),
  );
}
