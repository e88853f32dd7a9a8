import { expect, expectTypeOf, test } from 'vitest';
import type { PreferenceSnapshot } from '../preferences';
import { INVOKE_LIST, ON_LIST, REMOVE_ALL_LIST, SEND_LIST } from './bridge-lists';
import type { HostBridge } from './host-bridge';
import { IPC_CHANNELS } from './ipc-channels';

test('the channel table and the lists of the generic calls are complete, without duplicates', () => {
  const tables = {
    IPC_CHANNELS: Object.values(IPC_CHANNELS),
    INVOKE_LIST,
    ON_LIST,
    REMOVE_ALL_LIST,
    SEND_LIST,
  };
  const sizes = Object.entries(tables).map(([name, list]) => [name, list.length, new Set(list).size]);
  expect(sizes).toEqual([
    ['IPC_CHANNELS', 358, 358],
    ['INVOKE_LIST', 278, 278],
    ['ON_LIST', 73, 73],
    ['REMOVE_ALL_LIST', 33, 33],
    ['SEND_LIST', 23, 23],
  ]);
});

test('members and generic calls have the types of the contract', () => {
  expectTypeOf<HostBridge['getUserPreferences']>().toEqualTypeOf<() => Promise<PreferenceSnapshot>>();
  expectTypeOf<Parameters<HostBridge['setUserPreference']>>().toEqualTypeOf<[key: string, value: unknown]>();
  const wrongPayloads = (bridge: HostBridge) => {
    // @ts-expect-error -- takes a boolean
    bridge.saveAutoUpdatesEnabled('yes');
    // @ts-expect-error -- takes a boolean
    bridge.ipc.invoke('save-auto-updates-enabled', 'yes');
    // @ts-expect-error -- has a member of its own
    bridge.ipc.invoke('APP_IDLE_STATUS');
    // @ts-expect-error -- the host has no handler for this channel, so it has no types
    bridge.ipc.invoke('publicStatus.startPolling');
    // @ts-expect-error -- the host has no handler for this channel either
    bridge.pluginSearch('map');
    // @ts-expect-error -- gives the preferences
    bridge.ipc.on('preferences:updated', (text: string) => text);
    // @ts-expect-error -- takes a text
    bridge.ipc.send('log-toast-message', 1);
  };
  expect(wrongPayloads).toBeTypeOf('function');
});
