/*
 * Checks that a server whose recorded mod is absent from its folder asks for a confirmation,
 * whether it is started from its card, from its own page or after a restored backup. The test
 * writes the game folder and the stored list by hand before the window opens, so the application
 * finds a finished server. One server then passes through all stages in turn, and each stage
 * relies on the state that the one before has left.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { modrinth } from '../sandbox/stand-ins/modrinth';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 90_000 });

let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [modrinth()]);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its server
  // The exit is awaited before the cleanup, so that no running process still uses the user's files
  // or the services.
  await application.exited;
  await user.leave();
  await world.stop();
});

it('asks before starting a server with missing mods on every screen, and starts it after a confirmation', async () => {
  const serverPath = join(user.home, 'servers', 'modded');
  await installGame(serverPath);
  mkdirSync(join(serverPath, 'mods'));
  mkdirSync(user.userData, { recursive: true });
  const mod = { type: 'mod', source: 'modrinth', id: 'Gone', name: 'Gone Blocks', fileName: 'gone.jar' };
  const server = { id: 'modded', name: 'Modded', serverPath, serverType: 'vanilla', ram: 256 };
  // The record names `gone.jar` while the `mods` folder stays empty, and this difference is what
  // raises the question.
  const record = { ...server, required_mods: [{ ...mod, versionId: 'NoSuchVersion' }] };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([record]));

  const opened = await user.open({ env: world.env });
  application = opened.application;
  const { page } = opened;
  // A locator searches again at each use, so this one serves every later appearance of the
  // question.
  const question = page
    .getByRole('region', { name: 'Notifications' })
    .locator('[data-removed="false"]') // the earlier notice may still be fading out
    .filter({ hasText: /mods that are missing.*Gone Blocks/ });
  const insist = () => question.getByRole('button', { name: 'Start anyway' }).click();
  const card = page.getByRole('article').filter({ hasText: 'Modded' });

  await card.getByRole('button', { name: 'Start' }).click();
  await question.waitFor();
  await insist();
  await card.getByText('Online').waitFor();
  expect(await question.count()).toBe(0);

  await card.getByRole('button', { name: 'More actions' }).click();
  await page.getByRole('menuitem', { name: 'Restart' }).click();
  // Just after the click the card still shows the state of the old run. Without waiting for it to
  // vanish, the next line would pass before the restart.
  await card.getByText('Online').waitFor({ state: 'detached' });
  await card.getByText('Online').waitFor(); // with the mods that the user has accepted as missing
  expect(await question.count()).toBe(0);

  await page.getByRole('button', { name: 'Modded', exact: true }).press('Enter');
  await page.getByRole('heading', { level: 1, name: 'Modded' }).waitFor();
  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await page.getByRole('button', { name: 'Start', exact: true }).click();
  // Unlike the restart above, a stop followed by a start asks again.
  await question.waitFor();
  await insist();
  await page.getByText('Online', { exact: true }).first().waitFor();

  await page.keyboard.press('Alt+4');
  await page.getByRole('button', { name: 'Backup Server Now' }).click();
  await page.getByRole('button', { name: 'Restore Backup' }).click();
  await page.getByRole('dialog').getByRole('button', { name: 'Restore Backup' }).click();
  await question.waitFor();
  await page.getByText('Backup restored').waitFor();
  // After a restore the notice first offers a plain `Start`. The confirmation comes after that, so
  // two clicks are needed here.
  await question.getByRole('button', { name: 'Start', exact: true }).click();
  await insist();
  await page.getByText('Online', { exact: true }).first().waitFor();
});
