/*
 * Checks which server types and versions can run the content mod, with and without a catalogue of
 * ranges.
 */
import { expect, it } from 'vitest';
import { isVezorivariveContentSupported } from './content-mod';

const FABRIC = [{ loader: ' Fabric ', min: '1.20.1', max: '1.21.4' }];

// Paper ignores the Fabric range and falls back to the minimum of 1.20, whereas vanilla is bound
// by it. A range ending in "latest" never matches, as both ends must be release numbers.
it.each([
  ['paper', '1.20', [], true],
  ['paper', '1.19.4', [], false],
  ['paper', '1.21.5-pre1', [], false],
  ['quilt', '1.21.1', [], false],
  ['quilt', '1.21.1', [{ loader: 'quilt', min: '1.20', max: '1.21.1' }], true],
  ['vanilla', '1.21.4', FABRIC, true],
  ['vanilla', '1.21.5', FABRIC, false],
  ['paper', '1.21.5', FABRIC, true],
  ['fabric', '1.21', [{ loader: 'fabric', min: '1.20', max: 'latest' }], false],
  ['neoforge', '1.21.1', [{ loader: 'neoforge', min: '1.20', max: '1.22' }], false],
  ['bedrock', '1.21.1', [], false],
  ['paper', undefined, [], false],
])('%s %s with the ranges %j: %s', (type, version, ranges, isSupported) => {
  expect(isVezorivariveContentSupported(type, version, ranges)).toBe(isSupported);
});
