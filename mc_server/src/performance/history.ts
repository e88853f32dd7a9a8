import type { PerformancePoint } from '#shared/types/contract/servers/live';
import type { PerformanceScale } from '#shared/types/control/performance';

/** The length of each history and the distance of its points, in seconds. */
const SCALES = {
  '5m': { minutes: 5, step: 1 },
  '30m': { minutes: 30, step: 5 },
  '1h': { minutes: 60, step: 10 },
  '4h': { minutes: 240, step: 30 },
} as const;

export const isPerformanceScale = (value: unknown): value is PerformanceScale =>
  typeof value === 'string' && Object.hasOwn(SCALES, value);

const SCALE_NAMES = Object.keys(SCALES).filter(isPerformanceScale);

/** Each starts with the oldest point. */
const rings: Readonly<Record<PerformanceScale, PerformancePoint[]>> = {
  '5m': [],
  '30m': [],
  '1h': [],
  '4h': [],
};

export function clearPerformanceRings(): void {
  for (const scale of SCALE_NAMES) rings[scale].length = 0;
}

/** A coarser history takes only the points at its own interval. */
export function recordSample(point: PerformancePoint): void {
  const second = Math.floor(point.timestamp / 1000);
  for (const scale of SCALE_NAMES) {
    const { minutes, step } = SCALES[scale];
    if (second % step !== 0) continue;
    rings[scale].push(point);
    if (rings[scale].length > (minutes * 60) / step) rings[scale].shift();
  }
}

export function getPerformanceHistory(scale: PerformanceScale = '5m', now = Date.now()): PerformancePoint[] {
  const begin = now - SCALES[scale].minutes * 60_000;
  return rings[scale].filter(({ timestamp }) => timestamp >= begin);
}

/** Remains available after the game has ended, until the next start. */
export const getLatestPerformancePoint = (): PerformancePoint | null => rings['5m'].at(-1) ?? null;
