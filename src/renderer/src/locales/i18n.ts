import i18n, { type InitOptions } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { readLocal } from '../lib/localStore';
import { normalizeResource } from './normalizeResource';

export const SUPPORTED_LANGUAGES = [
  { value: 'en', label: 'English' },
  { value: 'es', label: 'Español' },
] as const;

const TABLES = { en: () => import('./en'), es: () => import('./es') };
export const catalogueOptions = {
  fallbackLng: 'en',
  ns: ['common', 'settings', 'setup', 'dashboard'],
  defaultNS: 'common',
  fallbackNS: 'common',
  keySeparator: false,
  interpolation: { escapeValue: false },
  react: { nsMode: 'fallback' },
} satisfies InitOptions;

async function load(language: string): Promise<void> {
  const supported = language === 'es' ? 'es' : 'en';
  if (i18n.hasResourceBundle(supported, 'common')) return;
  const t0 = performance.now();
  const { tables } = await TABLES[supported]();
  const t1 = performance.now();
  for (const [namespace, table] of Object.entries(tables))
    i18n.addResourceBundle(supported, namespace, normalizeResource(table, namespace), false, true, { skipCopy: true });
  console.log('TEXTS', t1 - t0, performance.now() - t1);
}
const first = readLocal('language') || 'en';
void i18n.use(initReactI18next).init({ ...catalogueOptions, resources: {}, lng: first });
export const textsReady = load(first);
export { i18n };
