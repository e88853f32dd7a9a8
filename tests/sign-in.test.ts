/*
 * Walks one user through the application window, from guest to signed-in member and out again,
 * against a backend that the test controls. The application reaches that backend through the
 * environment of the started world, while the test queries its database directly, both to prepare
 * rows and to check what was saved. Mailed codes land in a map, from which the test reads the code
 * it has to type. The steps form one chain: later ones rely on the pin, account, name and settings
 * that earlier ones left behind, so they cannot be reordered.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const EMAIL = 'mara@example.org';
const user = new TestUser();
const codes = new Map<string, string>();
const cloud = new HostedBackend({ onMail: (email, code) => codes.set(email, code) });
let world: OutsideWorld;
beforeAll(async () => {
  world = await OutsideWorld.start(user, [cloud, webApi(undefined, cloud)]);
});
// The application goes first, so that its servers do not vanish while it still runs.
afterAll(async () => {
  await user.leave();
  await world.stop();
});

/** Adds public servers, more than fit on one page. */
async function addServers(count: number): Promise<void> {
  // The account is opened first because the update below changes its row in users and the inserts
  // name it as owner.
  await cloud.accounts.open('ilja@example.org');
  const owner = userIdOf('ilja@example.org');
  await cloud.query("update users set username = 'Ilja' where id = $1", [owner]);
  // Counting from 1 gives the names Cove 1 to Cove 45 for a count of 45, so a search for the last
  // number matches a single server.
  for (let number = 1; number <= count; number++) {
    await cloud.query(
      `insert into servers (id, owner, server_name, status, visibility, server_url)
        values ($1, $2, $3, 'offline', 'public', 'play.example.org')`,
      [randomUUID(), owner, `Cove ${number}`],
    );
  }
}

it('a guest searches public servers, signs in by code, changes the name, declines a request and signs out', async () => {
  await addServers(45);
  const { page } = await user.open({ env: world.env });
  const { keyboard } = page;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const servers = page.getByRole('list', { name: 'Public Servers' }).getByRole('heading');
  const account = button('VezorIvarive Account');

  await button('Public Server List').click();
  // nth counts from zero: the first round scrolls to the 20th heading (index 19) and waits for the
  // 21st (index 20), the second does the same with the 40th and 41st. Each wait succeeds only if
  // reaching the end of the list has loaded more.
  for (const end of [20, 40]) {
    await servers.nth(end - 1).scrollIntoViewIfNeeded();
    await servers.nth(end).waitFor();
  }
  // A set ignores repeated names, so a server listed twice cannot make up for one that is absent.
  expect(new Set(await servers.allTextContents()).size).toBe(45);
  await page.getByPlaceholder('Search servers...').fill('cove 45');
  await keyboard.press('Enter');
  // The query is in lower case and the name is not, so the search must ignore case. Polling is
  // needed because the old results may stay until the answer arrives.
  await expect.poll(() => servers.allTextContents(), { timeout: 20_000 }).toEqual(['Cove 45']);
  await button('Pin to quickplay').click();
  await page.getByText('Cove 45 added to quickplay').waitFor();

  await account.click();
  // The spaces must be gone before the code is mailed, because the code is looked up below under
  // the bare address.
  await page.getByRole('textbox', { name: 'Email' }).fill(` ${EMAIL} `);
  await keyboard.press('Enter');
  await page.getByText('We emailed').waitFor();
  const code = codes.get(EMAIL) ?? '';
  // The wrong code must differ from the real one: it is 111111, unless that is the real code, and
  // then 222222.
  await keyboard.type(code === '111111' ? '222222' : '111111');
  await keyboard.press('Enter');
  await page.getByText('Invalid or expired code').waitFor();
  // The next digits replace the rejected code.
  await keyboard.insertText(`${code.slice(0, 3)} ${code.slice(3)}`);
  // The code was inserted in two halves with a space between them, as 123456 would become 123 456,
  // and it must still be accepted.
  await keyboard.press('Enter');
  await page.getByText('Welcome back!').waitFor();
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  await account.click();
  await page.getByRole('menuitem', { name: 'Profile' }).click();
  const name = page.getByRole('textbox', { name: 'Name' });
  // addServers gave this name to the owner of the public servers, so it is refused here.
  await name.fill('Ilja');
  await button('Save Changes').click();
  await page.getByText('The name Ilja is taken.').waitFor();
  await name.fill('Mara');
  await button('Save Changes').click();
  await page.getByText('Logged in as Mara').waitFor();

  // Only changed settings are sent, because the others may have been changed on another computer.
  await cloud.query('update users_private set notifications = false where id = $1', [userIdOf(EMAIL)]);
  await page.getByRole('tab', { name: 'Notifications' }).click();
  await page.getByRole('switch', { name: 'Marketing Emails' }).click();
  await button('Save Preferences').click();
  await page.getByText('Preferences saved').waitFor();
  const stored = 'select notifications, marketing_emails, pinned_servers from users_private where id = $1';
  // The false value comes from the query above and must survive the save, the true one from the
  // switch. The single pinned server was pinned before signing in, so the guest's pin must have
  // reached the account.
  expect(await cloud.query(stored, [userIdOf(EMAIL)])).toEqual([
    { notifications: false, marketing_emails: true, pinned_servers: [expect.any(String)] },
  ]);
  // Leaving the tab and coming back must show the stored values, including the one that was
  // changed behind the page.
  await page.getByRole('tab', { name: 'Servers' }).click();
  await page.getByRole('tab', { name: 'Notifications' }).click();
  await page.getByRole('switch', { name: 'Marketing Emails', checked: true }).waitFor();
  await page.getByRole('switch', { name: 'Email Notifications', checked: false }).waitFor();
  await keyboard.press('Escape');

  const stranger = await cloud.accounts.open('stranger@example.org');
  const { access_token, refresh_token } = stranger;
  const tokens = new URLSearchParams({ access_token, refresh_token });
  // This second start only passes the link on and exits. The question appears in the window that
  // is already open.
  await user.start({ args: [`vezorivarive://auth-callback#${tokens}`] }).exited;
  await page.getByText('sign this computer in as stranger@example.org').waitFor();
  // Enter must decline the request: the account menu opened below still shows Mara and not the
  // stranger.
  await keyboard.press('Enter');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  await account.click();
  await page.getByRole('menu').getByText('Mara').waitFor();
  await page.getByRole('menuitem', { name: 'Sign Out' }).click();
  await page.getByText('You have been successfully signed out.').waitFor();
  await account.click();
  await page.getByRole('dialog', { name: 'Sign In' }).waitFor();
});
