// biome-ignore lint/style/noRestrictedImports: the test reads a script of the page as a file.
import { readFileSync } from 'node:fs';
import { describe, expect, it } from 'vitest';
import { THEME_CLASSES, THEME_STORAGE_KEY, themeClass } from './themes';

it('takes the colours of "system" from the desktop', () => {
  expect([themeClass('system', true), themeClass('system', false)]).toEqual(['dark', 'light']);
});

/** Runs the script that sets the theme before the first paint, and returns the classes that it sets. */
function runPreTheme(stored: string | null, prefersDark: boolean): readonly string[] {
  const classes: string[] = [];
  const script = readFileSync(new URL('../../../../public/pre-theme.js', import.meta.url), 'utf8');
  new Function('localStorage', 'matchMedia', 'document', script)(
    { getItem: (key: string) => (key === THEME_STORAGE_KEY ? stored : null) },
    () => ({ matches: prefersDark }),
    { documentElement: { classList: { add: (name: string) => classes.push(name) } } },
  );
  return classes;
}

describe('the first paint', () => {
  it.each([...THEME_CLASSES, 'system'] as const)('already has the theme "%s"', (theme) => {
    for (const prefersDark of [true, false])
      expect(runPreTheme(theme, prefersDark)).toEqual([themeClass(theme, prefersDark)]);
  });

  it.each([null, 'blue', 'hidden'])('has the default theme when %s is stored', (stored) => {
    expect(runPreTheme(stored, true)).toEqual([]);
  });
});
