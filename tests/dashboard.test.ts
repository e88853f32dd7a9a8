/*
 * Works through the dashboard of one server without clicking a mouse. The steps build on each
 * other: the server starts, a command puts a known line into the log, and later searches, reports
 * and the command history are checked against that line. The crash is simulated by a report file
 * and a log line that mentions it. The last step shrinks the log and checks that it still follows
 * its end.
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

it('starts, monitors and controls a server with the keyboard alone', async () => {
  const folder = join(user.home, 'servers', 'friday');
  const report = 'crash-2027-01-01_12.00.00-server.txt';
  await installGame(folder);
  mkdirSync(user.userData, { recursive: true });
  const server = { id: 'friday', name: 'Friday', serverPath: folder, serverType: 'vanilla', ram: 256 };
  writeFileSync(join(user.userData, 'servers.json'), JSON.stringify([server]));

  const { page } = await user.open();
  const { keyboard } = page;
  const log = page.getByRole('log');
  await page.getByRole('button', { name: 'Friday', exact: true }).press('Enter');
  await page.getByRole('heading', { name: 'Server Performance' }).waitFor();
  await keyboard.press('Alt+2');
  await page.getByText('No log output recorded yet.').waitFor();
  await keyboard.press('Control+Enter');
  // The game prints a line beginning with Done ( when its start is complete, so commands can be
  // sent from here on.
  await log.getByText('Done (').waitFor();

  await keyboard.press('Control+K');
  await keyboard.type('join Mara');
  await keyboard.press('Enter');
  await log.getByText('Mara joined the game').waitFor();
  mkdirSync(join(folder, 'crash-reports'));
  // The file must exist before the log mentions it, because the application reacts to that line.
  writeFileSync(join(folder, 'crash-reports', report), '---- Minecraft Crash Report ----\nToo deep\n');
  // Makes the server itself print the announcement into its log, as a real crash would. The
  // command field still has the focus from Control+K.
  await keyboard.type(`/say Crash report saved to: ${report}`);
  await keyboard.press('Enter');
  await page.getByText('Server Crash Report').waitFor();
  // The first press brings back the /say command, the second the one before it, join Mara.
  for (const key of ['ArrowUp', 'ArrowUp']) await keyboard.press(key);
  expect(await page.getByPlaceholder('Type a command...').inputValue()).toBe('join Mara');

  await keyboard.press('Control+F');
  // The letter case differs from the logged text on purpose. Exactly one line, Mara joined the
  // game, may remain.
  await keyboard.type('mara JOINED');
  await expect.poll(() => log.locator('p').count()).toBe(1);
  await keyboard.press('Escape');
  await expect.poll(() => log.locator('p').count()).toBeGreaterThan(10);

  await page.getByRole('button', { name: 'Open full screen' }).press('Enter');
  await keyboard.press('Control+F');
  const search = page.getByPlaceholder(/^Search log/);
  await search.waitFor();
  await keyboard.press('Escape');
  await search.waitFor({ state: 'hidden' });
  expect(await page.getByRole('dialog').count()).toBe(1); // Escape has closed only the search
  await keyboard.press('Escape');
  await page.getByRole('dialog').waitFor({ state: 'hidden' });

  await page.getByRole('button', { name: 'Open Crash Report' }).press('Enter');
  await log.getByText('Too deep').waitFor();
  await page.getByRole('combobox').press('Enter');
  await page.getByRole('option', { name: report }).waitFor(); // the list contains the new report
  await page.getByRole('option', { name: 'latest.log' }).press('Enter');
  await log.getByText('Mara joined the game').waitFor();
  // Without the trim, the final line break would leave an empty string as the last line.
  const written = readFileSync(join(folder, 'logs', 'latest.log'), 'utf8')
    .trim()
    .split('\n');
  // A log line has the form [time] [thread/INFO]: message, so splitting at the bracket, colon and
  // space leaves the message at index 1. The comparison thus ignores how the page shows the time.
  expect(await log.locator('p').last().textContent()).toContain(written.at(-1)?.split(']: ')[1]);

  // A notice takes space from the log while the log scrolls to a new line.
  const view = page.locator('[data-radix-scroll-area-viewport]', { has: log });
  // A height of 100 pixels makes the log overflow, as a notice above it could. The scroll event
  // imitates the one that arrives while the log is moving.
  await view.evaluate((element) => {
    element.style.maxHeight = '100px';
    element.dispatchEvent(new Event('scroll'));
  });
  // The height left below the visible part. With a content height of 900, a position of 800 and a
  // view of 100 it is 0. Positions may be fractions, so less than one pixel counts as the end.
  const hiddenBelow = () =>
    view.evaluate(({ scrollHeight, scrollTop, clientHeight }) => scrollHeight - scrollTop - clientHeight);
  await expect.poll(hiddenBelow).toBeLessThan(1);
});
