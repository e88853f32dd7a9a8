/*
 * Drives the real status store through a start, a restore and a stop, and compares the texts that
 * reach the announcements. The browser functions and the host bridge are replaced by stubs, which
 * are removed after the test.
 */
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { useAnnouncements } from '../../../lib/announce';
import { textsReady } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { onRestoreUpdated } from '../dashboard/backups/backup-work';
import { announceServerStates } from './announce-states';

beforeAll(() => textsReady);
afterEach(() => vi.unstubAllGlobals());

it('announces the states of a server, except during a restore, whose toasts tell them', () => {
  const server = { id: 'cove', name: 'Cove' } as ServerRecord;
  const show = (status: ServerStatus) =>
    useServerStatusStore.setState({ statuses: new Map([['cove', { status }]]) } as never);
  // A timer takes the place of the animation frame, so no rendering browser is needed.
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke: async () => ({ success: true }) } } });
  // The announcement takes the server's name from this store; a server missing there would not be
  // announced.
  useServerListStore.setState({ servers: [server] });
  const stop = announceServerStates();
  show('online');
  const restore = { restoreId: 'r', serverId: 'cove', backupPath: '/a.zip', wasRunning: true } as const;
  onRestoreUpdated({ ...restore, stage: 'stopping', isRestored: false });
  // This change and the next fall between the restore's first and last stage, so neither may
  // appear in the result.
  show('offline');
  show('online');
  onRestoreUpdated({ ...restore, stage: 'ended', isRestored: true, start: { success: true } });
  show('offline');
  stop();
  // Of four status changes, only the first and the last remain.
  expect(useAnnouncements.getState().map(({ text }) => text)).toEqual(['Cove: online', 'Cove: offline']);
});
