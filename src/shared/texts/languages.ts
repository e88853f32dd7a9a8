/** The languages of the application by their own names. */
export const LANGUAGES = { en: 'English', es: 'Español' } as const;

export type Language = keyof typeof LANGUAGES;

/** The user may have stored any code; unknown ones use English. */
export const languageOf = (code = ''): Language =>
  Object.hasOwn(LANGUAGES, code) ? (code as Language) : 'en';
