/*
 * Checks what users are told when the plan of their tunnel account limits what they can set up.
 * The key written to disk decides which account the application uses, and the tests look up the
 * same account at the test service to lower its limits or revoke it, partly while the window is
 * open. openWith writes the key, the server and the list before it starts the application, and
 * returns with the server opened. The outcome is then checked on the page, in the server folder or
 * in the account. Service and catalogue are made anew for each test, so changed limits and delays
 * do not carry over.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { installGame } from '../sandbox/game';
import { geyser } from '../sandbox/stand-ins/geyser';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
let service: ReturnType<typeof tunnelService>;
let catalogue: ReturnType<typeof modrinth>;
beforeEach(async () => {
  user = new TestUser();
  service = tunnelService();
  catalogue = modrinth();
  world = await OutsideWorld.start(user, [service, webApi(service), geyser(), catalogue]);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
});

/** Opens the window of a user with a Paper server and an account with this plan. */
async function openWith(key: string) {
  const serverPath = join(user.home, 'servers', 'Mill');
  await installGame(serverPath);
  // The application has not run yet, so its data folder may not exist when the key is written.
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'playit_agent_key'), key);
  const server = { id: 'mill', name: 'Mill', serverPath, serverType: 'paper', version: '1.21.4', ram: 256 };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
  const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT } });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Mill').press('Enter');
  return { page, button, serverPath };
}

it('names the paid plan for a Bedrock tunnel before anything is installed', async () => {
  const { page, button, serverPath } = await openWith('sandbox-free-plan');
  const plugins = join(serverPath, 'plugins');
  await button('Plugins and Mods').click();
  await button('Setup Geyser Crossplay').click();
  await page.getByText('Playit Premium required').waitFor();
  // The folder must still be absent while the notice is shown, which proves that nothing was
  // installed before the user decided.
  expect(existsSync(plugins)).toBe(false);
  await button('Set up without a tunnel').click();
  await page.getByText('Geyser installed').waitFor();
  expect(existsSync(plugins)).toBe(true);
  // Going on without a tunnel must also leave none behind in the account.
  expect(service.account('sandbox-free-plan').tunnels).toEqual([]);
});

it('lets the user choose when the last free tunnel is taken during the installation', async () => {
  const { page, button } = await openWith('sandbox-premium-plan');
  await button('Plugins and Mods').click();
  // Holds back the file download for three seconds. It must be set before the click, because the
  // limits are lowered during this pause.
  catalogue.behave({ delayMs: 3000, route: 'GET /data/:project/versions/:id/:file' });
  await button('Setup Voice Chat').click();
  await page.getByText('Installing…').waitFor();
  // By now the installation has begun with tunnels still free. Setting both limits to 0 means that
  // none is left when the tunnel is due, so the user has to choose.
  Object.assign(service.account('sandbox-premium-plan').allowed, { tcp: 0, udp: 0 });
  await page.getByText('Simple Voice Chat added').waitFor();
  await page.getByRole('dialog', { name: 'Choose a tunnel' }).waitFor();
  // Players need the mod even if the user chooses no tunnel.
  const servers = () => readFileSync(join(user.userData, 'servers.json'), 'utf8');
  await expect.poll(servers).toContain('voicechat-fabric');
});

it('sets up Geyser with its tunnel, and enables a disabled voice chat instead of calling it ready', async () => {
  const { page, button, serverPath } = await openWith('sandbox-premium-plan');
  // The same file name in two folders: in plugins-disabled the plugin is off, in plugins it is on.
  const jar = (folder: string) => join(serverPath, folder, 'voicechat-bukkit.jar');
  mkdirSync(join(serverPath, 'plugins-disabled'), { recursive: true });
  writeFileSync(jar('plugins-disabled'), 'jar');
  await button('Plugins and Mods').click();
  // The list must show the disabled plugin before the setup is clicked, so that the click acts on
  // a page that knows about it.
  await page.getByText('voicechat-bukkit').first().waitFor();
  await button('Setup Voice Chat').click();
  await page.getByText('Voice chat is set up').waitFor();
  expect(existsSync(jar('plugins'))).toBe(true);
  await button('Setup Geyser Crossplay').click();
  await page.getByText('Geyser crossplay is set up').waitFor();
  const config = readFileSync(join(serverPath, 'plugins/Geyser-Spigot/config.yml'), 'utf8');
  expect(config).toContain('mode: nxs');
});

it('offers users with a paid plan no upgrade when all tunnels are in use', async () => {
  // The limits are lowered before the window opens, so the tab shows 0/0 from the start.
  Object.assign(service.account('sandbox-premium-plan').allowed, { tcp: 0, udp: 0 });
  const { page, button } = await openWith('sandbox-premium-plan');
  await button('Tunnels').click();
  await page.getByText('UDP: 0/0').first().waitFor();
  await button('Add tunnel').click();
  await page.getByText(/^All tunnels of your Playit.gg account are in use/).waitFor();
  // count does not wait, so this check means something only after the message above has appeared.
  expect(await page.getByText('Get Playit Premium').count()).toBe(0);
  await button('Link Existing').click();
  // The locator is evaluated at each use, so it follows whichever tab is selected at that moment.
  const wayIn = page.getByRole('dialog').getByRole('tab', { selected: true });
  await expect.poll(() => wayIn.textContent()).toMatch(/^Link existing/);
  await button('Cancel').click();
  await button('Add tunnel').click();
  await button('Link to a different existing account').click();
  await page.getByRole('dialog', { name: 'Link Playit.gg Account' }).waitFor();
});

it('reports that the service has removed this computer, and links to the account', async () => {
  const key = 'sandbox-free-gone';
  const { page, button } = await openWith(key);
  await button('Tunnels').click();
  // Seeing the limits proves that the account worked before it is revoked. Otherwise the refresh
  // would show no change.
  await page.getByText('UDP: 0/4').first().waitFor();
  service.revoke(key);
  await button('Refresh tunnel list').click();
  // Narrowing to this one message makes sure that the Settings button clicked is its own and not
  // another one on the page.
  const notice = page.locator('[data-sonner-toast]').filter({ hasText: 'Playit Agent Invalidated' });
  await notice.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('dialog').getByText('No Account Linked').waitFor();
});
