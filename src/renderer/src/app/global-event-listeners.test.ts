/*
 * Runs the global listeners against a fake host that keeps listeners by channel and records what
 * the window sends. Each test starts with freshly loaded modules, so no store or subscription
 * carries over. A test starts the listeners, emits events as the host would, and then reads the
 * stores or the recorded messages.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';

type Listener = (...payload: unknown[]) => void;

/** A host that records the window's messages and can send events. */
function fakeHost() {
  const listeners = new Map<string, Set<Listener>>();
  const heard: string[] = [];
  return {
    heard,
    // Calls the listeners synchronously, so a test can check a store right after emitting.
    emit: (channel: string, ...payload: unknown[]) => {
      for (const listener of listeners.get(channel) ?? []) listener(...payload);
    },
    // A channel stays in the map after its last listener has gone, so empty sets are filtered out.
    listening: () => [...listeners].filter(([, of]) => of.size > 0).map(([channel]) => channel),
    ipc: {
      on: (channel: string, listener: Listener) => {
        const ofChannel = listeners.get(channel) ?? new Set();
        // `Set.add` returns the same set, so the map holds the very set that the returned function
        // deletes from.
        listeners.set(channel, ofChannel.add(listener));
        return () => void ofChannel.delete(listener);
      },
      send: (channel: string) => void heard.push(channel),
    },
    testPlayitTarget: async () => ({ latencyAvg: 20 }),
  };
}

let host: ReturnType<typeof fakeHost>;
let listen: typeof import('./global-event-listeners').initializeGlobalEventListeners;
let markRendererReady: typeof import('./show-handshake').markRendererReady;
let preferences: typeof import('../stores/useUserPreferencesGlobalStore').useUserPreferencesGlobalStore;

beforeEach(async () => {
  host = fakeHost();
  // The order matters: the window is stubbed and the module cache emptied before the imports, so
  // that modules find this host even if they read it while loading.
  vi.stubGlobal('window', { hostBridge: host });
  vi.resetModules();
  ({ initializeGlobalEventListeners: listen } = await import('./global-event-listeners'));
  ({ markRendererReady } = await import('./show-handshake'));
  ({ useUserPreferencesGlobalStore: preferences } = await import('../stores/useUserPreferencesGlobalStore'));
  await (await import('../locales/i18n')).textsReady;
});

describe('global listeners', () => {
  it('subscribe first and then tell the host, once for the window', () => {
    // Checks at the moment of sending that a subscription exists. If the message went out first,
    // the host could send events that nobody hears yet.
    host.ipc.send = (channel) => {
      expect(host.listening()).toContain('preferences:updated');
      host.heard.push(channel);
    };
    const end = listen();
    // Starts a second time and ends that at once. Neither may send a message or stop the
    // subscriptions of the first start.
    listen()();
    expect(host.heard).toEqual(['GLOBAL_LISTENERS_READY']);
    expect(host.listening()).not.toEqual([]);

    end();
    expect(host.listening()).toEqual([]);
    listen();
    const [ready, ended] = ['GLOBAL_LISTENERS_READY', 'GLOBAL_LISTENERS_ENDED'];
    expect(host.heard).toEqual([ready, ended, ready]);
  });

  it('end all subscriptions when the host refuses one, and can start again', () => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const { on } = host.ipc;
    // Refuses a single channel, so subscriptions made before it have to be undone as well.
    host.ipc.on = (channel, listener) => {
      if (channel === 'MAIN_REQUEST_SHOW') throw new Error(`Unauthorized IPC on channel: ${channel}`);
      return on(channel, listener);
    };
    listen();
    expect(host.listening()).toEqual([]);
    host.ipc.on = on;
    listen();
    // One message in total shows that the failed start did not report itself as ready.
    expect(host.heard).toEqual(['GLOBAL_LISTENERS_READY']);
  });

  it('keep the preferences that are missing in a snapshot', () => {
    listen();
    host.emit('preferences:updated', { analyticsEnabled: false, closeBehavior: 'tray' });
    // This snapshot lacks `closeBehavior`, so `tray` has to survive from the previous one.
    // `autoUpdatesEnabled` was in neither and keeps its initial value.
    host.emit('preferences:updated', { analyticsEnabled: false, language: 'es' });
    expect(preferences.getState()).toMatchObject({
      analyticsEnabled: false,
      autoUpdatesEnabled: true,
      closeBehavior: 'tray',
      language: 'es',
    });
  });
});

it('server events update the stores', async () => {
  // Imported after the reset in `beforeEach`, so these are the same store instances that the
  // listeners update.
  const [{ useServerListStore }, { useServerPropertiesStore }, { useServerStatusStore }] = await Promise.all([
    import('../stores/useServerListStore'),
    import('../stores/useServerPropertiesStore'),
    import('../stores/useServerStatusStore'),
  ]);
  listen();
  host.emit('server-list-updated', [{ id: 'a', name: 'Alpha' }]);
  expect(useServerListStore.getState().servers).toEqual([{ id: 'a', name: 'Alpha' }]);

  const live = { serverId: 'a', status: 'online', onlinePlayers: ['Mara'], reachability: { java: true } };
  host.emit('server-status-store-update', live);
  // The id is the key in the map and is not repeated in the entry.
  const { serverId, ...entry } = live;
  expect(useServerStatusStore.getState().statuses.get(serverId)).toEqual(entry);
  // A status replaces the previous entry instead of merging with it: `reachability` disappears and
  // the missing player list becomes empty.
  host.emit('server-status-store-update', { serverId, status: 'offline' });
  expect(useServerStatusStore.getState().statuses.get(serverId)).toEqual({
    status: 'offline',
    onlinePlayers: [],
  });

  const propertiesOf = (id: string) => useServerPropertiesStore.getState().byServer.get(id);
  for (const id of ['a', 'b']) {
    host.emit('SERVER_PROPERTIES_UPDATED', { serverId: id, properties: { 'max-players': 50 } });
  }
  // Server `a` is no longer in the list, so its properties are dropped, while those of `b` stay.
  host.emit('server-list-updated', [{ id: 'b', name: 'Beta' }]);
  expect([propertiesOf('a'), propertiesOf('b')]).toEqual([undefined, { 'max-players': 50 }]);
  // `NONE` arrives in place of an array and leaves no servers, so the properties of `b` go too.
  host.emit('server-list-updated', 'NONE');
  expect(propertiesOf('b')).toBeUndefined();
});

describe('the request to show the window', () => {
  const agreed = () => host.heard.filter((channel) => channel === 'RENDERER_OK_TO_SHOW').length;

  it('is answered once when the window is ready, and for each request afterwards', async () => {
    // Runs the callback in a later task, so the answer is not yet there when `markRendererReady`
    // returns. The checks below therefore wait for it.
    vi.stubGlobal('requestAnimationFrame', (draw: () => void) => setTimeout(draw));
    listen();
    host.emit('MAIN_REQUEST_SHOW');
    // Two requests before the window is ready lead to a single answer.
    host.emit('MAIN_REQUEST_SHOW');
    expect(agreed()).toBe(0);
    markRendererReady();
    await vi.waitFor(() => expect(agreed()).toBe(1));
    host.emit('MAIN_REQUEST_SHOW');
    await vi.waitFor(() => expect(agreed()).toBe(2));
  });

  it('is not answered before the host has sent it', () => {
    markRendererReady();
    expect(agreed()).toBe(0);
  });
});
