import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { installGame } from '../sandbox/game';
import { paper } from '../sandbox/stand-ins/paper';
import { type RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

vi.setConfig({ testTimeout: 180_000, hookTimeout: 120_000 });
/**
 * Passed to waits that cover a server start, a restart or a save with a backup, which need more
 * than the default limit.
 */
const SOON = { timeout: 60_000 };

let user: TestUser;
let world: OutsideWorld;
let application: RunningApplication;
beforeEach(async () => {
  user = new TestUser();
  world = await OutsideWorld.start(user, [paper()]);
});
afterEach(async () => {
  application.process.kill('SIGTERM'); // the application also ends its server
  // Waiting for the exit comes before the user and the world are taken away, so the application
  // does not lose them while it is still ending its server.
  await application.exited;
  await user.leave();
  await world.stop();
});

it('asks before a world is opened with an older version, and before an unsaved task is lost', async () => {
  const serverPath = join(user.home, 'servers', 'friday');
  await installGame(serverPath);
  writeFileSync(join(serverPath, 'eula.txt'), 'eula=true\n');
  const server = { id: 'friday', name: 'Friday', serverPath, serverType: 'paper', version: '1.21.10' };
  const list = join(user.userData, 'servers.json');
  mkdirSync(user.userData, { recursive: true });
  writeFileSync(list, JSON.stringify([{ ...server, ram: 512, vezorivariveContentEnabled: false }]));
  // Reads the file anew on every call, so the checks see what was really saved and not what the
  // form shows. Index 0 is enough because the list holds one server.
  const version = () => JSON.parse(readFileSync(list, 'utf8'))[0].version;

  const opened = await user.open({ env: world.env });
  application = opened.application;
  const { page } = opened;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Friday').press('Enter', SOON);
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Control+Enter');
  await page.getByText('Online', { exact: true }).first().waitFor(SOON);

  await page.keyboard.press('Alt+8');
  // A locator searches only when it is used, so it can be made before the dialog exists and serves
  // for both times the question appears.
  const question = page.getByRole('dialog', { name: 'Go back to 1.21.4?' });
  await page.getByRole('button', { name: /^Select New Version/ }).click();
  await page.getByRole('combobox', { name: /^Search/ }).fill('1.21.4');
  await page.keyboard.press('Enter');
  await button('Save Changes').click();
  await question.getByRole('button', { name: 'Cancel' }).click();
  // Cancel must leave the file untouched. The form still holds 1.21.4, so the next Save Changes
  // asks the same question again.
  expect(version()).toBe('1.21.10');
  await button('Save Changes').click();
  await question.getByRole('button', { name: 'Create Backup & Proceed' }).click();
  await page.getByText('Settings saved').waitFor(SOON);
  expect(version()).toBe('1.21.4');
  // Exactly one entry also proves that the cancelled attempt made no backup.
  expect(readdirSync(join(serverPath, 'backups'))).toHaveLength(1);
  // Saving changes only the settings. The page goes on showing 1.21.10 for the running server
  // until the restart below brings up 1.21.4.
  await page.getByText('Paper · 1.21.10').waitFor();
  await button('Restart').click();
  await page.getByText('Paper · 1.21.4').waitFor(SOON);

  const unsaved = page.getByRole('dialog', { name: 'Unsaved Changes' });
  const name = page.getByRole('textbox', { name: 'Task Name' });
  await page.keyboard.press('Alt+5');
  await page.getByRole('button', { name: /Task$/ }).first().click();
  await name.fill('x');
  await page.keyboard.press('Alt+2');
  await unsaved.getByRole('button', { name: 'Save & Proceed' }).click();
  await unsaved.waitFor({ state: 'hidden' }); // the name is too short to be saved
  // The failed save has kept the user on the task, so the same field can be filled again without
  // opening the task anew.
  await name.fill('Nightly');
  await page.keyboard.press('Alt+2');
  await unsaved.getByRole('button', { name: 'Save & Proceed' }).click();
  // The log belongs to the page behind Alt+2, so seeing it proves that the save succeeded and let
  // the user go on. Returning with Alt+5 then shows that the task was kept.
  await page.getByRole('log').waitFor();
  await page.keyboard.press('Alt+5');
  await page.getByText('Nightly').waitFor();
});
