/*
 * Tests that a tunnel follows the server it belongs to, against a simulated tunnel service that
 * can refuse or delay its answers. The setup creates an account and one closed tunnel, which both
 * tests share. The second test also starts the server "open" that the first one added, so their
 * order matters. Whether the tunnel is open is checked in the account at the service, not in what
 * the application believes.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { freePort } from '../../../sandbox/free-port';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import type { SandboxAccount } from '../../../sandbox/stand-ins/tunnel-accounts';
import { tunnelService } from '../../../sandbox/stand-ins/tunnel-service';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 60_000 });

const [service, probes] = [tunnelService(), connectivity()];
let setup: Awaited<ReturnType<typeof setUpServers>>;
let tunnels: typeof import('../services/network/tunnels');
let account: SandboxAccount;
let tunnelId: string;

beforeAll(async () => {
  setup = await setUpServers(service, probes);
  tunnels = await import('../services/network/tunnels');
  const { playitApiService } = await import('../services/network/tunnel-service');
  const key = service.issueKey('free');
  account = service.account(key);
  account.hasConnected = true;
  playitApiService.setAgentKey(key);
  tunnels.setAgentId(account.agentId);
  const created = await tunnels.createAndPollForTunnelDetails({
    tunnelType: 'minecraft-java',
    localPort: 1,
  });
  if (!created.success) throw new Error(created.message);
  tunnelId = created.data.tunnelId;
  // Closed here so that an enabled tunnel in the first test comes from the start of its server.
  await tunnels.switchTunnel(tunnelId, false);
});
beforeEach(() => service.behave());
afterAll(() => setup.leave());

const portOf = (id: string) =>
  Number(/server-port=(\d+)/.exec(readFileSync(join(setup.folder, id, 'server.properties'), 'utf8'))?.[1]);

it('a tunnel is only open while its server runs, and never leads to another server', async () => {
  const { startExistingServer, stopExistingServer } = setup.runtime;
  const properties = { 'server-port': await freePort() };
  await setup.addServer('open', { tunnels: [{ tunnelId, mainJava: true }] }, { properties });
  expect(await startExistingServer('open')).toEqual({ success: true });
  // Read from the file after the start, because a start can move a server to another port.
  const port = portOf('open');
  await vi.waitFor(() => expect(account.tunnels).toMatchObject([{ enabled: true, localPort: port }]));

  // While the tunnel cannot be closed, no other server may use the port.
  service.behave({ refuse: 'connection' });
  // The stop completes, but the tunnel stays enabled at the service and still leads to this port.
  await stopExistingServer('open', { waitForFullState: true });
  await setup.addServer('stranger', {}, { properties: { 'server-port': port } });
  expect(await startExistingServer('stranger')).toMatchObject({ warnings: [{ code: 'portMoved' }] });
  expect(portOf('stranger')).not.toBe(port);
  service.behave();
  // The test makes no further call for the tunnel, so the application itself has to try the
  // closing again once the service answers.
  await vi.waitFor(() => expect(account.tunnels).toMatchObject([{ enabled: false }]), { timeout: 15_000 });
  await stopExistingServer('stranger', { waitForFullState: true });
});

it('an unavailable tunnel service delays neither start nor stop, and the tunnel opens later', async () => {
  const { startExistingServer, stopExistingServer, getLogCacheForServer } = setup.runtime;
  service.behave({ refuse: 503 });
  expect(await startExistingServer('open')).toEqual({ success: true });
  await vi.waitFor(() =>
    expect(getLogCacheForServer('open').join('\n')).toContain('Only players in your network can join'),
  );
  service.behave();
  await vi.waitFor(() => expect(account.tunnels).toMatchObject([{ enabled: true }]), { timeout: 15_000 });

  // Each answer now takes 11 s and the stop has to end within 10 s, so a stop that waited for even
  // one answer would fail.
  service.behave({ delayMs: 11_000 });
  const stopping = performance.now();
  await stopExistingServer('open', { waitForFullState: true });
  expect(performance.now() - stopping).toBeLessThan(10_000);
});
