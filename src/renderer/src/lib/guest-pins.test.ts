/*
 * Checks how pins are read, taken over from the cookie, toggled and announced. Before each test,
 * the document, the local storage and the window's event functions are replaced by fresh objects
 * in memory, so no pins or listeners carry over.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { getGuestPinned, onGuestPinnedChange, toggleGuestPinned } from './guest-pins';

const NAME = 'guest_pinned_servers';
let stored: Map<string, string>;
let page: { cookie: string };
beforeEach(() => {
  stored = new Map();
  page = { cookie: '' };
  const events = new EventTarget();
  vi.stubGlobal('document', page);
  vi.stubGlobal('localStorage', {
    // A missing key must give null, because the cookie is consulted only then.
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
  // The functions are called without an object, so each must stay bound to the shared event
  // target.
  for (const name of ['addEventListener', 'removeEventListener', 'dispatchEvent'] as const)
    vi.stubGlobal(name, events[name].bind(events));
});

it.each([
  [undefined, []],
  ['[]', []],
  ['["a",1,"b"]', ['a', 'b']],
  ['{"a":1}', []],
  ['broken', []],
])('reads the stored pins %s as %j', (text, pins) => {
  if (text !== undefined) stored.set(NAME, text);
  expect(getGuestPinned()).toEqual(pins);
});

it('takes over the cookie of an older version once', () => {
  const cookie = `other=1; ${NAME}=${encodeURIComponent('["a","b"]')}`;
  page.cookie = cookie;
  stored.set(NAME, '[]');
  // A stored list wins even when it is empty, and the cookie is left untouched.
  expect([getGuestPinned(), page.cookie]).toEqual([[], cookie]);
  stored.clear();
  expect(getGuestPinned()).toEqual(['a', 'b']);
  expect(stored.get(NAME)).toBe('["a","b"]');
  // The page is a plain object that keeps the last assigned string, so the expiry that deletes the
  // cookie can be read here.
  expect(page.cookie).toMatch(/^guest_pinned_servers=; expires=Thu, 01 Jan 1970/);
});

it('adds new pins at the end, removes them, and notifies every screen', () => {
  const heard = vi.fn();
  const stop = onGuestPinnedChange(heard);
  // The repeated "a" is dropped by the first toggle, which gives a, b, c.
  stored.set(NAME, '["a","b","a"]');
  expect(toggleGuestPinned('c')).toEqual(['a', 'b', 'c']);
  expect(toggleGuestPinned('a')).toEqual(['b', 'c']);
  stop();
  expect(toggleGuestPinned('a')).toEqual(['b', 'c', 'a']);
  // The third toggle came after the subscription ended, so only two calls were heard.
  expect(heard.mock.calls).toEqual([[['a', 'b', 'c']], [['b', 'c']]]);
});
