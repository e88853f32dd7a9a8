/*
 * Checks the difference between a server meant for Geyser and one that actually has it among its
 * mods or plugins.
 */
import { expect, it } from 'vitest';
import type { ServerRecord } from '../types/server-record';
import { hasGeyser, isGeyserServer } from './crossplay';

/**
 * The id must not begin with "bedrock-", which alone would make the server a Bedrock one.
 */
const record = (fields: object) => ({ id: 'a', serverType: 'paper', ...fields }) as ServerRecord;

it.each([
  ['a plugin by its short name', { selectedPlugins: [{ slug: 'Geyser' }] }, true],
  ['a plugin by its file alone', { selectedPlugins: [{ fileName: 'Geyser-Spigot.jar' }] }, true],
  ['an add-on alone', { selectedPlugins: [{ slug: 'geyserutils', fileName: 'GeyserUtils.jar' }] }, false],
  ['another plugin without a short name', { selectedPlugins: [{ projectId: 'x' }] }, false],
  ['a mod', { serverType: 'fabric', required_mods: [{ name: 'Floodgate' }] }, true],
  ['a Bedrock server', { serverType: 'bedrock', selectedPlugins: [{ slug: 'geyser' }] }, false],
])('recognises Geyser in %s', (_, fields, expected) => {
  expect(isGeyserServer(record(fields))).toBe(expected);
});

// Floodgate as a mod is enough for `isGeyserServer`, but `hasGeyser` wants a row for Geyser
// itself.
it('does not take Floodgate alone for an installed Geyser', () => {
  const mods = (...names: readonly string[]) =>
    record({ serverType: 'fabric', required_mods: names.map((slug) => ({ slug })) });
  expect([mods('floodgate'), mods('floodgate', 'geyser')].map(hasGeyser)).toEqual([false, true]);
});
