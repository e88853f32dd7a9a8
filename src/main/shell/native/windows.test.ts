import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { decodePng } from '#node/png';
import { runProgram } from '#node/processes';
import { application } from '../../application';
import { createWindowsDesktop } from '../desktop/windows';
import type { Desktop } from '../types';
import { createWindowSystem } from '../window-system/windows';
import { type Exchange, Setup } from './testing/setup';
import { linkCommand, quoteArgument, startCommand, systemProgram } from './windows';

let setup: Setup;
let desktop: Desktop;

beforeEach(async () => {
  setup = await Setup.set();
  vi.stubEnv('SystemRoot', setup.dir);
  await Promise.all(
    ['System32/reg.exe', 'System32/rundll32.exe', 'explorer.exe'].map((path) => setup.tool(path)),
  );
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  desktop = createWindowsDesktop();
});

afterEach(async () => {
  // The Windows program does not run here, but it must at least contain every request.
  const program = await readFile(join(application.resourcesDir, 'native', 'windows.cs'), 'utf8');
  for (const request of await setup.log()) {
    if (request.do) expect(program).toContain(`case "${request.do}":`);
  }
  await desktop.close();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await setup.remove();
});

const play = async (...exchanges: readonly Exchange[]) =>
  setup.program('System32/WindowsPowerShell/v1.0/powershell.exe', await setup.helper(...exchanges));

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
  expect(startCommand('C:\\App\\vezorivarive.cmd', ['--hidden'])).toBe(`${direct} "--hidden"`);
  expect(linkCommand('C:\\App\\vezorivarive.CMD')).toBe(`${direct} "%1"`);
  expect(linkCommand('C:\\100%1 fun\\app.exe')).toBe('"C:\\100%%1 fun\\app.exe" "%1"');
});

test('registers links and the login item, and removes the login item', async () => {
  const program = 'C:\\Program Files\\App\\app.exe';
  await desktop.registerUrlScheme('vezorivarive', program);
  await desktop.setLoginItem('App & Co', undefined); // no login item exists yet
  await desktop.setLoginItem('App & Co', { name: 'App & Co', program, args: ['--hidden'] });
  const scheme = 'HKCU\\Software\\Classes\\vezorivarive';
  const links = {
    [`${scheme}\\(Default)`]: 'URL:VezorIvarive',
    [`${scheme}\\URL Protocol`]: '',
    [`${scheme}\\shell\\open\\command\\(Default)`]: `"${program}" "%1"`,
  };
  const login = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run\\App & Co';
  expect(await setup.registry()).toEqual({ ...links, [login]: `"${program}" "--hidden"` });
  await desktop.setLoginItem('App & Co', undefined);
  expect(await setup.registry()).toEqual(links);
});

test('opens links and folders, and reports a missing folder', async () => {
  await desktop.openLink('https://example.com/a b?x="1"&y=%20#%PATH%');
  await desktop.openPath(join(setup.dir, 'System32'));
  await expect(desktop.openPath(join(setup.dir, 'missing'))).rejects.toThrow('ENOENT');
  await vi.waitFor(async () => {
    expect(await setup.calls()).toEqual([
      ['rundll32.exe', 'url.dll,FileProtocolHandler', 'https://example.com/a%20b?x=%221%22&y=%20#%PATH%'],
      ['explorer.exe', `"${join(setup.dir, 'System32')}"`],
    ]);
  });
});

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
  await desktop.close();
  expect(await desktop.readShortcut('/Desktop/Web.lnk')).toBeUndefined();
});

test("finds the browser's window, and restores its settings after a restart of the helper", async () => {
  const found = { 'window.find': [{ pauseMs: 20 }, { ok: true, value: 65_792 }] };
  await play({ ...found, choose: [{ dies: 'gone' }] }, {});
  const window = await createWindowSystem().find(4711, 'App v1');
  await window?.setIcon('/icons/xmas.png');
  await window?.setMinimumSize(800, 600);
  await window?.hide();
  await window?.show();
  await expect(desktop.chooseFiles({ title: 'World', kind: 'file' })).rejects.toThrow('gone');
  const handle = { window: 65_792 };
  const care = [
    { do: 'window.adopt', ...handle },
    { do: 'window.icon', ...handle, picture: { file: '/icons/xmas.png' } },
    { do: 'window.minimum', ...handle, width: 800, height: 600 },
  ];
  await vi.waitFor(async () => {
    const log = (await setup.log()).map((entry) => (entry.started ? 'started' : entry));
    expect(log).toEqual([
      'started',
      { do: 'window.find', process: 4711, title: 'App v1' },
      ...care,
      { do: 'window.hide', ...handle },
      { do: 'window.show', ...handle },
      expect.objectContaining({ do: 'choose' }),
      'started',
      ...care,
    ]);
  }, 10_000);
});

const COMPILER = '/usr/bin/mcs';
/** A library that Mono does not include. */
const JSON_LIBRARY = `namespace System.Web.Script.Serialization {
  public class JavaScriptSerializer {
    public int MaxJsonLength { get; set; }
    public string Serialize(object value) { return null; }
    public object DeserializeObject(string text) { return null; }
  }
}`;

test.runIf(existsSync(COMPILER))('compiles the helper with the compiler that Windows includes', async () => {
  const source = join(setup.dir, 'json.cs');
  await writeFile(source, JSON_LIBRARY);
  const helper = join(application.resourcesDir, 'native', 'windows.cs');
  const libraries = ['-r:System.Windows.Forms.dll', '-r:System.Drawing.dll'];
  const args = ['-langversion:5', '-target:library', `-out:${join(setup.dir, 'helper.dll')}`];
  expect(await runProgram(COMPILER, [...args, ...libraries, source, helper])).toMatchObject({ code: 0 });
});
