/*
 * Checks the tracker's results on a fake clock, with exact times. `at` moves the clock to an
 * absolute second and runs the timers that fall due on the way; `eventFields` prints what was
 * emitted, each line beginning with the second it counts for. Before each test a new tracker
 * already knows the `home` screen and a focused window but has no session, so `startSession` opens
 * a view and an in-view period at once.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { AdEventMessage } from '#shared/types/contract/app/engagement';
import type { EngagementEvent } from './records';
import { EngagementTracker, type TrackerDeps } from './tracker';

/**
 * Not 0, because the tracker uses 0 for a time that is not set yet.
 */
const START = 1_000_000_000_000;
const ON_SCREEN = { focused: true, visible: true, minimized: false };

let events: EngagementEvent[];
let tracker: EngagementTracker;
let lastId: number;

const newTracker = (config?: TrackerDeps['config']) =>
  new EngagementTracker({
    now: Date.now,
    // Ids follow the order of creation: after a plain start `id1` is the session, `id2` the view
    // and `id3` the in-view period.
    newId: () => `id${++lastId}`,
    setTimer: (callback, delayMs) => setTimeout(callback, delayMs),
    clearTimer: (timer) => clearTimeout(timer as NodeJS.Timeout),
    emit: (event) => events.push(event),
    config,
  });

/** Advances the clock to this many seconds after the start, and runs the timers on the way. */
const at = (seconds: number) => vi.advanceTimersByTime(START + seconds * 1000 - Date.now());

/** Each event as one line: time, name and the values of the given properties. */
const eventFields = (...names: readonly string[]) =>
  events.map(({ event, timestamp, properties }) =>
    [
      (timestamp - START) / 1000,
      event,
      ...names.flatMap((name) => (name in properties ? String(properties[name]) : [])),
    ].join(' '),
  );

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  events = [];
  lastId = 0;
  tracker = newTracker();
  tracker.setScreen('home');
  tracker.setWindowState(1, ON_SCREEN);
});
afterEach(() => {
  vi.useRealTimers();
});

it('emits the events of a session in order', () => {
  setInterval(() => tracker.tick(), 5000);
  tracker.startSession('launch', false);
  at(5);
  tracker.onInput();
  at(15);
  tracker.onInput();
  at(60);
  tracker.onInput();
  at(62);
  tracker.setWindowState(1, { ...ON_SCREEN, focused: false });
  tracker.onInput(); // sent to another window
  at(70);
  tracker.setWindowState(1, ON_SCREEN);
  at(75);
  tracker.setScreen('server_search');
  tracker.setScreen('server_search');
  at(80);
  // An age of 5000 ms is cut to 2000, so this input counts at 78 s.
  tracker.onInput(5000);
  at(85);
  // Jumps from 85 s to 125 s without running timers. The next tick finds a gap of 40 seconds, ends
  // the period at 85 s and begins another at 125 s.
  vi.setSystemTime(START + 125_000); // the computer slept meanwhile
  tracker.tick();
  at(130);
  tracker.rendererReloaded();
  at(140);
  tracker.endSession('quit');
  tracker.endSession('shutdown');

  // The first engaged period runs from the input at 5 s to 30 seconds after the one at 15 s: 40000
  // ms, of which 10000 lie between the inputs. The view of `home` adds its in-view periods of 62
  // and 5 seconds up to 67000.
  expect(
    eventFields(
      'screen',
      'duration_ms',
      'active_ms',
      'in_view_ms',
      'engaged_ms',
      'start_reason',
      'end_reason',
    ),
  ).toEqual([
    '0 app_session_started launch',
    '45 engaged_period_ended home 40000 10000 idle_timeout',
    '62 engaged_period_ended home 2000 0 in_view_end',
    '62 in_view_period_ended home 62000 42000 session_start blur',
    '75 in_view_period_ended home 5000 0 window_focus screen_change',
    '75 screen_view_ended home 75000 67000 42000 navigated',
    '85 engaged_period_ended server_search 7000 0 in_view_end',
    '85 in_view_period_ended server_search 10000 7000 screen_change suspend',
    '130 in_view_period_ended server_search 5000 0 resume renderer_gone',
    '130 screen_view_ended server_search 55000 15000 7000 renderer_reload',
    '140 app_session_ended 140000 82000 49000 quit',
  ]);
  // The session sums up its in-view periods, 62 + 5 + 10 + 5 seconds, and its engaged periods, 40
  // + 2 + 7 seconds.
  expect(events.at(-1)).toEqual({
    event: 'app_session_ended',
    entityId: 'id1',
    timestamp: START + 140_000,
    properties: {
      app_session_id: 'id1',
      engagement_schema_version: 1,
      recovered: false,
      duration_ms: 140_000,
      in_view_ms: 82_000,
      engaged_ms: 49_000,
      screen_view_count: 2,
      in_view_period_count: 4,
      engaged_period_count: 3,
      dropped_event_count: 0,
      end_reason: 'quit',
    },
  });
  const [, engaged, , , secondPeriod, view] = events;
  expect(engaged?.properties).toMatchObject({
    screen_view_id: 'id2',
    in_view_period_id: 'id3',
    engaged_seq: 1,
  });
  expect(secondPeriod?.properties).toMatchObject({ screen_view_id: 'id2', in_view_seq: 2 });
  expect(view?.properties).toMatchObject({ screen_view_seq: 1, has_ad_slot: true, ad_slot_in_view_ms: 0 });
  // Null tells a screen without a place for advertisements from one where none was visible, which
  // reports 0.
  expect(events[9]?.properties).toMatchObject({ has_ad_slot: false, ad_slot_in_view_ms: null });
});

// Each row gives the end reason, a change that causes it, the change that undoes it and the start
// reason of the next period. A new window counts as a change of focus, while one that kept its
// focus starts with `window_show`.
it.each<
  [
    string,
    (tracker: EngagementTracker) => void,
    reopen?: (tracker: EngagementTracker) => void,
    reason?: string,
  ]
>([
  [
    'minimized',
    (t) => t.setWindowState(1, { ...ON_SCREEN, minimized: true }),
    (t) => t.setWindowState(1, ON_SCREEN),
    'window_show',
  ],
  [
    'hidden',
    (t) => t.setWindowState(1, { ...ON_SCREEN, visible: false }),
    (t) => t.setWindowState(1, ON_SCREEN),
    'window_show',
  ],
  ['window_closed', (t) => t.removeWindow(1), (t) => t.setWindowState(2, ON_SCREEN), 'window_focus'],
  [
    'renderer_hidden',
    (t) => t.setRendererVisible(false),
    (t) => t.setRendererVisible(true),
    'renderer_visible',
  ],
  [
    'suspend',
    (t) => t.setSystemState({ suspended: true }),
    (t) => t.setSystemState({ suspended: false }),
    'resume',
  ],
  ['lock', (t) => t.setSystemState({ locked: true }), (t) => t.setSystemState({ locked: false }), 'unlock'],
])('ends an in-view period with the reason "%s"', (endReason, close, reopen, startReason) => {
  tracker.startSession('launch', false);
  at(1);
  close(tracker);
  at(2);
  reopen?.(tracker);
  at(3);
  tracker.endSession('quit');
  const periods = events.filter(({ event }) => event === 'in_view_period_ended');
  expect(periods.map(({ properties }) => [properties.start_reason, properties.end_reason])).toEqual([
    ['session_start', endReason],
    [startReason, 'session_end'],
  ]);
});

it.each([
  [10, 5000, 8],
  [10, Number.NaN, 10],
  [1, 1500, 0],
])('an input that is reported at %i s as %i ms old counts at %i s', (seconds, agoMs, countedAt) => {
  tracker.startSession('launch', false);
  at(seconds);
  tracker.onInput(agoMs);
  at(60);
  expect(eventFields('duration_ms').at(-1)).toBe(`${countedAt + 30} engaged_period_ended 30000`);
});

it('drops events above the hourly limit, and reports their number at the end', () => {
  // This tracker knows no window, so only views and the session emit events.
  tracker = newTracker({ maxEventsPerHour: 2 });
  tracker.startSession('launch', false);
  // Four views end here. The first two use up the limit, and the others are dropped.
  for (const screen of ['home', 'setup_wizard', 'server_startup', 'home', null] as const)
    tracker.setScreen(screen);
  // A full hour after the first counted event a new allowance begins.
  at(3600);
  tracker.setScreen('home');
  tracker.endSession('quit');
  expect(eventFields('dropped_event_count')).toEqual([
    '0 app_session_started',
    '0 screen_view_ended',
    '0 screen_view_ended',
    '3600 screen_view_ended',
    '3600 app_session_ended 2',
  ]);
});

it('ends the session of a crashed run at the time of its last snapshot', () => {
  tracker.handleAdMessage(SHOWN);
  tracker.startSession('launch', false);
  at(5);
  tracker.onInput();
  at(9);
  const snapshot = JSON.parse(JSON.stringify(tracker.snapshot()));
  // Time that passes after the snapshot must not be counted: the events below all carry 9 s.
  at(20);
  events = [];
  newTracker().recoverFrom(snapshot);
  expect(eventFields('recovered', 'duration_ms', 'rendered_ms', 'end_reason')).toEqual([
    '9 engaged_period_ended true 4000 recovered_unclean_exit',
    '9 in_view_period_ended true 9000 recovered_unclean_exit',
    '9 ad_slot_summary true 9000',
    '9 screen_view_ended true 9000 recovered_unclean_exit',
    '9 app_session_ended true 9000 recovered_unclean_exit',
  ]);
});

const SHOWN: Extract<AdEventMessage, { type: 'creative_shown' }> = {
  type: 'creative_shown',
  placement: 'home',
  adId: 'multihost',
  adKind: 'video',
  clickable: true,
  userIsPremium: false,
};
const slot = (visible: boolean) => tracker.handleAdMessage({ type: 'slot_visibility', visible });
const click = () => tracker.handleAdMessage({ type: 'click', inputMethod: 'pointer' });
const summaries = () =>
  events
    .filter(({ event }) => event === 'ad_slot_summary')
    .map(
      ({
        properties: { ad_id, impressions, viewable_impressions, rendered_ms, in_view_ms, slot_in_view_ms },
      }) => [ad_id, impressions, viewable_impressions, rendered_ms, in_view_ms, slot_in_view_ms].join(' '),
    );

it('counts an impression as seen after one second without a break', () => {
  tracker.startSession('launch', false);
  tracker.handleAdMessage(SHOWN);
  slot(true);
  at(0.9);
  slot(false);
  at(2);
  slot(true);
  click();
  at(2.9);
  const { impression } = tracker.snapshot() ?? {};
  // The second counts anew from 2 s; the 0.9 seconds before the break are not added.
  expect(impression?.viewable).toBe(false);
  at(3);
  expect(tracker.snapshot()?.impression?.viewable).toBe(true);
  // The same creative, after the window was hidden and shown.
  tracker.setWindowState(1, { ...ON_SCREEN, visible: false });
  at(4);
  tracker.setWindowState(1, { ...ON_SCREEN, focused: false });
  at(6);
  // The same `adId` continues the impression, but the click that follows is no longer reported.
  tracker.handleAdMessage({ ...SHOWN, clickable: false });
  click();
  tracker.handleAdMessage({ ...SHOWN, adId: 'premium' });
  at(7);
  tracker.setScreen('server_search');
  click();
  // `multihost` was rendered from 0 to 3 s and 4 to 6 s, in view until the window was hidden at 3
  // s, and its place was visible from 0 to 0.9 s and 2 to 3 s. From 4 s on the window has no
  // focus, so only the rendered time grows.
  expect(summaries()).toEqual(['multihost 1 1 5000 3000 1900', 'premium 1 0 1000 0 0']);
  expect(
    eventFields('ms_since_impression_start', 'viewable_at_click', 'ad_slot_in_view_ms').filter(
      (line) => !line.includes('period'),
    ),
  ).toEqual([
    '0 app_session_started',
    '2 ad_click 2000 true',
    '7 ad_slot_summary',
    '7 ad_slot_summary',
    '7 screen_view_ended 1900',
  ]);
});

it('counts no time while the computer slept', () => {
  tracker.startSession('launch', false);
  tracker.handleAdMessage(SHOWN);
  slot(true);
  at(5);
  tracker.tick();
  at(100);
  // The gap of 95 seconds since the tick at 5 s counts as sleep. What remains is 0 to 5 s and 100
  // to 101 s, 6000 ms.
  tracker.tick();
  at(101);
  tracker.endSession('quit');
  expect(summaries()).toEqual(['multihost 1 1 6000 6000 6000']);
});
