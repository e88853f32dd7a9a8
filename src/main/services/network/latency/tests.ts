/*
 * Runs the anycast test, the tests of single regions and the full run, and keeps their latest
 * results in one shared snapshot. Each kind has its own abort controller, so that one can be
 * cancelled without the others. Results enter the snapshot only when a measurement resolves; a
 * cancelled one throws first. An unreachable region counts as a result, with an error in it.
 */
import { throwIfAborted } from '#node/cancellation';
import { services } from '#node/services';
import { isPingTargetId, PING_TARGET_IDS, type PingTargetId } from '#shared/rules/playit-ping';
import type {
  PlayitPingResults,
  PlayitPingSnapshot,
  PlayitPingSummary,
} from '#shared/types/contract/network/latency';
import { testPings } from './measure';

/** More workers would slow each other down and distort the results. */
const WORKERS = 3;

interface RegionalTest {
  readonly controller: AbortController;
  readonly outcome: Promise<PlayitPingSummary>;
}

/**
 * Replaced as a whole at each change, never modified in place.
 */
let snapshot: PlayitPingSnapshot = { anycast: null, results: {}, testedAt: null };
let anycastController: AbortController | undefined;
let fullRun: { readonly id: string; readonly controller: AbortController } | undefined;
/**
 * Holds only tests that are still running; each entry is removed when its outcome settles.
 */
const regionalTests = new Map<PingTargetId, RegionalTest>();

const measure = (id: PingTargetId, signal: AbortSignal) => testPings(services().tunnels.places[id], signal);

const updateSnapshot = (change: Partial<PlayitPingSnapshot>): void => {
  snapshot = { ...snapshot, ...change, testedAt: new Date().toISOString() };
};

/** The latest measurements. */
export const getPlayitPingSnapshot = (): PlayitPingSnapshot => structuredClone(snapshot);

/** Measures the latency to the anycast address. A new call cancels the previous one. */
export async function testPlayitAnycast(): Promise<PlayitPingSummary> {
  anycastController?.abort();
  const controller = new AbortController();
  anycastController = controller;
  try {
    const anycast = await measure('GlobalAnycast', controller.signal);
    updateSnapshot({ anycast });
    return anycast;
  } finally {
    // A newer call may have put its own controller here, which must stay so that it can be
    // cancelled.
    if (anycastController === controller) anycastController = undefined;
  }
}

async function measureRegion(id: PingTargetId, signal: AbortSignal): Promise<PlayitPingSummary> {
  const summary = await measure(id, signal);
  // Reads `snapshot` after the wait, so results that other regions stored meanwhile are kept.
  updateSnapshot({ results: { ...snapshot.results, [id]: summary } });
  return summary;
}

/** Measures the latency to one region. Simultaneous callers share the measurement. */
export async function testPlayitTarget(id: string): Promise<PlayitPingSummary> {
  if (!isPingTargetId(id)) throw new Error('Invalid Playit ping target');
  if (id === 'GlobalAnycast') return testPlayitAnycast();
  const running = regionalTests.get(id);
  if (running) return running.outcome;
  const controller = new AbortController();
  // `finally` runs its callback later, even after an immediate failure, so the entry is always set
  // before it is deleted.
  const outcome = measureRegion(id, controller.signal).finally(() => regionalTests.delete(id));
  regionalTests.set(id, { controller, outcome });
  return outcome;
}

/** Measures the latency to all regions. When cancelled, returns the results so far. */
export async function testAllPlayitRegions(
  onProgress: (id: PingTargetId, summary: PlayitPingSummary) => void,
  runId: string,
): Promise<PlayitPingResults> {
  fullRun?.controller.abort();
  // The full run measures the anycast address itself, so a separate test of it would be duplicate
  // work.
  anycastController?.abort();
  const run = { id: runId, controller: new AbortController() };
  fullRun = run;
  snapshot = { ...snapshot, results: {} };

  const { signal } = run.controller;
  const results: Partial<Record<PingTargetId, PlayitPingSummary>> = {};
  // The workers share this list. `shift` runs without a pause in between, so no two of them get
  // the same id.
  const left = [...PING_TARGET_IDS];
  const work = async () => {
    for (let id = left.shift(); id; id = left.shift()) {
      const summary = await measure(id, signal);
      // A measurement can finish just as another worker fails or the run is cancelled; its result
      // must not be stored then.
      throwIfAborted(signal);
      results[id] = summary;
      // Until this run has measured the anycast address, the earlier value stays.
      updateSnapshot({ anycast: results.GlobalAnycast ?? snapshot.anycast, results: { ...results } });
      onProgress(id, summary);
    }
  };
  const workers = Array.from({ length: WORKERS }, work);
  try {
    await Promise.all(workers);
  } catch (error) {
    // Read before the abort below, after which every failure would look like a cancellation.
    const isCancelled = signal.aborted;
    run.controller.abort();
    // `Promise.all` rejects at the first failure while other workers still run; waiting for them
    // ensures that none is active after the return.
    await Promise.allSettled(workers);
    if (!isCancelled) throw error;
  } finally {
    // A newer run may already have taken this place.
    if (fullRun === run) fullRun = undefined;
  }
  return results;
}

/** Cancels the full test with this id, if it is still running. Without an id, cancels every test. */
export function cancelPlayitPingTest(runId?: string): void {
  // An id that does not match the current run has no effect, so a late request cannot stop a newer
  // run.
  if (!runId || fullRun?.id === runId) fullRun?.controller.abort();
  if (runId) return;
  anycastController?.abort();
  // Each aborted test rejects for all callers that share it, and then removes its own entry.
  for (const { controller } of regionalTests.values()) controller.abort();
}
