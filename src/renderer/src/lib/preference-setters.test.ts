/*
 * Checks that a preference setter passes on the host's refusal, while setting the language never
 * rejects. Both run against a mocked bridge and a local storage kept in a map.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { setCloseBehavior, setLanguage } from './preference-setters';

const invoke = vi.fn();
const stored = new Map<string, string>();

beforeEach(() => {
  // The reset also removes the failing behaviour that a test gave the mock.
  invoke.mockReset().mockResolvedValue(true);
  stored.clear();
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  vi.stubGlobal('localStorage', { setItem: (key: string, value: string) => stored.set(key, value) });
});

it('rejects when the host refuses the value, so that the screen can show why', async () => {
  invoke.mockRejectedValue(new Error('disk full'));
  await expect(setCloseBehavior('tray')).rejects.toThrow('disk full');
});

it('stores the language in the window and the host, and ignores failures of either', async () => {
  await setLanguage('es');
  expect(stored.get('language')).toBe('es');
  expect(invoke).toHaveBeenCalledWith('user-preferences:set', 'language', 'es');

  // Both halves fail now: writing to the missing storage throws, and the host call throws at once
  // instead of returning a rejected promise.
  vi.stubGlobal('localStorage', undefined);
  invoke.mockImplementation(() => {
    throw new Error('Unauthorized');
  });
  await expect(setLanguage('en')).resolves.toBeUndefined();
});
