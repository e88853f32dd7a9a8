/*
 * Checks shortcutOf with a table of simulated key presses. Each row names a situation and gives
 * the actions that have a handler, the press and the expected outcome. The press helper turns a
 * string such as "Ctrl+n" into a KeyPress, and meaning reduces the result to an action id,
 * "suppressed" or undefined. The rows depend on the difference between the last two: undefined
 * leaves the key to the focused element, while "suppressed" means that the key matched but must do
 * nothing.
 */
import { describe, expect, it } from 'vitest';
import { type KeyPress, shortcutOf } from './key-rules';

/**
 * Only membership counts here, because shortcutOf takes its order from its own rules. As
 * "console.search" is missing, Ctrl+F falls through to "server-list.search".
 */
const HOME = [
  'modal.reference',
  'global.new-server',
  'server-list.search',
  'server-list.navigate-down',
  'server-list.open',
];
/**
 * Of the ten tabs only tab 3 has a handler, so Alt+9 matches the keys of a rule and still yields
 * undefined.
 */
const DASHBOARD = [
  'dashboard.tab-3',
  'dashboard.jump-console',
  'dashboard.start',
  'dashboard.restart',
  'dashboard.kill',
  'console.search',
  'console.clear',
  'settings.save',
];

/** The key press for "Ctrl+Shift+K" on a US keyboard. */
function press(keys: string, more: Partial<KeyPress> = {}): KeyPress {
  // The plus sign separates the parts, so it cannot itself be the key: "Ctrl++" would give an
  // empty key.
  const parts = keys.split('+');
  const key = parts.at(-1) ?? '';
  // A letter gets its US position, so "n" becomes "KeyN", while any other key is repeated as its
  // code: "3" gives "3", not "Digit3", and has to match by its character. The overrides in "more"
  // come last, so a row can set a different code for another keyboard layout.
  return {
    key,
    code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : key,
    primary: parts.includes('Ctrl'),
    alt: parts.includes('Alt'),
    shift: parts.includes('Shift'),
    repeat: false,
    focus: 'none',
    isCovered: false,
    hasPendingTerms: false,
    ...more,
  };
}

const meaning = (on: readonly string[], keys: KeyPress) => {
  const shortcut = shortcutOf(keys, (actionId) => on.includes(actionId));
  // Unwrapping the object lets the table compare plain strings, since toBe would reject two
  // separate objects with equal contents.
  return typeof shortcut === 'object' ? shortcut.actionId : shortcut;
};

describe('a key press', () => {
  // The layout rows pair a typed character with a physical key. The Cyrillic letter at KeyN counts
  // as "n" because it is outside ASCII, but "b" at KeyN does not, as a typed ASCII character
  // outweighs the position. The rows for a text field show two kinds of refusal: Ctrl+Enter gives
  // undefined because its rule does not apply there, while Ctrl+R gives "suppressed".
  it.each<[string, readonly string[], KeyPress, string | undefined]>([
    ['a new server', HOME, press('Ctrl+n'), 'global.new-server'],
    ['a letter with Ctrl in a text', HOME, press('Ctrl+n', { focus: 'text' }), undefined],
    ['the search of the home screen', HOME, press('Ctrl+f', { focus: 'text' }), 'server-list.search'],
    ['the search of the console', [...HOME, ...DASHBOARD], press('Ctrl+f'), 'console.search'],
    ['another alphabet', HOME, press('Ctrl+т', { code: 'KeyN' }), 'global.new-server'],
    ['another letter at the place of "N"', HOME, press('Ctrl+b', { code: 'KeyN' }), undefined],
    ['a smaller page on a German keyboard', HOME, press('Ctrl+-', { code: 'Slash' }), undefined],
    ['the list of shortcuts on a German keyboard', HOME, press('Ctrl+Shift+/'), 'modal.reference'],
    [
      'held arrows',
      HOME,
      press('ArrowDown', { repeat: true, focus: 'control' }),
      'server-list.navigate-down',
    ],
    ['arrows that a control takes', HOME, press('ArrowDown', { focus: 'choice' }), undefined],
    ['arrows in a dialog', HOME, press('ArrowDown', { isCovered: true }), undefined],
    ['Enter', HOME, press('Enter'), 'server-list.open'],
    ['Enter on a button', HOME, press('Enter', { focus: 'control' }), undefined],
    ['no such handler', HOME, press('Ctrl+r'), undefined],
    [
      'a new server before the terms are agreed to',
      HOME,
      press('Ctrl+n', { hasPendingTerms: true }),
      'suppressed',
    ],
    ['a tab', DASHBOARD, press('Alt+3', { focus: 'text' }), 'dashboard.tab-3'],
    ['a tab by the number pad', DASHBOARD, press('Ctrl+End', { code: 'Numpad3' }), 'dashboard.tab-3'],
    ['a character by its number', DASHBOARD, press('Alt+3', { code: 'Numpad3', focus: 'text' }), undefined],
    ['a tab that is not there', DASHBOARD, press('Alt+9'), undefined],
    ['the console', DASHBOARD, press('Ctrl+`'), 'dashboard.jump-console'],
    [
      'the console on a Spanish keyboard',
      DASHBOARD,
      press('Ctrl+Dead', { code: 'BracketLeft' }),
      'dashboard.jump-console',
    ],
    ['a start', DASHBOARD, press('Ctrl+Enter'), 'dashboard.start'],
    ['a start from a text', DASHBOARD, press('Ctrl+Enter', { focus: 'text' }), undefined],
    ['a restart', DASHBOARD, press('Ctrl+r'), 'dashboard.restart'],
    ['a restart from a text', DASHBOARD, press('Ctrl+r', { focus: 'text' }), 'suppressed'],
    ['a restart by a held key', DASHBOARD, press('Ctrl+r', { repeat: true }), 'suppressed'],
    ['a kill from within a dialog', DASHBOARD, press('Ctrl+Shift+K', { isCovered: true }), 'suppressed'],
    ['a kill', DASHBOARD, press('Ctrl+Shift+K'), 'dashboard.kill'],
    ['clearing from the command line', DASHBOARD, press('Ctrl+l', { focus: 'text' }), 'console.clear'],
    ['saving', DASHBOARD, press('Ctrl+s', { focus: 'text' }), 'settings.save'],
    ['one key too many', DASHBOARD, press('Ctrl+Alt+s'), undefined],
  ])('%s', (_case, on, keys, expected) => {
    expect(meaning(on, keys)).toBe(expected);
  });
});
