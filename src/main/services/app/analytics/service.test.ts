/*
 * Runs the analytics service with real preferences and id files in a temporary folder and sends
 * its events to a local endpoint that is started for each test. `track` only queues an event, so
 * the tests call `shutdown` before they read what the endpoint received. Nothing is sent until
 * `agree` has stored the consent, and that step also starts the `$identify` event, which `tracked`
 * filters out. A second service on the same folder plays the next start of the application.
 */
import { cp, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { analytics as analyticsStandIn } from '../../../../../sandbox/stand-ins/analytics';
import { UserPreferencesService } from '../preferences';
import { loadIds } from './identifiers';
import { getDetailedOsInfo } from './os-details';
import { AnalyticsService } from './service';

let folder: string;
let preferences: UserPreferencesService;
let standIn: ReturnType<typeof analyticsStandIn>;
let analytics: AnalyticsService;

/**
 * Services made here share the folder and the preferences. The settings are read only when a
 * client opens, so `standIn.url` is not needed before `start` has run.
 */
const newService = (projectKey = 'a-project') =>
  new AnalyticsService({
    userDataDir: folder,
    preferences,
    settings: () => ({ endpoint: standIn.url, projectKey }),
    appVersion: '1.2.3',
    trafficType: 'dev',
  });

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'analytics-'));
  preferences = new UserPreferencesService(folder);
  standIn = analyticsStandIn();
  await standIn.start();
  analytics = newService();
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // The service closes first, while the endpoint still answers its last events. For a test that
  // has already called `shutdown`, this call finds no client and does nothing.
  await analytics.shutdown();
  await standIn.stop();
  await rm(folder, { recursive: true, force: true });
});

/** The events of callers, without the description of the computer. */
const tracked = () => standIn.events.filter(({ event }) => event !== '$identify');

/**
 * `analyticsEnabled` stays unset here, because any value except false counts as enabled.
 */
const agree = () => preferences.set('initialSetupCompleted', true);

it('sends nothing before the user has agreed', async () => {
  const consented = vi.fn();
  analytics.onConsentConfirmed(consented);
  // Being enabled is not enough: `track` also needs the completed setup, so it still answers
  // false.
  await preferences.set('analyticsEnabled', true);
  expect(await analytics.track('early')).toBe(false);
  await analytics.identify();
  expect(consented).not.toHaveBeenCalled();

  await agree();
  expect(consented).toHaveBeenCalledOnce();
  expect(await analytics.track('late')).toBe(true);
  await analytics.shutdown();
  // A single `$identify` shows that the attempts before the consent left nothing in a queue.
  expect(standIn.events.map(({ event }) => event)).toEqual(['$identify', 'late']);
  expect(await analytics.track('after the end')).toBe(false);
});

it("adds the computer and the application to each event, and overrides the caller's values", async () => {
  await agree();
  // This change also sends an event of its own, so the test looks up 'started' by name below.
  await preferences.set('updateChannel', 'beta');
  const timestamp = new Date('2026-01-02T03:04:05.678Z');
  const uuid = '0190f6d2-7c1e-4b3a-9f5e-1c2d3e4f5a6b';
  vi.stubEnv('QUORL_ANALYTICS_DEBUG', '1');
  // The service spreads its own values after the caller's, so `os` is replaced while `size`
  // survives. Both spellings of the install id are removed.
  await analytics.track(
    'started',
    { install_id: 'x', installId: 'x', os: 'x', size: 3 },
    { timestamp, uuid },
  );
  await analytics.shutdown();

  const os = await getDetailedOsInfo();
  const event = tracked().find((received) => received.event === 'started');
  expect(event).toMatchObject({
    uuid,
    timestamp: timestamp.toISOString(),
    distinct_id: analytics.getDistinctId(),
  });
  expect(event?.properties).toMatchObject({
    size: 3,
    os: os.name,
    os_distro: os.distro,
    app_version: '1.2.3',
    traffic_type: 'dev',
    update_channel: 'beta',
    ts: timestamp.getTime(),
  });
  // Searches the whole output, `$identify` included, for the property name in either spelling and
  // for the id itself.
  expect(JSON.stringify(standIn.events)).not.toMatch(
    new RegExp(`install_?id|${analytics.getInstallId()}`, 'i'),
  );
  const debugLines = (await readFile(join(folder, 'analytics_debug.jsonl'), 'utf8')).trim().split('\n');
  expect(debugLines.map((line) => JSON.parse(line))).toContainEqual({
    event: 'started',
    uuid,
    timestamp: timestamp.toISOString(),
    properties: expect.objectContaining({ size: 3, traffic_type: 'dev' }),
  });
});

it("sends no user's name in a path", async () => {
  await agree();
  await analytics.track('backup_created', { path: join(homedir(), 'servers', 'backup.zip'), size: 3 });
  await analytics.shutdown();
  expect(tracked().at(-1)?.properties).toMatchObject({ path: '~/servers/backup.zip', size: 3 });
});

it('limits simultaneous events, except those that were counted before', async () => {
  await agree();
  // The limiter admits 10 events per minute and counts without an `await` before the capture, so 2
  // of these 12 calls get false.
  const answers = await Promise.all(Array.from({ length: 12 }, () => analytics.track('many')));
  expect(answers.filter(Boolean)).toHaveLength(10);
  // The minute is used up by now, so only the bypass lets this event through: 10 + 1 = 11 arrive.
  expect(await analytics.track('resent', {}, { bypassRateLimit: true })).toBe(true);
  await analytics.shutdown();
  expect(tracked()).toHaveLength(11);
});

it('drops queued events when the user opts out, and sends new ones after an opt-in', async () => {
  await agree();
  const heard: boolean[] = [];
  analytics.onEnabledChange((enabled) => heard.push(enabled));
  expect(await analytics.track('before')).toBe(true);
  // True for 'before' meant only that the client took it. Opting out discards that client together
  // with its queue.
  await analytics.setAnalyticsEnabled(false);
  expect(await analytics.track('while off')).toBe(false);
  await preferences.set('analyticsEnabled', true);
  // Opting out also cleared the stored client, so a new one is opened after the opt-in.
  expect(await analytics.track('after')).toBe(true);
  await analytics.shutdown();
  expect(heard).toEqual([false, true]);
  expect(tracked().map(({ event }) => event)).toEqual(['after']);
});

it('reports only confirmed events as delivered', async () => {
  await agree();
  const delivered: string[] = [];
  analytics.onFlushed(() => {
    throw new Error('a bad listener');
  });
  analytics.onFlushed((uuids) => delivered.push(...uuids));
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {});
  standIn.behave({ refuse: 500 });
  await analytics.track('lost');
  await analytics.shutdown();
  expect(delivered).toEqual([]);
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[Analytics] PostHog unreachable / telemetry delivery degraded (sampled):',
    expect.stringContaining('HTTP 500'),
  );
  // `afterEach` resets only the environment variables, so the spy must be restored here.
  warn.mockRestore();

  standIn.behave();
  // `shutdown` ends a service for good, so delivery needs a new one.
  analytics = newService();
  analytics.onFlushed((uuids) => delivered.push(...uuids));
  await analytics.track('arrived');
  await analytics.shutdown();
  expect(delivered).toEqual(standIn.events.map(({ uuid }) => uuid));
});

it('sends nothing without a project key', async () => {
  await agree();
  const keyless = newService('');
  expect(await keyless.track('event')).toBe(false);
});

it('sends an event when update settings change', async () => {
  await agree();
  // No event is expected for this step: one is sent only when the value differs from the one
  // before.
  await preferences.set('autoUpdatesEnabled', true);
  await preferences.set('autoUpdatesEnabled', false);
  await preferences.set('updateChannel', 'beta');
  // The two events above are sent without being awaited. Awaiting a later one gives them time to
  // reach the client before `shutdown`.
  await analytics.track('and then', { channel: 'this' });
  await analytics.shutdown();
  expect(tracked().map(({ event, properties }) => [event, properties.channel])).toEqual([
    ['app_auto_update_disabled', undefined],
    ['app_update_channel_changed', 'beta'],
    ['and then', 'this'],
  ]);
});

it('creates a new install id, once, for user data copied to another computer', async () => {
  const { installId } = await analytics.ensureIdsLoaded();
  const copy = `${folder}-copy`;
  await cp(folder, copy, { recursive: true });
  const copied = await loadIds(copy);
  expect(copied.installId).not.toBe(installId);
  // A second load of the copy must find the stored new id instead of creating another.
  expect(await loadIds(copy)).toEqual(copied);
  expect((await loadIds(folder)).installId).toBe(installId);
  // The copy lies beside `folder`, so `afterEach` would leave it behind.
  await rm(copy, { recursive: true });
});

it('keeps two different ids, and replaces invalid ones', async () => {
  const ids = await analytics.ensureIdsLoaded();
  expect(ids.installId).toMatch(/^[0-9a-f-]{36}$/);
  expect(await newService().ensureIdsLoaded()).toEqual(ids);
  expect(await readFile(join(folder, 'install_id.txt'), 'utf8')).toBe(ids.installId);

  // Makes both ids equal. The install id must stay, and the distinct id must be replaced.
  await writeFile(join(folder, 'analytics_distinct_id.txt'), ids.installId);
  const distinct = await newService().ensureIdsLoaded();
  expect(distinct.installId).toBe(ids.installId);
  expect(distinct.distinctId).not.toBe(ids.installId);

  await writeFile(join(folder, 'install_id.txt'), ' \n');
  expect((await newService().ensureIdsLoaded()).installId).toMatch(/^[0-9a-f-]{36}$/);
});
