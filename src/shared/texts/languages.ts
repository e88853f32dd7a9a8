/** What the application speaks, and how each language calls itself. */
export const LANGUAGES = { en: 'English', es: 'Español' } as const;

export type Language = keyof typeof LANGUAGES;

/** The user may have stored any code; one that is not spoken here is answered in English. */
export const languageOf = (code = ''): Language =>
  Object.hasOwn(LANGUAGES, code) ? (code as Language) : 'en';
