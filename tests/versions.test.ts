import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { writeJdk } from '../sandbox/stand-ins/java-vendor';
import { fabric } from '../sandbox/stand-ins/loaders';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { paper } from '../sandbox/stand-ins/paper';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 120_000, hookTimeout: 120_000 });
const SOON = { timeout: 60_000 };

const maker = paper();
let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
let page: Page;
let home: string;
beforeAll(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [maker, fabric(), modrinth()]);
  home = mkdtempSync(join(tmpdir(), 'versions-'));
  await writeJdk(join(user.userData, 'java/jdk-17'), '17.0.13+11');
  ({ application, page } = await user.open({ env: { ...world.env, HOME: home } }));
  await page.getByRole('button', { name: 'Custom Server Setup' }).click(SOON);
});
afterAll(async () => {
  application.process.kill('SIGTERM');
  // The application must have ended before its folders and the services it talks to are removed.
  await application.exited;
  await user.leave();
  await world.stop();
  rmSync(home, { recursive: true, force: true });
});

const button = (name: string) => page.getByRole('button', { name, exact: true });
const field = () => page.getByRole('button', { name: /^Minecraft Version/ });
const game = () => field().innerText();
const chosen = () => page.getByRole('radio', { checked: true });
/**
 * Polls until the state of Next equals the wanted one, so it also serves to wait for loading to
 * begin or end.
 */
const mayGoOn = (may: boolean) => expect.poll(() => button('Next').isEnabled(), SOON).toBe(may);

/** Opens the version step for a kind of server. */
async function choose(kind: string): Promise<void> {
  // Goes back to the first step from wherever the last test stopped, then presses Next until the
  // version field exists, since the number of steps between may differ by kind. The short pause
  // lets the page change before the field is counted again.
  while (await button('Back').count()) await button('Back').click();
  await page.getByRole('radio', { name: new RegExp(`^${kind}`) }).dispatchEvent('click');
  while (!(await field().count())) {
    await button('Next').click();
    await page.waitForTimeout(100);
  }
  await mayGoOn(true);
}

/**
 * Needs the version list to be open. Picking leaves it open, so a second pick can follow directly,
 * and Escape closes it.
 */
async function pick(version: string): Promise<void> {
  await page.getByRole('combobox', { name: /^Search/ }).fill(version);
  await page.keyboard.press('Enter');
}

it('selects a stable Paper version, and never shows the builds of another version', async () => {
  await choose('Paper');
  expect(await game()).toBe('1.21.10'); // the newest version has only unstable builds
  await field().click();
  expect(await chosen().locator('..').innerText()).toBe('Build #129');

  // Only one answer is held back, the one for 1.20.6. Its builds come after 1500 ms, when 1.20.4
  // is already chosen and shows #499; the 2000 ms wait below outlasts that, so a late overwrite
  // would be seen.
  maker.behave({ delayMs: 1500, times: 1 });
  await pick('1.20.6');
  await mayGoOn(false);
  await pick('1.20.4');
  await expect.poll(() => chosen().locator('..').innerText(), SOON).toBe('Build #499');
  await page.waitForTimeout(2000); // the late answer has arrived
  expect(await chosen().locator('..').innerText()).toBe('Build #499');

  maker.behave({ refuse: 'connection' });
  await pick('1.18.2');
  await page.keyboard.press('Escape');
  await page.getByText('Paper does not answer.').waitFor(SOON);
  await mayGoOn(false);
  // Without arguments the refusal is lifted, which must happen before Retry.
  maker.behave();
  await button('Retry').click();
  await mayGoOn(true);
});

it('changes the Java with the version, and shows when the one chosen by the user does not fit', async () => {
  // Starts on the version step where the previous test ended, so it cannot run alone.
  await field().click();
  await pick('1.16.5');
  await page.keyboard.press('Escape');
  const java = page.getByRole('combobox', { name: /Java/ });
  await expect.poll(() => java.innerText(), SOON).toMatch(/^Java 8/);
  await field().click();
  await pick('1.21.4');
  await page.keyboard.press('Escape');
  await expect.poll(() => java.innerText(), SOON).toMatch(/^Java 21/);

  await field().click();
  await pick('1.20.4'); // this version also supports the same Java
  await page.keyboard.press('Escape');
  await expect.poll(() => java.innerText(), SOON).toMatch(/^Java 17/);
  await field().click();
  await pick('1.21.4');
  await page.keyboard.press('Escape');
  await expect.poll(() => java.innerText(), SOON).toMatch(/^Java 21/);
  // From here the Java is set by hand while the version stays 1.21.4, so the mismatch is reported
  // instead of being corrected.
  await java.click();
  await page.getByRole('option').filter({ hasText: 'Java 17' }).first().click(SOON);
  await page.getByText('Compatible with Java 21 only. (Current: Java 17)').waitFor(SOON);
});

it('keeps the loader when the version changes, and finds the matching Geyser', async () => {
  await choose('Fabric');
  await field().click();
  await pick('1.21.11');
  await page.getByText('0.17.3').click();
  const geyser = page.getByRole('switch', { name: /Geyser/ });
  await geyser.click();
  await expect.poll(() => geyser.isChecked(), SOON).toBe(true);
  await pick('1.21.10');
  // The switch was on before the version changed, so polling would pass at once on the old state.
  // The fixed pause gives a wrong reset time to appear.
  await page.waitForTimeout(500);
  expect(await geyser.isChecked()).toBe(true);
  expect(await chosen().first().locator('..').innerText()).toBe('0.17.3');
  await pick('1.21.8');
  await page.getByText('No compatible Geyser or Floodgate build').waitFor(SOON);
  expect(await geyser.isChecked()).toBe(false);
});

it('creates the crossplay server from a stable Paper version', async () => {
  await button('Close and return to server list').click();
  await page.getByRole('button', { name: /^Java \+ Bedrock Crossplay/ }).click();
  // Gives the first jar requested since the file began, so no earlier test may download one. Until
  // a request exists it is undefined, and the poll tries again.
  const fetched = () => maker.requests.map(({ path }) => path).find((path) => path.endsWith('.jar'));
  await expect.poll(fetched, SOON).toMatch(/paper-1\.21\.10-129\.jar$/);
});
