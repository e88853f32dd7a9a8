import { createInstance, type i18n as I18n } from 'i18next';
import { beforeAll, describe, expect, it } from 'vitest';
import { catalogueOptions, resources } from './i18n';
import { withShortNames } from './normalizeResource';

describe('withShortNames', () => {
  it('finds every text with and without the namespace in front', () => {
    const table = {
      'common.save': 'Save',
      'account.title': 'Account',
      playitRegion: { back: 'Back' },
    } as const;
    expect(withShortNames(table, 'common')).toEqual({
      'common.save': 'Save',
      save: 'Save',
      'account.title': 'Account',
      'common.account.title': 'Account',
      'playitRegion.back': 'Back',
      'common.playitRegion.back': 'Back',
    });
  });

  it('lets the key that is written with its namespace have that form', () => {
    const table = { title: 'bare', 'settings.title': 'prefixed' };
    expect(withShortNames(table, 'settings')).toEqual({ title: 'prefixed', 'settings.title': 'prefixed' });
    const reversed = { 'settings.title': 'prefixed', title: 'bare' };
    expect(withShortNames(reversed, 'settings')).toEqual({ title: 'bare', 'settings.title': 'prefixed' });
  });
});

describe('looking up a text', () => {
  let texts: I18n;
  beforeAll(async () => {
    texts = createInstance();
    await texts.init({
      ...catalogueOptions,
      lng: 'es',
      resources: {
        en: {
          common: { 'common.cancel': 'Cancel', onlyEnglish: 'English' },
          settings: { title: 'Settings' },
          dashboard: {
            'players.ban': 'Ban',
            'players.ban.label': 'Ban {{name}}',
            days_one: '{{count}} day',
            days_other: '{{count}} days',
            plain: '{{count}} in all',
          },
        },
        es: { common: { 'common.cancel': 'Cancelar' }, settings: {}, dashboard: { 'players.ban': 'Banear' } },
      },
    });
  });

  it.each<[string, string | readonly string[], string, object, string]>([
    ['in the chosen language', 'dashboard', 'players.ban', {}, 'Banear'],
    ['in English where a text is missing', 'dashboard', 'players.ban.label', { name: 'Mara' }, 'Ban Mara'],
    ['in common, whatever the screen names', 'dashboard', 'common.cancel', {}, 'Cancelar'],
    ['in a later namespace of the screen', ['common', 'settings'], 'title', {}, 'Settings'],
    ['in the namespace that the key names', 'dashboard', 'settings:title', {}, 'Settings'],
    ['for one', 'dashboard', 'days', { count: 1 }, '1 day'],
    ['for none', 'dashboard', 'days', { count: 0 }, '0 days'],
    ['with a count and no plural', 'dashboard', 'plain', { count: 2 }, '2 in all'],
    ['by the default text', 'dashboard', 'nowhere', { defaultValue: 'Hi {{name}}', name: 'Mara' }, 'Hi Mara'],
    ['by the key itself', 'dashboard', 'nowhere.at.all', {}, 'nowhere.at.all'],
    [
      'with values as they are',
      'dashboard',
      'players.ban.label',
      { name: '<b>$t(common.cancel) {{name}}</b>' },
      'Ban <b>$t(common.cancel) {{name}}</b>',
    ],
  ])('%s', (_case, namespaces, key, options, text) => {
    const t = texts.getFixedT(null, namespaces as 'common') as unknown as (key: string, o: object) => string;
    expect(t(key, options)).toBe(text);
  });
});

it('uses the same placeholders in both languages', () => {
  const placeholders = (table: object) =>
    Object.entries(table).map(([key, text]) => [key, (String(text).match(/\{\{\w+\}\}/g) ?? []).sort()]);
  for (const [namespace, english] of Object.entries(resources.en))
    expect(placeholders(resources.es[namespace as keyof typeof resources.es])).toEqual(placeholders(english));
});
