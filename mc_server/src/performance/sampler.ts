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

/** Measures a game once a second until `stopPerformanceSampling`, and clears the previous game's history. */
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

/** Calls the listener for each new point until the returned function is called. */
export const addPerformanceListener = (listener: (point: PerformancePoint) => void): (() => void) =>
  listeners.add(listener);

/** Seconds are skipped while a slow measurement runs; a failed measurement leaves a gap. */
async function tick(): Promise<void> {
  const current = sampling;
  if (!current || current.isBusy) return;
  current.isBusy = true;
  try {
    const point = await samplePerformance(current);
    if (current === sampling) publish(point);
  } catch {
    // The next second tries again.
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
