/*
 * Checks how live measurements and history are merged into samples, and how axis limits and
 * uptimes are worked out. Times are written as seconds relative to a fixed noon, so expected lists
 * stay readable.
 */
import { expect, it } from 'vitest';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import {
  axisRange,
  formatUptime,
  NOTHING_MEASURED,
  type Performance,
  withHistory,
  withPoint,
} from './samples';

/**
 * Noon is a whole multiple of every step, so the 5-second steps of the 30m range begin at 0, 5, 10
 * and so on.
 */
const NOON = Date.UTC(2027, 0, 1, 12);
/**
 * The processor value equals the second, so latest.cpu tells which measurement was taken last.
 */
const point = (second: number): PerformancePoint => ({
  timestamp: NOON + second * 1000,
  cpuUsage: second,
  memoryUsage: 0,
  uptime: 0,
  players: 0,
});
const seconds = ({ samples }: Performance) => samples.map(({ timestamp }) => (timestamp - NOON) / 1000);

it('adds a live measurement to the chart at the next step, and always updates the latest value', () => {
  let measured = withHistory(NOTHING_MEASURED, [-12, -7, -2].map(point), '30m');
  for (let second = 0; second <= 6; second++) measured = withPoint(measured, point(second), '30m');
  expect(seconds(measured)).toEqual([-12, -7, -2, 0, 5]);
  expect(measured.latest?.cpu).toBe(6);
  expect(withPoint(measured, point(3), '30m')).toBe(measured); // this measurement is older than the last one
});

it('continues after the clock was set back', () => {
  const before = [0, 5, 10, 15, 20].reduce(
    (measured, second) => withPoint(measured, point(second), '30m'),
    NOTHING_MEASURED,
  );
  // 7 is 13 seconds before 20, more than the 10 allowed, so 10, 15 and 20 are removed. 7 and 8
  // share a step with 5 and update just the latest value; 12 starts a new step.
  const after = [7, 8, 12].reduce((measured, second) => withPoint(measured, point(second), '30m'), before);
  expect([seconds(after), after.latest?.cpu]).toEqual([[0, 5, 12], 12]);
});

it('keeps only the time range, and inserts the history before newer measurements', () => {
  const live = [61, 62].reduce(
    (measured, second) => withPoint(measured, point(second), '1m'),
    NOTHING_MEASURED,
  );
  const measured = withHistory(
    live,
    Array.from({ length: 62 }, (_, second) => point(second)),
    '1m',
  );
  expect(seconds(measured)).toEqual(Array.from({ length: 62 }, (_, place) => place + 1));
  // 100 minus the 60 seconds of the range leaves 40 as the oldest sample.
  expect(seconds(withPoint(measured, point(100), '1m'))[0]).toBe(40);
});

it.each<[values: number[], room: number, range: readonly [number, number]]>([
  [[], 0.4, [0, 100]],
  [[10, 20], 0.4, [0, 30]],
  [[1500, 1800], 0.3, [1410, 1890]],
  [[3.7, 3.7], 0.4, [0, 14]],
])('chooses an axis for the values %j', (values, room, range) => {
  expect(axisRange(values, room)).toEqual(range);
});

it.each([
  [59, '59s'],
  [61, '1m 1s'],
  [3600, '1h 0m'],
  [90_061, '25h 1m'],
])('formats %i seconds as %s', (uptime, text) => {
  expect(formatUptime(uptime)).toBe(text);
});
