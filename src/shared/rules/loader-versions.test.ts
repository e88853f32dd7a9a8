/*
 * Checks how loader versions become game versions, one at a time and then as whole lists. The
 * NeoForge list is built on the conversion in the first table, so a wrong rule there can fail both
 * tests. Both lists also depend on the numeric order of compareNewestFirst.
 */
import { expect, test } from 'vitest';
import {
  forgeGameVersions,
  neoForgeGameVersions,
  neoForgeLoaderVersionToMinecraftVersion,
} from './loader-versions';

// From 26 on, the first two numbers are kept and a third one is added unless it is 0; below 26,
// "1" is put in front. The text is cut at the first hyphen beforehand, so 21.-1 becomes "21." with
// an empty second number and gives undefined.
test.each([
  ['20.4.237', '1.20.4'],
  ['21.1.77-beta', '1.21.1'],
  [' 21.0.1 ', '1.21'],
  ['21.10.44-beta', '1.21.10'],
  ['26.1.0.5', '26.1'],
  ['26.1.2.5-beta', '26.1.2'],
  ['26.1.0.0-alpha.3+snapshot-1', '26.1-snapshot-1'],
  ['1.20.1-47.1.106', '1.20.1'],
  ['26.1', '26.1'],
  ['26.1.rc', '26.1'],
  ['21', undefined],
  ['x.1.2', undefined],
  ['21.-1', undefined],
  ['', undefined],
  [undefined, undefined],
  [null, undefined],
])('NeoForge %j serves the game version %j', (loader, game) => {
  expect(neoForgeLoaderVersionToMinecraftVersion(loader)).toBe(game);
});

test('NeoForge game versions are sorted from new to old, and stable when one loader is', () => {
  const loaders = [
    { version: '21.1.80-beta', stable: false },
    { version: '21.1.77', stable: true },
    { version: '21.4.1-beta' },
    { version: 'unreadable', stable: true },
    {},
    { version: '26.1.0.5', stable: true },
    { version: '21.10.3', stable: true },
  ];
  // One stable loader is enough: 21.1.77 makes 1.21.1 stable despite the beta before it. A missing
  // flag counts as not stable.
  expect(neoForgeGameVersions(loaders)).toEqual([
    { version: '26.1', stable: true },
    { version: '1.21.10', stable: true },
    { version: '1.21.4', stable: false },
    { version: '1.21.1', stable: true },
  ]);
});

test('Forge game versions are sorted from new to old without duplicates, including old suffixes', () => {
  const versions = [
    '1.7.10_pre4-10.12.2.1149',
    '1.9.4-12.17.0.2',
    '1.21.1-52.0.1',
    '1.7.10-10.13.4',
    '1.21.1-52.0.2',
    '',
    '1.20.1-47.3.0',
  ];
  const found = forgeGameVersions([...versions.map((version) => ({ version })), {}]);
  // Both 1.7.10_pre4 and 1.7.10 are read as 1, 7, 10 and compare as equal, so these two keep the
  // order of the input.
  expect(found.map(({ version }) => version)).toEqual(['1.21.1', '1.20.1', '1.9.4', '1.7.10_pre4', '1.7.10']);
  expect(found.every(({ stable }) => stable)).toBe(true);
});
