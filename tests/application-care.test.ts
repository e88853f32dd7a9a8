/*
 * Covers what the application tells its users and asks of them: the welcome, terms, release notes,
 * notices, service status and help. Each test starts an outside world with the services it needs,
 * hands its `env` to the application, and sets up what those services will answer before opening
 * the window. Results are read from the window and from the preferences on disk, which also show
 * what was not saved. `user` and `world` are renewed for each test, and the application ends
 * before the world does.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { HostedBackend } from '../sandbox/backend';
import { logReports } from '../sandbox/stand-ins/log-reports';
import { productStatus } from '../sandbox/stand-ins/product-status';
import { TestUser } from './application';
import { OutsideWorld } from './outside-world';

let user: TestUser;
let world: OutsideWorld | undefined;
beforeEach(() => {
  user = new TestUser();
  // Forgets the world of the test before, so that a failed start does not stop that one a second
  // time.
  world = undefined;
});
afterEach(async () => {
  await user.leave();
  await world?.stop();
});

/**
 * Reads the file anew at each call, so it shows what is stored at that moment, not what the window
 * displays.
 */
const preferences = (): Record<string, unknown> =>
  JSON.parse(readFileSync(join(user.userData, 'user-preferences.json'), 'utf8'));

it('asks new users once, shows the release notes once, and saves changed settings together', async () => {
  const cloud = new HostedBackend();
  world = await OutsideWorld.start(user, [cloud]);
  // As if this computer's clock were slow.
  await cloud.query(`insert into policy_updates (title, description, items, is_active, published_at) values
    ('Terms', '', '[]', true, now() + interval '1 day')`);
  // `isNewcomer` keeps `TestUser` from storing answers in advance; without it the welcome would
  // not appear.
  const first = await user.open({ isNewcomer: true, env: world.env });
  const button = (name: string) => first.page.getByRole('button', { name, exact: true });
  const dialog = (name: string) => first.page.getByRole('dialog', { name });
  await dialog('Welcome to VezorIvarive').waitFor();
  // These keys must neither close the welcome nor open settings or help above it, so the count
  // below stays at one dialog.
  for (const key of ['Escape', 'Control+,', 'F1']) await first.page.keyboard.press(key);
  await first.page.getByRole('switch', { name: 'Anonymous Analytics' }).click();
  expect(await first.page.getByRole('dialog').count()).toBe(1);
  expect(preferences().initialSetupCompleted).toBe(false);
  // The terms come from the backend. Waiting for their notice makes sure that they have arrived
  // before the user accepts, so that their id is stored too.
  await first.page.getByText('Review & Agree').waitFor();
  await button('Accept & Continue').click();
  await button('Awesome, Got it!').click();
  expect(preferences()).toMatchObject({
    ...{ initialSetupCompleted: true, analyticsEnabled: false, discordPresenceEnabled: true },
    installedAt: expect.stringMatching(/Z$/),
    acceptedPolicyIds: [expect.any(String)],
  });
  expect(await button('Review & Agree').count()).toBe(0);

  await first.page.keyboard.press('Control+,');
  await first.page.getByRole('radio', { name: 'Close to System Tray' }).click();
  await first.page.getByRole('radio', { name: 'Light' }).click();
  await first.page.getByRole('switch', { name: 'Beta Channel' }).click();
  const startup = first.page.getByRole('switch', { name: /on System Startup/ });
  await startup.click();
  await startup.click();
  // The choices made so far are held in the window; the file changes when they are saved.
  expect(preferences()).not.toHaveProperty('closeBehavior');
  await first.page.keyboard.press('Control+s');
  await first.page.getByText('Settings saved').waitFor();
  expect(await button('Save Settings').isDisabled()).toBe(true);
  expect(preferences()).toMatchObject({ closeBehavior: 'tray', updateChannel: 'beta' });
  // The preference was changed and restored, so nothing was saved.
  expect(preferences()).not.toHaveProperty('openOnStartup');
  expect(await first.page.evaluate(() => document.documentElement.className)).toContain('light');
  first.application.process.kill('SIGTERM');
  await first.application.exited;

  // Again as a newcomer, so `TestUser` adds no answers and the missing dialogs are due to what the
  // application itself has stored.
  const { page } = await user.open({ isNewcomer: true, env: world.env });
  await page.getByRole('heading', { name: /ocean/i }).waitFor();
  // An absence cannot be waited for, so a late dialog gets a moment to show up before the count.
  await page.waitForTimeout(600);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

it('shows which services are down, offers help, and creates a report for support', async () => {
  const status = productStatus();
  const reports = logReports();
  // 23 characters and 100 times 9 more make a title of 923 characters, far wider than the window.
  const title = `Friends appear offline ${'and wait '.repeat(100)}`;
  const incident = { _id: 'i1', title, incidentSeverity: { name: 'Major Outage' } };
  // One complete incident and three with nothing but a title, two of them alike. All four must be
  // listed, so neither missing fields nor equal titles may drop or break an entry.
  status.state.overview = {
    overallStatus: { name: 'Degraded', priority: 2 },
    activeIncidents: [
      { ...incident, description: 'Since **noon**' },
      ...['Slow', 'Slow', 'Other'].map((title) => ({ title })),
    ],
  };
  world = await OutsideWorld.start(user, [status, reports]);
  const { page } = await user.open({ env: world.env });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await page.getByRole('alert').getByText('Friends appear offline').waitFor();
  // A button without a box gives `NaN`, which is not less than any width, so the check fails
  // instead of passing by accident.
  const { x = Number.NaN } =
    (await page.getByRole('alert').getByRole('button', { name: 'Close' }).boundingBox()) ?? {};
  expect(x, 'a long title leaves room for the buttons').toBeLessThan(
    await page.evaluate(() => window.innerWidth),
  );
  await page.keyboard.press('F1');
  const help = page.getByRole('dialog', { name: 'Help & Support' });
  await help.getByText('VezorIvarive: Degraded').waitFor();
  await help.getByText('Since noon').waitFor();
  const incidents = help.getByText('Active Incident:');
  expect(await incidents.count()).toBe(4);
  // No overall status and no incidents must read as operational, and the refresh must also clear
  // the alert in the main window, which is checked further down.
  status.state.overview = { overallStatus: null, activeIncidents: [] };
  await button('Refresh').click();
  await help.getByText('VezorIvarive: Operational').waitFor();
  expect(await incidents.count()).toBe(0);

  await button('Diagnostics').click();
  const diagnostics = page.getByRole('dialog', { name: 'System & Diagnostic Specs' });
  await diagnostics.getByText('v0.11.3').waitFor();
  expect(await page.getByRole('alert').count()).toBe(0);
  await button('Upload Logs').click();
  await button('Upload').click();
  await page.getByText('Logs uploaded successfully!', { exact: true }).waitFor();
  // Comparing the keys as a list checks their order as well. A report that never arrived gives an
  // empty list and a readable difference.
  expect([...(reports.reports.get('1')?.logs.keys() ?? [])]).toEqual([
    'diagnostics',
    'application',
    'playit',
  ]);
});

it('asks the user to accept new terms before creating a server, and then continues', async () => {
  const cloud = new HostedBackend();
  world = await OutsideWorld.start(user, [cloud]);
  // The items are malformed on purpose: a null beside one usable entry, and a text where a list
  // belongs. The newer terms are expected first.
  await cloud.query(`insert into policy_updates (title, description, items, is_active, published_at) values
    ('New terms', 'Read **this**', '[null, {"id": "a", "label": "I agree"}]', true, now()),
    ('Older terms', 'And this', '"no list"', true, now() - interval '1 day')`);
  await cloud.query(
    `insert into app_banners (title, is_active, priority, action_label, action_url) values
      ('Second', true, 1, 'See them', 'dialog:keyboard-shortcuts'), ('First', true, 2, null, null)`,
  );
  const { page } = await user.open({ env: world.env });
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Review & Agree').waitFor();
  await button('Custom Server Setup').click();
  const agree = button('I Agree & Continue');
  await page.getByRole('dialog', { name: 'New terms' }).waitFor();
  await page.keyboard.press('Escape');
  // Escape must not get round the terms, and agreeing stays impossible until the box is ticked.
  expect(await agree.isDisabled()).toBe(true);
  await page.getByRole('checkbox').click();
  await agree.click();
  await page.getByRole('dialog', { name: 'Older terms' }).waitFor();
  // Ticks whatever boxes there are, possibly none, because the items of these terms are not a
  // list.
  for (const box of await page.getByRole('checkbox').all()) await box.click();
  await agree.click();
  // The selected option belongs to the server setup, which must follow the last terms without
  // another click on its button.
  await page.getByRole('radio', { checked: true }).waitFor();
  expect(preferences().acceptedPolicyIds).toHaveLength(2);

  await button('Close and return to server list').click();
  // The higher priority comes first, so `First` with 2 hides `Second` with 1 until it is closed.
  // One id is then stored, as the second notice is still open.
  const notice = page.locator('strong', { hasText: 'First' });
  await notice.waitFor();
  await button('Close').click();
  await page.locator('strong', { hasText: 'Second' }).waitFor();
  expect(preferences().dismissedBannerIds).toHaveLength(1);
  // An action that starts with `dialog:` opens a dialog of the application.
  await button('See them').click();
  await page.getByRole('dialog', { name: 'Keyboard Shortcuts' }).waitFor();
});
