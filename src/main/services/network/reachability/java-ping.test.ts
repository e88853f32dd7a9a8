/*
 * Checks that an unknown name and a refused connection give different answers, and that neither
 * leaves a listener behind.
 */
import { getEventListeners } from 'node:events';
import { expect, it } from 'vitest';
import { pingJavaHost } from './java-ping';

// Both pings share one signal, so a listener left by either would show up at the end.
it('does not report a server as closed when its name cannot be resolved, and removes its listener', async () => {
  const { signal } = new AbortController();
  expect(await pingJavaHost({ host: 'nowhere.invalid', port: 1 }, signal)).toBeUndefined();
  expect(await pingJavaHost({ host: '127.0.0.1', port: 1 }, signal)).toBe(false);
  expect(getEventListeners(signal, 'abort')).toEqual([]);
});
