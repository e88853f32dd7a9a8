/*
 * Follows the tunnels of new servers through failure, retry and cancelling, against a simulated
 * tunnel service. The tests change `service.settings` to make it refuse or delay, and read
 * `account.tunnels` to see what it holds. All tests share one setup and one account, so settings
 * and tunnels carry over from one test to the next; separate server ids keep the servers apart.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { freePort } from '../../../../../sandbox/free-port';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { setUpCreations } from './testing/setup';

vi.setConfig({ testTimeout: 60_000 });

const service = tunnelService();
const key = service.issueKey('free');
const account = service.account(key);
let setup: Awaited<ReturnType<typeof setUpCreations>>;

beforeAll(async () => {
  setup = await setUpCreations(service);
  // Imported only after `setUpCreations`, which resets the modules. An import at the top of the
  // file would set the key on another instance than the one the host uses.
  const { playitApiService } = await import('../../network/tunnel-service');
  const { setAgentId } = await import('../../network/tunnels');
  account.hasConnected = true;
  playitApiService.setAgentKey(key);
  setAgentId(account.agentId);
});
afterAll(() => setup.leave());

it('a new server runs without a tunnel after a failure, and gets one with a retry', async () => {
  service.settings.refusals = { '/tunnels/create': 'AccountPortLimitReached' };
  const request = setup.request('late');
  const created = await setup.create(request);
  // The creation still succeeds, because `createTunnels` catches the refusal and only stores it as
  // `tunnelFailure`.
  expect(created).toMatchObject({
    success: true,
    value: { tunnelFailure: { code: 'tunnelLimitReached' } },
  });
  const { length } = setup.updates();
  setup.creation.broadcastCreations(); // a reloaded page must not report the failure again
  expect(setup.updates()).toHaveLength(length);
  // The service still refuses, so the retry fails and the reason stays in the record until the
  // user goes on without a tunnel.
  expect(await setup.retryTunnels(request)).toMatchObject({ success: false });
  const goOn = (serverId: string) => setup.ask('wizard-continue-without-tunnel', { serverId });
  const missing = async () => (await setup.list.getServerRecord('late'))?.missingTunnels?.reason.code;
  expect(await missing()).toBe('tunnelLimitReached');
  expect(await goOn('late')).toEqual({ success: true, value: { serverId: 'late' } });
  expect(await missing()).toBeUndefined();
  expect(await goOn('nobody')).toMatchObject({ success: false });

  // The retry works although the user has already gone on without a tunnel and the record no
  // longer names a missing one.
  service.settings.refusals = {};
  expect(await setup.retryTunnels(request)).toEqual({ success: true });
  // The check of `success` is for the types. The tunnel must lead to the port that the creation
  // reported.
  const localPort = created.success && created.value.alignedListenPort;
  expect(account.tunnels).toMatchObject([{ name: 'late - Java', localPort, enabled: true }]);
  const { tunnels } = (await setup.list.getServerRecord('late')) ?? {};
  expect(tunnels).toMatchObject([{ tunnelId: account.tunnels[0]?.id, mainJava: true }]);
});

it('cancelling while the tunnel is created keeps the server without a tunnel', async () => {
  // Empties the array in place, because the service holds the same one. The tunnel of the first
  // test would otherwise satisfy the wait below at once.
  account.tunnels.length = 0;
  // Keeps the tunnel unready for many polls, so that the cancelling arrives while the creation
  // still waits for it.
  service.settings.pollsUntilReady = 50;
  // Not awaited yet, since the test has to act in the middle of the creation.
  const creation = setup.create(setup.request('left'));
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1), { timeout: 40_000 });
  const record = () => setup.list.getServerRecord('left');
  // If the application ended now, its next run would offer to create the tunnel.
  expect(await record()).toMatchObject({ missingTunnels: { reason: { code: 'tunnelsUnfinished' } } });
  await setup.cancel('left');
  // The server was already running, so cancelling ends only the work on the tunnel.
  expect(await creation).toMatchObject({ success: true });
  expect(await record()).toMatchObject({ tunnels: [] });
  expect(await record()).not.toHaveProperty('missingTunnels');
  // The tunnel may disappear from the account a little after the creation has answered.
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));
});

it('does not create a tunnel for a Bedrock server, which cannot use one', async () => {
  const bedrock = { serverType: 'bedrock', selectedMinecraftVersion: undefined } as const;
  const created = await setup.create(setup.request('phones', bedrock));
  expect(created).toMatchObject({ success: true, value: { tunnelFailure: undefined } });
  const layout = setup.updatesOf('phones').find((update) => update.kind === 'layout');
  // `toMatchObject` also compares the length of arrays, so a further step for the tunnel would
  // fail the test.
  expect(layout).toMatchObject({ steps: [{ code: 'preparingFiles' }, { code: 'startingMinecraft' }] });
});

it('a request can prepare only the folder, and a later one creates the server in it', async () => {
  const request = setup.request('twice', { enableTunnelProvisioning: false });
  expect(await setup.ask('server-prepare-files', request)).toMatchObject({ success: true });
  // There is no `record` yet, which is why the start below is refused. The note marks the folder
  // as unfinished, and a process already works in it.
  expect(await setup.traces('twice')).toEqual(['folder', 'note', 'process']);
  expect(await setup.ask('server-start', { serverId: 'twice' })).toMatchObject({ success: false });

  // The same request finds its own folder from before and must not be refused because of it.
  expect(await setup.create(request)).toMatchObject({ success: true });
  await setup.runtime.stopExistingServer('twice');
  // Another program may take the default port while the game loads.
  const folder = { id: 'twice', serverPath: request.config.serverDirectory };
  await setup.properties.updateServerProperties(folder, { 'server-port': await freePort() });
  const started = { success: true, value: { message: 'Server started' } };
  expect(await setup.ask('server-start', { serverId: 'twice' })).toEqual(started);
});
