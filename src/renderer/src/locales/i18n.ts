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
     * The library's own lookup takes no key at all: its types need seconds for tables of this size. Screens use
     * `useTranslation` of this folder, which checks keys and values too.
     */
    resources: { common: Record<never, string> };
  }
}

const TABLES: Record<Language, () => Promise<{ tables: Record<Namespace, Catalogue> }>> = {
  en: () => import('./en'),
  es: () => import('./es'),
};

/**
 * Some languages count whole millions in a form of its own ("1 000 000 de líneas"). The texts do without it, and the
 * library would answer in English where a form is missing.
 */
function withFormForMillions(table: Catalogue): Catalogue {
  const texts: Record<string, string | Catalogue> = {};
  for (const [name, text] of Object.entries(table)) {
    texts[name] = typeof text === 'string' ? text : withFormForMillions(text);
    if (name.endsWith('_other')) texts[name.replace(/_other$/, '_many')] = text;
  }
  return texts;
}

/**
 * Only the language in use is loaded, since each holds every text. Any other code is answered in English.
 */
async function load(code: string): Promise<void> {
  const language = languageOf(code);
  if (i18next.hasResourceBundle(language, 'common')) return;
  const { tables } = await TABLES[language]();
  for (const [namespace, table] of Object.entries(tables)) {
    // Each table holds itself under its own name: a key answers with and without its namespace in front.
    const texts: Record<string, string | Catalogue> = { ...withFormForMillions(table) };
    texts[namespace] = texts;
    i18next.addResourceBundle(language, namespace, texts, false, true, { skipCopy: true });
  }
}

/** A text is looked for in the namespaces that the screen names, in their order, then in `common`. */
const OPTIONS: InitOptions = {
  fallbackLng: 'en',
  ns: ['common', 'settings', 'setup', 'dashboard', 'causes', 'failures', 'stages'] satisfies Namespace[],
  defaultNS: 'common',
  fallbackNS: 'common',
  interpolation: { escapeValue: false, defaultVariables: { site: services.webDomain } },
  react: { nsMode: 'fallback' },
};

/** The window's own copy of the language, so that the first screen speaks it before the host has answered. */
let wanted = readLocal('language') || 'en';
void i18next.use(initReactI18next).init({ ...OPTIONS, resources: {}, lng: wanted });

/** The first screen waits for its texts. */
export const textsReady = load(wanted);

/** Draws every screen again in another language. Where that cannot be loaded, the present one stays. */
export async function changeLanguage(language: string): Promise<void> {
  wanted = language;
  try {
    await load(language);
    if (wanted === language) await i18next.changeLanguage(language);
  } catch (error) {
    console.error('Failed to change i18n language:', error);
  }
}

/** For code outside the screens. Texts of other namespaces than `common` are named in full: `setup:review.title`. */
export const t = ((key: never, values: never) => i18next.t(key, values)) as unknown as Lookup<'common'>;
