/*
 * Updates an outdated Paper server from its console, first with a download that fails and then
 * with one that works. The installed build is read from the server list on disk, which the
 * application rewrites, and not from the page. Both attempts use the same open dialog, and after
 * each one the server must be online again.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { paper } from '../sandbox/stand-ins/paper';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 90_000 });

/**
 * One service for the whole file, started and stopped with each test's world. The test changes its
 * behaviour while the application runs.
 */
const maker = paper();
let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [maker]);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its server
  await application.exited;
  await user.leave();
  await world.stop();
});

it('offers the newest Paper build in the log of an outdated server, and restarts it', async () => {
  const serverPath = join(user.home, 'servers', 'paper');
  await installGame(serverPath);
  mkdirSync(user.userData, { recursive: true });
  const list = join(user.userData, 'servers.json');
  const server = { id: 'paper', name: 'Papery', serverPath, serverType: 'paper', ram: 256 };
  writeFileSync(list, JSON.stringify([{ ...server, version: '1.21.4', paperBuild: 230 }]));
  // Reads the file again on each call, so it shows what the application has saved by then.
  const buildOf = () => JSON.parse(readFileSync(list, 'utf8'))[0].paperBuild;

  const opened = await user.open({ env: world.env });
  application = opened.application;
  const { page } = opened;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const isOnline = () => page.getByText('Online', { exact: true }).first().waitFor();
  await button('Papery').press('Enter');
  await button('Start').click();
  await isOnline();
  await button('Console').click();
  // `say` brings the text into the server's log, where the application looks for a notice that the
  // server is outdated.
  await page.getByPlaceholder('Type a command...').fill('say you are 2 version(s) behind');
  await page.keyboard.press('Enter');
  await button('Update Paper Build').click();
  const dialog = page.getByRole('dialog', { name: 'Update Paper Build' });
  await dialog.getByText('#230').waitFor();

  // Only the download is refused. The old build 230 must stay in the list, and the server must
  // come back.
  maker.behave({ refuse: 404, route: 'GET /v1/objects/:name' });
  await dialog.getByRole('button', { name: 'Update & Restart' }).click();
  await page.getByText('Paper was not updated').waitFor();
  await isOnline();
  expect(buildOf()).toBe(230);

  // Without arguments, this lifts the refusal, so the second attempt goes from build 230 to 232.
  maker.behave();
  await dialog.getByRole('button', { name: 'Update & Restart' }).click();
  await page.getByText('Paper is up to date').waitFor();
  await dialog.waitFor({ state: 'hidden' });
  await isOnline();
  expect(buildOf()).toBe(232);
});
