/*
 * Tests the shared latency store, then the sorting and the report that use its results. A fake
 * host bridge records each request in `asked` and leaves its promise pending, so a test decides
 * when and in which order answers arrive. Every test gets a fresh store module and fake timers,
 * since the store keeps its state and the id of the running test at module level.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { PlayitPingSummary } from '#shared/types/contract/network/latency';

type Store = typeof import('./usePlayitPingStore');

/**
 * One pending request to the fake bridge, settled by hand through `answer` or `refuse`.
 */
interface Asked {
  readonly what: string;
  readonly answer: (value: unknown) => void;
  readonly refuse: (error: Error) => void;
}

/**
 * The empty dc makes the report look up id 36, which gives "Frankfurt2". The jitter of 0.25 is
 * there to be rounded: it prints as 0.3.
 */
const summary = (latencyAvg: number, error?: string): PlayitPingSummary => ({
  ...{ dc: '', dc_id: 36, region: 'Germany', serverIp: '', clientIp: '', clientIpChanged: false },
  ...{ latencyMin: 1, latencyMax: 2, latencyAvg, latencyJitter: 0.25, error },
});

let store: Store;
let asked: Asked[];
/**
 * Sends progress to the listener that subscribed last. It is set only once a test of all locations
 * has begun.
 */
let tell: (runId: string, targetId: string, measured: PlayitPingSummary) => void;
let listeners: number;

beforeEach(async () => {
  // The fake clock also drives Date.now(), so the age limits can be checked to the millisecond.
  vi.useFakeTimers();
  // Must come before the import below, which would otherwise return the module with the state of
  // the previous test.
  vi.resetModules();
  asked = [];
  listeners = 0;
  const ask = (what: string) =>
    new Promise((answer, refuse) => {
      asked.push({ what, answer, refuse });
    });
  const hostBridge = {
    testPlayitTarget: ask,
    testAllPlayitRegions: (runId: string) => ask(`all ${runId}`),
    cancelPlayitPingTest: (runId: string) => ask(`cancel ${runId}`),
    onPlayitPingProgress: (listener: (progress: object) => void) => {
      listeners++;
      tell = (runId, targetId, measured) => listener({ runId, targetId, summary: measured });
      // The count returns to 0 only when each subscription has been ended.
      return () => listeners--;
    },
  };
  vi.stubGlobal('window', { hostBridge });
  store = await import('./usePlayitPingStore');
});

const state = () => store.usePlayitPingStore.getState();
const last = () => asked.at(-1) ?? expect.fail('Nothing was asked');
/**
 * Works only while the last request is a test of all locations.
 */
const runId = () => last().what.replace('all ', '');

it('measures each location at most once a minute, and shares the result', async () => {
  const first = store.runTargetTest('Europe');
  // An async function runs at once up to its first await, so the first call has already marked
  // Europe as testing and this one asks nothing.
  void store.runTargetTest('Europe');
  void store.runTargetTest('India');
  expect(asked.map(({ what }) => what)).toEqual(['Europe', 'India']);
  asked[0]?.answer(summary(40));
  await first;
  // A failed measurement also counts for the minute, so India is not asked again below.
  asked[1]?.refuse(new Error('gone'));
  // After 59,999 ms the result is still fresh. One more millisecond makes its age exactly 60,000,
  // which is no longer below the limit.
  await vi.advanceTimersByTimeAsync(59_999);
  await Promise.all([store.runTargetTest('Europe'), store.runTargetTest('India')]);
  expect(asked).toHaveLength(2);
  expect(state().targets).toMatchObject({ Europe: { status: 'complete' }, India: { status: 'error' } });
  await vi.advanceTimersByTimeAsync(1);
  void store.runTargetTest('Europe');
  expect(asked).toHaveLength(3);
});

it('follows only the latest test of all locations', async () => {
  void store.runTargetTest('GlobalAnycast');
  void store.runTargetTest('Asia');
  const [anycast, asia] = asked;
  void store.runFullTest();
  const { answer: answerFirst, what: first } = last();
  void store.runFullTest();
  // The second run cancels the first before it sends its own request, so the cancellation is the
  // last but one.
  expect(asked.at(-2)?.what).toBe(first.replace('all', 'cancel'));
  // Both messages belong to the replaced run. The listener compares run ids, and the late answer
  // no longer matches the active run, so Chile must not appear.
  tell(first.replace('all ', ''), 'Chile', summary(1));
  answerFirst({ Chile: summary(1) });
  // The full test has put its own measurement in place of this one, so 999 is dropped.
  anycast?.answer(summary(999));
  tell(runId(), 'GlobalAnycast', summary(50));
  // Asia is still being measured separately: 70 goes into allResults only, and the 80 that follows
  // goes into targets.
  tell(runId(), 'Asia', summary(70));
  asia?.answer(summary(80));
  // Advancing by 0 ms lets the settled promises run their callbacks.
  await vi.advanceTimersByTimeAsync(0);
  expect(state()).toMatchObject({
    fullTestStatus: 'running',
    allResults: { GlobalAnycast: summary(50), Asia: summary(70) },
    targets: { GlobalAnycast: { result: summary(50) }, Asia: { result: summary(80) } },
  });
  // toMatchObject accepts extra keys, so the count is what proves that Chile is absent.
  expect(Object.keys(state().allResults)).toHaveLength(2);

  // The only location in the answer failed, so there is no best one and the whole test counts as
  // failed.
  last().answer({ GlobalAnycast: summary(0, 'gone') });
  await vi.advanceTimersByTimeAsync(0);
  expect(state().fullTestStatus).toBe('error');
  expect(listeners).toBe(0);
});

it('keeps a finished test for half an hour, and none that was cancelled', async () => {
  store.refreshFullTest();
  store.refreshFullTest();
  expect(asked).toHaveLength(1);
  store.cancelFullTest();
  // The global location had no earlier result to restore, so its entry becomes undefined.
  expect(state()).toMatchObject({ fullTestStatus: 'idle', targets: { GlobalAnycast: undefined } });
  void store.runTargetTest('GlobalAnycast');
  last().answer(summary(30));
  await vi.advanceTimersByTimeAsync(60_000);
  store.refreshFullTest();
  store.cancelFullTest();
  void store.runTargetTest('GlobalAnycast');
  expect(last().what).toBe('GlobalAnycast'); // the old result does not count as a new one

  store.refreshFullTest();
  last().answer({ Europe: summary(20) });
  // One millisecond short of half an hour the refresh does nothing; at exactly 30 minutes it
  // starts a new run.
  await vi.advanceTimersByTimeAsync(30 * 60_000 - 1);
  store.refreshFullTest();
  expect(state().fullTestStatus).toBe('complete');
  await vi.advanceTimersByTimeAsync(1);
  store.refreshFullTest();
  expect(state().fullTestStatus).toBe('running');
});

it('sorts and reports the locations', async () => {
  const { getSortedPingTargets } = await import('./latencies');
  const { pingReport } = await import('./ping-report');
  const { t, textsReady } = await import('../../../locales/i18n');
  await textsReady;
  const results = {
    GlobalAnycast: summary(999),
    Europe: summary(200),
    NorthAmerica: summary(40),
    India: summary(100),
    Asia: summary(0, 'gone'),
    SouthAmerica: summary(Number.NaN),
  };
  const sorted = getSortedPingTargets(results);
  // The global location leads in spite of its 999 ms. Chile has no result and so comes after the
  // measured places, but before the failed ones.
  expect(sorted.slice(0, 5)).toEqual(['GlobalAnycast', 'NorthAmerica', 'India', 'Europe', 'Chile']);
  // A latency that is not a number ranks as failed, just like an error.
  expect(sorted.slice(-2)).toEqual(['Asia', 'SouthAmerica']);

  const lines = pingReport(results, true, t).split('\n');
  expect(lines).toContain(
    'North America [Best Region]: Frankfurt2 / Germany | Average: 40.0 ms | Min / Max: 1.0 / 2.0 ms | Jitter: ±0.3 ms | Public IP unchanged',
  );
  // The title, the description and the global location take the first three lines, so index 3 is
  // the nearest place. The split cuts off the mark and the details.
  expect(lines.slice(3, 5).map((line) => line.split(/ \[|:/)[0])).toEqual(['North America', 'India']);
  expect(lines).toContain('Asia: Unreachable (gone)');
  expect(lines).toContain('Chile: Not tested');
  expect(pingReport(results, false, t)).toContain('Germany | Average: 40.0 ms | Public IP unchanged');
});
