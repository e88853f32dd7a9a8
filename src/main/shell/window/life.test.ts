/*
 * Runs the main window with real browser processes and checks how it closes, hides and recovers
 * from failures. Tests open windows through `open`, which registers them for the clean-up after
 * each test, and follow them through the log, where `(loaded)`, `(close?)` and `(closed)` mark
 * what the host was told. Failures come from outside: signals to a process, a crash command, or
 * shell scripts that take the place of the browser. Load counts run on across restarts, so the
 * expected numbers add up within a test.
 */
import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { isAlive } from '#node/processes';
import { findBrowsers } from './find-browser';
import { getRestartPause } from './main-window';
import { openTestWindow, until } from './testing/setup';

type Setup = Awaited<ReturnType<typeof openTestWindow>>;
const setups: Setup[] = [];
const open = async (...args: Parameters<typeof openTestWindow>) => {
  const setup = await openTestWindow(...args);
  // Registered only once it has opened, so a setup that fails to open is not ended by `afterEach`.
  setups.push(setup);
  return setup;
};
afterEach(async () => {
  vi.restoreAllMocks();
  for (const setup of setups.splice(0).reverse()) await setup.end(); // a later setup may use the profile of an earlier one
});

const PAGE = { 'index.html': '<!doctype html><p>Hello' };
/**
 * Gives 0 while no browser runs. Sending a signal to 0 would hit the test's own process group, so
 * wait for a load before killing.
 */
const pidOf = (setup: Setup): number => setup.window.browser?.pid ?? 0;
const loads = (setup: Setup): number => setup.log.filter((entry) => entry === '(loaded)').length;

test('asks the host before closing, even on an untouched page, but not before a reload', async () => {
  const setup = await open(PAGE);
  // Closes the window like a click on its close button. The user has not touched the page.
  void setup.command('Page.close').catch(() => {});
  await until(() => setup.log.includes('(close?)'));
  await setup.evaluate('1'); // answered once the browser has processed the refusal
  void setup.command('Page.reload');
  await until(() => loads(setup) === 2);
  await setup.evaluate('void location.reload()');
  await until(() => loads(setup) === 3);
  // The page must stay where it is: no entry is added to the log, and the next `evaluate` still
  // runs in it.
  await setup.evaluate(`void (location.href = 'https://example.com/')`);
  expect(setup.log).toEqual(['(loaded)', '(close?)', '(loaded)', '(loaded)']);

  await setup.evaluate(`void localStorage.setItem('kept', 'yes')`);
  const pid = pidOf(setup);
  setup.answerToClose = true;
  void setup.command('Page.close').catch(() => {});
  await until(() => setup.window.destroyed);
  // Skips the four entries checked above.
  expect(setup.log.slice(4)).toEqual(['(close?)', '(closed)']);
  // `destroyed` is set only after the browser has ended, so there is no need to wait here.
  expect(isAlive(pid)).toBe(false);

  // Uses the profile of the first window, which must have been written to disk before its browser
  // ended.
  const next = await open(PAGE, { profileDir: `${setup.home}/profile` });
  expect(await next.evaluate(`localStorage.getItem('kept')`)).toBe('yes');
});

test('survives crashes of its page and its browser', async () => {
  const warnings = vi.spyOn(console, 'warn').mockImplementation(() => {});
  let left = 0;
  const setup = await open(PAGE, { left: () => void left++ });
  await setup.window.show();
  // Only the page dies here, so the same browser process loads it again.
  void setup.command('Page.crash').catch(() => {});
  await until(() => loads(setup) === 2);
  expect(left).toBeGreaterThan(0);
  // The first three quick exits restart without a pause, which gives loads 3, 4 and 5. The window
  // was shown before, so each new browser must show it too.
  for (let deaths = 1; deaths <= 3; deaths++) {
    process.kill(pidOf(setup), 'SIGKILL');
    await until(() => loads(setup) === 2 + deaths, 30_000);
    expect([await setup.evaluate('1 + 1'), setup.window.visible]).toEqual([2, true]);
  }
  // The fourth quick exit in a row is the first with a pause: 5000 ms * 2 ** 0. This holds only
  // while each browser lived less than 30 seconds, since a longer run resets the count.
  process.kill(pidOf(setup), 'SIGKILL');
  await until(() => warnings.mock.calls.some(([said]) => String(said).includes('restarted in 5 s')));
  expect([setup.window.destroyed, setup.log.at(-1)]).toEqual([false, '(loaded)']);
  await setup.window.show(); // opening the window ends the pause
  await until(() => loads(setup) === 6, 30_000);
});

test('increases the pause between crashes, up to a limit', () => {
  // Five exits give 5000 * 2 ** 1 = 10,000 ms. Fifty would give far more, so the limit of five
  // minutes applies.
  expect([1, 3, 4, 5, 6, 50].map(getRestartPause)).toEqual([0, 0, 5000, 10_000, 20_000, 300_000]);
});

test('opens with the profile of a killed browser after a change of the host name', async () => {
  const profileDir = await mkdtemp(join(tmpdir(), 'window-test-'));
  onTestFinished(() => rm(profileDir, { recursive: true, force: true, maxRetries: 5 }));
  // Chromium's profile lock is a link that names a host and a process id. This id is above the
  // highest one Linux assigns, so no running process can own the lock.
  await symlink(`former-name.example-${2 ** 22 + 1}`, join(profileDir, 'SingletonLock'));
  const setup = await open(PAGE, { profileDir });
  expect(await setup.evaluate('1 + 1')).toBe(2);
});

/** Creates a script that replaces the browser, or runs before the real one. */
async function pretend(script: string): Promise<string> {
  const folder = await mkdtemp(join(tmpdir(), 'window-test-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const program = join(folder, 'chromium');
  await writeFile(program, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return program;
}

test('tries the next browser when one forbids remote control, or names it when there is no other', async () => {
  // The script stays alive after its message, so there is no exit that could reveal the refusal.
  // `exec` lets a signal reach `sleep` itself instead of a shell around it.
  const forbidden = await pretend(
    'echo "DevTools remote debugging is disallowed by the system admin." >&2; exec sleep 60',
  );
  onTestFinished(() => void vi.unstubAllEnvs());
  // Placed first in the path, so it is found before the real browser.
  vi.stubEnv('PATH', `${dirname(forbidden)}:${process.env.PATH}`);
  const setup = await open(PAGE);
  expect(await setup.evaluate('1 + 1')).toBe(2);
  vi.stubEnv('VEZORIVARIVE_BROWSER', forbidden);
  await expect(open(PAGE)).rejects.toThrow(
    /^A policy of your organisation keeps .*chromium from .* Please install/,
  );
});

test('starts a browser again that has restarted itself after an update', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Looked up before the variable is set below, or the script would find itself.
  const real = findBrowsers({ ...process, exists: existsSync })[0];
  // The first run leaves a marker file, starts the real browser without the debugging pipe on
  // descriptors 3 and 4, and exits. The lost connection makes the window try again after a pause,
  // and the second run finds the marker and becomes the real browser.
  const updated = await pretend(
    `[ -e "$0.new" ] || { touch "$0.new"; "${real}" "$@" 3>&- 4>&- & exit 0; }; exec "${real}" "$@"`,
  );
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('VEZORIVARIVE_BROWSER', updated);
  const setup = await open(PAGE);
  expect(await setup.evaluate('1 + 1')).toBe(2);
});

test('closes the browser to hide the window on Wayland, and starts another one to show it', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Wayland windows cannot be shown here, so the real browser runs in headless mode.
  const browser = await pretend(
    `for each do shift; case $each in --ozone*) ;; *) set -- "$@" "$each";; esac; done; exec ${findBrowsers({ ...process, exists: existsSync })[0]} --headless=new "$@"`,
  );
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('VEZORIVARIVE_BROWSER', browser);
  vi.stubEnv('DISPLAY', '');
  vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0');
  const setup = await open(PAGE);
  const first = pidOf(setup);
  await setup.window.show();
  await setup.window.hide();
  expect([isAlive(first), setup.window.destroyed]).toEqual([false, false]);
  // Leaves time for an unwanted restart to show itself.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(setup.window.browser).toBeUndefined();
  // Ends the wait for the user, so a second browser starts and loads the page again.
  await setup.window.show();
  await until(() => loads(setup) === 2);
});

/** A host that only opens a window and prints the process id of the browser. */
const HOST = `
  import { openMainWindow } from './index';
  const [pageDir, bridgeScript, profileDir] = process.argv.slice(2);
  const nothing = () => {};
  const window = await openMainWindow({
    title: '', iconPath: '', backgroundColor: '', minimumSize: { width: 1, height: 1 }, developerTools: false,
    pageDir, bridgeScript, profileDir,
  });
  window.load({
    receive: nothing, openLink: nothing, mayClose: () => true, closed: nothing, left: nothing,
    loaded: () => console.log('pid', window.browser.pid),
  });`;

test('ends the browser with its host, and replaces one that hangs at the next start', async () => {
  const home = await mkdtemp(join(tmpdir(), 'window-test-'));
  onTestFinished(() => rm(home, { recursive: true, force: true, maxRetries: 5 }));
  const program = join(home, 'host.mjs');
  // Bundled into one file because the host runs in a plain Node process outside the test runner.
  // The banner supplies `require`, which ES modules lack, for bundled code that calls it.
  await build({
    stdin: { contents: HOST, resolveDir: import.meta.dirname, loader: 'ts' },
    outfile: program,
    bundle: true,
    minify: true, // like the released build
    platform: 'node',
    format: 'esm',
    banner: {
      js: `import { createRequire } from 'node:module'; const require = createRequire(import.meta.url);`,
    },
  });
  const files = ['index.html', 'bridge.js'].map((name) => join(home, name));
  for (const file of files) await writeFile(file, '');
  const profileDir = join(home, 'profile');
  const startHost = async () => {
    const host = spawn(process.execPath, [program, home, join(home, 'bridge.js'), profileDir]);
    // Output can arrive in pieces, so it is collected before the search for the process id.
    let said = '';
    host.stdout.on('data', (text) => {
      said += text;
    });
    return { host, browser: Number(await until(() => /pid (\d+)/.exec(said)?.[1])) };
  };

  const first = await startHost();
  // SIGKILL leaves the host no chance to clean up, so the browser has to end without its help.
  first.host.kill('SIGKILL');
  await until(() => !isAlive(first.browser));

  const second = await startHost();
  // A stopped process cannot notice that its host is gone, so it lives on with the profile in use.
  // The next window with this profile must end it before its own browser can start.
  process.kill(second.browser, 'SIGSTOP');
  second.host.kill('SIGKILL');
  const setup = await open(PAGE, { profileDir });
  expect([await setup.evaluate('1 + 1'), isAlive(second.browser)]).toEqual([2, false]);
});
