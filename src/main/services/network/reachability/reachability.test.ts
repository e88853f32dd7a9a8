import { createSocket } from 'node:dgram';
import { once } from 'node:events';
import { createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { freePort } from '../../../../../sandbox/free-port';
import { analytics } from '../../../../../sandbox/stand-ins/analytics';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { nameServer } from '../../../../../sandbox/stand-ins/name-server';
import { serverStatus } from '../../../../../sandbox/stand-ins/server-status';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../../servers/running/testing/window';

const ID = 'cove';
let host: Awaited<ReturnType<typeof setUpHost>>;
let outside: ReturnType<typeof serverStatus>;
let events: ReturnType<typeof analytics>;
let names: ReturnType<typeof nameServer>;
let page: WatchingWindow;
let run: AbortController;
let start: () => void;
let setTunnel: (change: object) => void;
let agree: () => Promise<void>;
/**
 * Bound before the spy replaces the method, so the mock calls the real clock and not itself.
 */
const clock = performance.now.bind(performance);
let ahead: number;

beforeEach(async () => {
  ahead = 0;
  // Only this clock is shifted. Timers and `Date.now` run on as usual, so pauses still take real
  // time and the outside service's answers do not expire early.
  vi.spyOn(performance, 'now').mockImplementation(() => clock() + ahead);
  [outside, events, names] = [serverStatus(), analytics(), nameServer()];
  host = await setUpHost(outside, events, names, connectivity());
  page = host.page;
  const { upsertServerInList } = await import('../../servers/list');
  const { setCachedServerStatus } = await import('../../servers/live');
  const { upsertTunnel } = await import('../tunnels');
  const { userPreferencesService } = await import('../../app/preferences');
  const { registerReachabilityHandlers, startPublicStatusPollingForServer } = await import('.');
  registerReachabilityHandlers();
  const tunnels = [{ tunnelId: 'tunnel', mainJava: true, mainBedrock: true }];
  await upsertServerInList({ id: ID, name: 'Cove', serverPath: join(host.folder, ID), tunnels });
  setCachedServerStatus({ serverId: ID, status: 'online' });
  run = new AbortController();
  start = () => startPublicStatusPollingForServer(ID, run.signal);
  // Address and status are passed with each call, so a change that leaves them out sets the tunnel
  // to enabled on this computer.
  setTunnel = (change) =>
    upsertTunnel({ tunnelId: 'tunnel', ipv4: '127.0.0.1', status: 'enabled', ...change });
  // Completing the setup acts as the consent: the diagnosis test expects no event before it and
  // one after it.
  agree = () => userPreferencesService.set('initialSetupCompleted', true);
});
afterEach(async () => {
  // Ends the repeated checks before the host goes away, as they would otherwise wait for their
  // next turn.
  run.abort();
  vi.restoreAllMocks();
  await host.leave();
});

/**
 * Reads the newest update only. A protocol with an undefined result equals a missing one in
 * `toEqual`, so an empty object means that nothing is known.
 */
const reachability = () =>
  page.received<{ reachability?: object }>('server-status-store-update').at(-1)?.reachability ?? {};
const check = (protocol: 'JAVA' | 'BEDROCK') => page.ask(`PUBLIC_STATUS_CHECK_${protocol}`, { serverId: ID });

/** Advances the clock past the time that tunnels need to open. */
function letTimePass(): void {
  ahead += 60_000;
}

/** A server that answers status requests in two pieces. Its port stays closed afterwards. */
async function javaGame(): Promise<{ readonly port: number; close(): void; readonly asked: () => number }> {
  const text = JSON.stringify({ version: { name: '1.8.x-1.21.x' }, players: { online: 0 } });
  // The lengths are variable-length integers, which fit in one byte below 128. The text has 58
  // bytes, so the header is 60, 0, 58: the packet's length, its kind and the text's length.
  const answer = Buffer.concat([Buffer.from([text.length + 2, 0, text.length]), Buffer.from(text)]);
  const open = new Set<Socket>();
  let asked = 0;
  const server: Server = createServer((socket) => {
    // A reset connection emits an error, which would end the process without a listener.
    open.add(socket.on('error', () => {}));
    socket.once('data', () => {
      asked += 1;
      // These 9 bytes are the header and 6 bytes of the text, so a client that reads only the
      // first piece gets no complete answer.
      socket.write(answer.subarray(0, 9));
      setTimeout(() => socket.write(answer.subarray(9)), 20);
    });
  });
  const port = await freePort();
  await once(server.listen(port, '127.0.0.1'), 'listening');
  const close = () => {
    server.close();
    // Closing the server only refuses new connections; those already open have to be ended one by
    // one.
    for (const socket of open) socket.destroy();
  };
  return { port, close, asked: () => asked };
}

it('checks the reachability for Java players only while the server runs', async () => {
  start();
  // The tunnel is still unknown here, so the check succeeds without a result.
  expect(await check('JAVA')).toMatchObject({ success: true, reachability: {} });
  const game = await javaGame();
  setTunnel({ tunnelType: 'minecraft-java', portStart: game.port });
  // Nobody asks for this check: the changed tunnel restarts the repetition, whose first pause is 1
  // second.
  await vi.waitFor(() => expect(reachability()).toEqual({ java: true }), 5000);
  // The game's own version is not changed.
  const { getServerRecord } = await import('../../servers/list');
  expect((await getServerRecord(ID))?.version).toBeUndefined();
  // The direct ping was answered, so there was no reason to ask the outside service.
  expect(outside.requests).toEqual([]);

  game.close();
  await check('JAVA');
  expect(reachability()).toEqual({}); // too early to be certain
  letTimePass();
  // Both protocols use this tunnel, so both become closed without a probe. Switching it off does
  // not restart the opening time, which has passed by now.
  setTunnel({ status: 'disabled' });
  await vi.waitFor(() => expect(reachability()).toEqual({ java: false, bedrock: false }), 15_000);

  run.abort();
  const again = await javaGame();
  setTunnel({ portStart: again.port, status: 'enabled' });
  await check('JAVA');
  // Longer than the first pause of 1 second, so a repetition that survived the abort would have
  // reached the game.
  await new Promise((resolve) => setTimeout(resolve, 1500));
  expect(again.asked()).toBe(0);
  again.close();
}, 30_000);

it('searches for the cause as soon as a check fails, without a request of the user', async () => {
  names.behave({ refuse: 'connection' });
  setTunnel({ tunnelType: 'minecraft-java', portStart: await freePort() });
  start();
  // Must follow the start, because the opening time is counted from there.
  letTimePass();
  const warnings = () => page.received<{ state: string }>('network-status-changed');
  await vi.waitFor(() => expect(warnings()).toHaveLength(1), 15_000);
  await check('JAVA');
  // Leaves time for a second warning to arrive. The failure was already diagnosed, and only a
  // success would allow another diagnosis.
  await new Promise((resolve) => setTimeout(resolve, 500));
  expect(warnings()).toHaveLength(1);
}, 30_000);

it('diagnoses a connection that has stopped working, and sends the result only with consent and without addresses', async () => {
  const fail = async () => {
    const game = await javaGame();
    setTunnel({ tunnelType: 'minecraft-java', portStart: game.port });
    // This success ends the previous failure, so the next one is diagnosed again.
    await check('JAVA');
    game.close();
    // The new port has restarted the opening time, and a failure within it would be reported as
    // unknown.
    letTimePass();
    expect(await check('JAVA')).toMatchObject({ reachability: { java: false } });
  };
  names.behave({ refuse: 'connection' });
  start();
  await fail();
  const warnings = () => page.received<{ state: string }>('network-status-changed');
  await vi.waitFor(() => expect(warnings()).toMatchObject([{ state: 'offline' }]), 5000);
  await new Promise((resolve) => setTimeout(resolve, 500));
  // Consent is checked before any data is collected for sending, so even the place is not
  // requested.
  expect(names.requests.map(({ path }) => path)).not.toContain('/place');
  expect(events.events).toEqual([]);

  names.behave();
  await agree();
  await fail();
  const { analyticsService } = await import('../../app/analytics');
  // Twelve pings come before this request and can take about 11 seconds at one per second.
  await vi.waitFor(() => expect(names.requests.map(({ path }) => path)).toContain('/place'), 20_000);
  // The place is the last value collected, so the event is tracked shortly after it.
  await new Promise((resolve) => setTimeout(resolve, 300));
  await analyticsService.shutdown();
  const event = events.events.find(({ event }) => event === 'server_unreachable_diagnostics');
  expect(event?.properties).toMatchObject({
    protocol: 'java',
    tunnelTcpProbe: { attempts: 12, successes: 0 },
    geo: { city: 'Lisbon', country: 'Portugal' },
  });
  // Searches the whole text, so an address inside a nested value such as the log lines is found
  // too.
  expect(JSON.stringify(event?.properties)).not.toMatch(/127\.0\.0\.1|203\.0\.113/);
}, 60_000);

it('does not report Bedrock as closed because the outside service finds no server', async () => {
  start();
  // Has no message listener, so pings arrive but stay unanswered and each of the two attempts
  // waits for its full 2 seconds.
  const game = createSocket('udp4').bind(0, '127.0.0.1');
  await once(game, 'listening');
  const { port } = game.address();
  setTunnel({ tunnelType: 'minecraft-bedrock', portStart: port });
  // With the opening time over, only the lack of an earlier success keeps the result unknown.
  letTimePass();
  expect(await check('BEDROCK')).toMatchObject({ success: true, reachability: {}, gated: false });
  // The outside service's answer is still valid, so this check does not lead to another request.
  expect(await check('BEDROCK')).toMatchObject({ reachability: {}, gated: true });
  expect(outside.requests.filter(({ path }) => path.includes('bedrock'))).toHaveLength(1);
  const remaining = await page.ask('PUBLIC_STATUS_BEDROCK_REMAINING', { serverId: ID });
  // A precision of -3 accepts differences below 500, so the default validity of 65,000 would not
  // pass.
  expect(remaining).toMatchObject({ remainingMs: expect.closeTo(61_000, -3) });

  const other = createSocket('udp4').bind(0, '127.0.0.1');
  await once(other, 'listening');
  other.on('message', (_ping, from) => other.send('pong', from.port, from.address));
  // Answers are stored by address and port, so the new port is not held back by the earlier
  // answer.
  setTunnel({ portStart: other.address().port });
  expect(await check('BEDROCK')).toMatchObject({ reachability: { bedrock: true }, gated: false });
  other.close();
  letTimePass();
  // The server has answered before, so a missing answer means that it is closed.
  expect(await check('BEDROCK')).toMatchObject({ reachability: { bedrock: false } });
  game.close();
}, 30_000);

it('tests whether a server answers Bedrock players at an address', async () => {
  const game = createSocket('udp4').bind(0, '127.0.0.1');
  await once(game, 'listening');
  const { port } = game.address();
  const test = () => page.ask('test-geyser-connection', { ip: '127.0.0.1', port });
  // The port is bound but silent, which must count as a failure.
  expect(await test()).toMatchObject({ success: false });
  // Sends the ping itself back, which shows that the content of an answer is not examined.
  game.on('message', (ping, { port: sender }) => game.send(ping, sender, '127.0.0.1'));
  expect(await test()).toMatchObject({ success: true });
  game.close();
});
