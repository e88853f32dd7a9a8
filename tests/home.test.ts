/*
 * Tests the home screen with server records and small games that are prepared on disk before the
 * application opens. openHome installs the games, writes servers.json, starts the application and
 * keeps it in a shared variable, which the cleanup after each test needs in order to end it. So
 * each test has to go through openHome once, after anything that must be in its environment, such
 * as a replaced folder dialog. Cards are then found by server name, and results are checked on the
 * page and in the server folders.
 */
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { freePort } from '../sandbox/free-port';
import { type InstalledGame, installGame } from '../sandbox/game';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

// Each test starts the application and real games, which is slow on a busy machine.
vi.setConfig({ testTimeout: 90_000 });

let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its servers
  // Waiting for the exit keeps the application from working on its files and connections while the
  // user and the world are cleaned up.
  await application.exited;
  await user.leave();
  await world.stop();
});

/** Opens the home screen of a user with these servers, the latest first. */
async function openHome(
  servers: Readonly<Record<string, InstalledGame>>,
  env: NodeJS.ProcessEnv = {},
): Promise<Page> {
  // The application has not run yet, so its data folder has to be made before servers.json can be
  // written.
  mkdirSync(user.userData, { recursive: true });
  const records: object[] = [];
  // Entries come in the order in which the test wrote them, except that names that look like whole
  // numbers would move to the front.
  for (const [name, behaviour] of Object.entries(servers)) {
    const serverPath = join(user.home, 'servers', name);
    await installGame(serverPath, behaviour);
    // The number of records so far sets the age: the first server was active now, the second 1
    // hour ago, the third 2 hours ago. This gives the cards a known order.
    const lastActive = Date.now() - records.length * 3_600_000;
    // For a vanilla server, the host would download and start the real program.
    const serverType = behaviour.start ? 'fabric' : 'vanilla';
    records.push({
      id: name,
      name,
      serverPath,
      serverType,
      version: '1.21.8',
      ram: 256,
      lastActive,
    });
  }
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify(records));
  // The test's own variables come last and win, which lets a test put another PATH in place.
  const opened = await user.open({ env: { ...world.env, ...env } });
  application = opened.application;
  return opened.page;
}

/**
 * hasText finds a part of any text in the card, ignoring case, so a server's name must not occur
 * in another card of the same test.
 */
const card = (page: Page, name: string) => page.getByRole('article').filter({ hasText: name });
/**
 * Reads the names at once, without waiting. Where the order or number of cards is about to change,
 * the callers poll.
 */
const names = (page: Page) => page.getByRole('article').getByRole('heading').allTextContents();

it('starts and stops servers from their cards, which do not move while the user points at them', async () => {
  // Choosing the port here lets the test look for exactly this number on the card.
  const port = await freePort();
  const page = await openHome({
    first: {},
    second: { startMs: 1500, properties: { 'server-port': port, 'max-players': 7 } },
    broken: { crash: 'Out of luck' },
  });
  const second = card(page, 'second');
  await second.getByText('Last active: 1 hour ago').waitFor();
  await second.getByRole('button', { name: 'Start' }).dblclick(); // "Cancel" replaces "Start" under the pointer
  // Reaching "Online" shows that the second click of the pair has not cancelled the start.
  await second.getByText('Online').waitFor();
  await second.getByText('0/7 players').waitFor();
  await second.getByText(`:${port}`).waitFor();
  // The second server is now the latest, but the pointer is still on its card, so the order stays.
  // Hovering over the heading takes the pointer away, and only then may the card move to the
  // front.
  expect(await names(page)).toEqual(['first', 'second', 'broken']);
  await page.getByRole('heading', { name: 'Servers' }).hover();
  await expect.poll(() => names(page)).toEqual(['second', 'first', 'broken']);

  await second.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Restart' }).click();
  await second.getByText('Starting').waitFor();
  await second.getByRole('button', { name: 'Cancel' }).click();
  await second.getByText('Offline').waitFor();
  await card(page, 'broken').getByRole('button', { name: 'Start' }).click();
  await page.getByText('Failed to start server').waitFor();
  await card(page, 'broken').getByText('Did not start').waitFor();
  expect(await page.getByText(/^Failed to/).count()).toBe(1); // the cancelled start shows no failure
});

/** A program that replaces the folder dialog. */
function replaceFolderDialog(script: (folder: string) => string) {
  // No server may be in the application's folder, which contains this user's home.
  const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
  // Vitest runs this after the afterEach hooks, when the application has ended and no longer uses
  // the folder.
  onTestFinished(() => rmSync(elsewhere, { recursive: true, force: true }));
  // The mode makes the script executable, without which it could not be started in place of
  // zenity.
  writeFileSync(join(elsewhere, 'zenity'), `#!/bin/sh\n${script(elsewhere)}\n`, { mode: 0o755 });
  // The new folder comes first in PATH, so this zenity is found before an installed one, while
  // other programs stay reachable through the rest.
  return { elsewhere, PATH: `${elsewhere}${delimiter}${process.env.PATH}` };
}

it('moves the folder of a stopped server', async () => {
  // Zenity prints the chosen folder, so the script prints one too and stands for a user who has
  // picked it.
  const { elsewhere, PATH } = replaceFolderDialog((folder) => `echo '${folder}'`);
  const page = await openHome({ travelling: {}, playing: {} }, { PATH });
  const change = (name: string) => card(page, name).getByRole('button', { name: 'Edit server path' });
  await card(page, 'playing').getByRole('button', { name: 'Start' }).click();
  await card(page, 'playing').getByText('Online').waitFor();
  expect(await change('playing').isDisabled()).toBe(true);
  // A normal click would wait for the disabled button until it times out, so force skips that
  // check.
  await change('playing').click({ force: true }); // the click must not open the server
  await change('travelling').click();
  await page.getByText('Server location updated').waitFor();
  // The chosen folder becomes the parent: the server keeps its folder name and ends up in
  // elsewhere/travelling.
  const folder = join(elsewhere, 'travelling');
  await card(page, 'travelling').getByText(folder).waitFor();
  expect(existsSync(join(folder, 'server.properties'))).toBe(true);
  // The old folder must be gone, which tells a move from a copy.
  expect(existsSync(join(user.home, 'servers', 'travelling'))).toBe(false);
});

it('asks for a path where the system opens no folder dialog', async () => {
  // Zenity ends with 1 when a user cancels. With 255 the application has to take it that no dialog
  // could open, and show its own.
  const { elsewhere, PATH } = replaceFolderDialog(() => 'exit 255');
  const page = await openHome({ travelling: {} }, { PATH });
  const change = () => card(page, 'travelling').getByRole('button', { name: 'Edit server path' }).click();
  const dialog = page.getByRole('dialog');
  await change();
  await dialog.waitFor();
  await page.keyboard.press('Escape');
  await dialog.waitFor({ state: 'detached' });
  // Closing the dialog with Escape must leave the button usable for another try.
  await change();
  const path = dialog.getByLabel('Path');
  await path.fill(`${elsewhere}/missing`);
  await path.press('Enter');
  await dialog.getByText(/^There is nothing at/).waitFor();
  // The path is typed with quotation marks around it, as some file managers copy it, and they must
  // not count as part of the path.
  await path.fill(`"${elsewhere}"`);
  await path.press('Enter');
  await card(page, 'travelling').getByText(join(elsewhere, 'travelling')).waitFor();
});

it('crops a picture to a server icon, starting with the whole picture', async () => {
  const page = await openHome({ harbour: {} });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('More actions').click();
  await page.getByRole('menuitem', { name: 'Edit server icon and name' }).click();
  const pick = async (colour: string) => {
    const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200" style="background:${colour}"/>`;
    const file = { name: `${colour}.svg`, mimeType: 'image/svg+xml', buffer: Buffer.from(picture) };
    await page.locator('input[type=file]').setInputFiles(file);
    // The picture loads after the file is handed over, and "Crop" becomes enabled once it can be
    // used.
    await expect.poll(() => button('Crop').isEnabled()).toBe(true);
  };
  const zoom = page.getByRole('slider', { name: 'Crop' });
  await pick('red');
  // End takes the slider to its highest value, here 5. The next picture must start at 1 again, so
  // the zoom of the red one may not carry over to the blue one.
  await zoom.press('End');
  expect(await zoom.getAttribute('aria-valuenow')).toBe('5');
  await button('Crop').click();
  await pick('blue');
  expect(await zoom.getAttribute('aria-valuenow')).toBe('1');
  await button('Crop').click();
  await button('Save').click();
  await page.getByText('Server card updated').waitFor();
  // In a PNG, 8 bytes of signature and 8 bytes of chunk length and type come before the width at
  // byte 16 and the height at byte 20. Minecraft expects an icon of 64 by 64.
  const icon = readFileSync(join(user.home, 'servers', 'harbour', 'server-icon.png'));
  expect([icon.readUInt32BE(16), icon.readUInt32BE(20)]).toEqual([64, 64]);
});

it('works with the keyboard alone', async () => {
  const page = await openHome({ alpha: {}, beta: {}, gamma: {} });
  // Keys pressed before the cards are there would have nothing to move to.
  await card(page, 'alpha').waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.textContent);
  // With no card focused, ArrowUp goes to the last card. ArrowDown then wraps from the last one to
  // the first.
  await page.keyboard.press('ArrowUp');
  expect(await focused()).toBe('gamma');
  await page.keyboard.press('ArrowDown');
  expect(await focused()).toBe('alpha');
  await page.keyboard.press('Control+f');
  // The capitals check that the search ignores case: 'BET' leaves only beta.
  await page.keyboard.type('BET');
  await expect.poll(() => names(page)).toEqual(['beta']);
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.getByRole('heading', { level: 1, name: 'beta' }).waitFor();
  await page.getByRole('button', { name: 'Back to server list' }).press('Enter');
  // Going back must return the focus to the card the user came from, not to the top of the list.
  await expect.poll(focused).toBe('beta');
});

it('holds back a start with a Java of unknown security until the user has confirmed twice', async () => {
  const page = await openHome({ scripted: { start: 'start.sh' } });
  await card(page, 'scripted').getByRole('button', { name: 'Start' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByText('scripted').waitFor();
  await page.waitForTimeout(700); // the application ignores an earlier click as part of a double click
  // The second click lands after the first has changed the dialog, and must not count as the
  // second confirmation.
  await dialog.getByRole('button', { name: 'Start anyway' }).dblclick();
  await dialog.getByRole('button', { name: 'I understand' }).waitFor();
  // This pause gives a wrongly accepted click time to close the dialog, and also lets the next
  // click count as a new one.
  await page.waitForTimeout(700);
  expect(await dialog.count()).toBe(1);
  await dialog.getByRole('button', { name: 'I understand' }).click();
  await card(page, 'scripted').getByText('Online').waitFor();
});
