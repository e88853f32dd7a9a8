import { existsSync } from 'node:fs';
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { analytics as analyticsStandIn } from '../../../../../sandbox/stand-ins/analytics';
import type { ShellWindow } from '../../../shell';
import { AnalyticsService } from '../analytics';
import { UserPreferencesService } from '../preferences';
import { parseAdMessage, parseInputMessage, parseScreenMessage, parseVisibilityMessage } from './messages';
import { EngagementService } from './service';

/**
 * Shared as one object, because the service compares windows by identity: a copy with the same
 * values is not the main window.
 */
const window = { id: 1, destroyed: false, visible: true } as ShellWindow;
let folder: string;
let standIn: ReturnType<typeof analyticsStandIn>;
let preferences: UserPreferencesService;
let analytics: AnalyticsService;
let service: EngagementService;

/**
 * `isWanted` false stands for a build that measures nothing itself.
 */
function openRun(isWanted = true): void {
  preferences = new UserPreferencesService(folder);
  analytics = new AnalyticsService({
    userDataDir: folder,
    preferences,
    settings: () => ({ endpoint: standIn.url, projectKey: 'a-project' }),
    appVersion: '1.2.3',
    trafficType: 'dev',
  });
  service = new EngagementService({ userDataDir: folder, analytics, isEnabledForBuild: () => isWanted });
  service.followWindow(() => window);
}

const agree = () => preferences.set('initialSetupCompleted', true);
const journal = () => join(folder, 'engagement_journal.json');
const outbox = () => join(folder, 'analytics_outbox.jsonl');
/**
 * The service goes first, so that its last events reach analytics before that shuts down.
 * `afterEach` repeats the call, which the service ignores once it is finalised.
 */
const quit = async () => {
  await service.finalizeForQuit();
  await analytics.shutdown();
};
/** The received events, without the description of the computer. */
const arrived = () =>
  standIn.events
    .filter(({ event }) => event !== '$identify')
    .map(({ event, properties: { start_reason, previous_session_recovered, end_reason } }) =>
      [event, start_reason, previous_session_recovered, end_reason]
        .filter((value) => value !== undefined)
        .join(' '),
    );

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'engagement-'));
  standIn = analyticsStandIn();
  await standIn.start();
  openRun();
});
afterEach(async () => {
  await quit();
  await standIn.stop();
  await rm(folder, { recursive: true, force: true });
});

it('measures nothing before the user agrees, and then the current screen', async () => {
  // Files that an earlier run left behind. Without consent `init` deletes both.
  await writeFile(outbox(), `${JSON.stringify({ uuid: 'a', event: 'early', timestamp: Date.now() })}\n`);
  await writeFile(journal(), '{}');
  await service.init();
  service.handleScreen(window, { screen: 'home' });
  // This copy is another object, so its screen is ignored and the journal names `home` below.
  service.handleScreen({ ...window, id: 2 }, { screen: 'server_search' });
  await preferences.set('analyticsEnabled', true);
  expect([existsSync(outbox()), existsSync(journal())]).toEqual([false, false]);

  await agree();
  await vi.waitFor(() => expect(existsSync(journal())).toBe(true));
  expect(JSON.parse(await readFile(journal(), 'utf8')).screenView.screen).toBe('home');
  // Periods shorter than 1 ms are dropped, so the in-view period needs some time to appear in the
  // list.
  await new Promise((resolve) => setTimeout(resolve, 5));
  await quit();
  expect(arrived()).toEqual([
    'app_session_started opt_in false',
    'in_view_period_ended session_start session_end',
    'screen_view_ended session_end',
    'app_session_ended quit',
  ]);
  expect([existsSync(outbox()), existsSync(journal())]).toEqual([false, false]);
});

it('deletes all measurements when the user opts out, and starts again after an opt-in', async () => {
  await agree();
  await service.init();
  service.handleScreen(window, { screen: 'home' });
  expect(existsSync(outbox())).toBe(true);
  await preferences.set('analyticsEnabled', false);
  await vi.waitFor(() => expect([existsSync(outbox()), existsSync(journal())]).toEqual([false, false]));
  // Nothing has arrived, because sending waits one second and the opt-out comes earlier.
  expect(arrived()).toEqual([]);
  await preferences.set('analyticsEnabled', true);
  await vi.waitFor(() => expect(existsSync(journal())).toBe(true));
  await quit();
  expect([arrived()[0], arrived().at(-1)]).toEqual([
    'app_session_started opt_in false',
    'app_session_ended quit',
  ]);
  // After the final quit the service begins no further session, whatever the preferences say.
  await preferences.set('analyticsEnabled', true);
  expect(existsSync(journal())).toBe(false);
});

it.each([true, false])('ends the session of a crashed run; starts a new one: %s', async (isWanted) => {
  await agree();
  await service.init();
  service.handleScreen(window, { screen: 'home' });
  // Suspending writes the journal at once; the watchdog would first do so after 15 seconds.
  service.onPower('suspend');
  await vi.waitFor(async () => expect(JSON.parse(await readFile(journal(), 'utf8')).screenView).toBeTruthy());
  // Quitting clears the journal. The copy is put back later, as if the run had crashed.
  const left = await readFile(journal(), 'utf8');
  await quit();
  standIn.events.length = 0;

  await writeFile(journal(), left);
  openRun(isWanted);
  await service.init();
  await quit();
  expect(arrived().filter((event) => event.startsWith('app_session'))).toEqual([
    'app_session_ended recovered_unclean_exit',
    ...(isWanted ? ['app_session_started launch true', 'app_session_ended quit'] : []),
  ]);
});

it('counts nothing while the screen is locked, and stores measurements when the system shuts down', async () => {
  await agree();
  await service.init();
  service.handleScreen(window, { screen: 'home' });
  await new Promise((resolve) => setTimeout(resolve, 5));
  service.onPower('lock');
  await new Promise((resolve) => setTimeout(resolve, 5));
  // A shutdown stores the events without sending them, so the run that follows delivers them.
  await service.finalizeForQuit('shutdown');
  openRun();
  await service.init();
  await quit();
  // The period starts with `screen_change` because the session began before a screen was known.
  // The next run's own events come after these four.
  expect(arrived().slice(0, 4)).toEqual([
    'app_session_started launch false',
    'in_view_period_ended screen_change lock',
    'screen_view_ended session_end',
    'app_session_ended shutdown',
  ]);
});

const SHOWN = {
  type: 'creative_shown',
  placement: 'home',
  adId: 'premium',
  adKind: 'image',
  clickable: true,
  userIsPremium: false,
};

// Each row holds a parser, a payload and the result, where undefined means rejected. Unknown
// properties are removed, an age of 5000 ms is cut to 2000, and a missing `focused` becomes true
// when the page is visible.
it.each<[(payload: unknown) => unknown, unknown, unknown]>([
  [parseScreenMessage, { screen: null, more: 1 }, { screen: null }],
  [parseScreenMessage, { screen: 'elsewhere' }, undefined],
  [parseScreenMessage, null, undefined],
  [parseInputMessage, { agoMs: 5000 }, { agoMs: 2000 }],
  [parseInputMessage, { agoMs: '5' }, undefined],
  [parseInputMessage, { agoMs: Number.POSITIVE_INFINITY }, undefined],
  [parseVisibilityMessage, { visible: true }, { visible: true, focused: true }],
  [parseVisibilityMessage, { visible: 1 }, undefined],
  [parseAdMessage, { ...SHOWN, more: 1 }, SHOWN],
  [parseAdMessage, { ...SHOWN, adKind: 'text' }, undefined],
  [parseAdMessage, { ...SHOWN, userIsPremium: undefined }, undefined],
  [parseAdMessage, { type: 'click', inputMethod: 'pointer' }, { type: 'click', inputMethod: 'pointer' }],
  [parseAdMessage, { type: 'click' }, undefined],
  [parseAdMessage, { type: 'bought' }, undefined],
])('%o parses %o as %o', (parse, payload, taken) => {
  expect(parse(payload)).toEqual(taken);
});
