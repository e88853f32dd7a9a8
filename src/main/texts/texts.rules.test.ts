/*
 * Checks that text() inserts values literally and asks for the language at each call, and that the
 * catalogues agree on their placeholders.
 */
import { expect, it } from 'vitest';
import { setLanguageSource, text } from '.';
import { CATALOGUES } from './catalogue';

it('inserts values unchanged', () => {
  expect(text('main.tray.quit')).toBe('Quit');
  expect(text('main.tray.serversOnlineOther', { count: 3 })).toBe('3 Servers Online');

  // In a replacement string, "$&" would repeat the match; text() passes a function, whose result
  // is inserted as it is.
  const label = 'Tom & <Jerry> $& $1 {{label}}';
  const blocked = text('main.serverDirectory.cannotSaveInSystem', { label });
  expect(blocked).toContain(`app folders (blocked: ${label}). Please`);
});

it('uses the current language, and English for unsupported ones', () => {
  let language: string | undefined = 'es';
  setLanguageSource(() => language);
  expect(text('main.serverDirectory.selectServerFolder')).toBe('Seleccionar Carpeta de Servidor');
  language = 'fr';
  expect(text('main.tray.quit')).toBe('Quit');
});

it('uses the same placeholders in every language', () => {
  // The pairs are compared in order, so each catalogue must list its keys in the English order.
  const placeholders = (catalogue: object) =>
    Object.entries(catalogue).map(([key, value]) => [key, String(value).match(/\{\{.*?\}\}/g)]);
  for (const catalogue of Object.values(CATALOGUES)) {
    expect(placeholders(catalogue)).toEqual(placeholders(CATALOGUES.en));
  }
});
