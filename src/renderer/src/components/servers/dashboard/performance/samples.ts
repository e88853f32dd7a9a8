import type { PerformancePoint } from '#shared/types/contract/servers/live';

export interface PerformanceSample {
  /** Milliseconds since the epoch. */
  readonly timestamp: number;
  /** Percent. */
  readonly cpu: number;
  /** Megabytes. */
  readonly memory: number;
  /** Seconds since the game was launched. */
  readonly uptime: number;
}

/**
 * The selectable time ranges: the history to request from the host, the length of the range, and the seconds
 * between two samples.
 */
export const TIME_SCALES = {
  '1m': { history: '5m', seconds: 60, step: 1 },
  '5m': { history: '5m', seconds: 300, step: 1 },
  '30m': { history: '30m', seconds: 1800, step: 5 },
  '1h': { history: '1h', seconds: 3600, step: 10 },
  '4h': { history: '4h', seconds: 14_400, step: 30 },
} as const;

export type TimeScale = keyof typeof TIME_SCALES;

export interface Performance {
  /** The oldest first. */
  readonly samples: readonly PerformanceSample[];
  /** The latest measurement, which may not be among the samples. */
  readonly latest?: PerformanceSample;
}

export const NOTHING_MEASURED: Performance = { samples: [] };

const sampleOf = ({ timestamp, cpuUsage, memoryUsage, uptime }: PerformancePoint): PerformanceSample => ({
  timestamp,
  cpu: cpuUsage,
  memory: memoryUsage,
  uptime,
});

const stepOf = ({ timestamp }: PerformanceSample, scale: TimeScale): number =>
  Math.floor(timestamp / 1000 / TIME_SCALES[scale].step);

/** Two measurements may arrive in the wrong order, but not so late. */
const LATEST_ARRIVAL_MS = 10_000;

/** Adds a measurement, unless it is older than the last one. After the clock was set back, later samples are removed. */
export function withPoint(given: Performance, point: PerformancePoint, scale: TimeScale): Performance {
  const latest = sampleOf(point);
  const isSetBack = (given.latest?.timestamp ?? 0) - latest.timestamp > LATEST_ARRIVAL_MS;
  const before: Performance = isSetBack
    ? { samples: given.samples.filter(({ timestamp }) => timestamp < latest.timestamp) }
    : given;
  const last = before.samples.at(-1);
  if (last && stepOf(latest, scale) <= stepOf(last, scale)) {
    return latest.timestamp < (before.latest ?? last).timestamp ? before : { ...before, latest };
  }
  const since = latest.timestamp - TIME_SCALES[scale].seconds * 1000;
  return { samples: [...before.samples, latest].filter(({ timestamp }) => timestamp >= since), latest };
}

/** Adds the host's earlier samples before those received since. */
export function withHistory(
  before: Performance,
  history: readonly PerformancePoint[],
  scale: TimeScale,
): Performance {
  const earlier = history.map(sampleOf);
  const last = earlier.at(-1);
  if (!last) return before;
  const since = last.timestamp - TIME_SCALES[scale].seconds * 1000;
  return {
    samples: [
      ...earlier.filter(({ timestamp }) => timestamp >= since && timestamp <= last.timestamp),
      ...before.samples.filter((sample) => stepOf(sample, scale) > stepOf(last, scale)),
    ],
    latest: before.latest ?? last,
  };
}

/** The limits of an axis. `margin` is the free space on each side, as a part of the range of the values. */
export function axisRange(values: readonly number[], margin: number): readonly [low: number, high: number] {
  if (!values.length) return [0, 100];
  const [lowest, highest] = [Math.min(...values), Math.max(...values)];
  if (lowest === highest) return [Math.round(Math.max(0, lowest - 10)), Math.round(highest + 10)];
  const space = (highest - lowest) * margin;
  return [Math.max(0, Math.floor((lowest - space) / 10) * 10), Math.ceil((highest + space) / 10) * 10];
}

export function formatUptime(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  if (minutes === 0) return `${seconds}s`;
  return minutes < 60 ? `${minutes}m ${seconds % 60}s` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`;
}
