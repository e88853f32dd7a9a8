import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { type AddressInfo, connect, createServer, type Server } from 'node:net';
import { networkInterfaces } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { backend } from '../../../../../sandbox/stand-ins/backend';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { router } from '../../../../../sandbox/stand-ins/router';
import { stun } from '../../../../../sandbox/stand-ins/stun';
import { setUpHost } from '../../../testing/host';

// The test computer may have no network connection.
vi.mock('../../app/system-info/lan-address', () => ({ getLanIpv4: async () => '192.168.1.7' }));

const SERVER = {
  id: 'cove',
  name: 'Cove',
  serverType: 'paper',
  supabaseLocalServerId: 'cloud-cove',
} as const;
let folder: string;
let home: ReturnType<typeof router>;
let cloud: ReturnType<typeof backend>;
let outside: ReturnType<typeof stun>;
let family: typeof import('.');
let game: Server;
let port: number;

/** Echoes received data in capitals. */
beforeAll(async () => {
  game = createServer((player) => {
    player.on('error', () => {}).on('data', (said) => player.write(said.toString().toUpperCase()));
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  await once(game.listen(0, '127.0.0.1'), 'listening');
  port = (game.address() as AddressInfo).port;
});
afterAll(() => game.close());

beforeEach(async () => {
  [home, cloud, outside] = [router(), backend(), stun()];
  const host = await setUpHost(home, cloud, outside, connectivity());
  folder = host.folder;
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const { upsertServerInList } = await import('../../servers/list');
  await upsertServerInList({ ...SERVER, serverPath: join(folder, 'cove') });
  // Imported after the host and the server list are ready. Tests that need a new start import it
  // again.
  family = await import('.');
  return host.leave;
});
afterEach(async () => {
  await family.closeExposures();
  vi.restoreAllMocks();
});

async function signIn(friends: readonly object[] = []): Promise<void> {
  const { backendClient } = await import('../../online/backend');
  const client = await backendClient();
  const { data } =
    (await client?.auth.signInWithPassword({ email: 'mara@example.org', password: '-' })) ?? {};
  const id = data?.user?.id ?? '';
  // The user's id is known only after the sign-in, and the tables must be filled before the cache
  // is loaded from them in the next step.
  Object.assign(cloud.tables, { users: [{ id, username: 'Mara' }], friends });
  await (await import('../../online/mirror')).initializeSupabaseCache(id);
}

/** The requests that changed the row for friends. */
const rows = () =>
  cloud.requests
    .filter(({ path }) => path.endsWith('/servers_p2p_info'))
    .map(({ method, query, body }) =>
      method === 'POST' ? JSON.parse(body.toString()) : `${method} ${query.get('id')}`,
    );

const FRIENDSHIP = { requester_user: 'mara', receiver_user: 'ilja' };

it("opens the router's port as soon as there is a friend, and closes it with the server", async () => {
  const expose = () => family.handleTunnelExposure(SERVER, port);
  family.followFriends();
  expect(await expose()).toEqual({ method: 'noop', reason: 'not-signed-in' });
  await signIn();
  expect(await expose()).toEqual({ method: 'noop', reason: 'no-friends' });
  expect(await family.handleTunnelExposure({ ...SERVER, serverType: 'quilt' }, port)).toMatchObject({
    reason: 'unsupported-server-type',
  });
  // None of the three refusals has sent a request to the router.
  expect(home.requests).toEqual([]);

  // The last call for this id had an unsupported type, so the supported server is registered again
  // before the friend arrives.
  await expose();
  const { updateTableCache } = await import('../../online/mirror');
  // Nothing here awaits the reaction to the new friend, so the test waits for the row to appear.
  updateTableCache('friends', 'INSERT', { new: FRIENDSHIP });
  await vi.waitFor(() => expect(rows()).toHaveLength(1), 5000);
  // The key is the protocol and the outside port, and the value is the computer and port that
  // receive the data.
  expect([...home.state.open]).toEqual([[`TCP ${port}`, `192.168.1.7:${port}`]]);
  expect(rows()).toMatchObject([
    { id: 'cloud-cove', port: String(port), ipv4: '198.51.100.4', ipv6: null, ICE_pwd: null },
  ]);

  await family.cleanupTunnelExposure(SERVER.id);
  expect(home.state.open.size).toBe(0);
  expect(rows().at(-1)).toBe('DELETE eq.cloud-cove');
});

it('offers a peer-to-peer connection when the router has no public address', async () => {
  await signIn([FRIENDSHIP]);
  home.state.publicAddress = '100.64.3.2';
  const exposure = await family.handleTunnelExposure(SERVER, port);
  expect(exposure).toMatchObject({
    method: 'fallback',
    offer: { ip: '203.0.113.9', ufrag: expect.any(String) },
  });
  expect(home.state.open.size).toBe(0);
  expect(rows()).toMatchObject([
    { port: String(port), ipv4: null, ICE_ip: '203.0.113.9', ICE_port: expect.any(String) },
  ]);
});

it('publishes a new public address, and reopens a port that the router has closed', async () => {
  await signIn([FRIENDSHIP]);
  await family.handleTunnelExposure(SERVER, port);
  // Acts like a router that has forgotten its open ports.
  home.state.open.clear();
  // One check with a failing router must not publish anything. The list of rows further down would
  // show it.
  home.behave({ refuse: 503 });
  await family.checkConnections();
  home.behave();
  home.state.publicAddress = '198.51.100.77';
  await family.checkConnections();
  expect(home.state.open.size).toBe(1);
  // Nothing has changed since the last check, so no third row may appear below.
  await family.checkConnections();
  expect(rows().map(({ ipv4 }) => ipv4)).toEqual(['198.51.100.4', '198.51.100.77']);

  home.state.publicAddress = '100.64.3.2';
  await family.checkConnections();
  await vi.waitFor(() => expect(rows().at(-1)).toMatchObject({ ipv4: null, ICE_ip: '203.0.113.9' }), 5000);
  // A port on a router without a public address is of no use, so it is closed when the peer offer
  // replaces it.
  expect(home.state.open.size).toBe(0);
  // Further checks must leave a working offer alone and not publish it again.
  const told = rows().length;
  await family.checkConnections();
  expect(rows()).toHaveLength(told);
});

it('offers another way when the router opens no ports any more, and closes the old one later', async () => {
  await signIn([FRIENDSHIP]);
  home.state.opensForEver = true;
  await family.handleTunnelExposure(SERVER, port);
  // Only the requests that control ports fail; the router itself can still be found.
  home.behave({ refuse: 500, route: 'POST /control' });
  for (let check = 1; check <= 3; check++) await family.checkConnections();
  await vi.waitFor(() => expect(rows().at(-1)).toMatchObject({ ipv4: null, ICE_ip: '203.0.113.9' }), 15_000);

  // The router still refuses, so this cannot close the port, which must be remembered for later.
  await family.cleanupTunnelExposure(SERVER.id);
  const published = rows().length;
  const { getSupabaseCache } = await import('../../online/mirror');
  const userId = getSupabaseCache().user?.id ?? '';
  await family.closeStaleConnections(userId);
  // The attempt failed with the router still refusing, and the port stays remembered. The next
  // call succeeds once the router answers normally.
  expect(home.state.open.size).toBe(1);
  home.behave();
  await family.closeStaleConnections(userId);
  expect(home.state.open.size).toBe(0);
  // With the log emptied, the last call shows that a closed port is forgotten: it sends the router
  // no request.
  home.requests.length = 0;
  await family.closeStaleConnections(userId);
  expect(home.requests).toEqual([]);
  // Another computer of the user may have published the world meanwhile.
  expect(rows()).toHaveLength(published);
});

it('closes at the next start what a crash has left open, even on routers without time limits', async () => {
  home.state.opensForEver = true;
  await signIn([FRIENDSHIP]);
  await family.handleTunnelExposure(SERVER, port);
  const { getSupabaseCache } = await import('../../online/mirror');
  const userId = getSupabaseCache().user?.id ?? '';
  home.state.open.set(`TCP ${port}`, `192.168.1.7:${port}`); // also when an earlier attempt ran into a time-out
  // The new modules know nothing of the exposure, as after a crash, so what they close must have
  // been stored outside their memory.
  vi.resetModules();
  const next = await import('.');
  // Another user's start leaves this port open. Only the user who opened it closes it.
  await next.closeStaleConnections('ilja');
  expect(home.state.open.size).toBe(1);
  await next.closeStaleConnections(userId);
  expect(home.state.open.size).toBe(0);
  expect(rows().at(-1)).toBe('DELETE eq.cloud-cove');
});

it("writes the public address into a Bedrock server's settings, and tells the owner what else is needed", async () => {
  const list = await import('../../servers/list');
  const { getCachedServerStatus, setCachedServerStatus } = await import('../../servers/live');
  const serverPath = join(folder, 'bedrock');
  const file = join(serverPath, 'server.properties');
  mkdirSync(serverPath);
  const own = { id: 'bedrock', name: 'Bedrock', serverType: 'bedrock', serverPath } as const;
  await list.upsertServerInList(own);
  // Acts out one start of the server and returns the written ports with the code of the advice.
  // With an argument the file is written anew, which also removes the remembered address; without
  // one, the file of the previous start stays.
  const start = async (ports?: string) => {
    if (ports) writeFileSync(file, `transport=nethernet\nserver-port=19140\nserver-udp-ports=${ports}`);
    const server = (await list.getServerRecord('bedrock')) ?? own;
    await family.writePublicAddress(server, new AbortController().signal);
    const { code } = getCachedServerStatus('bedrock')?.outside ?? {};
    return [/server-udp-ports=(.*)/.exec(readFileSync(file, 'utf8'))?.[1], code];
  };
  const range = '19140-19149';
  // The address is followed by the outside ports and then by the ports on this computer.
  const at = (address: string) => `${address}:${range}:${range}`;
  const [needsForwarding, isShared] = ['bedrockNeedsForwarding', 'bedrockAddressShared'];
  expect(await start(range)).toEqual([at('198.51.100.4'), needsForwarding]);
  home.state.publicAddress = '198.51.100.77';
  // The address in the file equals the one the application remembered, so it may be replaced.
  expect(await start()).toEqual([at('198.51.100.77'), needsForwarding]);
  const withOwnPorts = (address: string) => `${address}:30000-30009:${range}`;
  const edit = (ports: string) =>
    writeFileSync(file, readFileSync(file, 'utf8').replace(/(?<=server-udp-ports=).*/, ports));
  // The user's outside ports survive a new address, and the advice shows which ports lead where.
  edit(withOwnPorts('198.51.100.77'));
  home.state.publicAddress = '198.51.100.78';
  expect(await start()).toEqual([withOwnPorts('198.51.100.78'), needsForwarding]);
  expect(getCachedServerStatus('bedrock')?.outside?.values).toMatchObject({
    ports: `30000-30009 → ${range}`,
  });
  // This differs from the remembered address, so it counts as the user's own and stays, although
  // the router reports another.
  edit(at('192.0.2.1'));
  expect(await start()).toEqual([at('192.0.2.1'), needsForwarding]);
  // This is not a public address. The router was found but has none of its own, so the file keeps
  // the bare ports.
  home.state.publicAddress = '192.0.0.2';
  expect(await start(range)).toEqual([range, isShared]);
  // Two answers take 2200 ms and exceed the 2000 ms that the start allows. The router therefore
  // counts as not found, and the address seen from outside is used.
  home.behave({ delayMs: 1100 }); // the start does not wait for such a router
  expect(await start(range)).toEqual([at('203.0.113.9'), needsForwarding]);
  // The start has made the next check due at once. Its limit of 10 seconds is long enough to find
  // the slow router and to correct the advice.
  await family.checkConnections();
  expect(getCachedServerStatus('bedrock')?.outside?.code).toBe(isShared);
  home.behave({ refuse: 'connection' });
  expect(await start(range)).toEqual([at('203.0.113.9'), needsForwarding]);
  await outside.stop();
  // With neither source left, the address already in the file is kept and the advice is still
  // about forwarding. Without such an address, the next start can only report that it is unknown.
  expect(await start()).toEqual([at('203.0.113.9'), needsForwarding]);
  expect(await start(range)).toEqual([range, 'bedrockAddressUnknown']);

  // The running game does not read a new address. A Java server has other notices.
  const ofJava = { code: 'voiceChatNeedsRestart', values: {} } as const;
  await list.upsertServerInList({ ...own, id: 'java', serverType: 'paper' });
  setCachedServerStatus({ serverId: 'java', outside: ofJava });
  home.behave();
  home.state.publicAddress = '198.51.100.79';
  await family.checkConnections();
  const changed = { code: 'bedrockAddressChanged', values: { address: '198.51.100.79' } };
  // A check changes only the advice. The file gets the new address at the next start, as the last
  // line of the test shows.
  expect(getCachedServerStatus('bedrock')?.outside).toEqual(changed);
  expect(getCachedServerStatus('java')?.outside).toEqual(ofJava);
  expect(await start()).toEqual([at('198.51.100.79'), needsForwarding]);
});

it('leaves nothing open when the server ends before the router has answered', async () => {
  await signIn([FRIENDSHIP]);
  home.behave({ delayMs: 300, route: 'POST /control' });
  const exposure = family.handleTunnelExposure(SERVER, port);
  // Waits until the request to open the port has reached the router, so that the server ends
  // exactly between request and answer.
  await vi.waitFor(
    () => expect(home.requests.at(-1)?.headers['soapaction']).toContain('AddPortMapping'),
    5000,
  );
  const ended = family.cleanupTunnelExposure(SERVER.id);
  await expect(exposure).rejects.toThrow();
  await ended;
  // Longer than the router's delay of 300 ms, so a port opened by the late answer would be visible
  // here.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(home.state.open.size).toBe(0);
  expect(rows()).toEqual([]);
});

it('lets friends join over IPv6 until the relay is closed', async () => {
  const { openRelay } = await import('./ipv6-relay');
  // Fills in a public IPv6 address, so the test does not depend on the network of the computer it
  // runs on.
  const reached = {
    eth0: [
      {
        ...Object.values(networkInterfaces())[0]?.[0],
        address: '2001:db8::1',
        family: 'IPv6',
        internal: false,
      },
    ],
  };
  const relay = await openRelay(port, 0, reached as ReturnType<typeof networkInterfaces>);
  const friend = connect(relay.port, '::1');
  friend.write('hello');
  // The capitals prove that the data went through the relay to the game, which listens only on
  // IPv4, and back.
  expect(String((await once(friend, 'data'))[0])).toBe('HELLO');
  // Closing must end the existing connection as well as refuse new ones.
  relay.close();
  await once(friend, 'close');
  await expect(once(connect(relay.port, '::1'), 'connect')).rejects.toThrow('ECONNREFUSED');
});

it("forwards the game's data between two peers", async () => {
  const { setupRawBridge } = await import('./peer-offer');
  const { default: library } = await import('node-datachannel');
  // Without outside servers and bound to this computer, the peers need no network.
  const onThisComputer = { iceServers: [], bindAddress: '127.0.0.1' };
  const [here, there] = ['here', 'there'].map((name) => new library.PeerConnection(name, onThisComputer));
  if (!here || !there) throw new Error('There are no peers');
  // Passes descriptions and candidates straight from one peer to the other, in both directions, in
  // place of a signalling service.
  for (const [one, other] of [
    [here, there],
    [there, here],
  ] as const) {
    one.onLocalDescription((sdp, type) => other.setRemoteDescription(sdp, type));
    one.onLocalCandidate((candidate, mid) => other.addRemoteCandidate(candidate, mid));
  }
  // Must be set before the channel is created, since that starts the negotiation.
  here.onDataChannel((line) => setupRawBridge(line, port));
  const line = there.createDataChannel('game');
  const heard = new Promise((resolve) => line.onMessage((message) => resolve(String(message))));
  line.onOpen(() => {
    // The game would echo this byte too. As the first thing heard is HELLO, the bridge has not
    // passed it on.
    line.sendMessageBinary(Buffer.from([0]));
    line.sendMessageBinary(Buffer.from('hello'));
  });
  expect(await heard).toBe('HELLO');
  here.close();
  there.close();
});
