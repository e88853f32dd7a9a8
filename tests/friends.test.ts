import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { installGame } from '../sandbox/game';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const codes = new Map<string, string>();
let cloud: HostedBackend;
let world: OutsideWorld;
let users: readonly [TestUser, TestUser];
beforeEach(async () => {
  cloud = new HostedBackend({ onMail: (email, code) => codes.set(email, code) });
  users = [new TestUser(), new TestUser()];
  world = await OutsideWorld.start(users[0], [cloud, webApi(undefined, cloud)]);
});
afterEach(async () => {
  await Promise.all(users.map((user) => user.leave()));
  await world.stop();
});

const emailOf = (name: string) => `${name.toLowerCase()}@example.org`;

async function signIn(page: Page, name: string): Promise<void> {
  const email = emailOf(name);
  await page.evaluate((email) => window.hostBridge.ipc.invoke('AUTH_SEND_MAGIC_LINK', { email }), email);
  const token = codes.get(email) ?? '';
  const answer = await page.evaluate((proof) => window.hostBridge.ipc.invoke('AUTH_VERIFY_OTP', proof), {
    email,
    token,
  });
  expect(answer).toMatchObject({ success: true });
}

/** Opens the application on the computer of somebody who has a server there and an account. */
async function openAs(user: TestUser, name: string, serverName: string): Promise<Page> {
  const email = emailOf(name);
  await cloud.accounts.open(email);
  await cloud.query('update users set username = $1 where id = $2', [name, userIdOf(email)]);
  const serverPath = join(user.home, 'servers', serverName);
  await installGame(serverPath);
  mkdirSync(user.userData, { recursive: true });
  const server = { id: serverName, name: serverName, serverPath, serverType: 'vanilla', version: '1.21.8' };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([{ ...server, ram: 256 }]));
  const { page } = await user.open({ env: world.env });
  await page.getByText('Not logged in').waitFor();
  await signIn(page, name);
  return page;
}

it('two people become friends, see each other come and go, invite each other and part', async () => {
  const mara = await openAs(users[0], 'Mara', 'Cove');
  const ilja = await openAs(users[1], 'Ilja', 'Hills');
  const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
  const person = (page: Page, name: string, state: string) =>
    page.getByRole('complementary', { name: 'Friends' }).getByRole('button', { name: `${name} ${state}` });

  const field = mara.getByPlaceholder('Add friend...');
  await field.fill('nobody');
  await field.press('Enter');
  await button(mara, 'Send Request').last().click();
  await mara.getByText('User not found').waitFor();
  expect(await field.inputValue()).toBe('nobody');
  await field.fill(' ilja ');
  await field.press('Enter');
  await mara.getByText("Don't show this again").click();
  await button(mara, 'Send Request').last().click();
  await mara.getByText('Friend request sent!').waitFor();

  await ilja.getByText('Check your notifications').waitFor();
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
  await button(ilja, 'Remove Server').click();
  await ilja.getByText('No quickplay servers').waitFor();

  const signOut = () => ilja.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  expect(await signOut()).toEqual({ success: true });
  await person(mara, 'Ilja', 'Offline').waitFor();
  await signIn(ilja, 'Ilja');
  await person(mara, 'Ilja', 'Online').waitFor();

  await person(mara, 'Ilja', 'Online').click();
  await button(mara, 'Remove Friend').click();
  await mara.getByText('Ilja has been removed.').waitFor();
  await ilja.getByRole('tab', { name: 'Friends' }).click();
  for (const page of [mara, ilja]) await page.getByText('No friends yet').waitFor();
});
