import { PING_TARGET_IDS } from '#shared/rules/playit-ping';
import { startStandIns } from '../sandbox/services-file';
import { latency } from '../sandbox/stand-ins/latency';
import { testAllPlayitRegions } from '../src/main/services/network/latency';
import type { Figure } from './figure';

/** Each location is measured for one second. */
const BURST_MS = 1000;
const MAX_PARALLEL = 3;

export async function benchLatency(): Promise<readonly Figure[]> {
  const places = latency();
  const stopStandIns = await startStandIns(places);
  PING_TARGET_IDS.forEach((id, index) => {
    // Gives each location its own distance: 5, 9, 13 and so on.
    places.state.distances[id] = 5 + 4 * index;
  });
  const begun = performance.now();
  const results = await testAllPlayitRegions(() => {}, 'bench');
  const took = performance.now() - begun;
  await stopStandIns();
  const count = Object.values(results).filter(({ error }) => !error).length;
  // With ten locations, three at a time need four rounds, so 4000 ms are the yardstick and 5000 ms
  // the limit.
  const yardstickValue = Math.ceil(PING_TARGET_IDS.length / MAX_PARALLEL) * BURST_MS;
  return [
    {
      name: `Measuring the latency of ${count} locations of the tunnel service`,
      value: took,
      unit: 'ms',
      yardstick: 'the measuring times alone',
      yardstickValue,
      limit: 1.25 * yardstickValue,
    },
    {
      name: 'Locations that are measured at the same time',
      value: places.state.mostAtOnce,
      unit: '',
      limit: MAX_PARALLEL,
    },
  ];
}
