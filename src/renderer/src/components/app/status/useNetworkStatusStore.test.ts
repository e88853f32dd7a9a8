/*
 * Starts followNetwork against a stubbed window and navigator, and checks which trouble the store
 * then reports.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { followNetwork, selectNetworkTrouble, useNetworkStatusStore } from './useNetworkStatusStore';

afterEach(() => vi.unstubAllGlobals());

it.each([
  [false, 'offline'],
  [true, undefined],
])('checks the network at the start only when offline: onLine %s shows %s', async (onLine, shown) => {
  const diagnoseNetwork = vi.fn(async () => ({ state: 'offline' }));
  vi.stubGlobal('window', { hostBridge: { diagnoseNetwork, ipc: { on: () => () => {} } } });
  vi.stubGlobal('navigator', { onLine });
  vi.stubGlobal('addEventListener', () => {});
  vi.stubGlobal('removeEventListener', () => {});
  // The store is shared by both rows, so the result of the first must be cleared.
  useNetworkStatusStore.setState({ currentStatus: null });
  const end = followNetwork();
  // Two microtask turns let the stubbed diagnosis resolve and reach the store.
  await Promise.resolve();
  await Promise.resolve();
  expect(selectNetworkTrouble(useNetworkStatusStore.getState())?.state).toBe(shown);
  end();
});
