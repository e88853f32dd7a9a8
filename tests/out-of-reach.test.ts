/*
 * Shows what the application makes of a backend that answers, falls silent and comes back. The
 * first window signs in and loads friends and a public server; then the backend stops, and a
 * second window has to start with what was kept on the computer. From there each view must say
 * that the service does not answer instead of claiming that there is nothing. The test ends with
 * the backend running again and a sign-out. Setup happens once, as a single test uses the accounts
 * and rows.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const [MARA, ILJA] = ['mara@example.org', 'ilja@example.org'];
/**
 * 120 characters without a space, so the text offers no word boundary at which a line could break.
 */
const LONG_NAME = 'Cove'.repeat(30);
const user = new TestUser();
const cloud = new HostedBackend();
let world: OutsideWorld;
beforeAll(async () => {
  world = await OutsideWorld.start(user, [cloud, webApi(undefined, cloud)]);
  // The accounts come first because the rows below refer to their ids.
  for (const email of [MARA, ILJA]) await cloud.accounts.open(email);
  const ids = [userIdOf(MARA), userIdOf(ILJA)];
  await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', ids);
  await cloud.query("update users set status = 'online' where id = $1", [ids[1]]);
  // The list of mods is odd on purpose: an empty entry, and one whose name is a record instead of
  // text. The page has to cope with both, and shows the id `odd` where no usable name exists.
  await cloud.query(
    `insert into servers (owner, server_name, status, visibility, server_url, required_mods)
      values ($1, $2, 'online', 'public', $3, '[null, {"id": "odd", "name": {"in": "a record"}}]')`,
    [ids[1], LONG_NAME, `${LONG_NAME}.example.org`.toLowerCase()],
  );
});
afterAll(async () => {
  await user.leave();
  await world.stop();
});

it('shows the account and marks unknown data while the backend is unreachable', async () => {
  const first = await user.open({ env: world.env });
  let { page } = first;
  // This helper and `friends` read `page` at each call, so they also work in the second window.
  // `dialog` further down stays bound to the first.
  const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true });
  const friends = () => page.getByRole('complementary', { name: 'Friends' });
  await page.setViewportSize({ width: 800, height: 600 });
  await page.getByText('Sign in to see friends').waitFor();
  await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), MARA);
  // The code exists only after the request above, and is taken from the backend in place of a
  // mail.
  const proof = { email: MARA, token: cloud.accounts.codeFor(MARA) };
  await page.evaluate((proof) => window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', proof), proof);

  // In a small window the panel stays as the user left it.
  await friends().getByRole('button', { name: 'Expand' }).click();
  await friends().getByText('ilja').waitFor();
  await button('Public Server List').click();
  await page.getByRole('heading', { name: LONG_NAME }).click();
  const dialog = page.getByRole('dialog');
  /** How far, in pixels, the content extends beyond the dialog. */
  const overhang = () =>
    dialog.evaluate((element) => {
      const { right } = element.getBoundingClientRect();
      const ends = [...element.querySelectorAll('*')].map((part) => part.getBoundingClientRect().right);
      // Takes the part that reaches furthest right: with the dialog ending at 700 and a part at
      // 712.4 the result is 12. The leading 0 covers content that ends further left, and a dialog
      // without content.
      return Math.max(0, ...ends.map((end) => Math.round(end - right)));
    });
  await dialog.getByText('ilja').waitFor();
  await dialog.getByRole('button', { name: /Required mods/i }).click();
  await dialog.getByText('odd', { exact: true }).waitFor();
  await dialog.getByRole('button', { name: 'Copy address' }).waitFor();
  await expect.poll(overhang).toBe(0);
  await page.keyboard.press('Escape');
  await button('Home').click();
  await friends().getByRole('button', { name: 'ilja Online' }).waitFor();
  await page.getByPlaceholder('Add friend...').fill(LONG_NAME);
  await page.keyboard.press('Enter');
  await dialog.getByText('Privacy Notice').waitFor();
  await expect.poll(overhang).toBe(0);
  await page.keyboard.press('Escape');

  await cloud.stop();
  await friends().getByText('This is what was known last.').waitFor();
  // The exact name no longer includes `Online`: the friend stays listed, but a status that cannot
  // be known is not shown.
  await friends().getByRole('button', { name: 'ilja', exact: true }).waitFor();
  // Ends the first run, so the next window cannot rely on anything held in memory.
  await first.application.kill();

  ({ page } = await user.open({ env: world.env }));
  // The test computer may be offline, and the page would then show another message.
  await page.evaluate(() => Object.defineProperty(navigator, 'onLine', { value: true }));
  await page.setViewportSize({ width: 1280, height: 800 });
  await friends().getByText('The service does not answer').waitFor();
  // An empty list would be a claim about the data, and here nothing is known about it.
  expect(await page.getByText('No friends yet').count()).toBe(0);
  expect(await page.getByText('No quickplay servers').count()).toBe(0);
  await button('Public Server List').click();
  for (const filter of ['Friends', 'Pinned']) {
    await button(/^Filter/).click();
    await page.getByRole('menuitemcheckbox', { name: filter }).click();
    await page.keyboard.press('Escape');
    await page.getByRole('main').getByText('The service does not answer').waitFor();
  }
  expect(await page.getByText('No servers found').count()).toBe(0);
  await button('Home').click();
  await button('VezorIvarive Account').click();
  // The address must be shown although the backend cannot confirm the account.
  await page.getByRole('menu').getByText(MARA).waitFor();
  await page.getByRole('menuitem', { name: 'Profile' }).click();
  await page.getByRole('dialog').getByText('The service does not answer').waitFor();
  await page.keyboard.press('Escape');

  // A world that the user shares does not belong to another account only because the backend is unreachable.
  const shared = {
    name: 'Shared',
    serverPath: mkdtempSync(join(user.home, 'shared-')),
    supabaseUserId: userIdOf(MARA),
  };
  const kind = { serverType: 'vanilla', version: '1.21.8', ram: 1024 } as const;
  // The owner id in `shared` is that of the signed-in account, so nothing here points to another
  // owner.
  const server = { ...shared, ...kind, id: 'shared', supabaseLocalServerId: randomUUID() };
  // The function runs in the page and cannot see variables of the test, so the server is passed as
  // an argument.
  await page.evaluate((server) => window.hostBridge.ipc.invoke('ADD_SERVER', server), server);
  await page.getByRole('heading', { name: 'Shared' }).click();
  await button('Razez-Eziv').click();
  await page.getByRole('main').getByText('The service does not answer').waitFor();
  await button('Home').click();

  await cloud.start();
  // The list must recover in the open window, without a reload.
  await friends().getByText('ilja').waitFor();
  await button('VezorIvarive Account').click();
  await page.getByRole('menuitem', { name: 'Sign Out' }).click();
  await page.getByText('Not logged in').waitFor();
});
