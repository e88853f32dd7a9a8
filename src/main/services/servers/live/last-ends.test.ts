import { expect, it, onTestFinished, vi } from 'vitest';
import { setUpHost } from '../../../testing/host';

it('restores how a server ended, with its last console lines, in the next run of the application', async () => {
  onTestFinished((await setUpHost()).leave);
  const open = async () => {
    vi.resetModules();
    return { list: await import('../list'), live: await import('.') };
  };
  const lastEnd = { how: 'crashed', at: 7, failure: { code: 'startCancelled', values: {} } } as const;
  const first = await open();
  await first.list.upsertServerInList({ id: 's', name: 's' });
  first.live.addLogLineToCache('s', 'java.lang.Error');
  await first.live.saveServerEnd('s', lastEnd);
  await first.live.saveServerEnd('never listed', lastEnd);

  const { live } = await open();
  live.initializeAllStatusesOffline([{ id: 's' }, { id: 'never listed' }]);
  await vi.waitFor(() =>
    expect(live.getCachedServerStatus('s')).toMatchObject({ status: 'offline', lastEnd }),
  );
  expect(live.getLogCacheForServer('s')).toEqual(['java.lang.Error']);
  expect(live.getCachedServerStatus('never listed')?.lastEnd).toBeUndefined();
});
