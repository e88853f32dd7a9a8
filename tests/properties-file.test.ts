/*
 * Checks what happens when server.properties changes on disk while the user edits it. The test
 * plays both sides: it types into the editor and writes the file directly, then saves. The first
 * conflict ends with the user's text discarded, the second with the other text overwritten.
 */
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { installGame } from '../sandbox/game';
import { TestUser } from './application';

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

it('lets the user choose when another program has changed server.properties during editing', async () => {
  const folder = join(user.home, 'servers', 'mill');
  const file = join(folder, 'server.properties');
  await installGame(folder);
  writeFileSync(file, 'motd=One\r\nmax-players=5\r\n');
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'mill', name: 'Mill', serverPath: folder, serverType: 'vanilla', version: '1.21.1' };
  // The application finds this server in its list at launch, so the test need not create one
  // through the page.
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));

  const { page } = await user.open();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  const editor = page.getByRole('textbox', { name: 'server.properties' });
  const changed = page.getByText('server.properties was changed meanwhile');
  await button('Mill').press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await page.keyboard.press('Alt+8');
  await button('Open server.properties').click();

  await editor.fill('motd=Mine\nmax-players=5\n');
  // The order matters: the other program writes after the user has typed and before the user
  // saves.
  writeFileSync(file, 'motd=One\nmax-players=9\n');
  await button('Save Changes').click();
  await changed.waitFor();
  // The save has not touched the file: it still has 9 players, not the 5 from the editor.
  expect(readFileSync(file, 'utf8')).toBe('motd=One\nmax-players=9\n');
  await button('Discard my changes').click();
  await expect.poll(() => editor.inputValue()).toBe('motd=One\nmax-players=9\n');

  // The editor now holds the other program's text, so this begins a second, separate conflict.
  await editor.fill('motd=Mine\n');
  writeFileSync(file, 'motd=Theirs\n');
  await button('Save Changes').click();
  await button('Overwrite theirs').click();
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('motd=Mine\n');
  await changed.waitFor({ state: 'hidden' });
  await editor.fill('motd=Again\n');
  await button('Save Changes').click();
  // This save goes through without a question, because the file still holds what the previous save
  // wrote.
  await expect.poll(() => readFileSync(file, 'utf8')).toBe('motd=Again\n');
});
