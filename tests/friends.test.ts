/*
 * Runs the applications of two users side by side and checks that what one of them does shows up
 * for the other. The first test takes a friendship from request to removal, and each step relies
 * on the state that the step before has left in both windows. The second test publishes a server
 * from one window and finds it in the other. Changes that neither user makes by hand go straight
 * into the shared database through people.cloud.
 */
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { People } from './people';

let people: People;
beforeEach(() => {
  people = new People();
});
// The arrow returns the result of leave, so Vitest waits for it if it is a promise.
afterEach(() => people.leave());

it('two users become friends, see their status, invite each other and end the friendship', async () => {
  const mara = await people.open('Mara', 'Cove');
  const ilja = await people.open('Ilja', 'Hills');
  // Without exact, Playwright matches a part of the name, and 'Accept' would also find 'Accept
  // Request'.
  const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
  // The state is part of the button's name, so waiting for "Ilja Online" checks the friend and the
  // status together. Looking inside the Friends area keeps notifications with the same name out.
  const person = (page: Page, name: string, state: string) =>
    page.getByRole('complementary', { name: 'Friends' }).getByRole('button', { name: `${name} ${state}` });

  const field = mara.getByPlaceholder('Add friend...');
  await field.fill('nobody');
  await field.press('Enter');
  await button(mara, 'Send Request').last().click();
  await mara.getByText('User not found').waitFor();
  // A name that was not found stays in the field, so that the user can correct it.
  expect(await field.inputValue()).toBe('nobody');
  // The spaces and the small letter are deliberate: ' ilja ' still has to find Ilja.
  await field.fill(' ilja ');
  await field.press('Enter');
  await mara.getByText("Don't show this again").click();
  await button(mara, 'Send Request').last().click();
  await mara.getByText('Friend request sent!').waitFor();

  await ilja.getByText('Check your notifications').waitFor();
  // The text may be on the page more than once, and waitFor fails on several matches unless one is
  // picked.
  await ilja.getByText('Mara sent you a friend request').first().waitFor();
  await button(ilja, 'Accept').click();
  await button(ilja, 'Accept Request').click();
  await ilja.getByText('You are now friends with Mara').waitFor();
  await person(ilja, 'Mara', 'Online').waitFor();
  await person(mara, 'Ilja', 'Online').waitFor();

  // Mara invites Ilja to her server.
  await person(mara, 'Ilja', 'Online').click();
  await mara.getByText('No servers yet.').waitFor();
  await button(mara, 'Invite to Server').click();
  await button(mara, 'Invite to Server: Cove').click();
  await mara.getByText('Invited Ilja to Cove.').waitFor();
  await mara.keyboard.press('Escape');
  await ilja.getByRole('tab', { name: /Notifications/ }).click();
  await ilja.getByText('Mara invited you to Cove').waitFor();
  await button(ilja, 'Accept').click();
  await button(ilja, 'Cove').waitFor();
  await button(ilja, 'Cove').click();
  await button(ilja, 'Pin to quickplay').click();
  await ilja.getByText('Cove added to quickplay').waitFor();
  // The role changes behind the application's back. Nothing is clicked or reloaded before the next
  // wait, so the open page has to learn of it by itself.
  await people.cloud.query(`update multihost_server_users set role = 'member' where role = 'guest'`);
  await ilja.getByText('Add Locally').waitFor(); // Ilja may host the world now, and is asked before he leaves
  await button(ilja, 'Remove Server').click();
  await ilja.getByRole('dialog', { name: 'Remove Server: Cove' }).waitFor();
  await button(ilja, 'Leave Server').click();
  await ilja.getByText('No quickplay servers').waitFor();

  // The callback runs inside the page, where window.hostBridge exists, and its result is passed
  // back to the test.
  const signOut = () => ilja.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  expect(await signOut()).toEqual({ success: true });
  await person(mara, 'Ilja', 'Offline').waitFor();
  await button(ilja, 'Hills').press('Enter');
  await button(ilja, 'Invite Players').click();
  await ilja.getByRole('textbox', { name: 'Email' }).fill('ilja@example.org');
  await ilja.keyboard.press('Enter');
  await button(ilja, 'Verify').waitFor();
  await ilja.keyboard.press('Escape'); // to read the mail
  // The dialog was closed halfway through the sign-in. Opened again, it must still ask for the
  // code instead of starting over with the email address.
  await button(ilja, 'Invite Players').click();
  await button(ilja, 'Verify').waitFor();
  await people.signIn(ilja, 'Ilja');
  await ilja.getByPlaceholder('Search players...').waitFor(); // the dialog that required the sign-in
  await ilja.keyboard.press('Escape');
  await button(ilja, 'Home').click();
  await person(mara, 'Ilja', 'Online').waitFor();

  await person(mara, 'Ilja', 'Online').click();
  // Pressing Enter once too often must not remove a friend.
  await mara.keyboard.press('Enter');
  await mara.keyboard.press('Escape');
  // Opening the friend again shows that the extra Enter has removed nobody.
  await person(mara, 'Ilja', 'Online').click();
  await button(mara, 'Remove Friend').click();
  await mara.getByRole('dialog', { name: 'Remove Friend: Ilja' }).getByText('new request').waitFor();
  await button(mara, 'Remove Friend').click();
  await mara.getByText('Ilja has been removed.').waitFor();
  await ilja.getByRole('tab', { name: 'Friends' }).click();
  // Mara alone has removed the friend, but the friendship must be gone on both sides.
  for (const page of [mara, ilja]) await page.getByText('No friends yet').waitFor();
});

it('an owner makes a server public, and other users find it in the list', async () => {
  const mara = await people.open('Mara', 'Cove');
  await mara.getByRole('button', { name: 'Cove', exact: true }).press('Enter');
  await mara.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await mara.keyboard.press('Alt+8');
  // Space works the switch from the keyboard. The change counts once Control+S has been answered
  // with "Settings saved".
  await mara.getByRole('switch', { name: 'Public Server' }).press('Space');
  await mara.keyboard.press('Control+S');
  await mara.getByText('Settings saved').waitFor();

  // Opened without a server of his own. Ilja must be in the users table before the insert below,
  // because its select would otherwise find no row and insert nothing, without an error.
  const ilja = await people.open('Ilja');
  const list = ilja.getByRole('list', { name: 'Public Servers' });
  await ilja.getByRole('button', { name: 'Public Server List', exact: true }).click();
  await list.getByRole('heading', { name: 'Cove' }).waitFor();

  // After a search with Enter, the focus moves to the list.
  await people.cloud.query(
    `insert into servers (owner, server_name, visibility)
      select id, 'Hills', 'public' from users where username = 'Ilja'`,
  );
  const hills = list.getByRole('heading', { name: 'Hills' });
  await ilja.getByRole('button', { name: 'Refresh' }).click();
  await hills.waitFor();
  // The search also covers owners: 'mara' is in neither server name, yet Cove stays because Mara
  // owns it, and Hills goes because Ilja does.
  await ilja.getByPlaceholder('Search servers...').fill('mara');
  await ilja.keyboard.press('Enter');
  // This wait comes first because Cove was already visible before the search, so finding Cove
  // alone would not prove that the list was filtered.
  await hills.waitFor({ state: 'detached' });
  await list.getByRole('heading', { name: 'Cove' }).waitFor();
  // The list is looked up inside the focused element, so the focus has to be on something that
  // contains the list, not on the list itself.
  expect(await ilja.locator(':focus').getByRole('list', { name: 'Public Servers' }).count()).toBe(1);
});
