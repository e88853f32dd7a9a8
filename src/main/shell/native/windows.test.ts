/*
 * Checks the Windows desktop functions on any system, by means of substitutes in a temporary
 * folder that poses as the Windows folder. Registry and opening functions run substitute tools,
 * while trays, dialogs, shortcuts and windows send requests to a substitute helper. A test first
 * scripts the helper's reactions with `play`, then uses the desktop, and finally compares the
 * results and the shared log. After each test, the logged requests are also compared with the
 * source of the real helper.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { decodePng } from '#node/png';
import { runProgram } from '#node/processes';
import { application } from '../../application';
import { createWindowsDesktop } from '../desktop/windows';
import type { Desktop } from '../types';
import { createWindowSystem } from '../window-system/windows';
import { DesktopHelper, type HelperProgram } from './desktop-helper';
import { type Exchange, Setup } from './testing/setup';
import { linkCommand, quoteArgument, startCommand, systemProgram } from './windows';

let setup: Setup;
/**
 * Read when the helper starts and not reset between tests, so a test must call `play` before its
 * first request to the helper.
 */
let program: HelperProgram;
let helper: DesktopHelper;
let desktop: Desktop;

beforeEach(async () => {
  setup = await Setup.set();
  // Must come before the tools are used, because `systemProgram` has to find them in the test's
  // folder.
  vi.stubEnv('SystemRoot', setup.dir);
  await Promise.all(
    ['System32/reg.exe', 'System32/rundll32.exe', 'explorer.exe'].map((path) => setup.tool(path)),
  );
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  helper = new DesktopHelper(() => program);
  desktop = createWindowsDesktop(helper);
});

afterEach(async () => {
  // The real helper runs only on Windows, but it must at least know every request.
  const desk = await readFile(join(import.meta.dirname, '../windows-helper/desk.ts'), 'utf8');
  // Entries of tools and of the helper's start have no `do`. A request's name must appear
  // literally as a `case` in the real helper, so renaming one means changing both sides.
  for (const request of await setup.log()) {
    if (request.do) expect(desk).toContain(`case '${request.do}':`);
  }
  // Closing comes before the removal, because the helper still logs its end into the folder.
  await desktop.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await setup.remove();
});

/**
 * Takes one exchange for each start of the helper, and the last one serves all later starts. A
 * running helper has already read its file, so a new exchange has no effect until the next start.
 */
async function play(...exchanges: readonly Exchange[]): Promise<void> {
  program = await setup.helper(...exchanges);
}

// Backslashes are doubled only before a quote, including the closing one. In the fourth case, one
// backslash and a quote become three backslashes and a quote: two for the backslash, one for the
// quote. An empty argument needs its quotes, or it would vanish from the command line.
test.each([
  ['C:\\Games\\server', '"C:\\Games\\server"'],
  ['C:\\My Games & more\\', '"C:\\My Games & more\\\\"'],
  ['say "hi"', '"say \\"hi\\""'],
  ['ends with \\"', '"ends with \\\\\\""'],
  ['100%', '"100%"'],
  ['', '""'],
])('quotes %j for a command line', (argument, quoted) => {
  expect(quoteArgument(argument)).toBe(quoted);
});

test('starts the application without the command interpreter, which would evaluate parts of a link', () => {
  const direct = [
    systemProgram('System32', 'conhost.exe'),
    '--headless',
    process.execPath,
    application.mainScript,
  ]
    .map(quoteArgument)
    .join(' ');
  // For a `.cmd` file in either case of letters, the command runs the main script directly, and
  // the path of the file itself does not appear.
  expect(startCommand('C:\\App\\vezorivarive.cmd', ['--hidden'])).toBe(`${direct} "--hidden"`);
  expect(linkCommand('C:\\App\\vezorivarive.CMD')).toBe(`${direct} "%1"`);
  // Windows puts the link in place of `%1`, so a percent sign in the program's own path is doubled
  // and only the last `%1` remains a placeholder.
  expect(linkCommand('C:\\100%1 fun\\app.exe')).toBe('"C:\\100%%1 fun\\app.exe" "%1"');
});

test('registers links and the login item, and removes the login item', async () => {
  const program = 'C:\\Program Files\\App\\app.exe';
  await desktop.registerUrlScheme('vezorivarive', program);
  await desktop.setLoginItem('App & Co', undefined); // no login item exists yet
  const item = { name: 'App & Co', program, args: ['--hidden'] };
  await desktop.setLoginItem('App & Co', item);
  const scheme = 'HKCU\\Software\\Classes\\vezorivarive';
  // The substitute `reg.exe` joins key and value name with a backslash, and uses `(Default)` when
  // the call has no `/v`.
  const links = {
    [`${scheme}\\(Default)`]: 'URL:VezorIvarive',
    [`${scheme}\\URL Protocol`]: '',
    [`${scheme}\\shell\\open\\command\\(Default)`]: `"${program}" "%1"`,
  };
  const login = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run\\App & Co';
  expect(await setup.registry()).toEqual({ ...links, [login]: `"${program}" "--hidden"` });

  // The registry holds no decision of the user yet, which counts as switched on.
  expect(await desktop.isLoginItemOn('App & Co')).toBe(true);
  const settings = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion';
  // The substitute prints a value without its type, so the type is made part of the data here to
  // give a line like that of the real `reg.exe query`.
  const decide = (data: string) =>
    runProgram(systemProgram('System32', 'reg.exe'), [
      ...['add', `${settings}\\Explorer\\StartupApproved\\Run`, '/v', 'App & Co'],
      ...['/d', `REG_BINARY    ${data}`, '/f'],
    ]);
  await decide('0300000060C7C5A5E6D4DA01'); // switched off in the Task Manager
  expect(await desktop.isLoginItemOn('App & Co')).toBe(false);
  // Setting the item again must override the user's earlier decision, not only write the same
  // command.
  await desktop.setLoginItem('App & Co', item);
  expect(await desktop.isLoginItemOn('App & Co')).toBe(true);

  await desktop.setLoginItem('App & Co', undefined);
  // The comparison covers the whole registry, so the decision under `StartupApproved` must be gone
  // as well.
  expect(await setup.registry()).toEqual(links);
  expect(await desktop.isLoginItemOn('App & Co')).toBe(false);
});

test('opens links and folders, and reports a missing folder', async () => {
  await desktop.openLink('https://example.com/a b?x="1"&y=%20#%PATH%');
  await desktop.openPath(join(setup.dir, 'System32'));
  // The error comes before Explorer is started: the log below has no third call.
  await expect(desktop.openPath(join(setup.dir, 'missing'))).rejects.toThrow('ENOENT');
  await vi.waitFor(async () => {
    expect(await setup.calls()).toEqual([
      ['rundll32.exe', 'url.dll,FileProtocolHandler', 'https://example.com/a%20b?x=%221%22&y=%20#%PATH%'],
      ['explorer.exe', `"${join(setup.dir, 'System32')}"`],
    ]);
  });
  // Programs that stay open must not keep the application's folder in use, which an update replaces.
  expect((await setup.log()).map(({ folder }) => folder)).toEqual([setup.dir, setup.dir]);
});

// Each menu that is set gets the next revision, and a click names the revision and index it
// belongs to. Revision 1 with index 2 therefore means `Quit`, although the second menu has only
// one item. Revision 7 was never set, so its click is dropped, as is the unknown power state.
test('applies clicks to the menu that the user saw', async () => {
  await play({
    // The user opens the first menu and chooses from it after the second one was set.
    notify: [
      { event: 'tray.menu', tray: 'app', revision: 1, index: 2 },
      { ok: true, value: null },
    ],
    power: [
      { event: 'tray.click', tray: 'app' },
      { event: 'tray.menu', tray: 'app', revision: 7, index: 0 },
      { event: 'power', state: 'lock' },
      { event: 'power', state: 'news of a later version' },
      { event: 'power', state: 'shutdown' },
      { ok: true, value: null },
    ],
  });
  const heard: string[] = [];
  const say = (what: string) => () => void heard.push(what);
  const tray = await desktop.createTray({
    id: 'app',
    title: 'App',
    imagePath: '/icons/a.png',
    click: say('icon'),
  });
  tray.setTooltip('My servers');
  // The bytes are in the order blue, green, red, alpha. The picture sent to the helper is a PNG,
  // which decodes to red 0, green 0, blue 255, alpha 255.
  const blue = { size: 1, pixels: Uint8Array.of(255, 0, 0, 255) };
  tray.setMenu([
    { kind: 'item', label: 'Tom & "Jerry"', icon: blue, enabled: false },
    { kind: 'separator' },
    { kind: 'item', label: 'Quit', shortcut: 'Ctrl+Q', click: say('quit') },
  ]);
  tray.setMenu([{ kind: 'item', label: 'Open', click: say('open') }]);
  await desktop.notify({ title: 'Server', body: 'is online' });
  desktop.onPower((state) => heard.push(state), 'Saving worlds');
  await vi.waitFor(() => expect(heard).toEqual(['quit', 'icon', 'lock', 'shutdown']));

  const shown = await setup.requests('tray');
  // The last request carries the second menu, so the one before it belongs to the first. It
  // repeats image and tooltip, because each change sends the tray's whole state.
  expect(shown.at(-2)).toMatchObject({
    tray: 'app',
    image: '/icons/a.png',
    tooltip: 'My servers',
    revision: 1,
    menu: [
      { label: 'Tom & "Jerry"', enabled: false, picture: { data: expect.any(String) } },
      {},
      { label: 'Quit', enabled: true, shortcut: 'Ctrl+Q' },
    ],
  });
  const data = /"data":"([^"]+)"/.exec(JSON.stringify(shown))?.[1] ?? '';
  const { rgba } = decodePng(Buffer.from(data, 'base64'));
  expect([...rgba]).toEqual([0, 0, 255, 255]);

  await tray.destroy();
  // A destroyed tray ignores changes, so the number of `tray` requests stays the same.
  tray.setTooltip('too late');
  expect(tray.destroyed).toBe(true);
  expect((await setup.requests('tray.remove')).length).toBe(1);
  expect(await setup.requests('tray')).toHaveLength(shown.length);
});

test('throws when Windows cannot create the tray icon', async () => {
  await play({ tray: [{ ok: false, error: 'No tray here' }] });
  const options = { id: 'app', title: 'App', imagePath: 'a.png' };
  await expect(desktop.createTray(options)).rejects.toThrow('No tray here');
});

test("shows dialogs and returns the user's answers", async () => {
  await play({
    choose: [{ ok: true, value: ['C:\\Größe\\a.zip'] }],
    message: [{ ok: true, value: 1 }],
  });
  const files = await desktop.chooseFiles({
    title: 'World',
    kind: 'file',
    startIn: '/worlds',
    filters: [{ name: 'Archives', extensions: ['zip', 'mcworld'] }],
  });
  expect(files).toEqual(['C:\\Größe\\a.zip']);
  expect(await setup.requests('choose')).toMatchObject([
    { startIn: '/worlds', multiple: false, filters: [{ name: 'Archives', pattern: '*.zip;*.mcworld' }] },
  ]);
  const question = { kind: 'question', title: 'Delete?', message: 'It is gone then.' } as const;
  expect(await desktop.showMessage({ ...question, buttons: ['Delete', 'Keep', 'Cancel'] })).toBe(1);
  // The helper answers 1 again, but with a single button the only valid index is 0.
  expect(await desktop.showMessage({ ...question, buttons: ['OK'] })).toBe(0);
});

test('reads shortcuts and changes their icon', async () => {
  await play({
    'shortcut.read': [{ ok: true, value: { target: 'C:\\App\\app.exe', icon: 'C:\\App\\a.ico', index: 0 } }],
    'shortcut.icon': [{ ok: false, error: 'Access is denied.' }],
  });
  expect(await desktop.readShortcut('/Desktop/App.lnk')).toEqual({
    target: 'C:\\App\\app.exe',
    icon: 'C:\\App\\a.ico',
    iconIndex: 0,
  });
  await expect(desktop.writeShortcutIcon('/Desktop/App.lnk', '/icons/xmas.ico', 0)).rejects.toThrow('denied');
  await play({ 'shortcut.read': [{ ok: true, value: { target: '', icon: '', index: 0 } }] });
  // The running helper still uses the first exchange. After closing, the next request starts a new
  // one, which reads the second.
  await desktop.close();
  expect(await desktop.readShortcut('/Desktop/Web.lnk')).toBeUndefined();
});

test("finds the browser's window, and restores its settings after a restart of the helper", async () => {
  const found = { 'window.find': [{ pauseMs: 20 }, { ok: true, value: 65_792 }] };
  // The first helper dies on `choose`, and its error output becomes the error of that request. The
  // second start has no special reactions and confirms each request.
  await play({ ...found, choose: [{ dies: 'gone' }] }, {});
  const window = await createWindowSystem(helper).find(4711, 'App v1');
  await window?.setIcon('/icons/xmas.png');
  await window?.setMinimumSize(800, 600);
  await window?.hide();
  await window?.show();
  await expect(desktop.chooseFiles({ title: 'World', kind: 'file' })).rejects.toThrow('gone');
  const handle = { window: 65_792 };
  const relaunch = { id: 'VezorIvarive', command: quoteArgument(application.program) };
  // What a new helper must be told again, with the window's adoption first. Finding, hiding and
  // showing are single actions and are not repeated.
  const care = [
    { do: 'window.adopt', ...handle },
    { do: 'window.icon', ...handle, picture: { file: '/icons/xmas.png' } },
    { do: 'window.minimum', ...handle, width: 800, height: 600 },
  ];
  // The new helper starts on its own after the failure, with no further call from the test, so the
  // log is polled until the repeated settings appear.
  await vi.waitFor(async () => {
    const log = (await setup.log()).map((entry) => (entry.started ? 'started' : entry));
    expect(log).toEqual([
      'started',
      { do: 'window.find', process: 4711, title: 'App v1' },
      care[0],
      { do: 'window.relaunch', ...handle, relaunch: expect.objectContaining(relaunch) },
      ...care.slice(1),
      { do: 'window.hide', ...handle },
      { do: 'window.show', ...handle },
      expect.objectContaining({ do: 'choose' }),
      'started',
      ...care,
    ]);
  }, 10_000);
});
