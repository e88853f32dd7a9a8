/*
 * Drives the server startup store through a fake host and checks what the renderer would show for
 * creations that run, finish, fail, are retried or are cancelled. Requests from the store are
 * recorded and stay pending until a test answers or rejects them, while host events are emitted by
 * hand on named channels. A test therefore starts a creation, sends it news or console output,
 * settles the recorded request and reads the installation state. Console lines arrive in batches,
 * so tests that read them must first advance the fake clock by 100 ms.
 */
import { toast } from 'sonner';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { Failure } from '#shared/texts/failures';
import type { CreationNews } from '#shared/types/contract/servers/creation';
import type { WizardConfig } from '#shared/types/wizard-config';
import { statusOfStep } from './install-state';

type Listener = (payload: object) => void;
/**
 * One recorded `invoke` call together with the two ends of its promise. The store waits until a
 * test calls `answer` or `reject`.
 */
interface Request {
  readonly channel: string;
  readonly sent: unknown;
  readonly answer: (value: unknown) => void;
  readonly reject: (error: Error) => void;
}

const CREATE = 'wizard-run-creation-pipeline';
const CANCEL = 'cancel-server-startup';

const config: WizardConfig = {
  serverType: 'vanilla',
  serverName: 'Survival',
  serverDirectory: '/servers/Survival',
  ram: 4096,
  javaPath: 'jdk-21',
  javaMajorVersion: 21,
};
/**
 * A successful end. The tests expect `alignedListenPort` to turn up as `assignedPort` in the
 * finished installation.
 */
const READY = {
  success: true,
  value: { alignedListenPort: 25570, resolvedJavaPath: '/java', javaDownloaded: false },
};
/**
 * An answer that reports failure, which is different from a rejected request. `message` and
 * `userMessage` differ on purpose, because `failureOf` prefers `userMessage`. It keeps the error
 * info only if `primaryCategory` is not empty.
 */
const refusal = (category: string, kind = 'start', failure?: Failure, hasScriptFailed?: boolean) => ({
  success: false,
  error: {
    type: 'SERVER/SERVER_PREPARATION_FAILED',
    message: 'Server preparation failed: no',
    userMessage: 'Failed to prepare server files: no',
    context: { error_info: { primaryCategory: category, kind, descriptions: [], hasScriptFailed } },
    failure,
    retryable: true,
  },
});

/**
 * Assigned again before each test, since the module is loaded anew each time. Only its types are
 * referred to here, so nothing is imported early.
 */
let store: typeof import('./useServerStartupStore').useServerStartupStore;
let followCreation: typeof import('./useServerStartupStore').followCreation;
let unfinishedServers: typeof import('./useServerStartupStore').unfinishedServers;
let send: ReturnType<typeof vi.fn>;
let requests: Request[];
let emit: (channel: string, payload: object) => void;

beforeEach(async () => {
  vi.useFakeTimers();
  vi.restoreAllMocks();
  // The store module keeps its own state beside the store: `isListening`, the waiting batches and
  // the line counter. Without a fresh module, `listen` would return at once in the second test and
  // the new `listeners` map would stay empty.
  vi.resetModules();
  const listeners = new Map<string, Listener>();
  requests = [];
  // Reaches nobody until the store has subscribed, which happens when it first runs or follows a
  // creation. Events emitted before that are dropped silently.
  emit = (channel, payload) => listeners.get(channel)?.(payload);
  // The promise callback runs synchronously, so a request is in `requests` as soon as `invoke`
  // returns. The console subscriptions of the store are recorded too, which is why tests select
  // requests by channel.
  const invoke = (channel: string, sent: unknown) =>
    new Promise((answer, reject) => requests.push({ channel, sent, answer, reject }));
  const on = (channel: string, listener: Listener) => void listeners.set(channel, listener);
  send = vi.fn();
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke, on, send } } });
  ({
    useServerStartupStore: store,
    followCreation,
    unfinishedServers,
  } = await import('./useServerStartupStore'));
  // Some tests compare translated wording, so the texts must have loaded before a test starts.
  await (await import('../locales/i18n')).textsReady;
});

const sentOn = (wanted: string) => requests.filter(({ channel }) => channel === wanted);
/**
 * Fails the test with a clear message instead of returning undefined when the channel was not
 * used.
 */
const last = (wanted: string): Request =>
  sentOn(wanted).at(-1) ?? expect.fail(`Nothing was sent on ${wanted}`);
const tell = (serverId: string, news: CreationNews) =>
  emit('wizard-creation-ui-update', { serverId, ...news });
const installation = (serverId: string) =>
  store.getState().installations.get(serverId) ?? expect.fail(`${serverId} is not there`);
const stepsOf = (serverId: string) =>
  installation(serverId).startupSteps.map((_, index) => statusOfStep(installation(serverId), index));

/** Starts a creation. Its id is known at once. */
function begin(): { readonly serverId: string; readonly end: Promise<string | null> } {
  // Not awaited, because the promise settles only once the creation has been answered. The store
  // works synchronously up to its request to the host, so the id can be read on the next line.
  const end = store.getState().startServerSetup(config);
  const { serverId } = last(CREATE).sent as { serverId: string };
  return { serverId, end };
}

it('follows each creation separately, from its first step to its port', async () => {
  const { serverId, end } = begin();
  const other = begin().serverId;
  expect(last(CREATE).sent).toEqual({ serverId: other, config });
  expect(stepsOf(serverId)).toEqual(['pending', 'waiting', 'waiting']);

  tell(serverId, { kind: 'layout', stepLabels: ['Files', 'Start', 'Tunnel'] });
  tell(serverId, { kind: 'step_done', stepIndex: 0, success: true });
  // A status with real wording becomes the detail text. The bare `starting` that follows is one of
  // `BARE_STATES` and must not overwrite it.
  emit('server-status-update', { serverId, status: 'Starting server' });
  emit('server-status-update', { serverId, status: 'starting' });
  expect(stepsOf(serverId)).toEqual(['success', 'pending', 'waiting']);
  expect(installation(serverId).minecraftServerStatusDetails).toEqual({ text: 'Starting server' });
  expect(stepsOf(other)).toEqual(['pending', 'waiting', 'waiting']);

  sentOn(CREATE)[0]?.answer(READY);
  expect(await end).toBe(serverId);
  // The phase is `complete` by now, so `changeRunning` leaves the state alone and the late detail
  // does not appear.
  tell(serverId, { kind: 'detail', message: 'late' });
  expect(stepsOf(serverId)).toEqual(['success', 'success', 'success']);
  expect(installation(serverId)).toMatchObject({ phase: 'complete', assignedPort: 25570 });
  expect(installation(serverId).minecraftServerStatusDetails).toBeUndefined();
  expect(
    store
      .getState()
      .getInstallingServers()
      .map((install) => install.serverId),
  ).toEqual([other]);
});

it('lists the servers that would be lost if the application ended now', async () => {
  const { serverId, end } = begin();
  const { installations } = store.getState();
  expect(unfinishedServers(installations, [])).toEqual(['Survival']);
  expect(unfinishedServers(installations, [{ id: serverId }])).toEqual([]); // the server is finished and only waits for its tunnel
  // The hold on unsaved changes is taken before the host is asked and released once the request
  // has settled, so `end` must be awaited before `false` can be expected.
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', true);
  last(CREATE).answer(READY);
  await end;
  expect(unfinishedServers(store.getState().installations, [])).toEqual([]);
  expect(send).toHaveBeenLastCalledWith('UNSAVED_CHANGES', false);
});

// A percentage is taken out of the text and limited to 100, so 250% gives 100. Four digits do not
// count as a percentage, and a message that is nothing but a percentage keeps it as its text, so
// that the text is not left empty.
it.each<[message: string, text: string, percent: number | undefined]>([
  ['Downloading server 45%', 'Downloading server', 45],
  ['100% done', 'done', 100],
  ['Unpacking 250% of it', 'Unpacking of it', 100],
  ['Room 1234%', 'Room 1234%', undefined],
  ['7%', '7%', 7],
  ['Downloading server (3.4 MB)', 'Downloading server (3.4 MB)', undefined],
])('separates the text and the percentage of "%s"', (message, text, percent) => {
  const { serverId } = begin();
  tell(serverId, { kind: 'detail', message });
  expect(installation(serverId).minecraftServerStatusDetails).toEqual({ text, percent });
});

// The highest percentage is kept while the text stays the same: 60, then none, then 5 all show 60.
// A different text is a new download and starts over at 5.
it('never shows less download progress than before, even after a restart of the download', () => {
  const { serverId } = begin();
  const shown = [
    'Downloading server 60%',
    'Downloading server',
    'Downloading server 5%',
    'Downloading Geyser 5%',
  ].map((message) => {
    tell(serverId, { kind: 'detail', message });
    return installation(serverId).minecraftServerStatusDetails?.percent;
  });
  expect(shown).toEqual([60, 60, 60, 5]);
});

it('reads the progress of a new world from the console', () => {
  const { serverId } = begin();
  // The store cuts `Preparing spawn area: 38%` out of the line, so the time and thread in front do
  // not reach the detail text.
  emit('server-console-output', {
    serverId,
    message: '[12:00:01] [Worker-Main-1/INFO]: Preparing spawn area: 38%',
  });
  expect(installation(serverId).minecraftServerStatusDetails).toMatchObject({
    text: 'Preparing spawn area',
    percent: 38,
  });
});

it('batches the console lines and keeps the last 500', () => {
  const { serverId } = begin();
  const textsOf = () => installation(serverId).consoleMessages.map(({ text }) => text);
  tell(serverId, { kind: 'console', message: 'Downloading server' });
  // One output can hold several lines. The line break is removed, the leading tab stays and the
  // empty lines at the end are dropped, which leaves two lines.
  emit('server-console-output', { serverId, message: 'java.lang.Error: no\r\n\tat Main.main()\n\n' });
  emit('server-console-output', { serverId, cleared: true });
  emit('server-console-output', { serverId: 'another', message: 'is not ours' });
  // The first line started the 100 ms timer and the later ones joined its batch, so nothing is
  // shown yet.
  expect(textsOf()).toEqual([]);
  vi.advanceTimersByTime(100);
  expect(textsOf()).toEqual(['Downloading server', 'java.lang.Error: no', '\tat Main.main()']);

  // With the 3 lines from before there are 503, so the oldest 3 drop out and the list runs from
  // `0` to `499`.
  for (let line = 0; line < 500; line++) tell(serverId, { kind: 'console', message: `${line}` });
  vi.advanceTimersByTime(100);
  expect([textsOf().length, textsOf()[0], textsOf().at(-1)]).toEqual([500, '0', '499']);
});

it('keeps the translatable form of a console line', () => {
  const { serverId } = begin();
  const phrase = { code: 'checkingJavaUpdates', values: { major: 21 } };
  // A message that comes with a phrase is kept whole instead of being split into lines, so that
  // one phrase belongs to one line.
  emit('server-console-output', { serverId, message: 'Checking for Java 21 patch updates', phrase });
  vi.advanceTimersByTime(100);
  expect(installation(serverId).consoleMessages).toMatchObject([{ phrase }]);
});

it('keeps the last lines of a failed creation, and ignores later ones', async () => {
  const { serverId, end } = begin();
  emit('server-console-output', { serverId, message: 'Out of memory' });
  last(CREATE).answer(refusal('out_of_memory'));
  await end;
  // The line was queued while the creation was running. `flushBatches` asks only whether the
  // installation still exists, not for its phase, so the last output before a failure is not lost.
  vi.advanceTimersByTime(100);
  expect(installation(serverId).consoleMessages).toMatchObject([{ text: 'Out of memory' }]);

  const before = store.getState();
  emit('server-console-output', { serverId, message: 'late' });
  emit('server-console-output', { serverId: 'another', message: 'Mara joined the game' });
  vi.advanceTimersByTime(100);
  // Compares identity: lines for creations that are not running are refused before they are
  // queued, so no flush builds a new map and subscribers are not notified.
  expect(store.getState()).toBe(before);
});

it('refuses a fourth creation, counting failed but not finished ones', async () => {
  const warning = vi.spyOn(toast, 'warning');
  const creations = [begin(), begin(), begin()];
  sentOn(CREATE)[0]?.answer(refusal('disk_full'));
  await creations[0]?.end;
  expect(await store.getState().startServerSetup(config)).toBeNull();
  expect(warning).toHaveBeenCalledWith('Installation Limit Reached', {
    description:
      'You can only install up to 3 servers concurrently. Please wait for an existing installation to finish.',
  });
  expect(sentOn(CREATE)).toHaveLength(3);

  // A finished creation frees its place. The failed one and the third still count, which makes two
  // of three.
  sentOn(CREATE)[1]?.answer(READY);
  await creations[1]?.end;
  begin();
  expect(sentOn(CREATE)).toHaveLength(4);
});

describe('a failed creation', () => {
  it.each<[why: string, end: (request: Request) => void, message: string, category?: string]>([
    [
      'the host says why',
      ({ answer }) => answer(refusal('disk_full')),
      'Failed to prepare server files: no',
      'disk_full',
    ],
    ['the host cannot be asked', ({ reject }) => reject(new Error('The host is gone')), 'The host is gone'],
  ])('stays on the list and shows the reason when %s', async (_why, endRequest, message, category) => {
    const { serverId, end } = begin();
    endRequest(last(CREATE));
    await end;
    expect(stepsOf(serverId)).toEqual(['error', 'waiting', 'waiting']);
    expect(installation(serverId).failure?.message).toBe(message);
    expect(installation(serverId).failure?.errorInfo?.primaryCategory).toBe(category);
  });

  it.each([
    ['the same folder', 'folderSilent', 'Survival', '/servers/Survival'],
    ['the next name if its folder is taken', 'newServerFolderNotEmpty', 'Survival_1', '/servers/Survival_1'],
  ] as const)('is retried with %s', async (_what, code, serverName, serverDirectory) => {
    const { serverId, end } = begin();
    const failure = { code, values: { folder: config.serverDirectory } };
    last(CREATE).answer(refusal('invalid_path', 'preparation', failure));
    await end;
    void store.getState().handleRetry(serverId);
    // The first call sets the phase to `running` before it returns, so this second one finds
    // nothing to retry. That gives two requests in all: the original and one retry.
    void store.getState().handleRetry(serverId);
    expect(sentOn(CREATE)).toHaveLength(2);
    const next = { ...config, serverName, serverDirectory };
    expect(last(CREATE).sent).toMatchObject({ serverId, config: next });
    expect(installation(serverId)).toMatchObject({ phase: 'running', currentStep: 0 });
    expect(installation(serverId).failure).toBeUndefined();
  });
});

// The columns are the cause, the phase, whether it is a modpack, whether its script failed, and
// the expected result. For example, `download_error` replaces the script only when the script
// itself failed.
it.each([
  ['java_not_found', 'start', true, false, true],
  ['java_not_found', 'preparation', true, false, false],
  ['java_not_found', 'start', false, false, false],
  ['out_of_memory', 'start', true, true, false],
  ['download_error', 'start', true, true, true],
  ['download_error', 'start', true, false, false],
])(
  'after the failure %s in the phase %s (modpack: %s, script failed: %s), a retry replaces the start script: %s',
  async (cause, kind, isModpack, hasScriptFailed, is) => {
    const end = store.getState().startServerSetup({ ...config, isModpack });
    const { serverId } = last(CREATE).sent as { serverId: string };
    const isReplaced = () => Object(last(CREATE).sent).stripLauncherScriptsForLoaderInstall === true;
    last(CREATE).answer(refusal(cause, kind, undefined, hasScriptFailed));
    await end;
    const second = store.getState().handleRetry(serverId);
    expect(isReplaced()).toBe(is);
    // `out_of_memory` gives no reason to replace the script, so the next check shows that an
    // earlier decision survives a further retry.
    last(CREATE).answer(refusal('out_of_memory'));
    // Needed because `handleRetry` does nothing until the phase is `failed` again.
    await second;
    void store.getState().handleRetry(serverId);
    expect(isReplaced()).toBe(is);
  },
);

it('a retry uses the Java that a modpack asked for, and replaces its start script only if that did not help', async () => {
  const end = store.getState().startServerSetup({ ...config, isModpack: true, javaMajorVersion: 8 });
  const { serverId } = last(CREATE).sent as { serverId: string };
  const failure = refusal('java_version_mismatch', 'start', undefined, true);
  Object.assign(failure.error.context.error_info, { neededJava: 17 });
  last(CREATE).answer(failure);
  await end;
  const second = store.getState().handleRetry(serverId);
  const java = { javaPath: 'jdk-17', javaMajorVersion: 17 };
  expect(last(CREATE).sent).toMatchObject({ config: java });
  expect(last(CREATE).sent).not.toMatchObject({ stripLauncherScriptsForLoaderInstall: true });
  // The same failure again, but the configuration already has Java 17, so changing Java cannot
  // help and the start script is replaced.
  last(CREATE).answer(failure);
  await second;
  void store.getState().handleRetry(serverId);
  expect(last(CREATE).sent).toMatchObject({ config: java, stripLauncherScriptsForLoaderInstall: true });
});

it("shows what a modpack's script does before the game runs", () => {
  void store.getState().startServerSetup({ ...config, isModpack: true });
  const { serverId } = last(CREATE).sent as { serverId: string };
  tell(serverId, { kind: 'step_done', stepIndex: 0, success: true });
  const detailsAfter = (message: string) => {
    emit('server-console-output', { serverId, message });
    vi.advanceTimersByTime(100);
    return installation(serverId).minecraftServerStatusDetails;
  };
  expect(detailsAfter('Downloading mods: 40%')).toEqual({ text: 'Downloading mods', percent: 40 });
  // A line in the log format of the game ends the script's part. The details are cleared, and
  // later plain lines no longer set them.
  expect(detailsAfter('[12:34:56] [main/INFO]: Loading')).toBeUndefined();
  expect(detailsAfter('a line of a mod')).toBeUndefined();
});

it('removes a cancelled creation when the host has deleted it, and ignores late messages', async () => {
  const { serverId, end } = begin();
  const cancelled = store.getState().cancelSetup(serverId);
  expect(last(CANCEL).sent).toEqual({ serverId });
  // The creation ends because it was cancelled. The phase is already `cancelling`, so this refusal
  // is not shown as a failure.
  last(CREATE).answer(refusal('process_terminated'));
  await end;
  expect(installation(serverId)).toMatchObject({ phase: 'cancelling' });

  last(CANCEL).answer({ success: true });
  await cancelled;
  tell(serverId, { kind: 'detail', message: 'late' });
  tell(serverId, { kind: 'console', message: 'late' });
  vi.advanceTimersByTime(100);
  expect(store.getState().installations.size).toBe(0);
});

it('follows a creation that began before the page was loaded', () => {
  const request = { serverId: 'a', config, tunnelSelection: 'NONE' } as const;
  followCreation({ kind: 'known', ...request });
  followCreation({ kind: 'known', ...request }); // the host sends it again after a reload of the page
  expect(sentOn('wizard-follow-creation').map(({ sent }) => sent)).toEqual([{ serverId: 'a' }]);
  expect(sentOn(CREATE)).toEqual([]);
  tell('a', { kind: 'step_done', stepIndex: 0, success: true });
  expect(stepsOf('a')).toEqual(['success', 'pending', 'waiting']);
});

it('tells the user when the host could not delete a cancelled creation', async () => {
  const error = vi.spyOn(toast, 'error');
  const cancelled = store.getState().cancelSetup(begin().serverId);
  last(CANCEL).reject(new Error('The folder is in use'));
  // Resolves despite the rejection, since `cancelSetup` catches it and reports it as a toast.
  await cancelled;
  expect(error).toHaveBeenCalledWith(expect.any(String), { description: 'The folder is in use' });
});
