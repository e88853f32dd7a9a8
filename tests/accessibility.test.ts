/*
 * Checks the app's screens in all themes, then its keyboard use and its announcements. The three
 * tests share one page and one prepared home and must run in this order: the first accepts the
 * welcome screen, signs in and adds the servers that the other two use. The first test gathers
 * every problem and compares the list once at its end, while the others wait for the focus or an
 * announcement after each action.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { accessibilityProblems } from './accessibility-problems';
import { PopulatedHome } from './populated-home';

const home = new PopulatedHome();
let page: Page;
beforeAll(async () => {
  await home.start();
  // The banner and the incident are prepared before the page opens, so that the empty home screen
  // is checked with both notices on it.
  await home.cloud.query(
    `insert into app_banners (title, is_active, priority) values ('A fair on Friday', true, 1)`,
  );
  home.status.state.overview = {
    overallStatus: { name: 'Degraded', priority: 2 },
    activeIncidents: [
      { _id: 'i1', title: 'Friends appear offline', incidentSeverity: { name: 'Major Outage' } },
    ],
  };
  page = await home.open({ isNewcomer: true });
  await page.emulateMedia({ reducedMotion: 'reduce' });
});
afterAll(() => home.leave());

/**
 * Several buttons may have the same name; the last in the document is taken, which suits dialogs
 * that are added after the rest of the page. For a pattern, "exact" has no effect.
 */
const button = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last();
const heading = (name: string) => page.getByRole('heading', { name, exact: true }).first();
/**
 * Opens a dialog through the app's own window event, so no button for it has to be on the screen.
 */
const openDialog = (detail: string) =>
  page.evaluate((detail) => void dispatchEvent(new CustomEvent('OPEN_DIALOG', { detail })), detail);

it('no screen has accessibility problems in any theme', async () => {
  const obstacles: string[] = [];
  // Problems are collected instead of failing at once, so one run reports those of all screens.
  const look = async (screen: string) => {
    obstacles.push(...(await accessibilityProblems(page, screen)));
  };
  /** Checks the dialog or menu that a button opens, and closes it again. */
  const lookInto = async (name: string | RegExp) => {
    await button(name).click();
    await lookAtLayer(String(name));
  };
  // Needs a layer that is open or about to open, and checks the topmost one after its loading text
  // is gone. Escape must close exactly that layer: with two open, the count has to fall from 2 to
  // 1.
  const lookAtLayer = async (name: string) => {
    const layers = page.locator('[role=dialog], [role=alertdialog], [role=menu]');
    await layers.last().waitFor();
    await layers.last().getByText('Loading').waitFor({ state: 'detached' });
    await look(name);
    const open = await layers.count();
    await page.keyboard.press('Escape');
    await expect.poll(() => layers.count()).toBe(open - 1);
  };

  await heading('Welcome to VezorIvarive').waitFor();
  await look('first launch');
  await button('Accept & Continue').click();
  await button('Awesome, Got it!').waitFor();
  await look("what's new");
  await button('Awesome, Got it!').click();
  // After the dialog closes, the focus must land on a heading or a button and not fall back to the
  // page's body.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toMatch(/H1|H2|BUTTON/);
  await page.getByText('A fair on Friday').waitFor();
  await page.getByText('Friends appear offline').waitFor();
  await look('empty home');
  await openDialog('login');
  await lookAtLayer('login');

  await home.signIn(page);
  await home.addServers(page);
  await button('Quiet Hills').waitFor();
  await look('home');
  await lookInto('Filters');
  await lookInto('More actions');
  await lookInto(/^ilja/i);
  for (const dialog of [
    ...['settings', 'close-behavior', 'playit-ping', 'my-account:profile', 'my-account:notifications'],
    ...['my-account:servers', 'help', 'diagnostics', 'upload-app-logs', 'keyboard-shortcuts'],
    'minecraft-sign-in',
  ]) {
    await openDialog(dialog);
    await lookAtLayer(dialog);
  }
  await button('Public Server List').click();
  await page.getByRole('list', { name: 'Public Servers' }).getByText('Lantern Cove').waitFor();
  await look('public servers');

  await button('Create Server').click();
  for (const step of ['Server Type Setup', 'World Setup', 'Performance Setup', 'Review Your Setup']) {
    await heading(step).waitFor();
    await look(step);
    // The last step is only looked at, so the wizard closes without creating a server.
    if (step !== 'Review Your Setup') await button('Next').click();
  }
  await button('Close and return to server list').click();

  await button('Lantern Cove').press('Enter');
  await heading('Server Performance').waitFor();
  await button('Start').click();
  await button('Stop').waitFor();
  await look('performance');
  await lookInto('Edit server icon and name');
  await button('Console').click();
  await page.getByPlaceholder('Type a command...').fill('join Ilja');
  await page.keyboard.press('Enter');
  // Waits for the output of the command, so that the console is checked with this line in its log.
  await page.getByRole('log').getByText('Ilja joined').waitFor();
  await look('console');
  await page.keyboard.press('F6');
  await lookAtLayer('share log');
  await button(/^Players/).click();
  await page.getByPlaceholder('Search players...').waitFor();
  await look('players');
  await button('Backups').click();
  await button('Backup Server Now').waitFor();
  await look('backups');
  await button('Scheduler').click();
  await button('Create New Task').click();
  await heading('Create New Task').waitFor();
  await look('new task');
  await button('Plugins and Mods').click();
  await look('plugins');
  await button('Add Plugins').click();
  await page.getByRole('dialog').getByRole('article').first().getByRole('button').first().click();
  await button('Add plugin').waitFor();
  // The plugin's layer lies above the list of plugins. The first call closes it, and the second
  // then checks and closes the list.
  await lookAtLayer('plugin');
  await lookAtLayer('Add Plugins');
  await button('Tunnels').click();
  await lookInto('Add tunnel');
  await look('tunnels');
  await button('Settings').click();
  await heading('Gameplay').waitFor();
  await look('server settings');
  await lookInto(/Edit MOTD/);
  // Only opens the question and leaves it with Escape, so the server is not deleted.
  await lookInto('Delete Server');

  await button('Home').click();
  await button('Quiet Hills').press('Enter');
  await button('Razez-Eziv').click();
  await button('Link Server to Cloud').click();
  await page.getByText('State Synced').first().waitFor();
  await look('shared world');
  for (const name of ['Add Users', 'Create Backup Entry', 'Razez-Eziv settings', 'Unlink Server'])
    await lookInto(name);
  // Comparing with an empty list makes a failure print the problems themselves, not just their
  // number.
  expect(obstacles).toEqual([]);
});

it('lets the keyboard reach every control, and returns the focus', async () => {
  const { keyboard } = page;
  const dialogs = page.locator('[role=dialog]');
  // Polls, because the focus may return only a moment after a layer has closed.
  const hasFocus = (name: string) =>
    expect.poll(() => button(name).evaluate((element) => element === document.activeElement)).toBe(true);

  await button('Home').press('Enter');
  await heading('Servers').waitFor();
  await button('More actions').press('Enter');
  await keyboard.press('ArrowDown');
  await keyboard.press('Escape');
  await hasFocus('More actions');

  // One dialog replaces another, and a third opens above that one.
  const help = button('Help & Support (F1)');
  await help.press('Enter');
  await dialogs.getByRole('button', { name: 'Diagnostics' }).press('Enter');
  await dialogs.getByText('App Version').waitFor();
  await dialogs.getByRole('button', { name: 'Upload Logs' }).press('Enter');
  await expect.poll(() => dialogs.count()).toBe(2);
  await keyboard.press('Escape');
  await expect.poll(() => dialogs.count()).toBe(1);
  await hasFocus('Upload Logs');
  // Diagnostics has taken the place of the help dialog, so the focus must go back to the button
  // that opened the first of them. The button inside the help dialog no longer exists.
  await keyboard.press('Escape');
  await hasFocus('Help & Support (F1)');
  await help.press('Enter');
  await dialogs.waitFor();
  await page.mouse.click(640, 795); // beside the dialog
  await hasFocus('Help & Support (F1)');
  // The focus returned by itself, so no tooltip must cover the elements beside it.
  expect(await page.getByRole('tooltip').count()).toBe(0);

  /** The name of the focused element, unless its focus is invisible. */
  const focused = () =>
    page.evaluate(() => {
      const element = document.activeElement;
      // The outline may be drawn on the card or label around a control instead of the control
      // itself, so either one counts as visible focus.
      const isShown = [element, element?.closest('article, label')].some(
        (shown) => shown && getComputedStyle(shown).outlineStyle !== 'none',
      );
      return isShown ? (element?.getAttribute('aria-label') ?? element?.textContent) : 'nothing to see';
    });
  const reached: (string | null | undefined)[] = [];
  // The help button has the focus at the start, so the condition must come after the first Tab.
  // The round ends when the focus is back there, or after 80 steps if it never returns.
  do {
    await keyboard.press('Tab');
    reached.push(await focused());
  } while (reached.length < 80 && !(await help.evaluate((element) => element === document.activeElement)));
  expect(reached.length).toBeLessThan(80); // the focus starts again at the first element
  // The order of the controls is free, and others may be among them; only these four must be
  // reached.
  expect(reached).toEqual(expect.arrayContaining(['Quiet Hills', 'Start', 'Filters', 'Settings']));
  expect(reached).not.toContain('nothing to see');
});

it('announces the state of a server, and keeps the place when the focused control disappears', async () => {
  const { keyboard } = page;
  // The browser moves the focus to the body when the focused element disappears, which is reported
  // here as "lost".
  const focused = () =>
    page.evaluate(() => {
      const element = document.activeElement;
      return element === document.body
        ? 'lost'
        : (element?.getAttribute('aria-label') ?? element?.textContent);
    });
  // Looks only in polite live regions, since the same text elsewhere on the screen would not be
  // read out by itself.
  const announced = (text: string) =>
    page.locator('[aria-live=polite]').getByText(text, { exact: true }).waitFor();

  await button('Home').press('Enter');
  await button('Accept').press('Enter');
  await button('Accept Request').press('Enter');
  await page.getByText('You are now friends with Oleg').waitFor();
  await expect.poll(focused).toMatch(/Ilja|Oleg/); // still in the friends panel

  await button('Cogs & Steam').press('Enter');
  // The heading of the server's dashboard, not the card of the same name.
  const title = heading('Cogs & Steam');
  // Opening a server must move the focus to its title, because the card that was pressed belongs
  // to the previous screen.
  await expect.poll(() => title.evaluate((element) => element === document.activeElement)).toBe(true);
  await button('Start').press('Enter');
  await announced('Cogs & Steam: online');
  await button('Console').press('Enter');
  await page.getByLabel('latest.log', { exact: true }).waitFor();
  await page.getByPlaceholder('Type a command...').fill('stop');
  await keyboard.press('Enter');
  await expect.poll(focused).toBe('latest.log'); // the log, because the command box is gone
  await announced('Cogs & Steam: offline');
  await keyboard.press('Control+Enter'); // starts the server
  await expect.poll(focused).toBe('Type a command...');
  await button('Stop').press('Enter');
  await button('Start').waitFor();

  await button('Backups').press('Enter');
  const deletions = page.getByRole('button', { name: 'Delete Backup', exact: true });
  // The second backup is needed below, where deleting one must leave another to receive the focus.
  for (const count of [1, 2]) {
    await button('Backup Server Now').press('Enter');
    await expect.poll(() => deletions.count()).toBe(count);
    await expect.poll(focused).toBe('Backup Server Now'); // the button was disabled meanwhile
  }
  // This is the last backup's button, and the next Tab stop is its delete button. Keyboard focus
  // alone must show the tooltip.
  await button('Restore Backup').focus();
  await keyboard.press('Tab');
  await page.getByRole('tooltip', { name: 'Delete Backup' }).waitFor();
  // The tooltip must not replace the description, which names the backup.
  expect(await deletions.last().getAttribute('aria-describedby')).toBe(null);
  // The expected focus after each deletion: with one of two backups left, its restore button; with
  // none left, the heading of the list.
  for (const next of ['Restore Backup', 'Backup History']) {
    await deletions.first().press('Enter');
    const question = page.getByRole('dialog');
    // The attribute holds ids separated by spaces. Their texts are joined in that order, as a
    // screen reader would read them, and must include the question and the name of the backup
    // file.
    const asked = await question.evaluate((dialog) =>
      (dialog.getAttribute('aria-describedby') ?? '')
        .split(' ')
        .map((id) => document.getElementById(id)?.textContent)
        .join(' '),
    );
    expect(asked).toMatch(/delete this backup.*backup-.*\.zip/);
    await question.getByRole('button', { name: 'Delete Backup' }).press('Enter');
    await expect.poll(focused).toBe(next);
  }

  await openDialog('settings');
  await button('More about "Fully Quit"').focus();
  await keyboard.press('Enter');
  await page.getByRole('tooltip').getByText('Players will be disconnected').waitFor();
  await keyboard.press('Escape');

  // This comes last because it removes the server that the steps above use. The dashboard
  // disappears with it, so the focus has to move to the heading of the server list.
  await button('Settings').press('Enter');
  await button('Delete Server').press('Enter');
  await page.getByRole('dialog').getByRole('textbox').fill('delete');
  await page.getByRole('dialog').getByRole('button', { name: 'Delete', exact: true }).press('Enter');
  await heading('Servers').waitFor();
  await expect.poll(focused).toBe('Servers');
});
