/*
 * Checks the formatting helpers at their edges: missing and negative input, the steps from minutes
 * to hours and days, and version names in either case.
 */
import { expect, it } from 'vitest';
import { formatBytes, formatMb, formatUptime, shareOf, stageOfVersion } from './figures';

it.each([
  [undefined, '0m'],
  [-5, '0m'],
  [59, '0m'],
  [3600, '1h 0m'],
  [86_400, '1d 0h 0m'],
  [90_061, '1d 1h 1m'],
])('%s seconds are %s', (seconds, text) => expect(formatUptime(seconds)).toBe(text));

it('formats sizes for support', () => {
  expect(formatMb(16_384)).toBe('16.0 GB (16384 MB)');
  // 256 MB are 0.25 GB, which rounds up to 0.3.
  expect(formatMb(256)).toBe('0.3 GB (256 MB)');
  expect(formatBytes(0)).toBe('0.0 GB');
  expect(formatBytes(undefined)).toBe('Unknown');
});

it('calculates the used share', () => {
  // 5 of 3 would be 167 percent and is capped; a missing whole gives 0.
  expect([shareOf(1, 3), shareOf(5, 3), shareOf(1, undefined)]).toEqual([33, 100, 0]);
});

it.each([
  ['1.4.0-beta.2', 'Beta'],
  ['2.0.0-RC1', 'RC'],
  ['1.0.0', undefined],
])('%s is %s', (version, stage) => expect(stageOfVersion(version)).toBe(stage));
