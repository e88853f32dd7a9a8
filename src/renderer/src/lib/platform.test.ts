/*
 * On a Mac, only whole key names in this exact case are replaced, so "Control+ctrl" stays as it
 * is.
 */
import { expect, it } from 'vitest';
import { formatShortcutForPlatform } from './platform';

it.each([
  ['Ctrl+Shift+K', true, '⌘+⇧+K'],
  ['Alt+1', true, '⌥+1'],
  ['Control+ctrl', true, 'Control+ctrl'],
  ['Ctrl+Shift+K', false, 'Ctrl+Shift+K'],
])('shows the keys %s as the user knows them, on a Mac: %s', (keys, isMac, shown) => {
  expect(formatShortcutForPlatform(keys, isMac)).toBe(shown);
});
