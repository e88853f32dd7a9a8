import { beforeEach, expect, it, vi } from 'vitest';
import { setCloseBehavior, setLanguage } from './preference-setters';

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

it('keeps the language in the window and at the host, and lives without either', async () => {
  await setLanguage('es');
  expect(stored.get('language')).toBe('es');
  expect(invoke).toHaveBeenCalledWith('user-preferences:set', 'language', 'es');

  vi.stubGlobal('localStorage', undefined);
  invoke.mockImplementation(() => {
    throw new Error('Unauthorized');
  });
  await expect(setLanguage('en')).resolves.toBeUndefined();
});
