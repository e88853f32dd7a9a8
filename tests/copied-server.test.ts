import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { installGame } from '../sandbox/game';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { freePort, TestUser } from './application';
import { OutsideWorld } from './outside-world';

const KEY = 'sandbox-free-copies';

it('runs a copy beside its original, shows which of them uses the tunnel, and renames it', async () => {
  const user = new TestUser();
  const service = tunnelService();
  const world = await OutsideWorld.start(user, [service, webApi(service)]);
  // Registered before the application opens, so the cleanup also runs when a later step fails.
  onTestFinished(async () => {
    await user.leave();
    await world.stop();
  });
  const port = await freePort();
  const place = { region: 'global', port, pollsLeft: 0, netherNetToken: null };
  const { tunnels } = service.account(KEY);
  // The tunnel begins disabled, so finding it enabled at the end proves that the application
  // switched it on.
  tunnels.push({
    ...{ id: 'shared', name: 'Harbour', kind: 'minecraft-java', portType: 'tcp' },
    ...{ localPort: 1, enabled: false, ...place },
  });
  const servers = ['Friday-Harbour', 'Friday-Harbour-Copy'].map((name) => ({
    id: name.toLowerCase(),
    name,
    serverPath: join(user.home, 'servers', name),
    serverType: 'paper',
    version: '1.21.8',
    ram: 256,
    startOnAppLaunch: true,
    tunnels: [{ tunnelId: 'shared', mainJava: true }],
  }));
  for (const { serverPath, name } of servers) {
    // Separate ports let both servers run at the same time. The message contains the name of the
    // server, so a rename can be seen in server.properties.
    await installGame(serverPath, {
      properties: { 'server-port': await freePort(), motd: `Meet at ${name}` },
    });
  }
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'playit_agent_key'), KEY);
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
  const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT } });
  // Without the exact match, Friday-Harbour would also find the button of Friday-Harbour-Copy.
  const button = (name: string) => page.getByRole('button', { name, exact: true });

  const [first = '', second = ''] = servers.map(({ name }) => name);
  // The original owns the tunnel, even if the copy started first, and only the original shows its address.
  const taken = page.getByText(/^Friday-Harbour is running with this tunnel\. Stop it first/);
  // The pattern has a space right after Friday-Harbour, so a message that names the copy as the
  // owner, Friday-Harbour-Copy, would not match.
  await taken.waitFor({ timeout: 60_000 });
  const address = page.getByText('tunnel-shared.localhost');
  await button(second).press('Enter');
  await page.getByRole('heading', { name: second, level: 1 }).waitFor();
  await taken.waitFor();
  // Counted only after the message above is visible, so the zero does not come from a page that is
  // still loading.
  expect(await address.count()).toBe(0);
  await button('Plugins and Mods').click();
  await button('Setup Geyser Crossplay').click();
  await page.getByText(`${second} is running. Stop it first.`).waitFor();

  await button('Edit server icon and name').click();
  const dialog = page.getByRole('dialog');
  await dialog.getByRole('textbox').first().fill('Sunday-Bay');
  await dialog.getByRole('button', { name: 'Save' }).click();
  await dialog.waitFor({ state: 'hidden' });
  await page.getByRole('heading', { name: 'Sunday-Bay' }).waitFor();
  // This array still holds the old name after the rename. The folder has kept its path too, so the
  // old entry leads to the right file.
  const { serverPath = '' } = servers.find(({ name }) => name === second) ?? {};
  // The old text was Meet at Friday-Harbour-Copy. Only the name inside it is replaced, and the
  // words of the user around it stay.
  expect(readFileSync(join(serverPath, 'server.properties'), 'utf8')).toContain('motd=Meet at Sunday-Bay');

  await button('Back to server list').click();
  await button(first).press('Enter');
  await page.getByRole('heading', { name: first, level: 1 }).waitFor();
  await address.waitFor();
  // Stopping the original frees the tunnel. The copy, now Sunday-Bay, must then show the address
  // that was missing from its page before.
  await button('Stop').click();
  await page.getByText('Offline', { exact: true }).waitFor();
  await button('Back to server list').click();
  await button('Sunday-Bay').press('Enter');
  await page.getByRole('heading', { name: 'Sunday-Bay', level: 1 }).waitFor();
  await address.waitFor();
  // The array must match in length as well, so this also proves that no second tunnel was created.
  await expect.poll(() => tunnels).toMatchObject([{ enabled: true }]);
});
