import { languageOf } from '#shared/texts/languages';
import { CATALOGUES, type ENGLISH } from './catalogue';

let chosenLanguage: () => string | undefined = () => undefined;

/** Sets the function that returns the user's language. Unsupported languages fall back to English. */
export function setLanguageSource(find: () => string | undefined): void {
  chosenLanguage = find;
}

type TextKey = keyof typeof ENGLISH;

type Placeholders<Text extends string> = Text extends `${string}{{${infer Name}}}${infer Rest}`
  ? Name | Placeholders<Rest>
  : never;

/** The values that a text needs, so that a missing one does not compile. */
type Values<Key extends TextKey> = [Placeholders<(typeof ENGLISH)[Key]>] extends [never]
  ? []
  : [values: Readonly<Record<Placeholders<(typeof ENGLISH)[Key]>, string | number>>];

/**
 * Texts that the host shows outside the window: tray, native dialogs, folder checks. Call it each time a
 * text is shown, because the user may change the language.
 */
export function text<Key extends TextKey>(key: Key, ...[values]: Values<Key>): string {
  const given: Readonly<Record<string, string | number>> = values ?? {};
  return CATALOGUES[languageOf(chosenLanguage())][key].replace(/\{\{(\w+)\}\}/g, (_, name: string) =>
    String(given[name]),
  );
}
