import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { PlayitPingSummary } from '#shared/types/contract/network/latency';
import { type Probe, probe } from './probe';

const ATTEMPTS = 3;
const PAUSE_MS = 500;

const BURST_MS = 1000;
const MAX_BURST_MS = 5000;
const MIN_SAMPLES = 10;
const MAX_SAMPLES = 100_000;
const KEPT_SAMPLES = 20;

/** A near region is measured for one second, a distant one until there are enough samples. */
export const isBurstOver = (ageMs: number, samples: number): boolean =>
  (ageMs > BURST_MS && samples >= MIN_SAMPLES) || ageMs > MAX_BURST_MS || samples >= MAX_SAMPLES;

/** Ignores the slower half of the samples, which is mostly caused by other work on this computer. */
export function summarize(samples: readonly number[]) {
  const kept = samples
    .toSorted((a, b) => a - b)
    .slice(0, Math.max(KEPT_SAMPLES, Math.floor(samples.length / 2)));
  const mean = (values: readonly number[]) => values.reduce((sum, value) => sum + value, 0) / values.length;
  const latencyAvg = mean(kept);
  return {
    latencyMin: kept[0] ?? 0,
    latencyMax: kept.at(-1) ?? 0,
    latencyAvg,
    latencyJitter: Math.sqrt(mean(kept.map((value) => (value - latencyAvg) ** 2))),
  };
}

/** Uses a single connection, so that connecting is not measured. */
async function measureOnce(target: string, signal: AbortSignal): Promise<PlayitPingSummary> {
  const { Client } = (await import('undici')).default;
  const connection = new Client(new URL(target).origin);
  const ask = (method: 'GET' | 'HEAD') => probe(target, method, signal, connection);
  try {
    return await measureThrough(ask, signal);
  } finally {
    await connection.destroy();
  }
}

async function measureThrough(
  ask: (method: 'GET' | 'HEAD') => Promise<Probe>,
  signal: AbortSignal,
): Promise<PlayitPingSummary> {
  const opening = await ask('GET');
  const beganAt = performance.now();
  const samples: number[] = [];
  while (!isBurstOver(performance.now() - beganAt, samples.length)) {
    samples.push((await ask('HEAD')).latency);
  }
  const closing = await ask('GET');
  throwIfAborted(signal);
  const { dc, dc_id, region, serverIp, clientIp } = opening;
  return {
    ...{ dc, dc_id, region, serverIp, clientIp },
    ...summarize(samples),
    clientIpCheckAvailable: clientIp !== '' && closing.clientIp !== '',
    clientIpChanged: closing.clientIp !== clientIp,
  };
}

const unreachable = (error: string): PlayitPingSummary => ({
  ...{ dc: '', dc_id: 0, region: '', serverIp: '', clientIp: '' },
  ...{ latencyMin: 0, latencyMax: 0, latencyAvg: 0, latencyJitter: 0 },
  clientIpChanged: false,
  error,
});

/** Measures the latency to one region. Throws only when cancelled: an unreachable region is a result with an error. */
export async function testPings(target: string | undefined, signal: AbortSignal): Promise<PlayitPingSummary> {
  throwIfAborted(signal);
  if (!target) return unreachable('No address is known to measure the way to this place');
  for (let attempt = 1; ; attempt++) {
    try {
      return await measureOnce(target, signal);
    } catch (error) {
      throwIfAborted(signal);
      if (attempt === ATTEMPTS) return unreachable(messageOf(error) || 'Connection failed');
      await abortableSleep(PAUSE_MS, signal);
    }
  }
}
