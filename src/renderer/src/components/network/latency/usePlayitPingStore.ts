import { create } from 'zustand';
import { getBestTargetId, type PingTargetId } from '#shared/rules/playit-ping';
import type { PlayitPingResults, PlayitPingSummary } from '#shared/types/contract/network/latency';
import { host } from '../../../lib/host';

/** The measurements of one location. */
export interface Measurement {
  readonly status: 'testing' | 'complete' | 'error';
  /** The last result, kept while the next measurement runs. */
  readonly result?: PlayitPingSummary;
  /** The end of the last test, in milliseconds since the epoch. */
  readonly testedAt: number;
}

interface PlayitPingState {
  readonly targets: Readonly<Partial<Record<PingTargetId, Measurement>>>;
  /** The results of the running test of all locations, or of the last one. */
  readonly allResults: PlayitPingResults;
  readonly fullTestStatus: 'idle' | 'running' | 'complete' | 'error';
  /** 0 until the first test of all locations has completed, and while a new one runs. */
  readonly lastFullTestAt: number;
}

/** The latencies of the tunnel service's locations, shared by all screens so that each is measured once. */
export const usePlayitPingStore = create<PlayitPingState>()(() => ({
  targets: {},
  allResults: {},
  fullTestStatus: 'idle',
  lastFullTestAt: 0,
}));

const { getState, setState } = usePlayitPingStore;

const TARGET_FRESH_MS = 60_000;
const FULL_TEST_FRESH_MS = 30 * 60_000;

const note = (id: PingTargetId, measurement: Measurement | undefined) =>
  setState(({ targets }) => ({ targets: { ...targets, [id]: measurement } }));

const measured = (result: PlayitPingSummary, testedAt = Date.now()): Measurement => ({
  status: result.error ? 'error' : 'complete',
  result,
  testedAt,
});

function beginMeasurement(id: PingTargetId): Measurement {
  const begun: Measurement = { testedAt: 0, ...getState().targets[id], status: 'testing' };
  note(id, begun);
  return begun;
}

/** Measures one location, unless that is running or happened a moment ago. */
export async function runTargetTest(id: PingTargetId): Promise<void> {
  const { targets, fullTestStatus } = getState();
  const before = targets[id];
  if (before?.status === 'testing' || Date.now() - (before?.testedAt ?? 0) < TARGET_FRESH_MS) return;
  // The test of all locations starts with this one.
  if (id === 'GlobalAnycast' && fullTestStatus === 'running') return;
  const begun = beginMeasurement(id);
  const outcome = await host()
    .testPlayitTarget(id)
    .then(
      (result) => measured(result),
      (): Measurement => ({ status: 'error', testedAt: Date.now() }),
    );
  // A test of all locations that started meanwhile has replaced this measurement.
  if (getState().targets[id] === begun) note(id, outcome);
}

/** The id of the running test of all locations. Events of earlier tests are ignored. */
let activeRun: string | undefined;

function noteProgress(id: PingTargetId, summary: PlayitPingSummary): void {
  setState(({ allResults }) => ({ allResults: { ...allResults, [id]: summary } }));
  // A location that is being measured separately gets that result instead.
  if (id === 'GlobalAnycast' || getState().targets[id]?.status !== 'testing') note(id, measured(summary));
}

/** Stops the measurement of the global location, and restores its last result. */
function endAnycast(): void {
  const { GlobalAnycast: before } = getState().targets;
  if (before?.status === 'testing')
    note('GlobalAnycast', before.result && measured(before.result, before.testedAt));
}

/** Measures all locations. A running test of all locations is replaced. */
export async function runFullTest(): Promise<void> {
  cancelFullTest();
  const runId = crypto.randomUUID();
  activeRun = runId;
  setState({ allResults: {}, fullTestStatus: 'running', lastFullTestAt: 0 });
  beginMeasurement('GlobalAnycast');
  const endProgress = host().onPlayitPingProgress((progress) => {
    if (progress.runId === runId && activeRun === runId) noteProgress(progress.targetId, progress.summary);
  });
  try {
    const allResults = await host().testAllPlayitRegions(runId);
    if (activeRun !== runId) return;
    const fullTestStatus = getBestTargetId(allResults) ? 'complete' : 'error';
    setState({ allResults, fullTestStatus, lastFullTestAt: Date.now() });
  } catch (error) {
    if (activeRun !== runId) return;
    console.error('[Window] Could not measure the latency to the tunnel service:', error);
    setState({ fullTestStatus: 'error' });
    endAnycast();
  } finally {
    endProgress();
    if (activeRun === runId) activeRun = undefined;
  }
}

/** Keeps the results so far. */
export function cancelFullTest(): void {
  const runId = activeRun;
  if (!runId) return;
  activeRun = undefined;
  host()
    .cancelPlayitPingTest(runId)
    .catch(() => {}); // the window ignores later results anyway
  setState({ fullTestStatus: 'idle' });
  endAnycast();
}

/** Starts a new test of all locations, unless the last one is recent. */
export function refreshFullTest(): void {
  const { fullTestStatus, lastFullTestAt } = getState();
  if (fullTestStatus === 'running' || Date.now() - lastFullTestAt < FULL_TEST_FRESH_MS) return;
  void runFullTest();
}
