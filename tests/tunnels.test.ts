/*
 * Checks the whole way of a friend's connection, from the port of a tunnel to a running game, and
 * that it closes with the application. The test creates the tunnel itself over HTTP, because the
 * server's record needs the tunnel's id before the application starts. The application then runs
 * without the test using its window, starts the server by itself and is ended by a signal. The
 * tunnel object taken from the account is read again after the exit.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { pingJavaHost } from '../src/main/services/network/reachability/java-ping';
import { freePort, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 120_000 });

const KEY = 'sandbox-free-friends';

it('lets friends join through the tunnel while the game runs', async () => {
  const user = new TestUser();
  const tunnels = tunnelService();
  // The test creates the tunnel with one request and does not poll for it, so it must be ready
  // without polls.
  tunnels.settings.pollsUntilReady = 0;
  const world = await OutsideWorld.start(user, [tunnels]);
  onTestFinished(async () => {
    await user.leave();
    await world.stop();
  });
  // Sends requests with the key that the application will use, so the tunnel belongs to the same
  // account.
  const ask = async (path: string, body: object) => {
    const headers = { authorization: `Agent-Key ${KEY}` };
    const answer = await fetch(tunnels.url + path, { method: 'POST', headers, body: JSON.stringify(body) });
    return (await answer.json()) as { readonly data: { readonly id: string } };
  };
  // The tunnel starts switched off and with local port 1, while the game listens on a free port
  // chosen below. Friends can join only after the application has corrected both.
  const { data } = await ask('/tunnels/create', {
    name: 'Friends - Java',
    tunnel_type: 'minecraft-java',
    port_type: 'tcp',
    origin: { type: 'agent', data: { local_ip: '127.0.0.1', local_port: 1 } },
    enabled: false,
    alloc: { type: 'region', details: { region: 'global' } },
  });
  const [tunnel] = tunnels.account(KEY).tunnels;
  if (!tunnel) throw new Error('The stand-in has made no tunnel');

  const serverPath = join(user.home, 'servers', 'friends');
  await installGame(serverPath, { properties: { 'server-port': await freePort() } });
  const record = { id: 'friends', name: 'Friends', serverPath, serverType: 'vanilla', ram: 256 };
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'playit_agent_key'), KEY);
  writeFileSync(
    join(user.userData, 'servers.json'),
    JSON.stringify([{ ...record, startOnAppLaunch: true, tunnels: [{ tunnelId: data.id }] }]),
  );

  // Pings the tunnel's port and not the game's own, so an answer has come through the tunnel. Each
  // attempt ends after ten seconds.
  const isOpen = () => pingJavaHost({ host: '127.0.0.1', port: tunnel.port }, AbortSignal.timeout(10_000));
  const application = user.start({ env: { ...world.env, ...TUNNEL_AGENT } });
  await application.until(async () => expect(await isOpen()).toBe(true));
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  expect(tunnel.enabled).toBe(false);
  expect(await isOpen()).toBe(false);
  // The key gives access to the account, so it must not appear in anything the application prints.
  expect(application.output).not.toContain(KEY);
});
