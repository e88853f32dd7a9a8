/*
 * Follows the LAN address through a change of network, with a mocked host call, an event target in
 * place of the window's events and fake timers that skip the settling time.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { followLanIPv4, useLanIPv4Store } from './useLanIPv4Store';

afterEach(() => {
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

it('updates the address when the network changes', async () => {
  vi.useFakeTimers();
  const page = new EventTarget();
  const invoke = vi.fn<(channel: string) => Promise<string | null>>();
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  vi.stubGlobal('removeEventListener', page.removeEventListener.bind(page));
  const address = async () => {
    // Waits for every host call so far, so that the state is read after the answers have arrived.
    await Promise.allSettled(invoke.mock.results.map(({ value }) => value));
    return useLanIPv4Store.getState().address;
  };

  expect(await address()).toBeUndefined();
  invoke.mockResolvedValue(null);
  const end = followLanIPv4();
  expect(await address()).toBeNull();
  page.dispatchEvent(new Event('online'));
  expect(await address()).toBeNull();
  invoke.mockResolvedValue('192.168.1.7'); // the new network's route appears a moment later
  vi.runAllTimers();
  expect(await address()).toBe('192.168.1.7');
  invoke.mockResolvedValue('10.0.0.7');
  page.dispatchEvent(new Event('focus'));
  expect(await address()).toBe('10.0.0.7');
  end();
  page.dispatchEvent(new Event('offline'));
  vi.runAllTimers();
  // The four calls are the start, "online", its delayed repeat and "focus". Ending cancels the
  // repeat after "focus" and removes the listeners, so "offline" adds none.
  expect(invoke).toHaveBeenCalledTimes(4);
});
