/*
 * Tests how backup-work turns answers of the host into toasts, marks in the store and return
 * values. Each test replaces window.hostBridge with a stub that has just the call it needs. The
 * first table sends a restore through onRestoreUpdated, the second checks the result of restore,
 * and the third checks which backup problems stop a risky change.
 */
import { toast } from 'sonner';
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { RestoreState } from '#shared/types/contract/servers/backups';
import type { BackupInfo } from '#shared/types/control/backups';
import type { ServerRecord } from '#shared/types/server-record';
import { textsReady } from '../../../../locales/i18n';
import { backUpBefore, isRestoringServer, onRestoreUpdated, restore } from './backup-work';

// Vitest waits for the returned value. The first table compares translated texts, so they must be
// loaded before.
beforeAll(() => textsReady);
beforeEach(() => {
  // Timers take the place of animation frames, so code that asks for a frame also runs where no
  // browser provides one.
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
});
afterEach(() => {
  // Removes the stubbed window and puts the real toast methods back, so the next row starts with
  // its own stub and spy.
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const damaged = { code: 'backupDamaged', values: { file: 'a.zip' } } as const;
const cancelled = { code: 'restoreCancelled', values: {} } as const;
const newer = {
  code: 'restoredWorldIsNewer',
  values: { server: 'a', version: '1.21.1', playedWith: '1.21.11' },
} as const;
const isOff = { code: 'restoredServerIsOff', values: { server: 'a', file: 'a.zip' } } as const;
const started = { success: true } as const;

// A row holds the fields that differ from the base state in the test, then the toast method, the
// title, a pattern for the description and the label of the button, if there is one. In the last
// row isRestored stays false and the code is 'restoreCancelled', so showRestoreEnd picks
// toast.info and joins the text of the failure with the advice to start manually.
it.each<[string, Partial<RestoreState>, 'success' | 'info' | 'warning' | 'error', string, RegExp, string?]>([
  ['a restored server', { isRestored: true }, 'success', 'Backup restored', /^a\.zip$/],
  [
    'one that runs again',
    { isRestored: true, start: started },
    'success',
    'Server started',
    / now running\.$/,
  ],
  [
    'one whose game is too old for the world',
    { isRestored: true, start: { success: false, error: '', failure: newer } },
    'warning',
    'Backup restored',
    /last played with Minecraft 1\.21\.11, and a has 1\.21\.1\./,
    'Start anyway',
  ],
  [
    'one that was left off',
    { isRestored: true, failure: isOff },
    'warning',
    'Backup restored',
    /ended before/,
    'Start',
  ],
  [
    'a damaged backup',
    { failure: damaged },
    'error',
    'Backup restoration failed',
    /as it was\. Choose another backup\.$/,
  ],
  [
    'a damaged backup, with the server running again',
    { failure: damaged, start: started },
    'error',
    'Backup restoration failed',
    / Your Minecraft server is now running\.$/,
  ],
  [
    'a cancelled restore, after which the server does not start',
    { failure: cancelled, start: { success: false, error: 'no' } },
    'info',
    'Restore cancelled',
    / Please start manually\.$/,
  ],
])('shows how a restore ended: %s', (_case, end, kind, title, description, action) => {
  // The stub must return a promise, because onRestoreUpdated attaches a catch to the result.
  const invoke = vi.fn(async () => ({ success: true }));
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  const showToast = vi.spyOn(toast, kind);
  const state = {
    restoreId: 'r',
    serverId: 's',
    backupPath: '/backups/a.zip',
    wasRunning: false,
    isRestored: false,
  };
  // The first message marks the server in the store and the second removes the mark. The store
  // outlives a single test, so a mark left on 's' would make restore return false at once in the
  // next table.
  onRestoreUpdated({ ...state, stage: 'restoring' });
  expect(isRestoringServer('s')).toBe(true);
  onRestoreUpdated({ ...state, ...end, stage: 'ended' });
  expect(isRestoringServer('s')).toBe(false);
  expect(invoke).toHaveBeenCalledWith('restore-shown', 'r');
  // The id is the one the loading toast had, so the final toast replaces it instead of appearing
  // beside it.
  expect(showToast).toHaveBeenLastCalledWith(
    title,
    expect.objectContaining({ id: 'restore r', description: expect.stringMatching(description) }),
  );
  // In a row without a label the expected value is undefined, which checks that the toast offers
  // no button.
  expect(showToast.mock.lastCall?.[1]?.action).toEqual(action && expect.objectContaining({ label: action }));
});

// restore does not reject in these cases. It reads the code of the failure and turns
// 'restoreCancelled' into true and 'backupDamaged' into false.
it.each([
  ['is done', async () => ({}), true],
  ['was cancelled', () => Promise.reject(Object.assign(new Error(), { failure: cancelled })), true],
  ['has failed', () => Promise.reject(Object.assign(new Error(), { failure: damaged })), false],
])('the dialog closes when a restore %s', async (_case, restoreBackup, expected) => {
  vi.stubGlobal('window', { hostBridge: { restoreBackup } });
  expect(await restore({ id: 's' } as ServerRecord, { path: '/a.zip' } as BackupInfo, false)).toBe(expected);
});

// The first two codes are in the UNSOUND list, so backUpBefore throws and the change must not go
// on. The other two are not in it, and the promise resolves.
it.each([
  ['worldNotInBackup', false],
  ['worldSavedMeanwhile', false],
  ['filesNotInBackup', true],
  ['backupFolderShared', true],
])('a risky change follows a backup with the problem %s: %s', async (code, goesOn) => {
  // The host answers with JSON text. There is no 'skipped' key in it, so backUpBefore goes on to
  // look at the problem.
  const createBackup = async () => JSON.stringify({ path: '', size: '', problem: { code, values: {} } });
  vi.stubGlobal('window', { hostBridge: { createBackup } });
  const made = backUpBefore({ id: 's', name: 's' } as ServerRecord).then(
    () => true,
    () => false,
  );
  expect(await made).toBe(goesOn);
});
