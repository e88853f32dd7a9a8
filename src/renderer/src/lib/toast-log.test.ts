import { createElement, type ReactNode } from 'react';
import { describe, expect, it } from 'vitest';
import { extractText } from './extract-text';
import { newToastLines } from './toast-log';

describe('extractText', () => {
  const icon = createElement('svg');
  it.each<[string, ReactNode, string]>([
    ['nothing', undefined, ''],
    ['a condition that did not hold', false, ''],
    ['a text', 'Saved', 'Saved'],
    ['the number 0', 0, '0'],
    ['a picture', icon, ''],
    ['pieces with a picture between', ['Joined', icon, createElement('b', null, 'Mara')], 'Joined Mara'],
    ['nested elements', createElement('p', null, 'Port ', createElement('code', null, 25565)), 'Port  25565'],
  ])('reads the text of %s', (_case, content, text) => {
    expect(extractText(content)).toBe(text);
  });
});

describe('newToastLines', () => {
  it.each([
    ['Open https://example.org/signed-in/abc to go on', 'Open https://example.org/… to go on'],
    ['https://mara:abc@example.org:81?code=abc', 'https://example.org:81/…'],
    ['vezorivarive://auth-callback#access_token=abc', 'vezorivarive://auth-callback/…'],
    ['See https://example.org', 'See https://example.org'],
  ])('logs only the site of an address: %s', (description, logged) => {
    const { lines } = newToastLines([{ id: 1, description }], new Map());
    expect(lines).toEqual([`[Toast INFO] ${logged}`]);
  });

  it('logs each text of a toast once', () => {
    const loading = { id: 1, type: 'loading', title: 'Uploading', description: '10%' } as const;
    const first = newToastLines(
      [loading, { id: 2, title: 'Copied' }, { id: 'empty', type: 'error' }],
      new Map(),
    );
    expect(first.lines).toEqual([
      '[Toast LOADING] Uploading - 10%',
      '[Toast INFO] Copied',
      '[Toast ERROR] [Empty Toast]',
    ]);

    const further = { ...loading, description: '100%' };
    expect(newToastLines([further], first.logged).lines).toEqual([]);
    const done = newToastLines([{ id: 1, type: 'success', title: () => 'Uploaded' }], first.logged);
    expect(done.lines).toEqual(['[Toast SUCCESS] Uploaded']);
    expect([...done.logged.keys()], 'toasts that are gone are forgotten').toEqual([1]);
  });
});
