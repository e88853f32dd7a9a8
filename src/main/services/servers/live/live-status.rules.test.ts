/*
 * Checks how partial status updates add up, and who hears about them. The table folds updates
 * through mergeLiveStatus alone, without the cache. The other tests go through the cache, with a
 * fake window and with listeners and a handler that throw on purpose.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import type { ToPage } from '#shared/types/core/bridge-protocol';
import type { ShellWindow } from '../../../shell';
import { setBroadcastRendererWindow } from '../../app/broadcast';
import {
  addStatusListener,
  getCachedServerStatus,
  type LiveStatusUpdate,
  mergeLiveStatus,
  onPlayerListUpdate,
  setCachedServerStatus,
  setOnServerEmptiedHandler,
} from './live-status';

const up: LiveStatusUpdate = {
  serverId: 's',
  status: 'online',
  onlinePlayers: ['A', 'B'],
  reachability: { java: true },
};

it.each<[string, Partial<LiveStatusUpdate>[], object]>([
  ['players of an unknown server', [{ onlinePlayers: ['A'] }], { status: 'offline', onlinePlayers: ['A'] }],
  [
    'offline',
    [up, { status: 'offline' }],
    { status: 'offline', onlinePlayers: [], reachability: {}, ports: {} },
  ],
  [
    'offline, with players',
    [up, { status: 'offline', onlinePlayers: ['A'] }],
    { status: 'offline', onlinePlayers: ['A'], reachability: {}, ports: {} },
  ],
  [
    'a restart',
    [up, { status: 'stopping' }, { status: 'starting' }, { status: 'online' }],
    { status: 'online', onlinePlayers: [], reachability: {}, ports: {} },
  ],
  [
    'another version, from the next run on',
    [{ status: 'online', version: '1.21.10' }, { onlinePlayers: [] }, { status: 'stopping' }],
    { status: 'stopping', version: '1.21.10', onlinePlayers: [] },
  ],
  [
    'a player who came before the server was ready',
    [{ status: 'starting' }, { onlinePlayers: ['A'] }, { status: 'starting' }, { status: 'online' }],
    { status: 'online', onlinePlayers: ['A'], reachability: {}, ports: {} },
  ],
  [
    'protocol by protocol',
    [up, { reachability: { bedrock: false } }],
    { ...up, reachability: { java: true, bedrock: false } },
  ],
  ['a check that runs again', [up, { reachability: { java: undefined } }], { ...up, reachability: {} }],
])('merges status updates: %s', (_case, updates, expected) => {
  // Folds the updates from undefined, as for a server without a status. In "a restart", "stopping"
  // keeps A and B, "starting" after "stopping" begins a new run and empties players, reachability
  // and ports, and "online" leaves them empty.
  const merged = updates.reduce<ReturnType<typeof mergeLiveStatus> | undefined>(
    (previous, update) => mergeLiveStatus(previous, { serverId: 's', ...update }),
    undefined,
  );
  // toEqual treats undefined fields as missing, so the rows can leave out fields such as version,
  // and `java: undefined` equals an empty reachability.
  expect(merged).toEqual({ serverId: 's', ...expected });
});

/**
 * The status cache outlives each test, so the task id serves as a server id that no other test
 * here has used.
 */
let serverId = '';
beforeEach((context) => {
  serverId = context.task.id;
  vi.spyOn(console, 'error').mockImplementation(() => {});
});

it('notifies the window and all listeners, even if one fails or unsubscribes', () => {
  const posted: ToPage[] = [];
  setBroadcastRendererWindow({ destroyed: false, post: (said) => void posted.push(said) } as ShellWindow);
  const heard: string[] = [];
  // Unsubscribes during its own call and then throws. The second listener must still hear that
  // update, and "first" must not be heard again for the next one.
  const removeFirst = addStatusListener(() => {
    heard.push('first');
    removeFirst();
    throw new Error('no');
  });
  const removeSecond = addStatusListener(({ status }) => void heard.push(status));
  // The server has no status yet, so reporting players makes it "online".
  onPlayerListUpdate(serverId, ['A']);
  setCachedServerStatus({ serverId, status: 'stopping' });
  removeSecond();
  setBroadcastRendererWindow(undefined);
  expect(heard).toEqual(['first', 'online', 'stopping']);
  expect(posted).toMatchObject([
    { channel: 'server-status-store-update', args: [{ serverId, status: 'online', onlinePlayers: ['A'] }] },
    { args: [getCachedServerStatus(serverId)] },
  ]);
});

it('reports when the last player leaves a running server', () => {
  const heard: unknown[] = [];
  setOnServerEmptiedHandler((id) => {
    heard.push(id);
    throw new Error('no');
  });
  // Only the step from ['A'] to [] calls the handler: the second [] equals the cached list and
  // returns early. The handler runs synchronously up to its first await, so `heard` can be checked
  // without waiting.
  for (const players of [['A', 'B'], ['A', 'C'], ['A'], [], []]) onPlayerListUpdate(serverId, players);
  onPlayerListUpdate(serverId, ['A']);
  // Going offline also drops the count from 1 to 0, but the status is then not "online", so the
  // handler stays silent.
  setCachedServerStatus({ serverId, status: 'offline' });
  expect(heard).toEqual([serverId]);
});
