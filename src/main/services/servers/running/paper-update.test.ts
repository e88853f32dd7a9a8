import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { paper } from '../../../../../sandbox/stand-ins/paper';
import { setUpServers } from './testing/setup';

vi.setConfig({ testTimeout: 60_000 });

const maker = paper();
let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers(maker, connectivity());
});
beforeEach(() => maker.behave());
afterAll(() => setup.leave());

const update = (id: string) => setup.page.ask('update-paper-build-to-latest', id);
const buildOf = async (id: string) => (await setup.list.getServerRecord(id))?.paperBuild;
const jarOf = (id: string) => readFileSync(join(setup.folder, id, 'server.jar'));

it('updates a server to the newest build, and keeps jar and record when the download fails', async () => {
  await setup.addServer('paper', { serverType: 'paper', version: '1.21.4', paperBuild: 230 });
  const before = jarOf('paper');

  // Only the route of the jars refuses, so the newest build is still found and the failure comes
  // from the download itself.
  maker.behave({ refuse: 404, route: 'GET /v1/objects/:name' });
  expect(await update('paper')).toMatchObject({ success: false, error: expect.stringMatching(/404/) });
  expect([await buildOf('paper'), jarOf('paper').equals(before)]).toEqual([230, true]);

  maker.behave();
  expect(await update('paper')).toEqual({ success: true, newBuild: 232, alreadyLatest: false });
  expect([await buildOf('paper'), jarOf('paper').equals(before)]).toEqual([232, false]);
  // Record and folder both have build 232 now, so `updatePaper` returns before it fetches a jar.
  expect(await update('paper')).toEqual({ success: true, newBuild: 232, alreadyLatest: true });
});

it('stops a running server only when the new build is downloaded, and starts it again', async () => {
  await setup.addServer('busy', { serverType: 'paper', version: '1.21.4', paperBuild: 230 });
  expect(await setup.runtime.startExistingServer('busy')).toMatchObject({ success: true });
  const before = jarOf('busy');
  const statuses = () => setup.page.statuses('busy');

  maker.behave({ refuse: 404, route: 'GET /v1/objects/:name' });
  expect(await update('busy')).toMatchObject({ success: false, error: expect.stringMatching(/404/) });
  maker.behave();
  const server = await setup.list.findServer('busy');
  await setup.list.withFolderBackupLock(server, async () =>
    expect(await update('busy')).toMatchObject({ failure: { code: 'serverBeingBackedUp' } }),
  );
  // Both failures came before `withServerStopped`, so the game has only the two statuses of its
  // start.
  expect(statuses()).toEqual(['starting', 'online']);

  const downloads = () => maker.requests.filter(({ path }) => path.startsWith('/v1/objects/')).length;
  const earlier = downloads();
  // Chosen in the settings, the newest build would arrive only at the next start.
  await setup.list.updateServerInList('busy', { paperBuild: 232 });
  // The record already says 232, but `hasBuild` looks at the jar in the folder, so the update
  // still runs. `SingleFlight` joins both requests by server id, which is why neither is told
  // `alreadyLatest`. The expected 0 downloads show that the jar was fetched before this point.
  const answers = await Promise.all([update('busy'), update('busy')]); // as after a reload of the page
  expect(answers).toEqual(Array(2).fill({ success: true, newBuild: 232, alreadyLatest: false }));
  expect([await buildOf('busy'), jarOf('busy').equals(before), downloads() - earlier]).toEqual([
    232,
    false,
    0,
  ]);
  // The answers may arrive before the restart is reported. The fifth status is the new `starting`,
  // after `starting`, `online`, `stopping` and `offline`.
  await setup.page.until(() => statuses().length === 5);
  expect(statuses().slice(2)).toEqual(['stopping', 'offline', 'starting']);
});

// The first text of a row is both the test's title and the server's id. A row without a record
// adds no server and asks with an empty id.
it.each<readonly [string, Partial<StoredServer> | undefined, string]>([
  ['no server', undefined, 'Server ID is required'],
  ['a server of another type', { serverType: 'vanilla', version: '1.21.4' }, 'Server is not a Paper server'],
  ['a server without a version', { serverType: 'paper' }, 'Paper version not set for server'],
  [
    'a version that Paper was never made for',
    { serverType: 'paper', version: '1.21.2' },
    'No Paper builds found for version 1.21.2',
  ],
])('returns the reason why %s cannot be updated', async (id, server, error) => {
  if (server) await setup.addServer(id, server);
  expect(await update(server ? id : '')).toMatchObject({ success: false, error });
});
