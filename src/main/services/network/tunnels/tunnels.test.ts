import { randomUUID } from 'node:crypto';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { writeServicesFile } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { freePort, type SandboxAccount } from '../../../../../sandbox/stand-ins/tunnel-accounts';
import { tunnelService } from '../../../../../sandbox/stand-ins/tunnel-service';
import type { ServerRuntime } from '../../servers/list';

vi.setConfig({ testTimeout: 30_000 });

const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-tunnels-'));
const service = tunnelService();
const probes = connectivity();
let tunnels: typeof import('.');
let api: typeof import('../tunnel-service');
let list: typeof import('../../servers/list');
let account: SandboxAccount;

beforeAll(async () => {
  await Promise.all([service.start(), probes.start()]);
  writeServicesFile([service, probes], join(folder, 'services.json'));
  vi.stubEnv('VEZORIVARIVE_SERVICES', join(folder, 'services.json'));
  process.argv.push(`--user-data=${join(folder, 'user-data')}`);
  tunnels = await import('.');
  api = await import('../tunnel-service');
  list = await import('../../servers/list');
  tunnels.registerTunnelHandlers();
});
beforeEach(async () => {
  service.behave();
  service.wishes.refusals = {};
  service.wishes.pollsUntilReady = 1;
  await link('premium');
  await list.changeServerList(() => []);
});
afterAll(async () => {
  await Promise.all([service.stop(), probes.stop()]);
  rmSync(folder, { recursive: true, force: true });
});

async function link(plan: 'free' | 'premium') {
  const key = service.issueKey(plan);
  account = service.account(key);
  account.hasConnected = true;
  api.playitApiService.setAgentKey(key);
  tunnels.setAgentId(account.agentId);
  await tunnels.fetchAgentData();
}

const java = { tunnelType: 'minecraft-java', localPort: 25600, serverName: 'Lärm' } as const;
const created = async (wanted: Parameters<typeof tunnels.createAndPollForTunnelDetails>[0]) => {
  const answer = await tunnels.createAndPollForTunnelDetails(wanted);
  if (!answer.success) throw new Error(answer.message);
  return answer.data.tunnelId;
};
/** A tunnel that there was before. */
async function present(name = 'old'): Promise<string> {
  const { localPort, tunnelType: kind } = java;
  const id = randomUUID();
  const place = { region: 'global', port: await freePort(), pollsLeft: 0, netherNetToken: null };
  account.tunnels.push({ id, name, kind, portType: 'tcp', localPort, enabled: true, ...place });
  await tunnels.fetchAgentData();
  return id;
}
const addServer = (id: string, fields: Partial<StoredServer> = {}) =>
  list.upsertServerInList({ id, name: id, serverType: 'vanilla', ...fields });
const linksOf = async (id: string) => (await list.getServerRecord(id))?.tunnels;
const atService = (tunnelId: string) => account.tunnels.find(({ id }) => id === tunnelId);

it('a new tunnel has its address, and leads to the server that it is named after', async () => {
  const tunnelId = await created(java);
  expect(atService(tunnelId)).toMatchObject({ name: 'Lrm - Java', localPort: 25600, enabled: true });
  expect(tunnels.getTunnelInfo(tunnelId)).toMatchObject({
    status: 'enabled',
    ipv4: '127.0.0.1',
    domain: expect.any(String),
  });
  const raw = await created({ tunnelType: 'raw-tcp-udp', localPort: 4000 });
  expect(atService(raw)).toMatchObject({ name: 'Raw TCP+UDP', localPort: 4000 });
  const bedrock = await created({ tunnelType: 'nethernet', localPort: 19132, region: 'europe' });
  expect(tunnels.getTunnelInfo(bedrock)).toMatchObject({
    region: 'europe',
    nethernetToken: expect.any(String),
  });
});

it('a tunnel whose acceptance nobody heard of is found again, not made twice', async () => {
  service.behave({ route: 'POST /tunnels/create', times: 1, cutAfter: 5 });
  const tunnelId = await created(java);
  expect(account.tunnels.map(({ id }) => id)).toEqual([tunnelId]);
  // Whoever wants a second one of the same kind gets it.
  expect(await created(java)).not.toBe(tunnelId);
});

it('what fails leaves no tunnel behind', async () => {
  service.wishes.refusals = { '/tunnels/update': 'Odd' };
  expect(
    await tunnels.createAndPollForTunnelDetails({ tunnelType: 'raw-tcp', localPort: 4000 }),
  ).toMatchObject({
    success: false,
    message: expect.stringMatching(/^Tunnel creation failed: /),
  });
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));

  const cancelled = new AbortController();
  service.wishes.pollsUntilReady = 50;
  const waiting = tunnels.createAndPollForTunnelDetails({ ...java, signal: cancelled.signal });
  await vi.waitFor(() => expect(account.tunnels).toHaveLength(1));
  cancelled.abort();
  expect(await waiting).toMatchObject({ success: false });
  await vi.waitFor(() => expect(account.tunnels).toEqual([]));
});

it('a refresh keeps what has changed since it was asked for, and knows no tunnels of another account', async () => {
  const tunnelId = await present();
  service.requests.length = 0;
  service.behave({ route: 'POST /v1/tunnels/list', delayMs: 200, times: 1 });
  const refresh = tunnels.fetchAgentData();
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toBe('/v1/tunnels/list'));
  tunnels.upsertTunnel({ tunnelId, status: 'disabled' });
  tunnels.upsertTunnel({ tunnelId: 'new', localPort: 1 });
  await refresh;
  expect(tunnels.getTunnelInfo(tunnelId)?.status).toBe('disabled');
  expect(tunnels.getTunnelInfo('new')?.localPort).toBe(1);

  service.requests.length = 0;
  service.behave({ route: 'POST /v1/tunnels/list', delayMs: 200, times: 1 });
  const late = tunnels.fetchAgentData();
  await vi.waitFor(() => expect(service.requests.at(-1)?.path).toBe('/v1/tunnels/list'));
  tunnels.setAgentId(null);
  await late;
  expect(tunnels.tunnelsSnapshot().tunnels).toEqual([]);
});

it('a server keeps its tunnel until the service has deleted it', async () => {
  const tunnelId = await present();
  await addServer('one', { tunnels: [{ tunnelId, mainJava: true }] });
  service.wishes.refusals = { '/tunnels/delete': 'RequiresVerifiedAccount' };
  await expect(tunnels.deleteTunnel(tunnelId)).rejects.toThrow('RequiresVerifiedAccount');
  expect(await linksOf('one')).toHaveLength(1);

  service.wishes.refusals = {};
  account.tunnels.length = 0; // on the service's site
  await tunnels.deleteTunnel(tunnelId);
  expect(await linksOf('one')).toEqual([]);
  expect(tunnels.getTunnelInfo(tunnelId)).toBeUndefined();
});

it('a refused switch is not shown as done, and a port can change without switching anything on or off', async () => {
  const tunnelId = await present();
  service.wishes.refusals = { '/tunnels/enable': 'RequiresVerifiedAccount' };
  await expect(tunnels.switchTunnel(tunnelId, false)).rejects.toThrow();
  expect(tunnels.getTunnelInfo(tunnelId)?.status).toBe('enabled');

  tunnels.setTunnelsAuthoritative([]); // as if it had not been listed yet
  await tunnels.updateTunnelPort(tunnelId, 25700);
  expect(atService(tunnelId)).toMatchObject({ enabled: true, localPort: 25700 });
  await expect(tunnels.updateTunnelPort(tunnelId, 70_000)).rejects.toThrow('Invalid port number');
});

it('tunnels are open exactly while their server runs, and belong to the one that runs with them', async () => {
  const tunnelId = await present();
  await tunnels.switchTunnel(tunnelId, false);
  const shared = { tunnels: [{ tunnelId, mainJava: true }] };
  await addServer('one', shared);
  await addServer('copy', shared);
  await tunnels.openTunnels('one');
  expect(atService(tunnelId)).toMatchObject({ enabled: true, localPort: 25565 });
  await expect(tunnels.openTunnels('copy')).rejects.toThrow('one is running with this tunnel');
  await tunnels.closeTunnels('copy');
  expect(atService(tunnelId)?.enabled).toBe(true);
  // A restart: the last wish wins, however long the first takes.
  service.behave({ route: 'POST /tunnels/enable', delayMs: 200, times: 1 });
  await Promise.all([tunnels.closeTunnels('one'), tunnels.openTunnels('one')]);
  expect(atService(tunnelId)?.enabled).toBe(true);
  await tunnels.closeTunnels('one');
  expect(atService(tunnelId)?.enabled).toBe(false);
});

it('a removed server takes its tunnels along, except those that a copy of it has', async () => {
  const [own, shared] = [await present(), await present('shared')];
  list.registerServerListHandlers({
    isServerActive: () => false,
    stopWatchersAsync: async () => {},
  } as Partial<ServerRuntime> as ServerRuntime);
  await addServer('one', { tunnels: [{ tunnelId: own }, { tunnelId: shared }] });
  await addServer('copy', { tunnels: [{ tunnelId: shared }] });
  expect(await list.removeServerByIdMain('one')).toEqual({ success: true });
  await vi.waitFor(() => expect(account.tunnels.map(({ id }) => id)).toEqual([shared]));
});

it('what an earlier run has left open is closed, but no tunnel that belongs to none of the servers', async () => {
  const [left, own] = [await present(), await present('mine')];
  await addServer('one', { tunnels: [{ tunnelId: left, mainJava: true }] });
  await tunnels.closeStrayTunnels();
  expect([atService(left)?.enabled, atService(own)?.enabled]).toEqual([false, true]);
});

const { signal } = new AbortController();
const geyser = { type: 'mod', source: 'modrinth', id: 'g', name: 'Geyser', fileName: 'geyser.jar' };

it('a new server gets its tunnels, also where the account has none for Bedrock players', async () => {
  await addServer('one', { serverType: 'fabric', required_mods: [geyser], bedrockPort: 19140 });
  expect(await tunnels.provideTunnels('one', { port: 25610 }, signal)).toEqual({ missing: undefined });
  expect(account.tunnels.map(({ kind, localPort }) => [kind, localPort])).toEqual([
    ['minecraft-java', 25610],
    ['nethernet', 19140],
  ]);
  const [first, second] = account.tunnels.map(({ id }) => id);
  expect(await linksOf('one')).toEqual([
    { tunnelId: first, mainJava: true, mainBedrock: false },
    { tunnelId: second, mainJava: false, mainBedrock: true },
  ]);
  await vi.waitFor(async () =>
    expect((await list.getServerRecord('one'))?.server_url).toMatch(/^tunnel-.+\.localhost:\d+$/),
  );

  await link('free');
  await addServer('two', { serverType: 'fabric', required_mods: [geyser] });
  const { missing } = await tunnels.provideTunnels('two', { port: 25611 }, signal);
  expect(api.classifyPlayitError(missing).failure.code).toBe('tunnelsNeedPremium');
  expect(await linksOf('two')).toMatchObject([{ mainJava: true }]);
  await tunnels.provideTunnels('two', { port: 25611 }, signal); // another try
  expect(account.tunnels).toHaveLength(1);
});

it('a picked tunnel changes its server, and stays with it when the new one gets none', async () => {
  const picked = await present();
  await addServer('former', { tunnels: [{ tunnelId: picked, mainJava: true }] });
  await addServer('next', { serverType: 'fabric' });
  const wanted = { port: 25620, selection: { javaTunnelId: picked, bedrockTunnelId: 'gone' } };
  service.wishes.refusals = { '/tunnels/update': 'Odd' };
  await expect(tunnels.provideTunnels('next', wanted, signal)).rejects.toThrow();
  service.wishes.refusals = {};
  expect(await linksOf('former')).toHaveLength(1);
  await vi.waitFor(() => expect(atService(picked)?.localPort).toBe(25600));

  await tunnels.provideTunnels('next', { port: 25620, selection: picked }, signal);
  expect([await linksOf('former'), await linksOf('next')]).toMatchObject([[], [{ tunnelId: picked }]]);
  expect(atService(picked)?.localPort).toBe(25620);
});
