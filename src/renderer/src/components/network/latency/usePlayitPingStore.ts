import { create } from 'zustand';
import { getBestTargetId, type PingTargetId } from '#shared/rules/playit-ping';
import type { PlayitPingResults, PlayitPingSummary } from '#shared/types/contract/network/latency';
import { host } from '../../../lib/host';

/** What is known of the way to one place. */
export interface Measurement {
  readonly status: 'testing' | 'complete' | 'error';
  /** The last one, also while the next one is on its way. */
  readonly result?: PlayitPingSummary;
  /** When the last test ended, in milliseconds since the epoch. */
  readonly testedAt: number;
}

interface PlayitPingState {
  readonly targets: Readonly<Partial<Record<PingTargetId, Measurement>>>;
  /** Those of the current test of all places, or of the last one. */
  readonly allResults: PlayitPingResults;
  readonly fullTestStatus: 'idle' | 'running' | 'complete' | 'error';
  /** 0 while no test of all places has come to its end since the last one was begun. */
  readonly lastFullTestAt: number;
}

/** How far away the places of the tunnel service are. All screens share it, so that each place is measured once. */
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

const measured = (result: PlayitPingSummary): Measurement => ({
  status: result.error ? 'error' : 'complete',
  result,
  testedAt: Date.now(),
});

function beginMeasurement(id: PingTargetId): Measurement {
  const begun: Measurement = { testedAt: 0, ...getState().targets[id], status: 'testing' };
  note(id, begun);
  return begun;
}

/** Measures the way to one place, unless that is going on or was done a moment ago. */
export async function runTargetTest(id: PingTargetId): Promise<void> {
  const { targets, fullTestStatus } = getState();
  const before = targets[id];
  if (before?.status === 'testing' || Date.now() - (before?.testedAt ?? 0) < TARGET_FRESH_MS) return;
  // The test of all places begins with this one.
  if (id === 'GlobalAnycast' && fullTestStatus === 'running') return;
  const begun = beginMeasurement(id);
  const outcome = await host()
    .testPlayitTarget(id)
    .then(measured, (): Measurement => ({ status: 'error', testedAt: Date.now() }));
  // A test of all places that was begun meanwhile has taken this over.
  if (getState().targets[id] === begun) note(id, outcome);
}

/** The test of all places that is listened to. */
let activeRun: string | undefined;

function noteProgress(id: PingTargetId, summary: PlayitPingSummary): void {
  setState(({ allResults }) => ({ allResults: { ...allResults, [id]: summary } }));
  // One that is being measured on its own gets that result.
  if (id === 'GlobalAnycast' || getState().targets[id]?.status !== 'testing') note(id, measured(summary));
}

/** Nobody measures it any more: what was known before counts again. */
function endAnycast(): void {
  const { GlobalAnycast: before } = getState().targets;
  if (before?.status === 'testing') note('GlobalAnycast', before.result && measured(before.result));
}

/** Measures the ways to all places, in place of such a test that is under way. */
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
    console.error('[Window] The places of the tunnel service cannot be measured:', error);
    setState({ fullTestStatus: 'error' });
    endAnycast();
  } finally {
    endProgress();
    if (activeRun === runId) activeRun = undefined;
  }
}

/** What was measured so far stays. */
export function cancelFullTest(): void {
  const runId = activeRun;
  if (!runId) return;
  activeRun = undefined;
  host()
    .cancelPlayitPingTest(runId)
    .catch(() => {}); // its answer is not waited for any more
  setState({ fullTestStatus: 'idle' });
  endAnycast();
}

/** For somebody who wants to see all places: the last test of them will do for a while. */
export function refreshFullTest(): void {
  const { fullTestStatus, lastFullTestAt } = getState();
  if (fullTestStatus === 'running' || Date.now() - lastFullTestAt < FULL_TEST_FRESH_MS) return;
  void runFullTest();
}
