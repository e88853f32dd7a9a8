/*
 * Follows one server from start to stop and watches what the outside world sees of it: the
 * reachability in its status, the open ports of the router and the requests to the cloud. The
 * setup signs Mara in and fills the tables before the cache is initialized, because the cache
 * belongs to her user id. The game then runs behind a tunnel that is entered by hand, and after
 * the stop each trace of it has to disappear.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { backend } from '../../../sandbox/stand-ins/backend';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { router } from '../../../sandbox/stand-ins/router';
import { setUpServers } from '../services/servers/running/testing/setup';

// The test computer may have no network.
vi.mock('../services/app/system-info/lan-address', () => ({ getLanIpv4: async () => '192.168.1.7' }));

const [home, cloud, probes] = [router(), backend(), connectivity()];
let setup: Awaited<ReturnType<typeof setUpServers>>;

beforeAll(async () => {
  setup = await setUpServers(home, cloud, probes);
  const { backendClient } = await import('../services/online/backend');
  const client = await backendClient();
  const credentials = { email: 'mara@example.org', password: 'secret' };
  const id = (await client?.auth.signInWithPassword(credentials))?.data.user?.id ?? '';
  // The rows must exist before the cache starts, so that it finds the user and her friend.
  cloud.tables['users'] = [{ id, username: 'Mara' }];
  cloud.tables['friends'] = [{ requester_user: id, receiver_user: 'ilja' }];
  await (await import('../services/online/mirror')).initializeSupabaseCache(id);
});
afterAll(() => setup.leave());

it('a server is reachable for friends, and reports its reachability, only while it runs', async () => {
  const { upsertTunnel, serverPortOf } = await import('../services/network/tunnels');
  const tunnels = [{ tunnelId: 'way', mainJava: true }];
  await setup.addServer('cove', { tunnels, supabaseLocalServerId: 'cloud-cove' });
  expect(await setup.runtime.startExistingServer('cove')).toMatchObject({ success: true });
  const server = await setup.list.getServerRecord('cove');
  if (!server) throw new Error('The server is gone');
  const port = serverPortOf(server);
  const tunnelType = 'minecraft-java';
  const address = { ipv4: '127.0.0.1', portStart: port, localPort: port };
  // The tunnel leads back to this computer, with the same port on both sides, so a probe of its
  // address meets the running game.
  upsertTunnel({ tunnelId: 'way', status: 'enabled', tunnelType, ...address });

  const reachability = () => setup.runtime.getCachedServerStatus('cove')?.reachability;
  // The probe and the router work in the background after the start, so both results are polled.
  await vi.waitFor(() => expect(reachability()).toMatchObject({ java: true }), 15_000);
  await vi.waitFor(() => expect([...home.state.open.keys()]).toEqual([`TCP ${port}`]), 15_000);

  await setup.runtime.stopExistingServer('cove', { waitForFullState: true });
  // The status must be empty as soon as the stop returns, while the router and the cloud may take
  // a few seconds more.
  expect(reachability()).toEqual({});
  await vi.waitFor(() => expect(home.state.open.size).toBe(0), 5000);
  await vi.waitFor(() => expect(cloud.requests.map(({ method }) => method)).toContain('DELETE'), 5000);
}, 60_000);
