/*
 * Checks the English and Spanish tables against each other, then the lookups built on them. The
 * first group flattens both tables into rows and collects the keys that break a rule. The other
 * groups read texts through `openWindow`, which stubs the stored language, evaluates the i18n
 * module anew and waits for its texts. That order matters, because the module reads the language
 * and starts loading while it is imported.
 */
import { createElement } from 'react';
import { renderToStaticMarkup } from 'react-dom/server';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { FAILURES, type FailureCode } from '#shared/texts/failures';
import type { Catalogue } from './catalogue';
import { tables as english } from './en';
import { tables as spanish } from './es';
import type { Lookup, Namespace } from './keys';

/**
 * `Lookup` accepts only known literal keys with matching values. Cases that take their keys from
 * data are cast to this looser form.
 */
type AnyLookup = (key: string, values?: object) => string;

interface ScreenProps {
  /**
   * Passed in because each window imports its own copy of the hook. The `typeof import` is a type
   * only and loads nothing.
   */
  readonly useTranslation: typeof import('./useTranslation').useTranslation;
  readonly namespaces: readonly Namespace[];
  readonly onTexts: (t: unknown) => void;
}

/**
 * A hook can only be called during a render, so this component hands its lookup out through
 * `onTexts` and draws nothing.
 */
function Screen({ useTranslation, namespaces, onTexts }: ScreenProps) {
  onTexts(useTranslation(namespaces).t);
  return null;
}

/** Loads the texts as a new window with this stored language does. */
async function openWindow(language: string | null) {
  // Without the reset, a second import would return the module already evaluated, with the
  // language of the window before.
  vi.resetModules();
  // Answers every storage key with the language. It must precede the import, since i18n.ts calls
  // `readLocal` at its top level.
  vi.stubGlobal('localStorage', { getItem: () => language });
  const i18n = await import('./i18n');
  const { useTranslation } = await import('./useTranslation');
  // The library starts with empty resources, so a lookup made before this would find no text.
  await i18n.textsReady;
  /** The lookup function of a screen that uses these namespaces. */
  const textsOf = <const Name extends Namespace>(...namespaces: readonly Name[]): Lookup<Name> => {
    const onTexts = vi.fn();
    // This render is synchronous, so `onTexts` has received the lookup by the next line.
    renderToStaticMarkup(createElement(Screen, { useTranslation, namespaces, onTexts }));
    return onTexts.mock.lastCall?.[0];
  };
  return { ...i18n, textsOf };
}

afterEach(() => {
  vi.unstubAllGlobals();
  // The mock of one test would otherwise still apply when a later window loads Spanish.
  vi.doUnmock('./es');
});

describe('the tables', () => {
  // Flattens nested groups into dotted keys: `{ theme: { title: 'Theme' } }` gives
  // `['theme.title', 'Theme']`.
  const rowsOf = (table: Catalogue, path = ''): [key: string, text: string][] =>
    Object.entries(table).flatMap(([name, value]) =>
      typeof value === 'string' ? [[path + name, value] as const] : rowsOf(value, `${path}${name}.`),
    ) as [string, string][];
  const namespaces = Object.keys(english) as Namespace[];
  // Rows follow the English keys. A key without a Spanish text gets an empty one, which the first
  // test then reports.
  const rows = namespaces.flatMap((namespace) => {
    const translated = new Map(rowsOf(spanish[namespace]));
    return rowsOf(english[namespace]).map(([key, en]) => ({
      key: `${namespace}.${key}`,
      en,
      es: translated.get(key) ?? '',
    }));
  });
  // Returns keys rather than a yes or no, so a failed comparison with `[]` lists the texts at
  // fault.
  const keysWhere = (isWrong: (row: (typeof rows)[number]) => boolean) =>
    rows.filter(isWrong).map(({ key }) => key);

  it('contain all texts', () => {
    // Lower bounds, so added texts pass: `setup` passes with 566 keys or more and fails with 565.
    const fewest = { common: 618, settings: 167, setup: 566, dashboard: 1595 };
    for (const [namespace, count] of Object.entries(fewest))
      expect(keysWhere(({ key }) => key.startsWith(`${namespace}.`)).length).toBeGreaterThanOrEqual(count);
    expect(keysWhere(({ en, es }) => en.trim() === '' || es.trim() === '')).toEqual([]);
  });

  it('use the same placeholders and outer spaces in both languages', () => {
    // Order and repetition may differ between languages: "{{a}} of {{b}}" and "{{b}}: {{a}},
    // {{a}}" both give "{{a}},{{b}}".
    const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+\}\}/g))].sort().join();
    const ends = (text: string) => `${text.startsWith(' ')} ${text.endsWith(' ')}`;
    expect(keysWhere(({ en, es }) => placeholders(en) !== placeholders(es))).toEqual([]);
    expect(keysWhere(({ en, es }) => ends(en) !== ends(es))).toEqual([]);
  });

  it('use only values that the host sends with a failure', () => {
    // The host's own answer in `FAILURES` names the values sent with a code. The comparison
    // includes the braces, so part of a name does not match. A text without placeholders passes.
    const unknown = (code: string, text: string) =>
      text.match(/\{\{\w+\}\}/g)?.some((value) => !FAILURES[code as FailureCode].includes(value));
    expect(Object.entries(english.failures).filter(([code, text]) => unknown(code, text))).toEqual([]);
  });

  it('contain singular and plural forms', () => {
    const stems = (ending: string) =>
      keysWhere(({ key }) => key.endsWith(ending)).map((key) => key.slice(0, -ending.length));
    // The lists are compared in order too, so the singular forms must stand in the same sequence
    // as the plural ones.
    expect(stems('_one')).toEqual(stems('_other'));
    // `Lookup` demands a count only if the `_other` text contains `{{count}}`, and the library
    // needs the count to choose a form.
    expect(keysWhere(({ key, en }) => /_(one|other)$/.test(key) && !en.includes('{{count}}'))).toEqual([]);
  });

  it('are translated except for names', () => {
    const same = new Set(
      `Asia Atlanta Australia Chicago Chile Colorado Dallas Denver Illinois India Miami Seattle Texas Washington
      Bedrock Catppuccin CurseForge Discord Edition Fabric Forge Geyser Java Minecraft Mocha Modrinth NeoForge NetherNet
      Paper Playit Premium Quilt Quorl Razez Eziv Vanilla VezorIvarive Desktop Ko Fi Matrix Simple Voice Chat EULA Cron Wiki
      TCP UDP MC MB OP ms server properties Beta Color Compatible Error ERROR Experimental Manual
      Modpack Mods mod mods Normal plugin plugins s`.split(/\s+/),
    );
    // Placeholders go first, so their names don't count as words. "{{count}} mod(s)" leaves "mod"
    // and "s", both listed above; a text without letters passes.
    const words = (text: string) => text.replace(/\{\{\w+\}\}/g, '').match(/\p{L}+/gu) ?? [];
    expect(keysWhere(({ en, es }) => en === es && words(en).some((word) => !same.has(word)))).toEqual([]);
  });

  it.each(['en', 'es'] as const)('find every key with and without its namespace (%s)', async (language) => {
    const { textsOf } = await openWindow(language);
    // Keeps placeholders unfilled, so the result can equal the table's text.
    const raw = { skipInterpolation: true };
    const lookups = new Map(namespaces.map((name) => [name, textsOf(name) as unknown as AnyLookup]));
    const isWrong = (row: (typeof rows)[number]) => {
      // "settings.theme.title" splits into "settings" and "theme.title". The full key works only
      // because i18n.ts puts each table into itself under its own name.
      const [namespace = '', ...rest] = row.key.split('.');
      const t = lookups.get(namespace as Namespace);
      return t?.(row.key, raw) !== row[language] || t(rest.join('.'), raw) !== row[language];
    };
    expect(keysWhere(isWrong)).toEqual([]);
  });
});

describe('a text is found', () => {
  // Each title completes the group's name. For a whole million, Spanish uses the `_many` form that
  // i18n.ts copies from `_other`.
  it.each<[string, readonly Namespace[], string, object, english: string, spanish: string]>([
    ['in common, whatever the screen names', ['dashboard'], 'common.cancel', {}, 'Cancel', 'Cancelar'],
    [
      'in a later namespace of the screen',
      ['common', 'dashboard'],
      'editServer.serverNameEmpty',
      {},
      'Server name cannot be empty',
      'El nombre del servidor no puede estar vacío',
    ],
    ['in the namespace that the key names', ['dashboard'], 'settings:theme.title', {}, 'Theme', 'Tema'],
    ['where others begin with its key', ['dashboard'], 'players.actions.ban', {}, 'Ban', 'Bannear'],
    [
      'that begins like another',
      ['dashboard'],
      'players.actions.ban.label',
      {},
      'Ban Player',
      'Banear Jugador',
    ],
    ['for one', ['dashboard'], 'logs.linesCount', { count: 1 }, '1 line', '1 línea'],
    [
      'for a whole million',
      ['dashboard'],
      'logs.linesCount',
      { count: 1_000_000 },
      '1000000 lines',
      '1000000 líneas',
    ],
    ['for none', ['dashboard'], 'logs.linesCount', { count: 0 }, '0 lines', '0 líneas'],
    [
      'for many',
      ['setup'],
      'modpack.individualMod',
      { count: 2 },
      '2 individual mods',
      '2 mods individuales',
    ],
    [
      'with a count and no plural',
      ['dashboard'],
      'friendDetail.modsCount',
      { count: 1 },
      '1 mod(s)',
      '1 mod(s)',
    ],
    [
      'with values as they are',
      ['dashboard'],
      'serverCard.movingFiles',
      { name: '<b>$t(common.cancel) {{name}}</b>' },
      'Moving "<b>$t(common.cancel) {{name}}</b>" files...',
      'Moviendo archivos de "<b>$t(common.cancel) {{name}}</b>"...',
    ],
    [
      'with the address of our site',
      ['common'],
      'policy.fallbackEula',
      {},
      'I agree to the [End User License Agreement (EULA)](https://vezorivarive.com/eula)',
      'Acepto el [Acuerdo de licencia de usuario final (EULA)](https://vezorivarive.com/eula)',
    ],
    [
      'by its default, where the tables hold none',
      ['dashboard'],
      'property.sleepingPercentage',
      { defaultValue: 'Secure profile of {{name}}', name: 'Mara' },
      'Secure profile of Mara',
      'Secure profile of Mara',
    ],
  ])('%s', async (_case, namespaces, key, values, inEnglish, inSpanish) => {
    const { changeLanguage, textsOf } = await openWindow('en');
    expect((textsOf(...namespaces) as unknown as AnyLookup)(key, values)).toBe(inEnglish);
    // Spanish is loaded only now, so the same window shows both languages and the screen is
    // rendered again after the switch.
    await changeLanguage('es');
    expect((textsOf(...namespaces) as unknown as AnyLookup)(key, values)).toBe(inSpanish);
  });

  it('only when key and values are right, which the compiler sees', async () => {
    const { t, textsOf } = await openWindow('en');
    const dashboard = textsOf('dashboard');
    expect(t('setup:performance.ramAvailable', { ram: 512 })).toBe('Available: 512 MB');
    expect(dashboard('players.playerCount', { count: 3 })).toBe('3 players');
    // @ts-expect-error no such key
    expect(dashboard('players.titel')).toBe('players.titel');
    // @ts-expect-error a key of another namespace
    expect(dashboard('wizard.installLimitReached')).toBe('wizard.installLimitReached');
    // @ts-expect-error the count is missing
    expect(dashboard('players.selectedCount')).toBe('{{count}} selected');
  });
});

describe('the language', () => {
  beforeEach(() => {
    // Keeps the expected error out of the output and lets the last test count it.
    vi.spyOn(console, 'error').mockImplementation(() => {});
  });

  // "tlh" stays the library's language, but `load` fetches English for it, and `fallbackLng` finds
  // "Save" there.
  it.each([
    ['the saved one from the first screen on', 'es', 'Guardar'],
    ['English where none is saved', null, 'Save'],
    ['English where the saved one is none of ours', 'tlh', 'Save'],
  ])('is %s', async (_case, saved, text) => {
    const { t } = await openWindow(saved);
    expect(t('save')).toBe(text);
  });

  it('is the last one chosen, even if an earlier one loads later', async () => {
    const { changeLanguage, t } = await openWindow('en');
    // The second call sets the chosen language to "en" while Spanish is still loading. When
    // Spanish arrives, the choice no longer matches, so that call does not switch.
    await Promise.all([changeLanguage('es'), changeLanguage('en')]);
    expect(t('save')).toBe('Save');
  });

  it('stays when the new one cannot be loaded', async () => {
    const { changeLanguage, t } = await openWindow('en');
    // `doMock` is not hoisted and affects later imports only. This window has loaded just English,
    // so the switch below is the first to import Spanish and meets the error.
    vi.doMock('./es', () => {
      throw new Error('The file is gone');
    });
    // Resolves despite the error, because `changeLanguage` catches and logs it before the library
    // is told to switch.
    await changeLanguage('es');
    expect(t('save')).toBe('Save');
    expect(console.error).toHaveBeenCalledOnce();
  });
});
