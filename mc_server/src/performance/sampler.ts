import { Listeners } from '#node/listeners';
import type { PerformancePoint } from '#shared/types/contract/servers/live';
import { getOnlinePlayers } from '../console';
import type { LaunchedGame } from '../game';
import { clearPerformanceRings, recordSample } from './history';
import { type Meter, meterOf } from './meter';

interface Sampling {
  readonly meter: Meter;
  readonly startedAt: number;
  readonly timer: NodeJS.Timeout;
  isBusy: boolean;
}

let sampling: Sampling | undefined;
const listeners = new Listeners<[point: PerformancePoint]>('Performance');

/** Measures a game once a second until `stopPerformanceSampling`. What was measured of the one before is dropped. */
export function startPerformanceSampling(game: LaunchedGame): void {
  if (sampling) return;
  clearPerformanceRings();
  const timer = setInterval(() => void tick(), 1000);
  sampling = { meter: meterOf(game), startedAt: Date.now(), timer, isBusy: false };
}

export function stopPerformanceSampling(): void {
  clearInterval(sampling?.timer);
  sampling?.meter.end?.();
  sampling = undefined;
}

/** Hears of every new point until the returned function is called. */
export const addPerformanceListener = (listener: (point: PerformancePoint) => void): (() => void) =>
  listeners.add(listener);

/** A slow measurement lets the next ones fall out, and one that fails leaves a gap of a second. */
async function tick(): Promise<void> {
  const current = sampling;
  if (!current || current.isBusy) return;
  current.isBusy = true;
  try {
    const point = await samplePerformance(current);
    if (current === sampling) publish(point);
  } catch {
    // The next second brings another chance.
  } finally {
    current.isBusy = false;
  }
}

async function samplePerformance({ meter, startedAt }: Sampling): Promise<PerformancePoint> {
  const { cpuUsage, memoryUsage } = await meter.read();
  const timestamp = Date.now();
  const uptime = Math.floor((timestamp - startedAt) / 1000);
  return { timestamp, cpuUsage, memoryUsage, uptime, players: getOnlinePlayers().length };
}

function publish(point: PerformancePoint): void {
  recordSample(point);
  listeners.tell(point);
}
