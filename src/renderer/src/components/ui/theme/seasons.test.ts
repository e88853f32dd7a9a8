/*
 * Tests the seasonal rules with fixed dates and a map in place of local storage. Automatic changes
 * leave a year mark in that map, so it is emptied before each case; otherwise an October case
 * would block the next one.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { formatOrdinal } from './birthday';
import { getSeasonalIconVariant, msToNextDay, resolveSeasonalTheme, themeOfDay } from './seasons';

const stored = new Map<string, string>();
beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

/**
 * Months start at 0, so 4 is May. `OCTOBER` and `NOVEMBER` lie on both sides of a month's end, 62
 * seconds apart.
 */
const MAY = new Date(2026, 4, 10);
const OCTOBER = new Date(2026, 9, 31, 23, 59);
const NOVEMBER = new Date(2026, 10, 1, 0, 0, 2);
const DECEMBER = new Date(2026, 11, 1);

it.each([
  ['halloween-dark', OCTOBER, 'halloween-dark'],
  ['halloween-dark', NOVEMBER, 'dark'],
  ['halloween-light', DECEMBER, 'light'],
  ['xmas-light', DECEMBER, 'xmas-light'],
  ['xmas-light', MAY, 'light'],
  ['xmas-dark', OCTOBER, 'dark'],
  ['catppuccin-mocha', MAY, 'catppuccin-mocha'],
  ['system', OCTOBER, 'system'],
  ['blue', DECEMBER, 'quorl'],
])('%s on %s is %s', (theme, day, expected) => {
  expect(resolveSeasonalTheme(theme, day)).toBe(expected);
});

// A seasonal theme of another month first becomes its plain form: in December, "halloween-light"
// turns into "light" and then into "xmas-light".
describe('the automatic change to a seasonal theme', () => {
  it.each([
    ['light', OCTOBER, true, 'halloween-light'],
    ['dark', OCTOBER, false, 'halloween-dark'],
    ['quorl', DECEMBER, false, 'xmas-dark'],
    ['system', DECEMBER, false, 'xmas-light'],
    ['system', OCTOBER, true, 'halloween-dark'],
    ['catppuccin-mocha', OCTOBER, true, 'catppuccin-mocha'],
    ['halloween-light', DECEMBER, true, 'xmas-light'],
    ['quorl', MAY, true, 'quorl'],
  ] as const)('from %s on %s', (theme, day, prefersDark, expected) => {
    expect(themeOfDay(theme, day, prefersDark)).toBe(expected);
  });

  // The calls build on each other. The first has no seasonal counterpart but still marks 2026, so
  // "dark" stays in October; December has its own mark, and 2027 makes October count again.
  it('happens once a year, even if the user then chose another theme', () => {
    expect(themeOfDay('catppuccin-mocha', OCTOBER, true)).toBe('catppuccin-mocha');
    expect(themeOfDay('dark', OCTOBER, true)).toBe('dark');
    expect(themeOfDay('dark', DECEMBER, true)).toBe('xmas-dark');
    expect(themeOfDay('dark', new Date(2027, 9, 1), true)).toBe('halloween-dark');
    expect(Object.fromEntries(stored)).toEqual({
      'vezorivarive-halloween-migrated-year': '2027',
      'vezorivarive-xmas-migrated-year': '2026',
    });
  });
});

it('uses the icon of the season', () => {
  expect((['halloween-light', 'xmas-dark', 'system'] as const).map(getSeasonalIconVariant)).toEqual([
    'halloween',
    'xmas',
    'default',
  ]);
});

// One minute remains in October, plus the two seconds; `MAY` is at midnight, so a full day is
// added.
it('waits for two seconds past midnight', () => {
  expect(msToNextDay(OCTOBER)).toBe(62_000);
  expect(msToNextDay(MAY)).toBe(86_402_000);
});

it.each(['1st', '2nd', '3rd', '4th', '10th', '11th', '12th', '13th', '21st', '22nd', '101st', '111th'])(
  'counts to %s',
  (ordinal) => {
    // `parseInt` stops at the first letter, so "21st" gives 21.
    expect(formatOrdinal(Number.parseInt(ordinal, 10))).toBe(ordinal);
  },
);
