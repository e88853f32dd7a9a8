import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import type { PlayitPingSummary } from '#shared/types/contract/network/latency';
import { type Probe, probe } from './probe';

const ATTEMPTS = 3;
const PAUSE_MS = 500;

const BURST_MS = 1000;
const LONGEST_BURST_MS = 5000;
const FEW_SAMPLES = 10;
const MOST_SAMPLES = 100_000;
const KEPT_SAMPLES = 20;

/** A near place is measured for a second, a far one until there is enough to tell. */
export const isBurstOver = (ageMs: number, samples: number): boolean =>
  (ageMs > BURST_MS && samples >= FEW_SAMPLES) || ageMs > LONGEST_BURST_MS || samples >= MOST_SAMPLES;

/** Leaves out the slower half: it tells more of this computer's other work than of the way. */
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

/** Over one connection of its own, so that only the way is measured. */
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

/** Measures the way to one place. Fails only when it is cancelled: a place out of reach is an answer too. */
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
