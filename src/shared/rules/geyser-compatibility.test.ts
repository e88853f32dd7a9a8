/*
 * Checks version ranges, which servers Bedrock players can join, and how Geyser and Floodgate are
 * added to and removed from a server's plugins or mods. The functions return only the changed
 * fields, so the tests spread each result over the configuration before they go on.
 */
import { expect, test } from 'vitest';
import type { SelectedPlugin } from '../types/server-record';
import type { SelectedModRow } from '../types/wizard-config';
import {
  hasGeyserForOtherGame,
  isGeyserCompatible,
  isVersionInRange,
  wantsGeyser,
  withGeyserMods,
  withGeyserPlugins,
  withoutGeyser,
} from './geyser-compatibility';
import { getInitialServerConfig } from './wizard-config';

// Numbers are compared one by one, so 1.21.10 is newer than 1.21.2, and a missing number counts as
// 0. A snapshot such as `24w14a` is in no range, because its comparisons are all false.
test.each([
  ['1.21', '1.20.5-1.21.4', true],
  ['1.21.4', '1.20.5 - 1.21.4', true],
  ['1.21.5', '1.20.5-1.21.4', false],
  ['1.21.10', '1.21.2+', true],
  ['1.21.0', '1.21', true],
  ['1.21.4-pre1', '1.21.4', true],
  ['1.21.1', '1.20, 1.21.1', true],
  ['24w14a', '1.20+', false],
  ['1.21', '', false],
])('%s among %j: %s', (version, range, isIn) => {
  expect(isVersionInRange(version, range)).toBe(isIn);
});

// A matching list is not enough: 1.20.4 is within `1.20+`, but Paper is still refused there.
test.each([
  ['paper', '1.21.4', undefined, true],
  ['paper', '1.20.4', undefined, false],
  ['paper', '1.20.4', '1.20+', false],
  ['fabric', '1.21.5', '1.20.5-1.21.4', false],
  ['forge', '1.21.4', undefined, false],
])('Bedrock players can join %s %s with the supported versions %s: %s', (type, version, supported, can) => {
  expect(isGeyserCompatible(type, version, supported)).toBe(can);
});

const start = getInitialServerConfig();
/**
 * Each mod supports just 1.21.1, which the check for another game version relies on.
 */
const mod = (slug: string): SelectedModRow => ({
  id: slug,
  slug,
  name: slug,
  fileName: `${slug}.jar`,
  supportedMcVersions: ['1.21.1'],
});

const plugin = (slug: string): SelectedPlugin => ({
  pluginSource: 'modrinth',
  projectId: slug,
  slug,
  name: slug,
  versionId: '1',
  fileName: `${slug}.jar`,
});

// Adding twice must not duplicate the rows, because the earlier ones are filtered out first.
test('a Paper server gets both plugins once, and keeps the others', () => {
  const config = { ...start, selectedPlugins: [plugin('map')] };
  const once = { ...config, ...withGeyserPlugins(config) };
  const twice = { ...once, ...withGeyserPlugins(once) };
  expect(twice.selectedPlugins?.map(({ slug }) => slug)).toEqual(['map', 'geyser', 'floodgate']);
  expect(wantsGeyser(twice)).toBe(true);
  // `toEqual` ignores keys that are undefined, which is how `withoutGeyser` returns lists with
  // nothing left.
  expect({ ...twice, ...withoutGeyser(twice) }).toEqual(config);
});

test('add-ons of Geyser do not count as Geyser, but are removed with it', () => {
  const config = { ...start, selectedPlugins: [plugin('geyserutils')] };
  expect(wantsGeyser(config)).toBe(false);
  const chosen = { ...config, ...withGeyserPlugins(config) };
  expect(chosen.selectedPlugins?.map(({ slug }) => slug)).toEqual(['geyserutils', 'geyser', 'floodgate']);
  // The add-on was chosen before Geyser but goes too, and the emptied list becomes undefined.
  expect(withoutGeyser(chosen).selectedPlugins).toBeUndefined();
  const mods = withGeyserMods({ ...start, additionalMods: [mod('geyserutils')] }, [mod('geyser')]);
  expect(mods.additionalMods?.map(({ slug }) => slug)).toEqual(['geyserutils', 'geyser']);
});

test('a server with mods gets the builds for its version, and all of them can be removed', () => {
  const config = { ...start, additionalMods: [mod('map')] };
  const chosen = { ...config, ...withGeyserMods(config, [mod('geyser'), mod('floodgate')]) };
  expect(chosen.additionalMods?.map(({ slug }) => slug)).toEqual(['map', 'geyser', 'floodgate']);
  expect([hasGeyserForOtherGame(chosen, '1.21.1'), hasGeyserForOtherGame(chosen, '1.21.4')]).toEqual([
    false,
    true,
  ]);
  expect({ ...chosen, ...withoutGeyser(chosen) }).toEqual(config);
  const alone = { ...start, additionalMods: [mod('geyser')] };
  expect(withoutGeyser(alone).additionalMods).toBeUndefined();
});
