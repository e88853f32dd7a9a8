import i18n, { type InitOptions } from 'i18next';
import { initReactI18next } from 'react-i18next';
import { readLocal } from '../lib/localStore';
import { enCommon } from './en/common';
import { enDashboard } from './en/dashboard';
import { enSettings } from './en/settings';
import { esCommon } from './es/common';
import { esDashboard } from './es/dashboard';
import { esSettings } from './es/settings';
import { normalizeResource } from './normalizeResource';

const en = {
  common: normalizeResource(enCommon, 'common'),
  settings: normalizeResource(enSettings, 'settings'),
  dashboard: normalizeResource(enDashboard, 'dashboard'),
};

export const resources = {
  en,
  es: {
    common: normalizeResource(esCommon, 'common'),
    settings: normalizeResource(esSettings, 'settings'),
    dashboard: normalizeResource(esDashboard, 'dashboard'),
  },
};

declare module 'i18next' {
  interface CustomTypeOptions {
    defaultNS: 'common';
    fallbackNS: 'common';
    keySeparator: false;
    strictInterpolationChecks: true;
    resources: typeof en;
  }
}

/**
 * How a text is found: in the namespaces that the screen names, in their order, then in `common`; in each first
 * in the chosen language, then in English. Dots in a key mean nothing, and values are put in as they are.
 */
export const catalogueOptions = {
  resources,
  fallbackLng: 'en',
  ns: Object.keys(en),
  defaultNS: 'common',
  fallbackNS: 'common',
  keySeparator: false,
  interpolation: { escapeValue: false },
  react: { nsMode: 'fallback' },
} satisfies InitOptions;

export const SUPPORTED_LANGUAGES = [
  { value: 'en', label: 'English' },
  { value: 'es', label: 'Español' },
] as const;

/** The window's own copy of the language, so that the first screen speaks it before the host has answered. */
void i18n.use(initReactI18next).init({ ...catalogueOptions, lng: readLocal('language') || 'en' });

export { i18n };
