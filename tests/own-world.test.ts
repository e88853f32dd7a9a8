/*
 * Imports a world from the player's own saves into a new server, working the wizard mostly by
 * keyboard. Five worlds are put into the saves folder before the application opens, each with a
 * different answer to whether a server can be made from it. The test chooses them in turn and
 * compares the version field and the Next button, then finishes with the one good world and checks
 * that its files reached the server. The wizard keeps its state between these steps, so their
 * order matters.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { javaWorldFiles, putFiles } from '../sandbox/worlds';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld;
/** Outside the checkout, because the application creates no servers in its own folder. */
let home: string;
beforeEach(async () => {
  user = new TestUser();
  home = mkdtempSync(join(tmpdir(), 'home-'));
  world = await OutsideWorld.start(user);
});
afterEach(async () => {
  await user.leave();
  await world.stop();
  rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

const SOON = { timeout: 60_000 };

it('imports a world of the player into a new server with the keyboard', { timeout: 180_000 }, async () => {
  const saves = join(home, '.minecraft/saves');
  // The extra file is looked for in the new server at the end, which proves that this very world
  // was copied.
  putFiles(join(saves, 'Harbour Town'), {
    ...javaWorldFiles({ version: '1.21.1' }),
    'data/marker.dat': 'mine',
  });
  putFiles(join(saves, 'Nameless'), javaWorldFiles()); // a world without a version
  putFiles(join(saves, 'Joke'), javaWorldFiles({ version: '25w14a' })); // no server exists for this version
  putFiles(join(saves, 'Preview'), javaWorldFiles({ version: '26.1-snapshot-1' }));
  // Only level.dat is written, so the world has no region folder and the wizard must refuse it.
  putFiles(join(saves, 'Broken'), { 'level.dat': javaWorldFiles()['level.dat'] ?? '' });
  const { application, page } = await user.open({ env: { ...world.env, HOME: home } });
  const press = async (name: string) => {
    const button = page.getByRole('button', { name, exact: true });
    // `press` focuses the button and sends the key without waiting for it to be enabled, so Enter
    // could be lost without this trial.
    await button.click({ trial: true }); // waits until the button is enabled
    await button.press('Enter');
  };
  await page.getByRole('button', { name: 'Create Server' }).first().press('Enter');
  await page.getByRole('radio', { name: /^Vanilla/ }).click();
  await press('Next');
  await page.getByRole('tab', { name: 'Create New World' }).press('ArrowRight');

  const worlds = page.getByRole('listbox', { name: 'Import Existing World' });
  const choose = (name: string) => worlds.getByRole('option', { name }).press('Enter');
  // Gives the state at this moment. Poll it where the button still has to become enabled, and read
  // it once only after another wait has shown that the page has settled.
  const mayGoOn = () => page.getByRole('button', { name: 'Next', exact: true }).isEnabled();
  const version = () => page.getByRole('button', { name: /^Minecraft Version/ }).innerText();
  // End moves to the last option without choosing it, so Next must stay disabled.
  await worlds.getByRole('option').first().press('End');
  expect(await mayGoOn()).toBe(false);
  await choose('Broken');
  await expect.poll(() => page.getByRole('alert').textContent()).toContain('overworld region directory');
  expect(await mayGoOn()).toBe(false);
  await choose('Joke');
  await page.getByText('no Vanilla server for Minecraft 25w14a').waitFor();
  expect(await mayGoOn()).toBe(false);
  await choose('Preview');
  // Unlike 25w14a, this snapshot has a server, so a version that is not a release is no reason to
  // refuse a world.
  await expect.poll(mayGoOn, SOON).toBe(true);
  await choose('Nameless');
  await expect.poll(version).toBe('Select a Minecraft version...');
  await page.waitForTimeout(500); // no version is chosen automatically either
  expect(await version()).toBe('Select a Minecraft version...');
  expect(await mayGoOn()).toBe(false);
  await page.getByRole('tab', { name: 'Import Existing World' }).press('ArrowLeft');
  await expect.poll(version).toMatch(/^1\.21\.11\b/); // not the version of the imported world
  await page.getByRole('tab', { name: 'Create New World' }).press('ArrowRight');
  await expect.poll(version).toBe('Select a Minecraft version...'); // the version of the new world must not be used
  await choose('Harbour Town');
  // `count` does not wait, so the selection must be visible before the missing alert means
  // anything.
  await worlds.getByRole('option', { name: 'Harbour Town', selected: true }).waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);
  // The `\b` tells the two versions apart: 1.21.1 matches, but 1.21.11 does not, because there is
  // no word boundary between its last two digits.
  await expect.poll(version).toMatch(/^1\.21\.1\b/);
  await page.getByRole('button', { name: /^Minecraft Version/ }).click();
  await page.getByRole('combobox', { name: /^Search/ }).fill('1.21.11');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape');
  await page.getByText('Potential Version Mismatch').waitFor();
  // The mismatch of 1.21.11 with a world from 1.21.1 is only a warning and does not block the
  // wizard.
  await expect.poll(mayGoOn, SOON).toBe(true);
  await choose('Harbour Town'); // the world proposes its own version again
  await expect.poll(version).toMatch(/^1\.21\.1\b/);
  await expect.poll(mayGoOn, SOON).toBe(true);

  await press('Next');
  await page.getByRole('heading', { name: 'Performance Setup' }).waitFor();
  await press('Next');
  await page.getByText('Imported: Harbour Town').waitFor();
  await press('Launch Server');
  await page.getByRole('button', { name: 'Continue to Dashboard' }).waitFor(SOON);
  const servers = JSON.parse(readFileSync(join(user.userData, 'servers.json'), 'utf8'));
  // An array must also match in length, so this proves that exactly one server was created.
  expect(servers).toMatchObject([{ version: '1.21.1', worldName: 'Harbour Town' }]);
  expect(readFileSync(join(servers[0].serverPath, 'Harbour Town/data/marker.dat'), 'utf8')).toBe('mine');
  application.process.kill('SIGTERM'); // the application also ends its server
  // Waits for the end here, so that the home is not deleted while the application still runs.
  await application.exited;
});
