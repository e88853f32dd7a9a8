/*
 * Checks how the filter masks and detects banned words, mostly on fresh filters that get their
 * list directly or from a small JSON file. Those files share one path in a temporary folder, so
 * each write replaces the previous list, and the folder is deleted after the last test. The final
 * test uses the shared filter with the application's own list.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it } from 'vitest';
import { ContentFilter, contentFilter } from '.';

const folder = mkdtempSync(join(tmpdir(), 'filter-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

function listFile(content: string): string {
  const path = join(folder, 'words.json');
  writeFileSync(path, content);
  return path;
}

/**
 * Setting a list, even an empty one, keeps the filter from loading its built-in file later.
 */
const filterOf = (words: unknown) => {
  const filter = new ContentFilter('');
  filter.setBannedWords(words);
  return filter;
};

// The order of the list matters: with "ab" before "abc", "abcd" becomes "**cd", and "abc" no
// longer matches. A dot is a plain character here, so "a.c" leaves "abc" alone.
it.each([
  [['frog'], 'My FrOg-pond and bullfrogs', 'My ****-pond and bull****s', true],
  [['ab', 'abc'], 'abcd', '**cd', true],
  [['abc', 'ab'], 'abcd', '***d', true],
  [['a.c'], 'abc a.c', 'abc ***', true],
  [[' toad '], 'toads', '****s', false],
  [['', null, 'toad'], 'a toad', 'a ****', true],
  [[], 'frog', 'frog', false],
  ['frog', 'frog', 'frog', false],
])('with the banned words %j, "%s" becomes "%s"', (words, input, masked, banned) => {
  const filter = filterOf(words);
  expect(filter.sanitizeString(input)).toBe(masked);
  expect(filter.containsBanned(input)).toBe(banned);
});

it('reads a missing name as an empty one', () => {
  const filter = filterOf(['frog']);
  expect(filter.sanitizeString(undefined)).toBeUndefined();
  expect(filter.sanitizeServerName(undefined)).toBe('');
  expect(filter.sanitizeUsername(null)).toBe('');
  expect(filter.containsBanned(undefined)).toBe(false);
});

it('loads a new list only from a file that contains one', () => {
  const filter = filterOf(['frog']);
  // The first content parses but is no array, the second does not parse; both must leave "frog" in
  // force.
  for (const content of ['{"0":"toad"}', '["toad"']) {
    filter.loadBannedWordsFromJson(listFile(content));
    expect(filter.sanitizeString('frog toad')).toBe('**** toad');
  }
  filter.loadBannedWordsFromJson(join(folder, 'missing.json'));
  // A valid array replaces the list instead of extending it: "frog" passes again, the number 1
  // becomes the word "1", and the empty entry is dropped.
  filter.loadBannedWordsFromJson(listFile('[1, "x", ""]'));
  expect(filter.sanitizeString('frog 1 x')).toBe('frog * *');
});

it('contains banned words by default, and does not change ordinary names', () => {
  expect(contentFilter.sanitizeServerName('The Bullshit Realm')).toBe('The ******** Realm');
  // Words also match inside longer ones, so a short entry added to the list could mask parts of
  // names like these.
  const ordinary =
    'Grassy Glass Skyblock, Night Class Therapists, Shell Canyon, Two Players, Raccoon Assassins';
  expect(contentFilter.containsBanned(ordinary)).toBe(false);
});
