/*
 * Checks the life of the application as a whole: starting, closing, a second start, recovery from
 * damaged preferences or a failed screen, and the limits set on its page. Each test gets a fresh
 * user with its own home, and may start the application several times to see what survives on
 * disk. `open` is used where a window is needed, and `start` where the process is expected to end
 * by itself. Exit codes matter as much as what the window shows.
 */
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { TestUser } from './application';

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

const preferencesOf = ({ userData }: TestUser): Record<string, unknown> =>
  JSON.parse(readFileSync(join(userData, 'user-preferences.json'), 'utf8'));

it('opens, keeps settings, asks what closing means the first time, and ends properly', async () => {
  const first = await user.open();
  await first.page.getByRole('heading', { name: /ocean/i }).waitFor();
  await first.page.getByRole('button', { name: 'Settings' }).click();
  await first.page.getByRole('switch', { name: /start/i }).click();
  await first.page.getByRole('button', { name: 'Save Settings' }).click();
  await expect.poll(() => preferencesOf(user).openOnStartup).toBe(true);
  const autostart = join(user.home, '.config', 'autostart', 'vezorivarive.desktop');
  // Polled because the entry may be written later than the preference. The flag makes a start at
  // login stay out of the user's way.
  await expect.poll(() => readFileSync(autostart, 'utf8')).toContain('--hidden');
  await first.page.keyboard.press('Escape');

  // Playwright skips the page's `beforeunload` handlers by default; with this option the page
  // closes as it would for a user, and the question can appear.
  await first.page.close({ runBeforeUnload: true });
  const question = first.page.getByRole('dialog');
  await question.getByRole('radio', { name: /quit/i }).click();
  // The window may close before the test client learns that its click has worked.
  await question
    .getByRole('button', { name: 'Continue' })
    .click()
    .catch(() => {});
  expect(await first.application.exited).toBe(0);
  expect(preferencesOf(user).closeBehavior).toBe('quit');

  const second = await user.open({ args: ['vezorivarive://open#secret'] });
  await second.page.getByRole('heading', { name: /ocean/i }).waitFor();
  // Other users of the computer can read the command line.
  const commandLine = `/proc/${second.application.process.pid}/cmdline`;
  // `/proc` exists on Linux; elsewhere this check is skipped.
  if (existsSync(commandLine)) expect(readFileSync(commandLine, 'utf8')).not.toContain('secret');
  await second.page.keyboard.press('Control+,');
  await expect(second.page.getByRole('switch', { name: /start/i }).isChecked()).resolves.toBe(true);
  // No question this time: the stored choice to quit must end the application without a click.
  await second.page.close({ runBeforeUnload: true });
  expect(await second.application.exited).toBe(0);
});

it('passes a second start to the running application', async () => {
  const { application, page } = await user.open();
  await page.getByRole('heading', { name: /ocean/i }).waitFor();
  // Starts listening before the second process is launched, and is awaited after it has handed
  // over its link.
  const links = page.evaluate(
    () => new Promise((resolve) => window.hostBridge.ipc.on('supabase-auth-callback', resolve)),
  );
  // `start` rather than `open`, because this process gets no window of its own; it must pass on
  // the link and exit with 0.
  const second = user.start({ args: ['vezorivarive://auth-callback#code=1'] });
  expect(await second.exited).toBe(0);
  expect(await links).toBe('vezorivarive://auth-callback#code=1');

  // A second signal during the shutdown must not cut it short or change the exit code.
  application.process.kill('SIGTERM');
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  const log = readFileSync(join(user.userData, 'app-console.log'), 'utf8');
  expect(log).toContain('the window runs in headless mode');
  expect(log).not.toContain('runs already');
});

it('sets damaged preferences aside and starts with defaults', async () => {
  const { application } = await user.open();
  await expect.poll(() => existsSync(join(user.userData, 'user-preferences.json'))).toBe(true);
  application.process.kill('SIGTERM');
  await application.exited;
  // JSON that breaks off in the middle of a value. `TestUser` cannot parse it either and leaves it
  // alone, so the application meets the damage itself.
  writeFileSync(join(user.userData, 'user-preferences.json'), '{"closeBehavior": "qu');

  const { page } = await user.open();
  // The damaged preferences also contained the accepted terms.
  await page.getByRole('dialog', { name: 'Welcome to VezorIvarive' }).waitFor();
  expect(readdirSync(user.userData).filter((name) => name.includes('.damaged-'))).toHaveLength(1);
  // Nothing is salvaged from the broken text, not even the setting whose beginning is still
  // legible.
  expect(preferencesOf(user).closeBehavior).toBeUndefined();
});

it('gives the page only the bridge to the host, and refuses unknown channels', async () => {
  const { page } = await user.open();
  await page.getByRole('heading', { name: /ocean/i }).waitFor();
  const seen = await page.evaluate(async () => {
    let refused = '';
    try {
      // The call is not awaited, so the bridge has to throw at once. A rejected promise would
      // leave `refused` empty and fail the comparison.
      (window.hostBridge.ipc.invoke as (channel: string) => unknown)('rm -rf');
    } catch (error) {
      refused = String(error);
    }
    // The page tries to leave for another site and then has 300 ms to do so; its origin must still
    // be the application's own.
    location.href = 'https://example.com/';
    await new Promise((resolve) => setTimeout(resolve, 300));
    return {
      refused,
      at: location.origin,
      node: 'process' in window || 'require' in window,
    };
  });
  expect(seen).toEqual({
    refused: 'Error: Unauthorized IPC invoke channel: rm -rf',
    at: 'http://vezorivarive.localhost',
    node: false,
  });
});

it('keeps the rest of the window usable when a dialog or a screen fails', async () => {
  const { page } = await user.open();
  await page.getByRole('heading', { name: /ocean/i }).waitFor();
  await page.evaluate(() => {
    const { ResizeObserver } = window;
    // Without `ResizeObserver`, the settings dialog and the server list fail to render. `repair`
    // keeps the original and puts it back later.
    Object.assign(window, {
      ResizeObserver: undefined,
      repair: () => Object.assign(window, { ResizeObserver }),
    });
  });
  const title = 'This screen ran aground';
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByText(title).first().waitFor();
  await page.getByRole('button', { name: 'Public Server List' }).click();
  const screen = page.getByRole('main');
  await screen.getByText(title).waitFor();
  // Passed as text, because `repair` is not part of the type of `window`.
  await page.evaluate('repair()');
  // The screen has to recover in place, without a reload, and the dialog that failed earlier must
  // open as well.
  await screen.getByRole('button', { name: 'Try Again' }).click();
  await screen.getByText(title).waitFor({ state: 'hidden' });
  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('dialog', { name: 'Settings' }).waitFor();
});

it('reports a missing browser in one line', async () => {
  const application = user.start({ env: { VEZORIVARIVE_BROWSER: '/nowhere/browser' } });
  expect(await application.exited).toBe(1);
  // The output joins both streams, so an exact match rules out a stack trace or any further line.
  expect(application.output.trim()).toBe(
    'VEZORIVARIVE_BROWSER names /nowhere/browser, which does not exist.',
  );
});
