import { beforeEach, expect, it, vi } from 'vitest';
import { setCloseBehavior, setLanguage, setLastSeenVersion } from './preference-setters';

const invoke = vi.fn();
const stored = new Map<string, string>();

beforeEach(() => {
  invoke.mockReset().mockResolvedValue(true);
  stored.clear();
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  vi.stubGlobal('localStorage', { setItem: (key: string, value: string) => stored.set(key, value) });
});

it('passes a refusal on, so that the screen can tell it', async () => {
  invoke.mockRejectedValue(new Error('disk full'));
  await expect(setCloseBehavior('tray')).rejects.toThrow('disk full');
});

it('keeps language and last seen version in the window and at the host, and lives without either', async () => {
  await setLanguage('es');
  await setLastSeenVersion('1.2.0');
  expect(Object.fromEntries(stored)).toEqual({ language: 'es', lastSeenVersion: '1.2.0' });
  expect(invoke.mock.calls).toEqual([
    ['user-preferences:set', 'language', 'es'],
    ['save-last-seen-version', '1.2.0'],
  ]);

  vi.stubGlobal('localStorage', undefined);
  invoke.mockImplementation(() => {
    throw new Error('Unauthorized');
  });
  await expect(Promise.all([setLanguage('en'), setLastSeenVersion('1.3.0')])).resolves.toBeDefined();
  expect(invoke).toHaveBeenCalledTimes(4);
});
