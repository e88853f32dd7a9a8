/*
 * Checks how samples spread over the histories of four scales, how long they stay, and which scale
 * names are valid. The histories are state of the module, so they are emptied before each test.
 */
import { beforeEach, expect, test } from 'vitest';
import type { PerformanceScale } from '#shared/types/control/performance';
import {
  clearPerformanceRings,
  getLatestPerformancePoint,
  getPerformanceHistory,
  isPerformanceScale,
  recordSample,
} from './history';

const SCALES: readonly PerformanceScale[] = ['5m', '30m', '1h', '4h'];
const record = (second: number) =>
  recordSample({ timestamp: second * 1000 + 417, cpuUsage: 1, memoryUsage: 1, uptime: 1, players: 0 });

beforeEach(clearPerformanceRings);

// The scales take a point every 1, 5, 10 and 30 seconds. 1_700_000_020 is divisible by 10 but not
// by 30, so it misses only `4h`.
test.each([
  [1_700_000_010, SCALES],
  [1_700_000_020, ['5m', '30m', '1h']],
  [1_700_000_005, ['5m', '30m']],
  [1_700_000_001, ['5m']],
])('a point of second %i is added to %j', (second, scales) => {
  record(second);
  expect(SCALES.filter((scale) => getPerformanceHistory(scale, second * 1000).length > 0)).toEqual(scales);
});

test('each history keeps only its time span, and the latest point stays', () => {
  const end = 1_700_000_010;
  for (let second = end - 15_000; second <= end; second += 1) record(second);
  const lengths = (now: number) => SCALES.map((scale) => getPerformanceHistory(scale, now * 1000).length);
  // The 15,000 recorded seconds exceed the longest span: 14,400 / 30 gives 480 points.
  expect(lengths(end)).toEqual([300, 360, 360, 480]);
  // An hour later, `1h` still has the point at its very edge, and `4h` has 10,800 / 30 + 1 = 361.
  expect(lengths(end + 3600)).toEqual([0, 0, 1, 361]);
  expect(lengths(end + 20_000)).toEqual([0, 0, 0, 0]);
  expect(getLatestPerformancePoint()?.timestamp).toBe(end * 1000 + 417);
  clearPerformanceRings();
  expect(getLatestPerformancePoint()).toBeNull();
});

test('accepts only the four scales', () => {
  // `toString` exists on every plain object, so a lookup that includes inherited names would
  // wrongly accept it.
  expect([...SCALES, '2h', 'toString', undefined].filter(isPerformanceScale)).toEqual(SCALES);
});
