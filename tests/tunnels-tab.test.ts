/*
 * Clicks through the tunnels tab of two servers, Friday and Sunday, that share one tunnel account,
 * and checks the results on the page and in the list of tunnels kept by the test service. The key
 * is written before each test, then openWithServers adds tunnels and servers and starts the
 * application. To make work overlap with the next click, the tests slow down tunnel creation,
 * delay a single request or stop the service. Much of the order matters for that reason: a step
 * often has to happen while an earlier one is still running.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { tunnelService } from '../sandbox/stand-ins/tunnel-service';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TUNNEL_AGENT } from '../sandbox/tunnel-agent';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

/**
 * The same key is written to disk and used to look up the account, so the tests see the tunnels
 * that the application works with.
 */
const KEY = 'sandbox-free-tab';

let user: TestUser;
let world: OutsideWorld;
let service: ReturnType<typeof tunnelService>;
beforeEach(async () => {
  user = new TestUser();
  service = tunnelService();
  world = await OutsideWorld.start(user, [service, webApi(service)]);
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(join(user.userData, 'playit_agent_key'), KEY);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
});

/** Opens the window of a user with two servers. The second one may have tunnels. */
async function openWithServers(tunnelIds: readonly string[] = []) {
  // A tunnel has to exist in the account as well as in the server's record, so the same ids are
  // used here and in the list below.
  for (const id of tunnelIds) {
    const place = { region: 'global', port: 1, pollsLeft: 0, netherNetToken: null, localPort: 25565 };
    const kind = { kind: 'minecraft-java', portType: 'tcp' } as const;
    service.account(KEY).tunnels.push({ id, name: id, enabled: false, ...kind, ...place });
  }
  // Friday always starts without tunnels. For the ids one and two, Sunday gets two links, one to
  // each.
  const servers = ['Friday', 'Sunday'].map((name) => ({
    id: name.toLowerCase(),
    name,
    serverPath: join(user.home, 'servers', name),
    serverType: 'vanilla',
    ram: 256,
    tunnels: name === 'Sunday' ? tunnelIds.map((tunnelId) => ({ tunnelId })) : [],
  }));
  for (const { serverPath } of servers) await installGame(serverPath);
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(servers));
  // Without a browser, linking the account would fail before the user can cancel it.
  const programs = join(user.home, 'programs');
  mkdirSync(programs);
  // The script does nothing and exits with 0, which passes for a browser that was opened. The mode
  // makes it executable.
  writeFileSync(join(programs, 'xdg-open'), '#!/bin/sh\n', { mode: 0o755 });
  // The folder comes first, so this xdg-open is found before an installed one, while other
  // programs remain reachable.
  const PATH = `${programs}:${process.env.PATH}`;
  const { page } = await user.open({ env: { ...world.env, ...TUNNEL_AGENT, PATH } });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  return { page, button };
}

it('creates, cancels, edits and moves tunnels, and asks before taking one from a running server', async () => {
  const { page, button } = await openWithServers();
  // The array is taken once and read until the end of the test, which relies on the service
  // changing it in place.
  const { tunnels } = service.account(KEY);
  const openTab = async (server: string) => {
    await button(server).press('Enter');
    await button('Tunnels').click();
  };
  const make = async (kind: string) => {
    await button('Add tunnel').click();
    await page.getByRole('radio', { name: kind }).click();
    await button('Continue').click();
    await button('Create Tunnel').click();
  };

  await openTab('Friday');
  await make('Java Edition Tunnel');
  const isMain = page.getByRole('checkbox', { name: 'Main Java' });
  await isMain.waitFor();
  // The first Java tunnel of a server becomes its main one without a click.
  expect(await isMain.isChecked()).toBe(true);
  expect(tunnels).toMatchObject([{ enabled: false }]); // the tunnel's server is off

  // A cancelled tunnel must not stay at the service.
  service.settings.pollsUntilReady = 3;
  // Having to poll three times keeps this tunnel unfinished long enough for the cancel button to
  // be used.
  await make('Simple Voice Chat Tunnel');
  await button('Cancel tunnel creation').click();
  await expect.poll(() => tunnels.map(({ kind }) => kind), { timeout: 30_000 }).toEqual(['minecraft-java']);

  // Port 0 lies just below the allowed range and must be refused. The editor is then opened again
  // for a valid port.
  await button('Edit local port').press('Enter');
  await page.keyboard.type('0');
  await page.keyboard.press('Enter');
  await page.getByText('Port must be between 1 and 65535.').waitFor();
  await button('Edit local port').press('Enter');
  await page.keyboard.type('25999');
  await page.keyboard.press('Enter');
  // Exactly 25999 shows that the typed digits replaced the old port and were not added to it.
  await expect.poll(() => tunnels[0]?.localPort).toBe(25999);

  // Friday has to be online, because the question about taking its tunnel is asked only for a
  // running server.
  await button('Start').click();
  await page.getByText('Online', { exact: true }).waitFor({ timeout: 60_000 });
  await button('Back to server list').click();
  await openTab('Sunday');
  await button('Add tunnel').click();
  await page.getByRole('tab', { name: /^Link existing/ }).click();
  // The radio button needs no name because one tunnel is left. With several, the locator would
  // match more than one and the click would fail.
  await page.getByRole('dialog').getByRole('radio').click();
  await button('Link Tunnel').click();
  await page.getByText('Friday is currently using this tunnel.').waitFor();
  await button('Change Tunnel').click();
  await page.getByText('Tunnel successfully linked to Sunday').waitFor();
  // Sunday is not running, so the tunnel must be off after the move, even though Friday still
  // runs.
  expect(tunnels).toMatchObject([{ enabled: false }]);
  await isMain.waitFor();
  await button('Back to server list').click();
  await openTab('Friday');
  await page.getByText('No tunnels linked').waitFor();
});

it('keeps a dialog open when the work of an earlier one ends, and shows no messages of cancelled work', async () => {
  const { page, button } = await openWithServers(['one', 'two']);
  const dialog = page.getByRole('dialog');
  const askToDelete = async (id: string) => {
    await page.locator(`[aria-label="Actions"][aria-description^="tunnel-${id}"]`).click();
    await page.getByRole('menuitem', { name: 'Delete tunnel' }).click();
    // Waiting for the exact id makes sure that the dialog is about this tunnel and not still about
    // the previous one.
    await dialog.getByText(id, { exact: true }).waitFor();
  };
  await button('Sunday').press('Enter');
  await button('Tunnels').click();
  // Only one delete request is held back, for two seconds. The deletion of one therefore ends
  // while the dialog for two is open, and the deletion of two is not delayed.
  service.behave({ route: 'POST /tunnels/delete', delayMs: 2000, times: 1 });
  await askToDelete('one');
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await dialog.getByRole('button', { name: 'Cancel' }).click();
  await askToDelete('two');
  // The first deletion is still running here, but the new dialog must not show its button as busy.
  // An absent attribute reads as null.
  expect(await dialog.getByRole('button', { name: 'Delete' }).getAttribute('aria-busy')).toBe(null);
  await page.getByText('Tunnel deleted').waitFor();
  // The end of the first deletion must not close the dialog that asks about the second tunnel.
  await dialog.getByText('two', { exact: true }).waitFor();
  await dialog.getByRole('button', { name: 'Delete' }).click();
  await dialog.waitFor({ state: 'hidden' });
  await button('Back to server list').click();

  await button('Friday').press('Enter');
  await button('Tunnels').click();
  // Friday needs a tunnel of its own, so that deleting the server later leaves one to remove at
  // the service.
  await button('Add tunnel').click();
  await page.getByRole('radio', { name: 'Java Edition Tunnel' }).click();
  await button('Continue').click();
  await button('Create Tunnel').click();
  await page.getByRole('checkbox', { name: 'Main Java' }).waitFor();

  await button('Playit.gg account details').click();
  await button('Link existing account').click();
  await button('Link in the browser').click();
  // Cancelling counts only once the claim has reached the service. Before that there would be no
  // work to interrupt.
  await vi.waitFor(
    () => expect(service.requests.some(({ path }) => path === '/claim/setup')).toBe(true),
    9000,
  );
  await button('Cancel').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });

  await service.stop(); // the tunnel is deleted later
  await button('Settings').last().click();
  await button('Delete Server').click();
  await page.getByPlaceholder(/delete/i).fill('delete');
  await page
    .getByRole('dialog')
    .getByRole('button', { name: /delete/i })
    .click();
  // Sunday is opened without waiting for the deletion. When that ends, its message may appear, but
  // the user must stay on Sunday's page.
  await button('Sunday').press('Enter');
  await page.getByText('Server deleted').waitFor();
  await page.getByRole('heading', { name: 'Sunday', level: 1 }).waitFor();
  // Checked last, so that the cancelled linking has had time to fail against the stopped service
  // without showing a message.
  expect(await page.getByText('Link Failed').count()).toBe(0);
});
