/*
 * Checks how the stores change their state: which records keep their identity, which updates
 * notify subscribers, what survives a reload and who carries out a navigation. The stores live at
 * module level, so most tests reset the module registry and import them anew. A map takes the
 * place of localStorage and keeps its content across such reloads within one test.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';
import type { ServerRecord } from '#shared/types/server-record';

const stored = new Map<string, string>();

const server = (id: string, more: Partial<ServerRecord> = {}): ServerRecord => ({
  id,
  name: id,
  isModpack: false,
  hasCustomStartScript: false,
  vezorivariveContentEnabled: false,
  ...more,
});

/** A new copy, as each message of the host is. */
const sent = <Data>(data: Data): Data => structuredClone(data);

/**
 * All three stores are imported after the same reset, so the pin store reads the very server list
 * that a test fills. Calling this again within a test acts like reopening the window: state in
 * memory is gone, and only the map remains.
 */
async function freshStores() {
  vi.resetModules();
  const [{ useServerListStore }, { useServerStatusStore }, { usePinnedServersStore }] = await Promise.all([
    import('./useServerListStore'),
    import('./useServerStatusStore'),
    import('./usePinnedServersStore'),
  ]);
  return { list: useServerListStore, live: useServerStatusStore, pins: usePinnedServersStore };
}

beforeEach(() => {
  stored.clear();
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
  });
});

describe('the server list', () => {
  it('distinguishes an empty list from one that has not arrived', async () => {
    const { list } = await freshStores();
    expect(list.getState()).toMatchObject({ servers: [], serverListMarker: null });
    list.getState().setServers('NONE');
    expect(list.getState()).toMatchObject({ servers: [], serverListMarker: 'NONE' });
    list.getState().setServers([server('a')]);
    expect(list.getState()).toMatchObject({ servers: [{ id: 'a' }], serverListMarker: null });
  });

  it('replaces only changed records', async () => {
    const { list } = await freshStores();
    const servers = [
      server('a', { jvmArgs: ['-Xss4M'], tunnels: [{ tunnelId: 't' }] }),
      server('b'),
      server('c'),
    ];
    list.getState().setServers(sent(servers));
    const [a, b, c] = list.getState().servers;

    // Record a is unchanged, b gains a motd, and the order is reversed. As every record arrives as
    // a new copy, the checks with toBe pass only if the store compares contents and reuses its old
    // objects by id, not by position.
    list
      .getState()
      .setServers(sent([...servers.slice(0, 1), server('b', { motd: 'Hi' }), server('c')]).reverse());
    const next = list.getState().servers;
    expect(next.map(({ id }) => id)).toEqual(['c', 'b', 'a']);
    expect(next[2]).toBe(a);
    expect(next[0]).toBe(c);
    expect(next[1]).not.toBe(b);

    // The stored b still has its motd here. A comparison that looked only at the keys of the new
    // record would find no difference and keep the old text.
    list.getState().setServers(sent([server('b')]));
    expect(list.getState().servers[0], 'a value that is gone is a change').toEqual(server('b'));
  });
});

describe('the live status', () => {
  it('merges an update into the entry of its server', async () => {
    const { live } = await freshStores();
    const { updateStatus } = live.getState();
    // The first update for an unknown server creates its entry with the status "offline", and the
    // repeated name is dropped.
    updateStatus('a', { onlinePlayers: ['Mara', 'Juno', 'Mara'] });
    expect(live.getState().statuses.get('a')).toEqual({ status: 'offline', onlinePlayers: ['Mara', 'Juno'] });

    updateStatus('a', { status: 'online', reachability: { java: true } });
    updateStatus('a', { onlinePlayers: [] });
    expect(live.getState().statuses.get('a')).toMatchObject({
      status: 'online',
      reachability: { java: true },
    });
    // A key that is present with the value undefined clears the field, whereas the update before
    // it lacked the key and left reachability as it was.
    updateStatus('a', { reachability: undefined });
    expect(live.getState().statuses.get('a')?.reachability).toBeUndefined();
  });

  it('does not notify without a change', async () => {
    const { live } = await freshStores();
    const { updateStatus } = live.getState();
    updateStatus('a', { status: 'online', onlinePlayers: ['Mara'] });
    updateStatus('b', { status: 'offline' });
    const before = live.getState();
    const heard = vi.fn();
    live.subscribe(heard);
    // The copy has equal contents but a new array, so comparing references would notify the
    // subscriber here.
    updateStatus('a', sent({ status: 'online', onlinePlayers: ['Mara'] }));
    expect(heard).not.toHaveBeenCalled();
    updateStatus('b', { status: 'starting' });
    expect(live.getState().statuses.get('a')).toBe(before.statuses.get('a'));
  });
});

describe('pinned servers', () => {
  it('are limited to four and are stored', async () => {
    const { pins } = await freshStores();
    const { togglePin, isPinned } = pins.getState();
    // The fifth pin is refused with false. Removing b also returns true, which makes room for e at
    // the end: a, c, d, e.
    expect(['a', 'b', 'c', 'd', 'e'].map(togglePin)).toEqual([true, true, true, true, false]);
    expect(togglePin('b')).toBe(true);
    expect(togglePin('e')).toBe(true);
    expect(isPinned('b')).toBe(false);
    expect((await freshStores()).pins.getState().pinnedServerIds).toEqual(['a', 'c', 'd', 'e']);
  });

  it('do not count towards the limit when they are deleted', async () => {
    const { pins, list } = await freshStores();
    for (const id of ['a', 'b', 'c', 'd']) pins.getState().togglePin(id);
    // With b and c missing from the list, only a and d count, so e fits although four pins are
    // stored. The same step drops the two stale pins.
    list.getState().setServers(['a', 'd', 'e'].map((id) => server(id)));
    expect(pins.getState().togglePin('e')).toBe(true);
    expect(pins.getState().pinnedServerIds).toEqual(['a', 'd', 'e']);
  });

  it.each(['{"a":1}', 'a,b', '[1,null]'])('start empty when %s is stored', async (text) => {
    // Must be set before the import, because the store reads its pins when it is created. The
    // three texts fail differently: not an array, not JSON, and an array without strings.
    stored.set('vezorivarive-pinned-servers-v1', text);
    expect((await freshStores()).pins.getState().pinnedServerIds).toEqual([]);
  });
});

it('asks the dashboard before leaving it', async () => {
  const { navigateWithDashboardLeaveGuard, useUIStateStore } = await import('./useUIStateStore');
  const leave = vi.fn();
  await navigateWithDashboardLeaveGuard(leave);
  // A guard that resolves with false has nothing to ask, so the navigation still runs, as it did
  // without a guard. These are the two expected calls.
  useUIStateStore.getState().setDashboardLeaveGuard(async () => false);
  await navigateWithDashboardLeaveGuard(leave);
  expect(leave).toHaveBeenCalledTimes(2);

  // With true the guard takes over: it receives the callback and must call it itself, so the count
  // stays at two.
  const guard = vi.fn(async () => true);
  useUIStateStore.getState().setDashboardLeaveGuard(guard);
  await navigateWithDashboardLeaveGuard(leave);
  expect(leave, 'the guard leaves when the user has decided').toHaveBeenCalledTimes(2);
  expect(guard).toHaveBeenCalledWith(leave);
});

it('forgets the data of a tunnel account that is no longer linked', async () => {
  vi.resetModules();
  const { useTunnelsStore } = await import('./useTunnelsStore');
  const { setTunnels } = useTunnelsStore.getState();
  setTunnels([], { agentId: 'a', accountStatus: 'ready', tcpAlloc: { allowed: 4, claimed: 4 } });
  // The second meta replaces the first instead of being merged into it, otherwise agentId and
  // tcpAlloc would remain.
  setTunnels([], { accountStatus: 'unlinked' });
  expect(useTunnelsStore.getState().meta).toEqual({ accountStatus: 'unlinked' });
});
