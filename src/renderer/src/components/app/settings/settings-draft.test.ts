/*
 * Tests the two functions of the settings draft that work without React: picking out the real
 * changes, and saving them one by one. The host is replaced by a stub that records each call.
 */
import { beforeAll, expect, it, vi } from 'vitest';
import { textsReady } from '../../../locales/i18n';
import { type AppSettings, changesOf, saveChanges } from './settings-draft';

const STORED: AppSettings = {
  ...{ theme: 'quorl', defaultServerDirectory: '/srv', closeBehavior: undefined, analyticsEnabled: true },
  ...{ discordPresenceEnabled: true, discordShowServers: true, discordShowSiteLink: true },
  ...{ updateChannel: 'latest', openOnStartup: false, autoUpdatesEnabled: true },
};

// Texts that are still loading when the tests end would fail the run.
beforeAll(() => textsReady);

it('counts only values that differ from the stored ones as changes', () => {
  // `openOnStartup` and `theme` equal the stored values and drop out, while `closeBehavior`
  // differs from undefined and stays.
  expect(changesOf({ closeBehavior: 'tray', openOnStartup: false, theme: 'quorl' }, STORED)).toEqual({
    closeBehavior: 'tray',
  });
});

it('saves in a fixed order, and stops at the first failure', async () => {
  const asked: unknown[] = [];
  const invoke = async (channel: string, value: unknown) => {
    asked.push([channel, value]);
    if (channel === 'save-update-channel') throw new Error('disk full');
  };
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  const setTheme = vi.fn();
  // Deliberately not in saving order: the savers, not these keys, set the sequence.
  const changes = {
    openOnStartup: true,
    updateChannel: 'beta',
    closeBehavior: 'quit',
    theme: 'dark',
  } as const;
  await expect(saveChanges(changes, setTheme)).rejects.toThrow('disk full');
  expect(setTheme).toHaveBeenCalledWith('dark');
  // The theme goes to `setTheme` and not to the host. `openOnStartup` comes after the failing
  // channel, so it is never asked for.
  expect(asked).toEqual([
    ['save-close-behavior', 'quit'],
    ['save-update-channel', 'beta'],
  ]);
});
