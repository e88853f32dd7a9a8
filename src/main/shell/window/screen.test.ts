/*
 * Runs real browser windows on an X server in memory and checks them from outside, through a
 * second X connection that reads what the window manager sees. The server, the window manager and
 * that connection start once and serve all tests, as does the list of windows that appeared. Tests
 * therefore have to leave no window behind, because some expect an empty taskbar or exactly one
 * entry. Most waits poll for a state; fixed pauses stand where something must not happen or gives
 * no signal.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import x11 from 'x11';
import { createWindowSystem } from '../window-system/x11';
import { XConnection } from '../window-system/x11-connection';
import { startBrowser } from './browser';
import { findBrowsers } from './find-browser';
import { Screen } from './native-window';
import { browserSwitches } from './switches';
import { keepOnlyFirstPage } from './targets';
import { openTestWindow, until } from './testing/setup';

const ICONIC = 3;
/**
 * Both the width of the screen and the page width expected of a window that fills it.
 */
const WIDTH = 1200;
const MINIMUM_SIZE = [800, 600];

/** A separate display in memory with a window manager. */
describe.skipIf(!['Xvfb', 'openbox'].every((name) => existsSync(`/usr/bin/${name}`)))('on a screen', () => {
  const programs: ChildProcess[] = [];
  let x: XConnection;
  /** Windows that were shown. */
  const appeared: number[] = [];
  // Read while the tests are collected, before beforeAll replaces the variable.
  const formerDisplay = process.env.DISPLAY;

  beforeAll(async () => {
    // With -displayfd, the server picks a free display number itself and writes it to stdout, so
    // it cannot collide with a running display.
    const server = spawn('Xvfb', ['-displayfd', '1', '-screen', '0', `${WIDTH}x800x24`], {
      stdio: ['ignore', 'pipe', 'ignore'],
    });
    programs.push(server);
    // The number is written once the server accepts connections, so this also waits for the start.
    // An output of "99\n" becomes the display :99.
    const number = await new Promise((resolve) =>
      server.stdout.once('data', (text) => resolve(String(text).trim())),
    );
    // Set before openbox starts, which inherits the environment and would otherwise manage another
    // display.
    process.env.DISPLAY = `:${number}`;
    programs.push(spawn('openbox', { stdio: 'ignore' }));
    x = await XConnection.open();
    // The window manager sets this property on the root window when it takes over. A window shown
    // earlier would not be managed yet.
    await until(async () => (await x.numbers(x.root, '_NET_SUPPORTED')).length > 0);
    x.client.ChangeWindowAttributes(x.root, { eventMask: x11.eventMask.SubstructureNotify });
    x.onEvent(({ name, wid }) => {
      if (name === 'MapNotify') appeared.push(wid);
    });
  });
  afterAll(() => {
    x?.close();
    // The window manager is stopped before the server that it is connected to.
    for (const program of programs.reverse()) program.kill();
    process.env.DISPLAY = formerDisplay;
  });

  test('uses the X server on a Wayland desktop if it answers', async () => {
    onTestFinished(() => void vi.unstubAllEnvs());
    vi.stubEnv('WAYLAND_DISPLAY', 'wayland-0');
    const displays: string[] = [];
    // Only the first display has a server behind it. WAYLAND_DISPLAY stays set in all three
    // rounds, so the result depends on DISPLAY alone.
    for (const name of [process.env.DISPLAY, ':4711', '']) {
      vi.stubEnv('DISPLAY', name);
      const screen = await Screen.open('#000000');
      displays.push(screen.display);
      await screen.close();
    }
    expect(displays).toEqual(['x11', 'wayland', 'wayland']);
  });

  // The windows that the window manager manages. A minimized window stays in this list, while a
  // hidden one leaves it.
  const inTaskbar = () => x.numbers(x.root, '_NET_CLIENT_LIST');

  test('shows the window only on request, and then in front', async () => {
    const setup = await openTestWindow({ 'index.html': '<!doctype html><p>Hello' });
    onTestFinished(() => setup.end());
    const { window } = setup;
    await new Promise((resolve) => setTimeout(resolve, 300));
    // The first list also catches a window that was shown for a moment and has vanished again,
    // which the taskbar alone would miss.
    expect([appeared, await inTaskbar()]).toEqual([[], []]);

    await window.show();
    const [id = 0, ...others] = await until(async () => (await inTaskbar()).length > 0 && inTaskbar());
    // Joins two views: the window manager's state of the window, and the focus and width that the
    // page itself sees.
    const state = async () => {
      const [hasFocus, width] = await setup.evaluate<[boolean, number]>('[document.hasFocus(), innerWidth]');
      return { state: (await x.numbers(id, 'WM_STATE'))[0], hasFocus, width };
    };
    const inFront = { state: 1, hasFocus: true, width: WIDTH };
    const comesToFront = () => vi.waitFor(async () => expect(await state()).toEqual(inFront), 5000);
    await comesToFront(); // at the first start, the window is as wide as the screen
    expect(others).toEqual([]);
    expect((await x.numbers(id, '_NET_WM_ICON')).slice(0, 2)).toEqual([512, 512]); // the size of icon.png
    // The property starts with flags, x, y, width and height, so the minimum width and height are
    // at 5 and 6.
    expect((await x.numbers(id, 'WM_NORMAL_HINTS')).slice(5, 7)).toEqual(MINIMUM_SIZE);

    // Asks as a taskbar would: the message goes to the root window, and the window manager passes
    // the request on. The window must survive it, because the following steps use it again.
    x.client.SendClientMessage(x.root, id, await x.atom('_NET_CLOSE_WINDOW'), 32, [0, 2]);
    await until(() => setup.log.includes('(close?)'));

    await window.hide();
    expect(await inTaskbar()).toEqual([]);
    // The page learns of the change later than the window manager. Showing the window before that
    // would not test the return from hidden.
    await until(() => setup.evaluate('document.hidden'));
    await window.show();
    await comesToFront();
    await window.minimize();
    await until(async () => (await x.numbers(id, 'WM_STATE'))[0] === ICONIC);
    await window.show();
    await comesToFront();
    // Hiding must also work from the minimized state, in which the window is still in the
    // taskbar's list.
    await window.minimize();
    await window.hide();
    expect(await inTaskbar()).toEqual([]);
  });

  test('shows a window that the window manager has reparented for a moment', async () => {
    const system = await createWindowSystem('#000000');
    onTestFinished(() => system.close());
    // Not awaited here, because the window that it looks for is created only below.
    const found = system.find(process.pid, '');
    await new Promise((resolve) => setTimeout(resolve, 100)); // until the search has begun
    const [frame, id] = [x.client.AllocID(), x.client.AllocID()];
    onTestFinished(() => x.client.DestroyWindow(id));
    // With overrideRedirect the window manager leaves this window alone, so it can play the part
    // of a frame.
    x.client.CreateWindow(frame, x.root, 0, 0, 50, 50, 0, 0, 0, 0, { overrideRedirect: true });
    x.client.CreateWindow(id, x.root, 0, 0, 300, 200, 0, 0, 0, 0, { overrideRedirect: false });
    const window = await found;
    x.client.ReparentWindow(id, frame, 0, 0);
    await until(async () => (await x.numbers(id, '_NET_WM_STATE')).length > 0); // withdrawn again
    await window?.show();
    // Expects this window alone, so one left over from an earlier test would fail it.
    await vi.waitFor(async () => expect(await inTaskbar()).toEqual([id]), 5000);
  });

  test('restores the size and position that the user gave the window', async () => {
    // The profile is a folder inside this one that does not exist yet, so the first start creates
    // it and the second finds it.
    const profiles = await mkdtemp(join(tmpdir(), 'window-test-'));
    onTestFinished(() => rm(profiles, { recursive: true, force: true }));
    const open = async () => {
      const setup = await openTestWindow({ 'index.html': '' }, { profileDir: join(profiles, 'profile') });
      onTestFinished(() => setup.end());
      await setup.window.show();
      return setup;
    };
    const first = await open();
    const { windowId } = await first.command<{ windowId: number }>('Browser.getWindowForTarget');
    const standing = (setup: typeof first) =>
      setup.evaluate<number[]>('[innerWidth, innerHeight, screenX, screenY]');
    // A window that is just being unmaximised does not accept another size yet.
    await until(async () => {
      // The state and the size go in separate commands, and both are repeated until the size
      // holds.
      for (const bounds of [{ windowState: 'normal' }, { left: 150, top: 80, width: 900, height: 650 }]) {
        await first.command('Browser.setWindowBounds', { windowId, bounds });
      }
      const [width = 0, , left = 0] = await standing(first);
      // The tolerance allows for the window's borders: a page 890 wide passes, but one still 1200
      // wide is off by 300 and does not.
      return Math.abs(width - 900) < 50 && Math.abs(left - 150) < 20;
    });
    const last = await standing(first);
    // The first browser must be gone before the second starts, because a browser that still uses
    // the profile would take over the new window.
    await first.end();
    const second = await open();
    // The window manager may still have moved the first window by the height of its frame.
    const near = last.map((value) => expect.closeTo(value, -1));
    // A precision of -1 accepts a difference of less than 5 pixels, so 150 matches 146 to 154.
    await vi.waitFor(async () => expect(await standing(second)).toEqual(near), 5000);
  });

  test('passes on what the system opens in this browser, without loading web pages', async () => {
    const visits: (string | undefined)[] = [];
    const site = createServer((request, response) => {
      visits.push(request.url);
      response.setHeader('content-type', 'text/html').end('<!doctype html>');
    });
    await new Promise<void>((resolve) => site.listen(0, '127.0.0.1', resolve));
    const url = `http://127.0.0.1:${(site.address() as AddressInfo).port}`;
    const profileDir = await mkdtemp(join(tmpdir(), 'window-test-'));
    const [program = ''] = findBrowsers({ ...process, exists: existsSync });
    const switches = browserSwitches({
      platform: 'linux',
      display: 'x11',
      isRoot: process.getuid?.() === 0,
      profileDir,
      isNewProfile: true,
      startPage: 'data:text/html,',
      windowClass: 'test',
    });
    const browser = await startBrowser(program, switches, process.env);
    onTestFinished(async () => {
      await browser.close();
      site.close();
      await rm(profileDir, { recursive: true, force: true, maxRetries: 5 });
    });
    const arrived: string[] = [];
    const linkArrived = (link: string) => void arrived.push(link);
    const page = await keepOnlyFirstPage(browser.devTools, { developerTools: false, linkArrived });
    // The cast admits methods that the typed command map does not list, such as Runtime.evaluate,
    // and `bind` keeps `this`.
    const command = browser.devTools.send.bind(browser.devTools) as (
      ...command: readonly [method: string, params: object, sessionId: string]
    ) => Promise<unknown>;
    // Shows that the server does record visits; otherwise an empty list would prove nothing.
    await command('Page.navigate', { url: `${url}/own` }, page.sessionId);
    // Addresses that the page itself opens are reported elsewhere.
    const expression = `open('/wish', '', 'noopener')`;
    await command('Runtime.evaluate', { expression, userGesture: true }, page.sessionId);

    const sandbox = switches.filter((each) => each === '--no-sandbox');
    const opened = [[`${url}/sign-in?code=1`], ['file:///tmp/homework.html'], []];
    for (const [index, what] of opened.entries()) {
      // A second process with the same profile folder hands its request to the running browser and
      // exits. It needs the same sandbox switch to start at all as root.
      spawn(program, [...sandbox, `--user-data-dir=${profileDir}`, ...what], { stdio: 'ignore' });
      // Waits for each link before the next start, so the order of arrival is certain: one entry
      // after the first round, two after the second.
      await until(() => arrived.length > index);
    }
    await new Promise((resolve) => setTimeout(resolve, 500));
    // The start without an address arrives as the new tab page. The site saw only the first page's
    // own visit, neither /wish nor the sign-in address; the icon is left out because the browser
    // requests it by itself.
    expect([arrived, visits.filter((path) => path !== '/favicon.ico')]).toEqual([
      [...opened.flat(), 'chrome://newtab/'],
      ['/own'],
    ]);
  });

  test('shows or hides the window as before after its browser was killed', async () => {
    vi.spyOn(console, 'warn').mockImplementation(() => {});
    const setup = await openTestWindow({ 'index.html': '<!doctype html><p>Hello' }, { startsHidden: true });
    onTestFinished(() => setup.end());
    // Emptied in place, because the listener from beforeAll keeps adding to this same array.
    appeared.length = 0;
    const kill = async () => {
      // Cleared first, or the entry of the previous load would end the wait at once.
      setup.log.length = 0;
      process.kill(setup.window.browser?.pid ?? 0, 'SIGKILL');
      await until(() => setup.log.includes('(loaded)'));
    };
    await kill();
    await new Promise((resolve) => setTimeout(resolve, 300));
    expect([appeared, await inTaskbar()]).toEqual([[], []]);
    await setup.window.show();
    await kill();
    // Nobody calls `show` after this kill, so the new browser's window must appear by itself, and
    // only once.
    await until(async () => (await inTaskbar()).length === 1);
  });
});
