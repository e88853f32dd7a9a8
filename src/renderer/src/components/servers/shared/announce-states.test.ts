import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { BackupInfo } from '#shared/types/control/backups';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { useAnnouncements } from '../../../lib/announce';
import { textsReady } from '../../../locales/i18n';
import { useServerListStore } from '../../../stores/useServerListStore';
import { useServerStatusStore } from '../../../stores/useServerStatusStore';
import { restore } from '../dashboard/backups/backup-work';
import { announceServerStates } from './announce-states';

beforeAll(() => textsReady);
afterEach(() => vi.unstubAllGlobals());

it('announces the states of a server, except during a restore, whose toasts tell them', async () => {
  const server = { id: 'cove', name: 'Cove' } as ServerRecord;
  const show = (status: ServerStatus) =>
    useServerStatusStore.setState({ statuses: new Map([['cove', { status }]]) } as never);
  const invoke = async (channel: string) => {
    if (channel === 'stop-existing-server') show('offline');
    if (channel === 'start-existing-server') show('online');
    return { success: true, exists: true };
  };
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke }, restoreBackup: async () => ({}) } });
  useServerListStore.setState({ servers: [server] });
  const stop = announceServerStates();
  show('online');
  await restore(server, { path: '/a.zip', name: 'a' } as BackupInfo, false, () => {});
  show('offline');
  stop();
  expect(useAnnouncements.getState().map(({ text }) => text)).toEqual(['Cove: online', 'Cove: offline']);
});
