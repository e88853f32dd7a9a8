import { useEffect, useMemo } from 'react';
import { getTunnelPingTargetId, PING_TARGET_IDS, type PingTargetId } from '#shared/rules/playit-ping';
import { PLAYIT_CREATION_REGIONS } from '#shared/rules/tunnel-regions';
import type { PlayitPingResults, PlayitPingSummary } from '#shared/types/contract/network/latency';
import type { Latencies, Latency } from '../regions/region-list';
import { type Measurement, runTargetTest, usePlayitPingStore } from './usePlayitPingStore';

export const latencyIn = (summary: PlayitPingSummary | undefined): Latency | undefined =>
  summary && (summary.error || !Number.isFinite(summary.latencyAvg) ? 'failed' : summary.latencyAvg);

/** The latency, or the state of the measurement while there is none. */
export function latencyOfMeasurement(measurement: Measurement | undefined): Latency | undefined {
  if (measurement?.status === 'testing') return 'testing';
  return measurement?.status === 'error' ? 'failed' : latencyIn(measurement?.result);
}

const rankOf = (latency: Latency | undefined): readonly [group: number, latency: number] => {
  if (typeof latency === 'number') return [0, latency];
  return [latency === 'failed' ? 2 : 1, 0];
};

/**
 * The global location first, then the nearest ones, those not measured, and at last those that do not answer.
 */
export function getSortedPingTargets(results: PlayitPingResults): readonly PingTargetId[] {
  const [global, ...places] = PING_TARGET_IDS.map((id) => ({ id, rank: rankOf(latencyIn(results[id])) }));
  const sorted = places.sort(({ rank: one }, { rank: other }) => one[0] - other[0] || one[1] - other[1]);
  return [...(global ? [global] : []), ...sorted].map(({ id }) => id);
}

/** More parallel measurements would distort each other. */
const WORKERS = 3;

/** Measures the regions that can host tunnels while the component is mounted. */
export function useRegionLatencies(): Latencies {
  const targets = usePlayitPingStore((state) => state.targets);
  useEffect(() => {
    const left = PLAYIT_CREATION_REGIONS.map(getTunnelPingTargetId);
    const work = async () => {
      for (let id = left.shift(); id; id = left.shift()) await runTargetTest(id);
    };
    for (let worker = 0; worker < WORKERS; worker++) void work();
    return () => {
      left.length = 0;
    };
  }, []);
  return useMemo(
    () =>
      Object.fromEntries(
        Object.entries(targets).map(([id, measurement]) => [id, latencyOfMeasurement(measurement)]),
      ),
    [targets],
  );
}
