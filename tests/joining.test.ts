import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { HostedBackend, userIdOf } from '../sandbox/backend';
import { addSampleRows } from '../sandbox/backend/sample-rows';
import { installGame } from '../sandbox/game';
import { LauncherScript } from '../sandbox/game-launcher';
import { microsoft, PLAYERS } from '../sandbox/stand-ins/microsoft';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { webApi } from '../sandbox/stand-ins/web-api';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

const [MARA, ILJA] = PLAYERS;
const LANTERN = {
  type: 'mod',
  source: 'modrinth',
  id: 'Lantern1',
  name: 'Lantern Lights',
  fileName: 'lantern-lights-2.1.0.jar',
  versionId: 'LanternB',
};

const user = new TestUser();
/**
 * Holds the latest code mailed to each address, so that the test can type it as if the player had
 * read the mail.
 */
const codes = new Map<string, string>();
const cloud = new HostedBackend({ onMail: (email, code) => codes.set(email, code) });
const signIn = microsoft();
const catalogue = modrinth();
let world: OutsideWorld;
let launcher: LauncherScript;
beforeAll(async () => {
  world = await OutsideWorld.start(user, [cloud, webApi(undefined, cloud), signIn, catalogue]);
  launcher = new LauncherScript(user.home);
  // The rows go in after the world has started the backend that takes them.
  await addSampleRows(cloud);
  const serverPath = join(user.home, 'servers', 'Cove');
  await installGame(serverPath, { start: 'fabric-server-launch.jar', properties: { 'online-mode': false } });
  const server = { id: 'cove', name: 'Cove', serverPath, serverType: 'fabric', version: '1.21.1', ram: 512 };
  mkdirSync(user.userData, { recursive: true });
  // The required mod gives the join something to download, which the cancelled attempt below
  // relies on.
  writeFileSync(
    join(user.userData, 'servers.json'),
    JSON.stringify([{ ...server, required_mods: [LANTERN] }]),
  );
});
afterAll(async () => {
  await user.leave();
  await world.stop();
});

const open = () => user.open({ env: { ...world.env, ...launcher.environment } });
/**
 * Bound to a page, because the second start of the application brings a new one.
 */
const buttonsOf = (page: Page) => (name: string) => page.getByRole('button', { name, exact: true });

it('a player signs in, joins, cancels, joins with another account and as a guest, and sees refusals', async () => {
  const { application, page } = await open();
  const button = buttonsOf(page);
  // A launch without an account counts as 'guest'.
  const players = () => launcher.calls.map(({ account }) => account?.accounts[0]?.username ?? 'guest');
  /** Joins, waits until the game runs, and ends the game. */
  const play = async (...asWhom: readonly string[]) => {
    await page.getByText('Minecraft is running').waitFor();
    // The whole history is compared, not just the newest entry, so a launch too many or a wrong
    // order fails here.
    await expect.poll(players).toEqual(asWhom);
    await button('Cancel').click();
    // The old button has to be gone, or a later step could press it.
    await button('Cancel').waitFor({ state: 'detached' });
  };

  await button('Start').click();
  // The server is still starting, and the click waits until the button can be used.
  await button('Join').click({ timeout: 60_000 });
  await page.getByText('Sign in to Minecraft?').waitFor();
  signIn.settings.clicks = MARA;
  await button('Sign In').last().click();
  await button('Minecraft Account: Mara').waitFor();
  // Signing in must not launch the game by itself.
  expect(players()).toEqual([]);

  // The mods download slowly, and the player cancels.
  catalogue.behave({ delayMs: 20_000 });
  await button('Join').press('Enter');
  await page.getByText('Comparing your mods with those of the server').waitFor();
  await page.keyboard.press('Escape');
  await button('Cancel').press('Enter');
  await button('Cancel').waitFor({ state: 'detached' });
  // Brings back the normal speed. The next check expects a single launch, so the cancelled join
  // must not have reached the launcher.
  catalogue.behave();
  await button('Join').click();
  await play('Mara');

  signIn.settings.clicks = ILJA;
  await button('Minecraft Account: Mara').click();
  await page.getByRole('menuitem', { name: 'Add Account' }).click();
  await button('Minecraft Account: Ilja').waitFor();
  await button('Join').click();
  await play('Mara', 'Ilja');

  await button('Minecraft Account: Ilja').click();
  await page.getByRole('menuitem', { name: 'Remove from This Computer' }).click();
  // Removing the account in use leaves none selected, although Mara's is still stored. The next
  // join therefore offers to continue as a guest.
  await button('Minecraft Account').waitFor();
  await button('Join').click();
  await button('Continue as Guest').click();
  await play('Mara', 'Ilja', 'guest');

  await button('Public Server List').click();
  const joinPublic = (name: string) =>
    page.getByRole('listitem').filter({ hasText: name }).getByRole('button', { name: 'Join server' });
  await joinPublic('Lantern Cove').click();
  await page.getByText('Sign in Required').waitFor();
  await button('Cancel').click();

  await button('Minecraft Account').click();
  // Ilja's account is gone from the menu, and Mara can be chosen again without another sign-in.
  expect(await page.getByRole('menuitemcheckbox').allTextContents()).toEqual(['Mara']);
  await page.getByRole('menuitemcheckbox', { name: 'Mara' }).click();
  await button('Minecraft Account: Mara').waitFor();

  const uuid = '01234567-89ab-cdef-0123-456789abcdef';
  await cloud.query('insert into server_banlist values ($1, $2, $3)', [
    userIdOf('Lantern Cove'),
    'Mara',
    uuid,
  ]);
  expect(await joinPublic('Quiet Hills').isDisabled()).toBe(true);
  await joinPublic('Lantern Cove').click();
  await page.getByText('You are banned from this server.').waitFor();
  await page.keyboard.press('Escape');
  // A column name cannot be passed as a query parameter, so it is put into the text, while the
  // value and the id are passed as parameters.
  const change = (name: string, column: string, value: unknown) =>
    cloud.query(`update servers set ${column} = $2 where id = $1`, [userIdOf(name), value]);
  await change('Lantern Cove', 'status', 'offline');
  // The list still offers the server when the player clicks. The ban is also still stored, so the
  // offline message has to win over it, and afterwards the button becomes disabled.
  await joinPublic('Lantern Cove').click();
  await page.getByText('Server is offline').waitFor();
  await expect.poll(() => joinPublic('Lantern Cove').isDisabled()).toBe(true);

  // The owner changes the version while the player reads why the join has failed.
  launcher.order({ refuses: 'No such version' });
  await joinPublic('Redstone Yard').click();
  await page.getByText('No such version').first().waitFor();
  await change('Redstone Yard', 'version', '1.21.1');
  // Lifts the refusal before the retry, which must then succeed.
  launcher.order();
  await button('Try Again').click();
  await play('Mara', 'Ilja', 'guest', 'Mara');
  // The retry has to read the version again. The refused attempt adds no entry to the calls, so
  // Mara appears just once more.
  expect(launcher.calls.at(-1)?.args).toContain('fabric:1.21.1');
  await change('Redstone Yard', 'whitelist_enabled', true);

  // The owner has to know who asks, so the player signs in first.
  await joinPublic('Redstone Yard').click();
  await button('Request Whitelist').click();
  await page.getByRole('textbox', { name: 'Email' }).fill('mara@example.org');
  await page.keyboard.press('Enter');
  await page.getByText('We emailed').waitFor();
  // No field is looked up, so the focus must already be where the code belongs. Without a code
  // nothing is typed, and the wait for the text to go away times out.
  await page.keyboard.type(codes.get('mara@example.org') ?? '');
  await page.keyboard.press('Enter');
  await page.getByText('We emailed').waitFor({ state: 'detached' });
  // The first press only led to the sign-in, so the request has to be made again.
  await button('Request Whitelist').click();
  await page.getByText('Request sent to Oleg').waitFor();
  // Asking for a place on the whitelist launches no game, so the count stays at four.
  expect(players()).toHaveLength(4);

  // This computer has no password store, so Mara's Minecraft sign-in ends with the application.
  application.process.kill('SIGTERM');
  // The first application must have ended before the server's settings change and a second one
  // opens with the same data.
  await application.exited;
  // Meanwhile she turns the whitelist on, but is not on it herself.
  appendFileSync(join(user.home, 'servers', 'Cove', 'server.properties'), '\nwhite-list=true\n');
  const again = await open();
  const newButton = buttonsOf(again.page);
  await newButton('Start').click();
  await newButton('Join').click({ timeout: 60_000 });
  await again.page.getByText('Sign in Required').waitFor();
  await newButton('Sign In').last().click();
  // Adding him to the whitelist and joining is one step, and the launch that follows becomes the
  // fifth entry.
  await newButton('Add Ilja and Join').click();
  await again.page.getByText('Minecraft is running').waitFor();
  await expect.poll(players).toEqual(['Mara', 'Ilja', 'guest', 'Mara', 'Ilja']);
}, 180_000);
