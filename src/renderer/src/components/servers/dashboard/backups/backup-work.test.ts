import { toast } from 'sonner';
import { afterEach, beforeAll, expect, it, vi } from 'vitest';
import type { BackupInfo } from '#shared/types/control/backups';
import type { ServerRecord } from '#shared/types/server-record';
import { textsReady } from '../../../../locales/i18n';
import { useServerStatusStore } from '../../../../stores/useServerStatusStore';
import { cancelRestore, restore } from './backup-work';

beforeAll(() => textsReady);
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

it.each([
  [
    'online',
    true,
    ['check-path-exists', 'stop-existing-server', 'start-existing-server'],
    / Your Minecraft server is now running\.$/,
  ],
  [
    'online',
    false,
    ['check-path-exists', 'stop-existing-server', 'start-existing-server'],
    / Please start manually\.$/,
  ],
  ['offline', true, ['check-path-exists'], /cut off$/],
] as const)(
  'after a failed restore, a server that was %s returns to that state (starts: %s)',
  async (...row) => {
    const [status, starts, expected, description] = row;
    const id = `${status} ${starts}`;
    const asked: string[] = [];
    const invoke = async (channel: string) => {
      asked.push(channel);
      return { success: starts || channel !== 'start-existing-server', error: 'no', exists: true };
    };
    const restoreBackup = () => Promise.reject(new Error('The archive is cut off'));
    vi.stubGlobal('requestAnimationFrame', setTimeout);
    vi.stubGlobal('cancelAnimationFrame', clearTimeout);
    vi.stubGlobal('window', { hostBridge: { ipc: { invoke }, restoreBackup } });
    useServerStatusStore.setState({ statuses: new Map([[id, { status }]]) } as never);
    const error = vi.spyOn(toast, 'error');
    const onRestored = vi.fn();
    await restore({ id } as ServerRecord, { path: '/a.zip', name: 'a' } as BackupInfo, false, onRestored);
    expect(asked).toEqual(expected);
    expect(onRestored).not.toHaveBeenCalled();
    expect(error).toHaveBeenLastCalledWith('Backup restoration failed', {
      id: `restore ${id}`,
      description: expect.stringMatching(description),
    });
  },
);

it('a server with a restored world that is too new starts only when the user confirms', async () => {
  const asked: string[] = [];
  const invoke = async (channel: string) => {
    asked.push(channel);
    return { success: true, exists: true };
  };
  const values = { server: 'a', version: '1.21.1', playedWith: '1.21.11' };
  const restoreBackup = async () => ({ question: { code: 'restoredWorldIsNewer', values } });
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke }, restoreBackup } });
  useServerStatusStore.setState({ statuses: new Map([['newer', { status: 'online' }]]) } as never);
  const warning = vi.spyOn(toast, 'warning');
  const backup = { path: '/a.zip', name: 'a' } as BackupInfo;
  await restore({ id: 'newer' } as ServerRecord, backup, false, () => {});
  expect(asked).toEqual(['check-path-exists', 'stop-existing-server']);
  const { description, action } = warning.mock.lastCall?.[1] ?? {};
  expect(description).toMatch(/last played with Minecraft 1\.21\.11, and a has 1\.21\.1\./);
  (action as unknown as { onClick: () => void }).onClick();
  await expect
    .poll(() => asked)
    .toEqual(['check-path-exists', 'stop-existing-server', 'start-existing-server']);
});

it('a restore cancelled while the server stops never begins, and the server starts again', async () => {
  const asked: string[] = [];
  const restoreBackup = vi.fn();
  const invoke = async (channel: string) => {
    asked.push(channel);
    if (channel === 'stop-existing-server') await cancelRestore('regretted');
    return { success: true, exists: true };
  };
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke }, restoreBackup } });
  useServerStatusStore.setState({ statuses: new Map([['regretted', { status: 'online' }]]) } as never);
  const onEnd = vi.fn();
  await restore(
    { id: 'regretted' } as ServerRecord,
    { path: '/a.zip', name: 'a' } as BackupInfo,
    false,
    onEnd,
  );
  expect(restoreBackup).not.toHaveBeenCalled();
  expect(asked).toEqual([
    'check-path-exists',
    'stop-existing-server',
    'cancel-restore',
    'start-existing-server',
  ]);
  expect(onEnd).toHaveBeenCalled();
});

it('a missing backup does not stop the server', async () => {
  const asked: string[] = [];
  const invoke = async (channel: string) => {
    asked.push(channel);
    return { exists: false };
  };
  vi.stubGlobal('requestAnimationFrame', setTimeout);
  vi.stubGlobal('cancelAnimationFrame', clearTimeout);
  vi.stubGlobal('window', { hostBridge: { ipc: { invoke } } });
  useServerStatusStore.setState({ statuses: new Map([['played', { status: 'online' }]]) } as never);
  const error = vi.spyOn(toast, 'error');
  const backup = { path: '/moved/a.zip', name: 'a' } as BackupInfo;
  await restore({ id: 'played' } as ServerRecord, backup, false, () => {});
  expect(asked).toEqual(['check-path-exists']);
  expect(error.mock.lastCall?.[1]).toMatchObject({ description: 'Backup file not found: /moved/a.zip' });
});
