/*
 * Takes screenshots of two servers as they run, one Java server with a tunnel and one Bedrock
 * server, for somebody to look at. Everything the application reads is written to disk before it
 * opens: the tunnel key, both game folders and the server list. Only the waits can fail the test;
 * the pictures are not compared with anything.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { it } from 'vitest';
import { installGame } from '../sandbox/game';
import { router } from '../sandbox/stand-ins/router';
import { stun } from '../sandbox/stand-ins/stun';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

it('shows', async () => {
  const user = new TestUser();
  const service = tunnelService();
  // The web API gets the same tunnel service object, so both work on one set of accounts.
  const world = await OutsideWorld.start(user, [service, webApi(service), router(), stun()]);
  try {
    const key = 'sandbox-free-tab';
    // Writing a file does not create its folder, so this comes first.
    mkdirSync(user.userData, { recursive: true });
    writeFileSync(join(user.userData, 'playit_agent_key'), key);
    // The account has the key just written to disk, and the id 'one' is the tunnelId in Friday's
    // record below. Both links must match for the tunnel to belong to this server.
    service.account(key).tunnels.push({
      ...{ id: 'one', name: 'Friday', kind: 'minecraft-java', portType: 'tcp', localPort: 25565, port: 23456 },
      ...{ enabled: false, region: 'global', pollsLeft: 0, netherNetToken: null },
    });
    const servers = [
      { id: 'friday', name: 'Friday', serverType: 'vanilla', tunnels: [{ tunnelId: 'one', mainJava: true }] },
      { id: 'rock', name: 'Rock', serverType: 'bedrock' },
    ].map((one) => ({ ...one, ram: 256, serverPath: join(user.home, 'servers', one.name) }));
    const version = '1.26.60.2';
    await installGame(servers[0]?.serverPath ?? '', {});
    await installGame(servers[1]?.serverPath ?? '', {
      edition: 'bedrock',
      version,
      properties: { 'server-port': 21132, transport: 'nethernet', 'server-udp-ports': '21132-21151' },
    });
    writeFileSync(join(servers[1]?.serverPath ?? '', 'bedrock-version.json'), JSON.stringify({ version }));
    writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
    // Set before the application opens, so it already applies when the agent starts. The 2500 ms
    // pause before the first picture is longer than these 1000 ms.
    service.wishes.agent = { blockedMs: 1000 };
    const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT } });
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    await button('Friday').press('Enter');
    await page.getByRole('heading', { name: 'Friday', level: 1 }).waitFor();
    await button('Start').click();
    await page.getByText('Online', { exact: true }).waitFor({ timeout: 60_000 });
    await page.waitForTimeout(2500);
    await page.screenshot({ path: '/tmp/agent-1.png' });
    // Takes the first match, because Playwright refuses to click when a name fits several buttons.
    await button('Tunnels').first().click();
    await page.waitForTimeout(1000);
    await page.screenshot({ path: '/tmp/agent-2.png' });
    await button('Back to server list').click();
    await button('Rock').press('Enter');
    await page.getByRole('heading', { name: 'Rock', level: 1 }).waitFor();
    // Nothing stops Friday first, so both servers are meant to run together from here.
    await button('Start').click();
    await page.getByText('Online', { exact: true }).waitFor({ timeout: 60_000 });
    await page.waitForTimeout(1000);
    await page.screenshot({ path: '/tmp/agent-3.png' });
    await button('Tunnels').first().click();
    await page.waitForTimeout(1000);
    await page.screenshot({ path: '/tmp/agent-4.png' });
    await button('Back to server list').click();
    await page.waitForTimeout(1000);
    await page.screenshot({ path: '/tmp/agent-5.png' });
  } finally {
    await user.leave();
    await world.stop();
  }
}, 200_000);
