import i18next, { type InitOptions } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { type Language, languageOf } from '#shared/texts/languages';
import { readLocal } from '../lib/local-store';
import { services } from '../lib/services';
import type { Catalogue } from './catalogue';
import type { Lookup, Namespace } from './keys';

declare module 'i18next' {
  interface CustomTypeOptions {
    /**
     * The library's own lookup accepts no key: its types take seconds to check for tables of this size.
     * Screens use `useTranslation` of this folder, which checks keys and values.
     */
    resources: { common: Record<never, string> };
  }
}

const TABLES: Record<Language, () => Promise<{ tables: Record<Namespace, Catalogue> }>> = {
  en: () => import('./en'),
  es: () => import('./es'),
};

/**
 * Some languages have a plural form for whole millions ("1 000 000 de líneas"). Without that form the library
 * would fall back to English, so the general plural is used for it.
 */
function withFormForMillions(table: Catalogue): Catalogue {
  const texts: Record<string, string | Catalogue> = {};
  for (const [name, text] of Object.entries(table)) {
    texts[name] = typeof text === 'string' ? text : withFormForMillions(text);
    if (name.endsWith('_other')) texts[name.replace(/_other$/, '_many')] = text;
  }
  return texts;
}

/** Loads only the language in use, since each is large. Unknown codes load English. */
async function load(code: string): Promise<void> {
  const language = languageOf(code);
  if (i18next.hasResourceBundle(language, 'common')) return;
  const { tables } = await TABLES[language]();
  for (const [namespace, table] of Object.entries(tables)) {
    // Each table also contains itself under its own name, so that keys work with and without their namespace.
    const texts: Record<string, string | Catalogue> = {
      ...(language === 'en' ? table : withFormForMillions(table)), // the first screen waits for this
    };
    texts[namespace] = texts;
    i18next.addResourceBundle(language, namespace, texts, false, true, { skipCopy: true });
  }
}

/** A key is looked up in the screen's namespaces, in their order, then in `common`. */
const OPTIONS: InitOptions = {
  fallbackLng: 'en',
  ns: ['common', 'settings', 'setup', 'dashboard', 'causes', 'failures', 'stages'] satisfies Namespace[],
  defaultNS: 'common',
  fallbackNS: 'common',
  interpolation: { escapeValue: false, defaultVariables: { site: services.webDomain } },
  react: { nsMode: 'fallback' },
};

/** The language stored in the window, so that the first screen has it before the host answers. */
let chosenLanguage = readLocal('language') || 'en';
void i18next.use(initReactI18next).init({ ...OPTIONS, resources: {}, lng: chosenLanguage });

/** Resolves when the texts of the first screen are loaded. */
export const textsReady = load(chosenLanguage);

/** Switches all screens to another language. If its texts cannot be loaded, the current language stays. */
export async function changeLanguage(language: string): Promise<void> {
  chosenLanguage = language;
  try {
    await load(language);
    if (chosenLanguage === language) await i18next.changeLanguage(language);
  } catch (error) {
    console.error('Failed to change i18n language:', error);
  }
}

/**
 * For code outside components. Keys of other namespaces than `common` need their namespace:
 * `setup:review.title`.
 */
export const t = ((key: never, values: never) => i18next.t(key, values)) as unknown as Lookup<'common'>;
