/*
 * Checks that unsaved input survives attempts to close, hide and quit, until the user decides
 * about it. The test starts with a saved preference to quit on closing and with a tray, so that it
 * can leave both through the window and through the tray menu. A single changed number, entered
 * once, is carried through a cancelled close and a hidden window, and is saved only at the end.
 * Whether it was kept is therefore read from server.properties after the application has exited.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { runProgram } from '#node/processes';
import { VirtualDisplay } from '../sandbox/display';
import { installGame } from '../sandbox/game';
import { TestBus } from '../src/main/shell/desktop/linux/stand-ins';
import { Panel } from '../src/main/shell/desktop/linux/test-panel';
import { TestUser } from './application';

let user: TestUser;
let display: VirtualDisplay;
let bus: TestBus;
beforeEach(async () => {
  user = new TestUser();
  [display, bus] = await Promise.all([VirtualDisplay.start(), TestBus.start()]);
});
afterEach(async () => {
  await user.leave();
  await Promise.all([display.stop(), bus.end()]);
});

it('asks about unsaved settings before every way to quit', async () => {
  const folder = join(user.home, 'servers', 'friday');
  await installGame(folder);
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'friday', name: 'Friday', serverPath: folder, serverType: 'vanilla', ram: 512 };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));
  // With this choice stored, closing the window means quitting, and the question about the tray
  // does not come first.
  writeFileSync(join(user.userData, 'user-preferences.json'), '{"closeBehavior":"quit"}');

  const panel = await Panel.open(bus);
  const env = { DISPLAY: display.name, DBUS_SESSION_BUS_ADDRESS: bus.address };
  const isShown = async () => {
    const search = ['search', '--onlyvisible', '--name', '^VezorIvarive'];
    return (await runProgram('xdotool', search, { env: { ...process.env, ...env } })).code === 0;
  };
  const { application, page } = await user.open({ env });
  // The item has to be there before the window is hidden, because the test later quits through its
  // menu.
  await application.until(() => expect(panel.items).toHaveLength(1));
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+8');
  // The locator is evaluated at each use, so it serves both for the discarded text and for the
  // attempts to quit.
  const question = page.getByRole('dialog', { name: 'Unsaved Changes' });

  // Escape restores a number, but asks before it discards a text.
  const maxPlayers = page.getByRole('spinbutton', { name: 'Max Players' });
  // The field held 20 before, so typing 5 and pressing Escape must bring back 20 without a
  // question.
  await maxPlayers.fill('5');
  await maxPlayers.press('Escape');
  expect(await maxPlayers.inputValue()).toBe('20');
  await page.getByText('Edit MOTD', { exact: true }).click();
  const message = page.getByRole('textbox', { name: 'MOTD Text Editor' });
  await message.fill('Hello');
  await message.press('Escape');
  await question.getByRole('button', { name: 'Keep Writing' }).click();
  expect(await message.inputValue()).toBe('Hello');
  await message.press('Escape');
  await question.getByRole('button', { name: 'Discard Changes' }).click();
  await message.waitFor({ state: 'hidden' });

  // This value stays unsaved during both attempts to quit below.
  await maxPlayers.fill('77');

  await page.close({ runBeforeUnload: true });
  // Cancelling must leave the application running with 77 still in the field, since the next
  // attempt saves it.
  await question.getByRole('button', { name: 'Cancel' }).click();
  await question.waitFor({ state: 'hidden' });

  // A hidden window keeps unsaved input; ending the application loses it.
  await page.evaluate(() => window.hostBridge.ipc.invoke('apply-close-behavior-and-close', 'tray'));
  await application.until(async () => expect(await isShown()).toBe(false));
  const quit = (await panel.menu()).find((entry) => String(entry.label).startsWith('Quit'));
  await panel.click(quit?.id);
  // The question can be answered only in a visible window, so quitting from the tray must bring it
  // back first.
  await application.until(async () => expect(await isShown()).toBe(true));
  await question.getByRole('button', { name: 'Save & Proceed' }).click();
  expect(await application.exited).toBe(0);
  // Reading after the exit proves that the save was complete before the process ended.
  expect(readFileSync(join(folder, 'server.properties'), 'utf8')).toContain('max-players=77');
});
