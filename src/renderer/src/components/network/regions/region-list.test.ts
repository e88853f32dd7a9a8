/*
 * Checks how the regions are split into groups by plan and tunnel types, and how measured
 * latencies order them.
 */
import { expect, it } from 'vitest';
import { regionGroups } from './region-list';

it('locks every region but the global one without the paid plan', () => {
  const groups = regionGroups([], false, {});
  // Without the plan the tunnel types play no part: a single group holds all 21 regions.
  expect(groups).toMatchObject([{ obstacle: 'premium' }]);
  expect(groups[0]?.regions).toHaveLength(21);
  expect(groups[0]?.regions.slice(0, 2)).toEqual(['north-america', 'europe']);
});

it.each([
  [['nethernet', 'minecraft-java'], [[undefined, 21]]],
  [
    ['nethernet', 'raw-tcp'],
    [
      [undefined, 5],
      ['kind', 16],
    ],
  ],
])('counts the regions that tunnels of the types %o can choose with the paid plan', (kinds, expected) => {
  expect(regionGroups(kinds, true, {}).map(({ obstacle, regions }) => [obstacle, regions.length])).toEqual(
    expected,
  );
});

it('lists the fastest first, then those not measured, and last those that do not answer', () => {
  // 20 ranks before 30. India is still being measured, so it ties with the unmeasured regions and
  // keeps its place from the table.
  const latencies = { Europe: 30, Asia: 20, NorthAmerica: 'failed', India: 'testing' } as const;
  const regions = regionGroups([], true, latencies)[0]?.regions ?? [];
  expect(regions.slice(0, 4)).toEqual(['asia', 'europe', 'india', 'south-america']);
  expect(regions.at(-1)).toBe('north-america');
});
