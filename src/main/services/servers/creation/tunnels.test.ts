import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { freePort } from '../../../../../sandbox/free-port';
import { writeServicesFile } from '../../../../../sandbox/services-file';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import { stageCreations } from './testing/stage';

vi.setConfig({ testTimeout: 60_000 });

const service = tunnelService();
const key = service.issueKey('free');
const account = service.account(key);
let stage: Awaited<ReturnType<typeof stageCreations>>;

beforeAll(async () => {
  await service.start();
  stage = await stageCreations();
  writeServicesFile([...Object.values(stage.outside), service], join(stage.folder, 'services.json'));
  const { playitApiService } = await import('../../network/tunnel-service');
  const { setAgentId } = await import('../../network/tunnels');
  account.hasConnected = true;
  playitApiService.setAgentKey(key);
  setAgentId(account.agentId);
});
afterAll(async () => {
  await stage.leave();
  await service.stop();
});

it('a new server that gets no tunnel plays all the same, and gets it at another try', async () => {
  service.wishes.refusals = { '/tunnels/create': 'AccountPortLimitReached' };
  const request = stage.request('late');
  const created = await stage.create(request);
  expect(created).toMatchObject({
    success: true,
    value: { tunnelFailure: { code: 'tunnelLimitReached' } },
  });
  expect(await stage.retryTunnels(request)).toMatchObject({ success: false });
  const goOn = (serverId: string) => stage.ask('wizard-continue-without-tunnel', { serverId });
  expect(await goOn('late')).toEqual({ success: true, value: { serverId: 'late' } });
  expect(await goOn('nobody')).toMatchObject({ success: false });

  service.wishes.refusals = {};
  expect(await stage.retryTunnels(request)).toEqual({ success: true });
  const localPort = created.success && created.value.alignedListenPort;
  expect(account.tunnels).toMatchObject([{ name: 'late - Java', localPort, enabled: true }]);
  const { tunnels } = (await stage.list.getServerRecord('late')) ?? {};
  expect(tunnels).toMatchObject([{ tunnelId: account.tunnels[0]?.id, mainJava: true }]);
});

it('a creation that is cancelled while it waits for its tunnel leaves the server, and no tunnel', async () => {
  account.tunnels.length = 0;
  service.wishes.pollsUntilReady = 50;
  const creation = stage.create(stage.request('left'));
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1), { timeout: 40_000 });
  await stage.cancel('left');
  expect(await creation).toMatchObject({ success: true });
  expect(await stage.list.getServerRecord('left')).toMatchObject({ tunnels: [] });
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));
});

it('a Bedrock server asks for no tunnel, which it could not use', async () => {
  const bedrock = { serverType: 'bedrock', selectedMinecraftVersion: undefined } as const;
  const created = await stage.create(stage.request('phones', bedrock));
  expect(created).toMatchObject({ success: true, value: { tunnelFailure: undefined } });
  const layout = stage.updatesOf('phones').find((update) => update.kind === 'layout');
  expect(layout).toMatchObject({ steps: [{ code: 'preparingFiles' }, { code: 'startingMinecraft' }] });
});

it('the folder of a server is filled on its own, and a creation begins anew there', async () => {
  const request = stage.request('twice', { enableTunnelProvisioning: false });
  expect(await stage.ask('server-prepare-files', request)).toMatchObject({ success: true });
  expect(await stage.traces('twice')).toEqual(['folder', 'note', 'process']);
  expect(await stage.ask('server-start', { serverId: 'twice' })).toMatchObject({ success: false });

  expect(await stage.create(request)).toMatchObject({ success: true });
  await stage.runtime.stopExistingServer('twice');
  // The usual one may be taken while the game loads.
  const folder = { id: 'twice', serverPath: request.config.serverDirectory };
  await stage.properties.updateServerProperties(folder, { 'server-port': await freePort() });
  const started = { success: true, value: { message: 'Server started' } };
  expect(await stage.ask('server-start', { serverId: 'twice' })).toEqual(started);
});
