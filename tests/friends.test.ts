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

const SHOTS = process.env.SHOTS;
const shot = async (page: Page, name: string) => {
  if (!SHOTS) return;
  await page.waitForTimeout(500);
  await page.screenshot({ path: join(SHOTS, `${name}.png`) });
};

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
  await shot(page, `signed-out-${name}`);
  await signIn(page, name);
  return page;
}

it('two people become friends, see each other come and go, invite each other and part', async () => {
  const mara = await openAs(users[0], 'Mara', 'Cove');
  const ilja = await openAs(users[1], 'Ilja', 'Hills');
  const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });
  const person = (page: Page, name: string, state: string) =>
    page.getByRole('complementary', { name: 'Friends' }).getByRole('button', { name: `${name} ${state}` });

  await shot(mara, 'no-friends');
  const field = mara.getByPlaceholder('Add friend...');
  await field.fill('nobody');
  await field.press('Enter');
  await button(mara, 'Send Request').last().click();
  await mara.getByText('User not found').waitFor();
  expect(await field.inputValue()).toBe('nobody');
  await field.fill(' ilja ');
  await field.press('Enter');
  await mara.getByText("Don't show this again").click();
  await shot(mara, 'privacy');
  await button(mara, 'Send Request').last().click();
  await mara.getByText('Friend request sent!').waitFor();

  await ilja.getByText('Check your notifications').waitFor();
  await ilja.getByText('Mara sent you a friend request').first().waitFor();
  await shot(ilja, 'request');
  await button(ilja, 'Accept').click();
  await button(ilja, 'Accept Request').click();
  await ilja.getByText('You are now friends with Mara').waitFor();
  await person(ilja, 'Mara', 'Online').waitFor();
  await person(mara, 'Ilja', 'Online').waitFor();
  await shot(mara, 'friends');

  // Mara invites Ilja to her server.
  await person(mara, 'Ilja', 'Online').click();
  await mara.getByText('No servers yet.').or(mara.getByText('Hills')).first().waitFor();
  await shot(mara, 'friend');
  await button(mara, 'Invite to Server').click();
  await shot(mara, 'invite');
  await button(mara, 'Invite to Server: Cove').click();
  await mara.getByText('Invited Ilja to Cove.').waitFor();
  await mara.keyboard.press('Escape');
  await ilja.getByRole('tab', { name: /Notifications/ }).click();
  await ilja.getByText('Mara invited you to Cove').waitFor();
  await shot(ilja, 'invited');
  await button(ilja, 'Accept').click();
  await button(ilja, 'Cove').waitFor();
  await shot(ilja, 'joined');
  await button(ilja, 'Cove').click();
  await shot(ilja, 'external');
  await button(ilja, 'Pin to quickplay').click();
  await ilja.getByText('Cove added to quickplay').waitFor();
  await shot(ilja, 'pinned');
  await button(ilja, 'Remove Server').click();
  await ilja.getByText('No quickplay servers').waitFor();

  const signOut = () => ilja.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  expect(await signOut()).toEqual({ success: true });
  const leftAt = Date.now();
  await person(mara, 'Ilja', 'Offline').waitFor();
  console.log('gone after', Date.now() - leftAt);
  await signIn(ilja, 'Ilja');
  const cameAt = Date.now();
  await person(mara, 'Ilja', 'Online').waitFor();
  console.log('back after', Date.now() - cameAt);

  await person(mara, 'Ilja', 'Online').click();
  await button(mara, 'Remove Friend').click();
  await mara.getByText('Ilja has been removed.').waitFor();
  await ilja.getByRole('tab', { name: 'Friends' }).click();
  for (const page of [mara, ilja]) await page.getByText('No friends yet').waitFor();
});

it.runIf(SHOTS)('looks', async () => {
  const { page: empty } = await users[1].open({ env: world.env });
  await shot(empty, 'a-empty');
  await empty.setViewportSize({ width: 800, height: 600 });
  await shot(empty, 'a-empty-small');
  const mara = await openAs(users[0], 'Mara', 'Cove');
  const me = userIdOf(emailOf('Mara'));
  const people = ['tobias_k', 'Nils.Redstone', 'Juno', 'PixelPete', 'Aylin_Builds_Everything', 'kaz', 'Oleg', 'Ben'];
  for (const [index, name] of people.entries()) {
    const email = emailOf(name);
    await cloud.accounts.open(email);
    const id = userIdOf(email);
    await cloud.query('update users set username = $1, status = $3 where id = $2', [name, id, index < 2 ? 'online' : 'offline']);
    if (name !== 'Ben') await cloud.query('insert into friends (requester_user, receiver_user) values ($1, $2)', [id, me]);
    else await cloud.query("insert into notifications (type, sender_id, receiver_id) values ('friends', $1, $2)", [id, me]);
  }
  const servers = ["Mara's Realm", 'Hardcore Hour', 'Tobias SMP', 'Northwind Vanilla+', 'Bedwars Nights', 'Old Harbour'];
  const ids: string[] = [];
  const mods = [{ type: 'mod', source: 'modrinth', id: 'a', name: 'Sodium', fileName: 'a.jar', modVersion: '0.6.13', mcVersion: '1.21.8' }, { type: 'mod', source: 'modrinth', id: 'b', name: 'Waystones', fileName: 'b.jar', modVersion: '21.1.20', mcVersion: '1.21.8' }];
  for (const [index, name] of servers.entries()) {
    const [row] = await cloud.query<{ id: string }>("insert into servers (server_name, owner, visibility, server_url, status, server_type, version, online_player_count, max_players, required_mods) values ($1, $2, 'public', 'amber-fox.joinplay.example', $3, 'fabric', '1.21.8', 3, 20, $4) returning id", [name, userIdOf(emailOf('tobias_k')), index % 2 ? 'online' : 'offline', JSON.stringify(mods)]);
    ids.push(row?.id ?? '');
  }
  await cloud.query('update users_private set pinned_servers = $1 where id = $2', [ids, me]);
  await mara.evaluate(() => window.hostBridge.ipc.invoke('auth-sign-out'));
  await signIn(mara, 'Mara');
  await mara.getByText('Old Harbour').waitFor();
  await shot(mara, 'a-home');
  await mara.getByRole('button', { name: 'tobias_k Online' }).click();
  await mara.getByRole('button', { name: 'Show details' }).first().click();
  await shot(mara, 'a-friend');
  await mara.keyboard.press('Escape');
  await mara.getByRole('button', { name: 'Old Harbour' }).click();
  await mara.getByText('Required Mods (2)').click();
  await shot(mara, 'a-external');
  await mara.keyboard.press('Escape');
  await mara.getByRole('button', { name: 'Collapse' }).click();
  await shot(mara, 'a-folded');
  await mara.setViewportSize({ width: 800, height: 600 });
  await shot(mara, 'a-small');
  await mara.getByRole('button', { name: 'Expand' }).click();
  await shot(mara, 'a-small-open');
  await mara.evaluate(() => { localStorage.setItem('language', 'es'); });
  await mara.evaluate(() => window.hostBridge.setUserPreference('language', 'es'));
  await shot(mara, 'a-small-es');
  await mara.setViewportSize({ width: 1040, height: 700 });
  await shot(mara, 'a-middle-es');
  await mara.setViewportSize({ width: 1280, height: 800 });
  await mara.evaluate(() => { document.documentElement.className = 'light'; });
  await shot(mara, 'a-light-es');
  await mara.getByRole('button', { name: 'Cove', exact: true }).press('Enter');
  await mara.getByRole('button', { name: 'Invitar' }).click();
  await shot(mara, 'a-invite-es');
});
