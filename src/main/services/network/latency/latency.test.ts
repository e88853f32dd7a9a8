import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { PING_TARGET_IDS } from '#shared/rules/playit-ping';
import type { LatencyEvents } from '#shared/types/contract/network/latency';
import { latency } from '../../../../../sandbox/stand-ins/latency';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../../servers/running/testing/window';

let host: Awaited<ReturnType<typeof setUpHost>>;
let places: ReturnType<typeof latency>;
let page: WatchingWindow;
/**
 * Only a type, which loads nothing; the module itself is imported in `beforeEach`, after the host
 * is set up.
 */
let family: typeof import('.');

beforeEach(async () => {
  places = latency();
  host = await setUpHost(places);
  page = host.page;
  family = await import('.');
  family.registerPlayitPingHandlers();
});
afterEach(async () => {
  // Stops whatever a test left running before its host goes away.
  family.cancelPlayitPingTest();
  await host.leave();
});

const progress = () => page.received<LatencyEvents['PLAYIT_PING_PROGRESS'][0]>('playit-ping-progress');
const asked = () => places.requests.length;
/** Waits until this many requests have arrived since the start of the test. */
const whenAsked = (count: number) => vi.waitFor(() => expect(asked()).toBeGreaterThanOrEqual(count));

it('measures a region once for simultaneous callers, without the time for connecting', async () => {
  places.state.distances.Europe = 40;
  // Both requests are made before either is answered, so the second finds the first one's entry
  // and shares its outcome.
  const [one, other] = await Promise.all([
    page.ask('playit-ping-target', 'Europe'),
    page.ask('playit-ping-target', 'Europe'),
  ]);
  expect(other).toEqual(one);
  expect(one).toMatchObject({
    ...{ dc: 'dc-Europe', region: 'Europe', serverIp: '127.0.0.1', clientIp: '127.0.0.1' },
    ...{ clientIpCheckAvailable: true, clientIpChanged: false },
  });
  // One millisecond of tolerance below the 40 ms set above.
  expect((one as { latencyAvg: number }).latencyAvg).toBeGreaterThanOrEqual(39);
  // The two GET requests frame the burst. At 40 ms each, about 25 HEAD requests fit into its one
  // second; a slower computer manages fewer, but the burst goes on past the second until it has
  // 10.
  expect(places.requests.map(({ method }) => method).join(' ')).toMatch(/^GET( HEAD){10,26} GET$/);
  expect(new Set(places.requests.map(({ path }) => path))).toEqual(new Set(['/Europe']));
  expect(places.requests[0]?.headers['cache-control']).toBe('no-store');
  expect(places.connections).toBe(1);

  const snapshot = family.getPlayitPingSnapshot();
  expect(snapshot).toEqual({ anycast: null, results: { Europe: one }, testedAt: expect.any(String) });
  // The caller gets a copy, so changing it must leave the stored results as they were.
  Object.assign(snapshot.results, { Europe: undefined });
  expect(family.getPlayitPingSnapshot().results.Europe).toEqual(one);
  // Only known ids are accepted, so a window cannot have an address of its own choice measured.
  expect(await page.ask('playit-ping-target', places.url)).toBe('refused: Invalid Playit ping target');
});

// A 204 passes the check of the status code but has no body, so it fails later, when the place is
// read.
it.each([
  [{ refuse: 503 }, 'Ping failed: 503'],
  [{ refuse: 204 }, 'Invalid Playit ping response'],
  [{ refuse: 'connection' }, expect.any(String)],
] as const)('reports a region as unreachable after three failed attempts: %o', async (trouble, error) => {
  places.behave(trouble);
  expect(await page.ask('playit-ping-anycast')).toMatchObject({
    error,
    latencyAvg: 0,
    clientIpChanged: false,
  });
  // Each attempt ends at its opening GET, so no HEAD request follows.
  expect(places.requests.map(({ method }) => method)).toEqual(['GET', 'GET', 'GET']);
  expect(family.getPlayitPingSnapshot().anycast).toMatchObject({ error });
});

it('measures all regions, three at a time, and reports each result', async () => {
  // Enough to measure every region without waiting for 22 full measurements.
  places.behave({ refuse: 503 });
  const results = (await page.ask('playit-ping-all', 'run')) as object;
  expect(Object.keys(results)).toHaveLength(22);
  const measured = progress().map(({ targetId }) => targetId);
  expect(measured.toSorted()).toEqual(PING_TARGET_IDS.toSorted());
  // 22 targets with three attempts each make 66 requests. Two pauses of 500 ms per target, with
  // three targets at a time, take about eight seconds, hence the longer time limit.
  expect(asked()).toBe(66);
}, 20_000);

it('cancels only the given run, and keeps its results so far', async () => {
  // Far longer than the test takes, so no measurement can finish and only cancelling ends a run.
  places.behave({ delayMs: 60_000 });
  const first = page.ask('playit-ping-all', 'first');
  await whenAsked(3);
  const second = page.ask('playit-ping-all', 'second');
  // Starting the second run cancelled the first, which resolves with the results it had, here
  // none.
  expect(await first).toEqual({});
  await whenAsked(6);
  // The first run is over, so its id no longer matches and the second must go on.
  await page.ask('playit-ping-cancel', 'first');
  places.behave();
  // The race gives the plain string unless `second` has already settled.
  expect(await Promise.race([second, 'still running'])).toBe('still running');
  await page.ask('playit-ping-cancel', 'second');
  expect(await second).toEqual({});
  // Three workers in each of two runs sent one request each; a cancelled measurement is not tried
  // again.
  expect(asked()).toBe(6);
  expect(progress()).toEqual([]);

  // Cancelling within the first progress call leaves exactly one result, because the other workers
  // check the signal before they store theirs.
  const partial = await family.testAllPlayitRegions(() => family.cancelPlayitPingTest('third'), 'third');
  expect(Object.keys(partial)).toHaveLength(1);
  expect(family.getPlayitPingSnapshot().results).toEqual(partial);
  // An error from the listener is not a cancellation, so the run rejects instead of returning
  // partial results.
  const failing = family.testAllPlayitRegions(() => {
    throw new Error('No listener');
  }, 'fourth');
  await expect(failing).rejects.toThrow('No listener');
});

it('cancels all tests without a run id, and reports a region without an address', async () => {
  places.behave({ delayMs: 60_000 });
  const running = [page.ask('playit-ping-anycast'), page.ask('playit-ping-target', 'Japan')];
  await whenAsked(2);
  await page.ask('playit-ping-cancel');
  // Unlike a full run, a single test has no partial result to return, so cancelling rejects it.
  expect(await Promise.all(running)).toEqual(['refused: Aborted', 'refused: Aborted']);

  vi.stubEnv('VEZORIVARIVE_SERVICES', '');
  // Makes the import below evaluate the modules again under the changed environment.
  vi.resetModules();
  const { testPlayitTarget } = await import('.');
  expect((await testPlayitTarget('Japan')).error).toContain('No address is known');
});
