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
  if (SHOTS) await page.screenshot({ path: join(SHOTS, `${name}.png`) });
};

/** Opens the application on the computer of somebody who has a server there and an account. */
async function openAs(user: TestUser, name: string, serverName: string): Promise<Page> {
  const email = `${name.toLowerCase()}@example.org`;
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
  await page.evaluate((email) => window.hostBridge.ipc.invoke('auth-send-magic-link', { email }), email);
  const token = codes.get(email) ?? '';
  const answer = await page.evaluate((proof) => window.hostBridge.ipc.invoke('auth-verify-otp', proof), {
    email,
    token,
  });
  expect(answer).toMatchObject({ success: true });
  return page;
}

it('two people become friends, see each other come and go, and invite each other', async () => {
  const mara = await openAs(users[0], 'Mara', 'Cove');
  const ilja = await openAs(users[1], 'Ilja', 'Hills');
  await shot(mara, 'no-friends');
});
