/*
 * Runs the bridge against an in-memory host and checks both what it posts and what its callers get
 * back. `open` joins the two: it records each posted message, and when `answers` has an entry for
 * the channel of a request, the reply follows in a microtask. Otherwise the request stays pending
 * until the test replies through `tell`, which also delivers events. Each test opens its own
 * bridge, so ids start at 1 and neither subscriptions nor a remembered address carry over.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { FromPage, ToPage } from '#shared/types/core/bridge-protocol';
import type { HostBridge } from '#shared/types/core/host-bridge';
import { createHostBridge } from './host-bridge';

/** The bridge with an in-memory host: the messages as sent, and a way to answer them. */
function open(answers: Record<string, unknown> = {}) {
  const pageMessages: FromPage[] = [];
  // The bridge registers its listener while it is created, so `tell` already is that listener when
  // `open` returns it. Before that it does nothing.
  let tell: (message: ToPage) => void = () => {};
  const bridge = createHostBridge({
    post(message) {
      // The round trip keeps a snapshot, so later changes to an argument do not show in the
      // record. It also throws for a circular argument, which the `importWorld` case below needs.
      const travelled = JSON.parse(JSON.stringify(message)) as FromPage;
      pageMessages.push(travelled);
      // Tests for the key and not for the value, because an entry of `undefined` is an answer too.
      // A request without an entry is left pending.
      if (travelled.kind !== 'request' || !(travelled.channel in answers)) return;
      // Read when the request is posted, so a test may change `answers` between two calls.
      const answer = answers[travelled.channel];
      const { id } = travelled;
      // The reply comes after `post` has returned, never during the call.
      queueMicrotask(() =>
        tell(
          answer instanceof Error
            ? { kind: 'refusal', id, message: answer.message }
            : { kind: 'answer', id, value: answer },
        ),
      );
    },
    onMessage: (listener) => {
      tell = listener;
    },
    filePath: (file) => `/home/user/${file.name}`,
    platform: 'linux',
    arch: 'x64',
  });
  // Has no `isState`, so the arguments reach the callbacks as they are and no earlier state is
  // merged in.
  const event = (channel: string, ...args: unknown[]) => tell({ kind: 'event', channel, args });
  return { bridge, pageMessages, tell, event, answers };
}

/** The bridge without types, as a plain script calls it. */
type AnyCall = (...args: unknown[]) => Promise<unknown>;
/**
 * The two names belong to members of groups. Adding them to every key lets `b.friends.getList()`
 * compile without a type for each group.
 */
type Untyped = Record<keyof HostBridge, AnyCall & Record<'getList' | 'checkJava', AnyCall>>;
const untyped = (bridge: HostBridge) => bridge as unknown as Untyped;

// One test replaces the global `reportError`; the others must not see that replacement.
afterEach(() => vi.unstubAllGlobals());

// A member added or removed must change these counts. The strings `platform` and `arch` are in
// neither. Freezing is shallow, so each group is checked besides the bridge itself.
test('the bridge has 96 functions and 12 groups with 36 more, all frozen', () => {
  const { bridge } = open();
  const members = Object.values(bridge);
  const groups = members.filter((member) => typeof member === 'object');
  expect(members.filter((member) => typeof member === 'function')).toHaveLength(96);
  expect(groups).toHaveLength(12);
  expect(groups.flatMap((group) => Object.values(group))).toHaveLength(36);
  expect([bridge, ...groups].every(Object.isFrozen)).toBe(true);
  expect([bridge.platform, bridge.arch]).toEqual(['linux', 'x64']);
  expect(bridge.files.getLocalPath(new File([], 'world.zip'))).toBe('/home/user/world.zip');
});

test('subscribers receive the full state, though only its changes are sent', () => {
  const { bridge, tell } = open();
  const heard: unknown[] = [];
  // Copies the state before reversing it, or `heard` would show the reversed list. The reversal
  // proves that the connection keeps its own rows: otherwise the third event would give Eve, Ida,
  // Tom.
  const hear = (state: { friends: readonly unknown[] }) => {
    heard.push(structuredClone(state));
    (state.friends as unknown[]).reverse(); // a page may change the lists it receives
  };
  // In a shortened event a number is the position of a row in the previous list. After Tom and
  // Eve, `[0, 'Ida', 1]` therefore means Tom, Ida, Eve.
  const send = (friends: unknown[], isShortened?: true) =>
    tell({
      kind: 'event',
      channel: 'supabase-cache-updated',
      args: [{ friends }],
      isState: true,
      ...(isShortened && { isShortened }),
    });
  bridge.ipc.on('supabase-cache-updated', hear as never);
  // No earlier state exists yet to fill in the rows, so this event is dropped and `heard` has two
  // entries, not three.
  send([0, 1], true); // a shortened event for the previous page
  send(['Tom', 'Eve']);
  send([0, 'Ida', 1], true);
  expect(heard).toEqual([{ friends: ['Tom', 'Eve'] }, { friends: ['Tom', 'Ida', 'Eve'] }]);
});

// The columns are the end of the test's title, the call, the expected channel and the expected
// arguments.
test.each<[string, (bridge: Untyped) => unknown, string, unknown[]]>([
  ['nothing, whatever it was given', (b) => b.clearCfCache({}), 'clear-cf-cache', []],
  ['its one argument', (b) => b.getServerPath('a', 'b'), 'get-server-path', ['a']],
  ['no argument that is missing', (b) => b.pickDirectory(), 'pick-directory', []],
  ['no options that are missing', (b) => b.getModpackVersions('p'), 'modrinth-project-versions', ['p']],
  ['its arguments in order', (b) => b.createBackup('id', 'full', 3), 'create-backup', ['id', 'full', 3]],
  ['a default in place of the last', (b) => b.restoreBackup('p', 'id'), 'restore-backup', ['p', 'id', false]],
  ['an empty record by default', (b) => b.friends.getList(), 'friends-get-list', [{}]],
  [
    'a record of its argument',
    (b) => b.publicStatus.checkJava('id'),
    'PUBLIC_STATUS_CHECK_JAVA',
    [{ serverId: 'id' }],
  ],
  [
    'a path under its name',
    (b) => b.validateServerPackZip('/p.zip'),
    'validate-server-pack-zip',
    [{ path: '/p.zip' }],
  ],
  [
    'one record of id and options',
    (b) => b.getCfModFiles(7, { loader: 'forge' }),
    'get-cf-mod-files',
    [{ modId: 7, loader: 'forge' }],
  ],
  ['the idle state', (b) => b.notifyIdleStatus(true), 'APP_IDLE_STATUS', [{ idle: true }]],
  ['what no generic call may', (b) => b.pluginSearch('map'), 'plugin-search', ['map']],
])('a member sends %s', (_what, call, channel, args) => {
  const { bridge, pageMessages } = open();
  // The message is posted during the call, so nothing needs to be awaited. No answer is set, and
  // the returned promise stays pending.
  call(untyped(bridge));
  expect(pageMessages).toEqual([{ kind: 'request', id: 1, channel, args }]);
});

test('each request gets its own answer, in any order', async () => {
  const { bridge, tell } = open();
  // The calls take the ids 1, 2 and 3 in this order; the replies below come as 2, 3, 1.
  const [first, second, third] = ['a', 'b', 'c'].map((id) => untyped(bridge).getServerPath(id));
  tell({ kind: 'answer', id: 2, value: '/b' });
  tell({ kind: 'refusal', id: 3, message: 'No such server' });
  // An answer without a value still settles its request, with `undefined`.
  tell({ kind: 'answer', id: 1 });
  await expect(second).resolves.toBe('/b');
  await expect(third).rejects.toThrow('No such server');
  await expect(first).resolves.toBeUndefined();
  // Posting fails here before any host could reply. The caller gets a rejected promise, not an
  // exception from the call itself.
  const circular: { self?: unknown } = {};
  circular.self = circular;
  await expect(untyped(bridge).importWorld(circular)).rejects.toThrow('circular');
});

test('the generic calls accept only the channels on their lists', () => {
  const { bridge, pageMessages } = open();
  const ipc = bridge.ipc as unknown as Record<
    'invoke' | 'on' | 'send' | 'removeAllListeners',
    (c: unknown) => void
  >;
  // As a key of an object this would turn into a channel name. The filter accepts only strings, so
  // it is refused before any lookup.
  const disguised = { toString: () => 'ADD_SERVER' };
  for (const channel of [
    'APP_IDLE_STATUS',
    'plugin-search',
    'add-server',
    'get-mc-server-url',
    '__proto__',
    undefined,
    disguised,
  ]) {
    // The refusal is thrown by the call itself and is no rejected promise, so this needs no
    // `await`. Names such as `__proto__` and `constructor` must not match something inherited
    // either.
    expect(() => ipc.invoke(channel)).toThrow(`Unauthorized IPC invoke channel: ${channel}`);
  }
  for (const channel of ['geyser-download-progress', 'playit-ping-progress', 'constructor']) {
    expect(() => ipc.on(channel)).toThrow(`Unauthorized IPC on channel: ${channel}`);
  }
  // Unlike `invoke` and `on`, a refused `send` is dropped without an error. The empty record shows
  // that none of the refused calls above posted anything.
  ipc.send('TRAY_UPDATE_REQUESTED');
  expect(pageMessages).toEqual([]);

  // Gets the id 1, because refused calls use up no id.
  bridge.ipc.invoke('user-preferences:set', 'language', 'es');
  bridge.ipc.send('log-toast-message', 'Saved');
  expect(pageMessages).toEqual([
    { kind: 'request', id: 1, channel: 'user-preferences:set', args: ['language', 'es'] },
    { kind: 'message', channel: 'log-toast-message', args: ['Saved'] },
  ]);
});

test('a subscription ends on its own, by its callback, or with all others of its channel', () => {
  const { bridge, event } = open();
  const hear = vi.fn();
  // The same callback subscribed three times gives three subscriptions, and each hears the event.
  const endFirst = bridge.ipc.on('server-list-updated', hear);
  bridge.ipc.on('server-list-updated', hear);
  bridge.ipc.on('server-list-updated', hear);
  // Forgets earlier calls and sends one event, so the number of calls returned is the number of
  // live subscriptions.
  const heard = () => {
    hear.mockClear();
    event('server-list-updated', ['tunnel'], 2);
    return hear.mock.calls;
  };
  expect(heard()).toEqual(Array(3).fill([['tunnel'], 2]));
  endFirst();
  // The second call must change nothing: two subscriptions remain, not one.
  endFirst();
  expect(heard()).toHaveLength(2);
  bridge.ipc.off('server-list-updated', hear);
  expect(heard()).toHaveLength(1);
  bridge.ipc.removeAllListeners('server-list-updated');
  expect(heard()).toHaveLength(0);

  const progress = vi.fn();
  const end = bridge.onPlayitPingProgress(progress as never);
  // This channel is not on the list for `removeAllListeners`, so the call is ignored and the
  // subscription lives on. Of the next event the listener gets just the first argument, without
  // 'more'. After `end` it hears nothing, which leaves exactly one call.
  (bridge.ipc.removeAllListeners as (channel: string) => void)('playit-ping-progress');
  event('playit-ping-progress', { runId: 'r' }, 'more');
  end();
  event('playit-ping-progress', { runId: 'r' });
  expect(progress.mock.calls).toEqual([[{ runId: 'r' }]]);
});

test('a callback that throws or ends another subscription does not affect the rest', () => {
  const { bridge, event } = open();
  const reported = vi.fn();
  vi.stubGlobal('reportError', reported);
  const [ended, last] = [vi.fn(), vi.fn()];
  // `end` is declared further down, but this callback runs only with the event, when `end` has its
  // value. The second subscription is then still in the list being delivered and must be skipped.
  bridge.ipc.on('server-list-updated', () => {
    end();
    throw new Error('broken screen');
  });
  const end = bridge.ipc.on('server-list-updated', ended);
  bridge.ipc.on('server-list-updated', last);
  event('server-list-updated');
  expect(reported).toHaveBeenCalledWith(new Error('broken screen'));
  expect(ended).not.toHaveBeenCalled();
  expect(last).toHaveBeenCalledOnce();
});

test('the local address is requested once, and again after a failure', async () => {
  // The three calls start before any reply, so they share one request and its failure: three
  // rejections, one message.
  const { bridge, pageMessages, answers } = open({ 'get-lan-ipv4': new Error('no network') });
  const ask = () => Promise.allSettled([bridge.getLanIPv4(), bridge.getLanIPv4(), bridge.getLanIPv4()]);
  expect((await ask()).map(({ status }) => status)).toEqual(['rejected', 'rejected', 'rejected']);
  expect(pageMessages).toHaveLength(1);
  // The key remains, so the host now answers with `undefined`, which the bridge turns into `null`.
  // That counts as a known address: the single call below posts nothing, and the total stays at
  // two requests.
  answers['get-lan-ipv4'] = undefined; // the host knows no address
  expect(await ask()).toEqual(Array(3).fill({ status: 'fulfilled', value: null }));
  expect(await bridge.getLanIPv4()).toBeNull();
  expect(pageMessages).toHaveLength(2);
});

test('the game versions of Forge and NeoForge follow from their loaders', async () => {
  const { bridge, answers } = open({
    'get-forge-loader-versions': { success: true, data: [{ version: '1.21.1-52.0.1', stable: false }] },
    'get-neoforge-loader-versions': { success: true, data: [{ version: '21.4.1-beta', stable: false }] },
  });
  // The game version is the part before the hyphen. It is stable although the entry of its loader
  // is not.
  expect(await bridge.getForgeGameVersions()).toEqual({
    success: true,
    data: [{ version: '1.21.1', stable: true }],
  });
  // NeoForge leaves out the leading 1 of the game version: 21.4.1-beta belongs to 1.21.4. Here the
  // beta makes the choice unstable.
  expect(await bridge.getNeoForgeGameVersions()).toEqual({
    success: true,
    data: [{ version: '1.21.4', stable: false }],
  });
  // Success without `data` counts as an empty list.
  answers['get-forge-loader-versions'] = { success: true };
  expect(await bridge.getForgeGameVersions()).toEqual({ success: true, data: [] });
  // A failure that the host reports as an answer passes through unchanged, with fields the bridge
  // does not know, such as `code`.
  const refused = { success: false, error: 'catalogue closed', code: 5 };
  answers['get-forge-loader-versions'] = refused;
  expect(await bridge.getForgeGameVersions()).toEqual(refused);
});

test('members that never reject resolve with the failure', async () => {
  const gone = new Error('gone');
  const channels = [
    'APP_IDLE_STATUS',
    'get-forge-loader-versions',
    'get-neoforge-loader-versions',
    'clipboard-write',
  ];
  // An `Error` as the answer makes the host refuse the request, so each of these calls would
  // reject if its member did not catch it.
  const { bridge } = open(Object.fromEntries(channels.map((channel) => [channel, gone])));
  const failure = { success: false, error: 'gone' };
  expect(await bridge.notifyIdleStatus(false)).toEqual(failure);
  expect(await bridge.getForgeLoaderVersions()).toEqual(failure);
  expect(await bridge.getNeoForgeLoaderVersions()).toEqual(failure);
  expect(await bridge.getForgeGameVersions()).toEqual(failure);
  expect(await bridge.getNeoForgeGameVersions()).toEqual(failure);
  // The clipboard names its text `message`, where the other members use `error`.
  expect(await bridge.clipboard.writeText('text')).toEqual({ success: false, message: 'gone' });
});
