/*
 * Checks the comparison of release numbers and, where numbers do not settle it, the fallback to
 * places in the list.
 */
import { expect, it } from 'vitest';
import { isOlderVersion } from './older-version';

/**
 * Newest first, as `isOlderVersion` expects: a higher index means an older version.
 */
const versions = ['26.1', '25w14a', '1.21.4', '1.21.4-rc1'].map((version) => ({ version }));

it.each([
  ['1.21.4', '1.21.10', true],
  ['1.21.10', '1.21.4', false],
  ['1.21.11', '26.1', true],
  ['1.21.4', '25w14a', true],
  ['26.1', '25w14a', false],
  ['1.21.4-rc1', '1.21.4', true],
  ['1.21.4', '1.21.4', false],
  ['1.21.4', 'a modified game', false],
])('whether version %s is too old for a world played with %s: %s', (version, played, expected) => {
  expect(isOlderVersion(version, played, versions)).toBe(expected);
});
