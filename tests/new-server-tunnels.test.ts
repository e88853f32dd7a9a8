/*
 * Follows servers from a missing or refused tunnel to a public address, and checks that the window
 * states truthfully who can join. The tunnel service runs under the control of the test, which can
 * stop it, change the plan of an account and inspect the tunnels made there. A key file in the
 * user's data links the application to such an account, so it has to be written before `open`.
 * Voice chat is tested the same way, with the plugin's settings file as a further witness.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { geyser } from '../sandbox/stand-ins/geyser';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { paper } from '../sandbox/stand-ins/paper';
import { serverStatus } from '../sandbox/stand-ins/server-status';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

// Each test starts the application and a real game, which is slow on a busy machine.
vi.setConfig({ testTimeout: 180_000 });
const SOON = { timeout: 90_000 };
const KEY = 'sandbox-premium-new';

let user: TestUser;
let world: OutsideWorld;
let service: ReturnType<typeof tunnelService>;
beforeEach(async () => {
  user = new TestUser();
  service = tunnelService();
  service.settings.pollsUntilReady = 0;
  world = await OutsideWorld.start(user, [service, serverStatus(), paper(), geyser(), modrinth()]);
  mkdirSync(user.userData, { recursive: true });
  // The default account. A test that needs another one overwrites this file before it opens the
  // window.
  writeFileSync(join(user.userData, 'playit_agent_key'), KEY);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
});

const open = async (env: NodeJS.ProcessEnv = {}): Promise<Page> => {
  // Later entries win, so a test can replace a value of the tunnel agent through `env`. `HOME`
  // points to the folder of the test user, which keeps programs that look there away from the real
  // home folder.
  const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT, HOME: user.home, ...env } });
  return page;
};

it('creates a server without a tunnel, adds one later, and shows who can join', async () => {
  const page = await open();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  // The service goes away after the window has opened and before the creation begins. The server
  // must still be finished, only without a tunnel.
  await service.stop();
  await page.getByRole('button', { name: /Java \+ Bedrock Crossplay/ }).click(SOON);
  await page.getByText('Only Players in Your Network Can Join').waitFor(SOON);
  await service.start();
  // The retry starts from the same screen, so the finished server gets its tunnel without being
  // created again.
  await button('Retry Tunnel').click();
  await page.getByText(/Bedrock Edition players can connect/).waitFor(SOON);

  await button('Continue to Dashboard').click();
  await button('Public').waitFor(SOON);
  await button('Show all addresses').click();
  await button('Click to copy Bedrock address').waitFor();
  await page.keyboard.press('Escape');
  await button('Tunnels').click();
  await page.getByRole('switch').first().click();
  await button('Not Reachable').waitFor(SOON);
});

it('asks only for the tunnel that is missing, and forgets the refusal of an old plan', async () => {
  const key = 'sandbox-free-new';
  writeFileSync(join(user.userData, 'playit_agent_key'), key);
  const account = service.account(key);
  // With this limit the Java tunnel is made and the one for Bedrock is refused.
  account.allowed.tcp = 1;
  const page = await open();
  await page.getByRole('button', { name: /Java \+ Bedrock Crossplay/ }).click(SOON);
  await page.getByText('Bedrock Players Can Join in Your Network Only').waitFor(SOON);
  await page.getByText('Upgrade to Premium').waitFor();
  // Keeps the object itself, to recognise this tunnel at the end.
  const [java] = account.tunnels;
  // The plan changes at the service alone. The refusal that the application received earlier must
  // not keep it from asking again.
  account.plan = 'premium';
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Continue to Dashboard').click();
  await page.reload(); // the window forgets the creation
  await button('Crossplay-Server').first().press('Enter', SOON);
  const retry = button('Retry Tunnel');
  await retry.click();
  await retry.waitFor({ ...SOON, state: 'detached' });
  expect(account.tunnels.map(({ kind }) => kind)).toEqual(['minecraft-java', 'nethernet']);
  // `toBe` compares identity: a Java tunnel that was deleted and made again would have the same
  // kind but be another object.
  expect(account.tunnels[0]).toBe(java);
});

it('shows no public address while the tunnel agent is missing, and names the missing program', async () => {
  // Nothing exists at this path, and it overrides the agent given by `open`.
  const page = await open({ VEZORIVARIVE_TUNNEL_AGENT: join(user.home, 'missing') });
  await page.getByRole('button', { name: /Java \+ Bedrock Crossplay/ }).click(SOON);
  await page.getByRole('button', { name: 'Continue to Dashboard' }).waitFor(SOON);
  const missing = page.getByText(/The program that connects this computer with Playit.gg is missing/);
  await missing.waitFor();
  // The creation itself succeeds, but without the agent no one outside can connect, so the window
  // must not promise it.
  expect(await page.getByText(/players can connect/).count()).toBe(0);
  await page.keyboard.press('Control+,');
  await page
    .getByRole('dialog')
    .getByText(/Playit.gg is missing/)
    .waitFor();
  // Waiting would not help against a missing program, so the settings must name the cause and not
  // show an attempt to reconnect.
  expect(await page.getByText('Reconnecting...').count()).toBe(0);
  await page.keyboard.press('Escape');

  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Continue to Dashboard').click();
  await button('Tunnels').first().click(); // this tab shows the reason
  await missing.waitFor();
  service.account(KEY).hasConnected = false; // as with a new account
  await button('Add tunnel').click();
  await button('Continue').click();
  await button('Create Tunnel').click();
  // The tab already shows the same sentence, so the search is limited to toasts. Otherwise the old
  // text would satisfy the wait.
  const notice = page.locator('[data-sonner-toast]').getByText(/Playit.gg is missing/);
  await notice.waitFor({ timeout: 8000 });
});

it('sets up voice chat with one click, and lets the user choose an existing tunnel', async () => {
  const servers = ['Friday', 'Sunday'].map((name) => ({
    id: name.toLowerCase(),
    name,
    serverPath: join(user.home, 'servers', name),
    serverType: 'paper',
    version: '1.21.4',
    ram: 256,
  }));
  for (const { serverPath } of servers) await installGame(serverPath);
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
  const page = await open();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const settings = (name: string) =>
    join(user.home, 'servers', name, 'plugins', 'voicechat', 'voicechat-server.properties');
  const setUp = async (server: string) => {
    await button(server).press('Enter', SOON);
    await button('Plugins and Mods').click();
    await button('Setup Voice Chat').click();
  };

  await setUp('Friday');
  await expect.poll(() => existsSync(settings('Friday')), SOON).toBe(true);
  const [tunnel] = service.account(KEY).tunnels;
  expect(tunnel?.kind).toBe('mc-simple-voice-chat');
  expect(readFileSync(settings('Friday'), 'utf8')).toContain(`voice_host=127.0.0.1:${tunnel?.port}`);
  // The message also appears when everything was set up before.
  const ready = page.getByText('Voice chat is set up', { exact: true });
  await expect.poll(() => ready.count(), SOON).toBe(1);
  await button('Setup Voice Chat').click();
  // The second message has to appear beside the first, so the count shows that the repeated click
  // was answered too.
  await expect.poll(() => ready.count(), SOON).toBe(2);

  await button('Back to server list').click();
  await setUp('Sunday');
  // The tunnel made for Friday exists by now, so a choice is offered. The click fails if there is
  // more than one option.
  await page.getByRole('dialog').getByRole('radio').click(SOON);
  await button('Link Tunnel').click();
  await expect.poll(() => existsSync(settings('Sunday')), SOON).toBe(true);
  expect(service.account(KEY).tunnels).toHaveLength(1);
  const stored = JSON.parse(readFileSync(join(user.userData, 'servers.json'), 'utf8'));
  // The tunnel has moved: Friday ends with an empty list and Sunday holds it. `toMatchObject`
  // ignores further fields of the records but compares the length of the lists.
  expect(stored).toMatchObject([{ tunnels: [] }, { tunnels: [{ mainVoiceChat: true }] }]);
});
