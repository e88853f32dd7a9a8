import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

// Each test starts the application and a real game, which is slow on a busy machine.
vi.setConfig({ testTimeout: 120_000 });
const SOON = { timeout: 60_000 };

let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
let page: Page;
/** Outside the checkout, because no server may be in the application's own folder. */
let home: string;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [modrinth()]);
  home = mkdtempSync(join(tmpdir(), 'wizard-'));
  ({ application, page } = await user.open({ env: { ...world.env, HOME: home } }));
  await page.getByRole('button', { name: 'Custom Server Setup' }).waitFor(SOON);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its servers
  await application.exited;
  await user.leave();
  await world.stop();
  rmSync(home, { recursive: true, force: true });
});

const servers = (): readonly StoredServer[] => {
  const file = join(user.userData, 'servers.json');
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
};
/** The cached file of CurseForge that waits for its server. */
const fetchedFile = () => join(user.userData, 'curseforge-server-creation-cache', 'waystones.jar');
const fetchFile = () => {
  mkdirSync(dirname(fetchedFile()), { recursive: true });
  writeFileSync(fetchedFile(), 'a mod');
};
const heading = (name: string) => page.getByRole('heading', { name, level: 1 }).waitFor(SOON);
const next = () => page.getByRole('button', { name: 'Next', exact: true });

/** Presses Tab until the control with this name has the focus. */
async function tabTo(name: string): Promise<void> {
  for (let presses = 0; presses < 30; presses++) {
    await page.keyboard.press('Tab');
    const focused = page.locator(':focus');
    if (await focused.and(page.getByRole('button', { name, exact: true })).count()) return;
    if (await focused.and(page.getByLabel(name, { exact: true })).count()) return;
  }
  throw new Error(`The keyboard does not reach ${name}`);
}

it('creates a server with the keyboard alone, and is ready for the next one at once', async () => {
  await page.keyboard.press('Control+n');
  await heading('Server Type Setup');
  await page.keyboard.press('ArrowLeft');
  await page.getByRole('radio', { name: /Paper/, checked: true }).waitFor();
  await page.keyboard.press('ArrowRight');
  await tabTo('Next');
  await page.keyboard.press('Enter');
  await heading('World Setup');
  await expect.poll(() => next().isEnabled(), SOON).toBe(true); // versions and Java are loaded
  await tabTo('Next');
  await page.keyboard.press('Enter');
  await heading('Performance Setup');
  await tabTo('Name Your Server');
  await page.keyboard.type('Harbourwn');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.press('ArrowLeft');
  await page.keyboard.type(' to'); // the space is replaced, and the caret stays in place
  await tabTo('Next');
  await page.keyboard.press('Enter');
  await heading('Review Your Setup');
  fetchFile();
  world.vendor.behave({ route: 'GET /v1/objects/:id/server.jar', delayMs: 5000 }); // time for the next steps
  await tabTo('Launch Server');
  await page.keyboard.press('Enter');
  await heading('Setting Up Your Server');

  // Quitting now would delete the unfinished server.
  await page.evaluate(() => window.hostBridge.ipc.invoke('apply-close-behavior-and-close', 'quit'));
  const question = page.getByRole('dialog', { name: 'Quit during the setup?' });
  await question.getByText('Harbour-town').waitFor();
  await question.getByRole('button', { name: 'Keep Going' }).click();
  await question.waitFor({ state: 'hidden' });

  // The user starts the next server during the creation.
  await page.keyboard.press('Control+n');
  await heading('Server Type Setup');
  await next().click();
  await page.getByLabel('World Seed').fill('404');
  await expect.poll(() => servers().length, SOON).toBe(1);
  // The user has left the creation screen, but is still told that the server has no tunnel.
  await page.getByText('This computer is not linked').waitFor(SOON);
  await page.waitForTimeout(500);
  expect(await page.getByLabel('World Seed').inputValue()).toBe('404');
  expect(existsSync(fetchedFile())).toBe(true);
  expect(servers()).toMatchObject([{ name: 'Harbour-town', serverType: 'vanilla', ram: 3584 }]);

  // The name is taken now, in any letter case.
  await expect.poll(() => next().isEnabled(), SOON).toBe(true);
  await next().click();
  await page.getByLabel('Name Your Server').fill('harbour town');
  await next().click();
  await page.getByText('Server Name In Use').waitFor();
  await page.getByLabel('Name Your Server').fill('');
  await next().click();
  await heading('Review Your Setup');
});

it('uses another folder when the name is taken', async () => {
  await page.getByRole('button', { name: 'Custom Server Setup' }).click();
  await page.getByRole('radio', { name: /Paper/ }).click();
  await next().dblclick(); // a double click must not skip a step
  await heading('Server Plugins');
  await page.getByRole('button', { name: 'Back', exact: true }).click();
  await page.getByRole('radio', { name: /Vanilla/ }).click();
  await next().click();
  await expect.poll(() => next().isEnabled(), SOON).toBe(true);
  await next().click();
  await heading('Performance Setup');
  const folder = await page.getByLabel('Save Location').inputValue();
  mkdirSync(join(folder, 'HARBOUR'), { recursive: true });
  await page.getByLabel('Name Your Server').fill('Harbour');
  await page.getByRole('switch', { name: 'Quorl Content' }).click();
  await next().click();
  await page.getByText(join(folder, 'Harbour_1')).waitFor();
  await page.getByText('Harbour', { exact: true }).waitFor();
  await page.getByText('Enabled', { exact: true }).waitFor();

  // Leaving the wizard without a launch deletes the cached file.
  fetchFile();
  await page.getByRole('button', { name: 'Close and return to server list' }).click();
  await expect.poll(() => existsSync(fetchedFile())).toBe(false);
});
