/*
 * Drives the launch store through a fake host bridge: `emit` plays the host's events,
 * `answerLaunch` settles the pending request and `endCancel` decides how a cancel goes. The tests
 * vary the order of these three, because an event means something else while a request is pending.
 * Time is faked, so the closing delays pass at once. The module's own variables are not reset
 * between tests, so a test must not leave a launch pending.
 */
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { stageOf } from '#shared/texts/stages';
import type { ClientLaunchEvents, ClientLaunchResult } from '#shared/types/contract/game/launch';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { textsReady } from '../../locales/i18n';
import { useAccountQuestion } from './account-question';
import { cancelLaunch, followClientLaunch, launch, useClientLaunch } from './client-launch';

type Name = keyof ClientLaunchEvents;

const listeners = new Map<string, (payload: never) => void>();
const emit = <Event extends Name>(name: Event, payload: ClientLaunchEvents[Event][0]) =>
  listeners.get(IPC_CHANNELS[name])?.(payload as never);
/**
 * Set as soon as `launch` is called, because `launch` runs up to the host call without waiting. A
 * newer call replaces it, so tests with two launches keep the first one in a variable.
 */
let answerLaunch: (answer: ClientLaunchResult) => void;
let endCancel: () => Promise<void>;
let unfollow: () => void;

// Texts that are still loading when the tests end would fail the run.
beforeAll(() => textsReady);
beforeEach(() => {
  vi.useFakeTimers();
  endCancel = async () => {};
  const ipc = {
    on: (channel: string, listener: (payload: never) => void) => {
      listeners.set(channel, listener);
      return () => listeners.delete(channel);
    },
    invoke: (channel: string) => {
      if (channel === IPC_CHANNELS.CLIENT_LAUNCH_CANCEL) return endCancel();
      return new Promise((resolve) => {
        answerLaunch = resolve;
      });
    },
  };
  vi.stubGlobal('window', { hostBridge: { ipc } });
  vi.stubGlobal('dispatchEvent', () => true);
  // Must come after the stubs, because it asks for the host at once to register its listeners.
  unfollow = followClientLaunch();
});
afterEach(() => {
  unfollow();
  vi.useRealTimers();
});

/**
 * False while the dialog is closed, otherwise the phase, so one comparison checks both.
 */
const state = () => {
  const { isOpen, phase } = useClientLaunch.getState();
  return isOpen && phase;
};

/**
 * Brings a game to `running` with its request answered and the closing timer started. The origin
 * `own_server` skips the call that stores a recently joined server, which would replace
 * `answerLaunch`.
 */
async function run(): Promise<void> {
  const launched = launch({ launchOrigin: 'own_server' });
  emit('CLIENT_LAUNCH_STARTED', {});
  emit('CLIENT_LAUNCH_READY', {});
  answerLaunch({ success: true });
  expect(await launched).toBe(true);
  expect(state()).toBe('running');
}

it('the dialog closes when the game window opens, and returns when the game crashes', async () => {
  await run();
  vi.advanceTimersByTime(10_000);
  expect(state()).toBe(false);
  // Lines are still collected while the dialog is closed. Of 600, the last 500 stay, so the first
  // one kept is 101.
  for (let line = 1; line <= 600; line++) emit('CLIENT_LAUNCH_LOG', { log: `line ${line}` });
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 1 });
  expect(state()).toBe('crashed');
  const { lines } = useClientLaunch.getState();
  expect([lines.length, lines[0]?.log]).toEqual([500, 'line 101']);
  // A crash has no closing timer, so the dialog is still open a minute later.
  vi.advanceTimersByTime(60_000);
  expect(state()).toBe('crashed');
});

it('progress takes a single line, and a reloaded page shows why the game does not run', () => {
  // No request is pending here, as after a reload, so the event itself opens the dialog.
  emit('CLIENT_LAUNCH_STARTED', {});
  emit('CLIENT_LAUNCH_LOG', { log: '', phrase: stageOf('fetchingGame', { version: '1.21.1' }) });
  // Each transient line replaces the transient one before it, so three of them leave one. The
  // phrase line before them is not transient and stays.
  for (const log of ['1/3', '2/3', '3/3']) emit('CLIENT_LAUNCH_LOG', { log, isTransient: true });
  expect(state()).toBe('fetching');
  expect(useClientLaunch.getState().lines.map(({ log }) => log)).toEqual(['', '3/3']);
  const refusal = { success: false, message: 'No such version' } as const;
  // An exit code of null is not 0 and counts as a failure; the refusal then makes the phase
  // `refused` instead of `crashed`.
  emit('CLIENT_LAUNCH_ENDED', { exitCode: null, refusal });
  expect(useClientLaunch.getState()).toMatchObject({ phase: 'refused', refusal });
});

it('closing the game is not a failure', async () => {
  await run();
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 0 });
  expect(state()).toBe('ended');
  vi.advanceTimersByTime(1500);
  expect(state()).toBe(false);
  // The dialog is already closed, and a normal end does not open it again.
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 0 });
  expect(state()).toBe(false);
});

it('an immediate crash is shown, even if the answer arrives later', async () => {
  const launched = launch({ serverName: 'Cove' });
  // Sets the phase to `running`, without which the end below would be ignored while the request is
  // pending.
  emit('CLIENT_LAUNCH_READY', {});
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 1 });
  answerLaunch({ success: true });
  expect(await launched).toBe(true);
  expect(state()).toBe('crashed');
});

it('the end of a cancelled game is expected, whether it comes before the answer or after it', async () => {
  await run();
  await cancelLaunch();
  // The cancel left its mark because the game was running, so even exit code 137 closes silently.
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 137 });
  expect(state()).toBe(false);
  await run();
  endCancel = async () => emit('CLIENT_LAUNCH_ENDED', { exitCode: null });
  await cancelLaunch();
  expect(state()).toBe(false);
});

it('the dialog stays until a cancelled game has ended', async () => {
  await run();
  // The cancel takes 12 s, longer than the 10 s after which the dialog would close. At 11 s it is
  // still open because `cancelLaunch` stopped that timer.
  endCancel = () => new Promise((resolve) => setTimeout(resolve, 12_000));
  const cancelled = cancelLaunch();
  await vi.advanceTimersByTimeAsync(11_000);
  expect(state()).toBe('running');
  await vi.advanceTimersByTimeAsync(1000);
  await cancelled;
  expect(state()).toBe(false);
});

it('a crash is shown although another launch was cancelled meanwhile', async () => {
  await run();
  void launch({ serverName: 'Hills' });
  // This end belongs to the second launch, which is still preparing, so it is ignored. The cancel
  // then drops its mark, and the later exit code 1 of the first game is shown as a crash.
  endCancel = async () => emit('CLIENT_LAUNCH_ENDED', { exitCode: null, cancelled: true });
  await cancelLaunch();
  expect(state()).toBe(false);
  emit('CLIENT_LAUNCH_ENDED', { exitCode: 1 });
  expect(state()).toBe('crashed');
});

it('the end of one launch does not affect the next', async () => {
  void launch({ serverName: 'Cove' });
  const answerFirst = answerLaunch;
  const second = launch({ serverName: 'Hills' });
  emit('CLIENT_LAUNCH_ENDED', { exitCode: null, cancelled: true });
  // The first request has been replaced, so its answer returns false without closing the second
  // launch's dialog.
  answerFirst({ success: false, cancelled: true });
  await vi.advanceTimersByTimeAsync(5000);
  expect(state()).toBe('preparing');
  answerLaunch({ success: false, banned: true, message: 'Banned' });
  expect(await second).toBe(false);
  expect(useClientLaunch.getState()).toMatchObject({ phase: 'refused', options: { serverName: 'Hills' } });
});

it('a player who was signed out meanwhile is asked to sign in, and the join waits', async () => {
  const options = { serverName: 'Cove' };
  const launched = launch(options);
  // Ignored because the answer is still to come; otherwise the null exit code would show a crash
  // instead of the sign-in question.
  emit('CLIENT_LAUNCH_ENDED', { exitCode: null });
  answerLaunch({ success: false, message: '', failure: { code: 'minecraftSignedOut', values: {} } });
  expect(await launched).toBe(false);
  expect(state()).toBe(false);
  expect(useAccountQuestion.getState()).toMatchObject({ options, signedOut: { code: 'minecraftSignedOut' } });
});

it('the second click of a double click does nothing', async () => {
  const first = launch({ serverId: 'cove' });
  const answerFirst = answerLaunch;
  expect(await launch({ serverId: 'cove' })).toBe(false);
  // The refused click never reached the host, so the resolver is still that of the first.
  expect(answerLaunch).toBe(answerFirst);
  answerFirst({ success: true });
  expect(await first).toBe(true);
  void launch({ serverId: 'cove' });
  expect(answerLaunch).not.toBe(answerFirst);
  answerLaunch({ success: false, cancelled: true });
});
