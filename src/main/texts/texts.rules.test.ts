import { expect, it } from 'vitest';
import { findLanguageWith, text } from '.';
import { CATALOGUES } from './catalogue';

it('puts the values into a text as they are', () => {
  expect(text('main.tray.quit')).toBe('Quit');
  expect(text('main.tray.serversOnlineOther', { count: 3 })).toBe('3 Servers Online');

  const label = 'Tom & <Jerry> $& $1 {{label}}';
  const blocked = text('main.serverDirectory.cannotSaveInSystem', { label });
  expect(blocked).toContain(`app folders (blocked: ${label}). Please`);
});

it('speaks the language of the moment, and English for any other', () => {
  let language: string | undefined = 'es';
  findLanguageWith(() => language);
  expect(text('main.serverDirectory.selectServerFolder')).toBe('Seleccionar Carpeta de Servidor');
  language = 'fr';
  expect(text('main.tray.quit')).toBe('Quit');
});

it('asks for the same values in every language', () => {
  const placeholders = (catalogue: object) =>
    Object.entries(catalogue).map(([key, value]) => [key, String(value).match(/\{\{.*?\}\}/g)]);
  for (const catalogue of Object.values(CATALOGUES)) {
    expect(placeholders(catalogue)).toEqual(placeholders(CATALOGUES.en));
  }
});
