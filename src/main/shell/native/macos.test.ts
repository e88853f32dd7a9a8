/*
 * Checks the macOS desktop functions without touching the real system. Before each test, a new
 * temporary folder becomes the root, home and data folder and receives substitute tools that
 * append their calls to one log. The tests act through the desktop and then read this log or the
 * files written below the folder. The helper runs the real macOS script against a substitute for
 * macOS, which records into the same log, so `calls` picks out the tools' entries.
 */
import { mkdir, readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createMacDesktop } from '../desktop/macos';
import type { Desktop } from '../types';
import { desktopFunctionsOf } from './desktop';
import { DesktopHelper } from './desktop-helper';
import { launchAgent, linkOpener } from './macos';
import { Setup } from './testing/setup';

/**
 * Has no leading slash, because the substitute is created below the test's folder. The log names
 * it by its last part, `lsregister`.
 */
const REGISTER =
  'System/Library/Frameworks/CoreServices.framework/Frameworks/LaunchServices.framework/Support/lsregister';

let setup: Setup;
let desktop: Desktop;
let helper: DesktopHelper;

beforeEach(async () => {
  setup = await Setup.set();
  const tools = ['open', 'osacompile', 'plutil', 'xcode-select', 'codesign'].map((name) => `usr/bin/${name}`);
  await Promise.all([...tools, REGISTER].map((path) => setup.tool(path)));
  helper = new DesktopHelper(() => setup.macHelper());
  desktop = createMacDesktop({ root: setup.dir, home: setup.dir, dataDir: setup.dir, helper });
});

// The helper is closed first, because its process writes to the log in the folder that is then
// removed.
afterEach(async () => {
  await helper.close();
  await setup.remove();
});

// `My App` becomes the label `my-app.login`, since each run of other characters turns into one
// hyphen. The file is named after the label.
test('adds and removes the login item', async () => {
  const agents = join(setup.dir, 'Library', 'LaunchAgents');
  const item = { name: 'My App', program: '/Apps/Tom & <Jerry>/app', args: ['--hidden'] };
  await desktop.setLoginItem('My App', item);
  const written = await readFile(join(agents, 'my-app.login.plist'), 'utf8');
  expect(written).toBe(launchAgent(item));
  expect(written.match(/(?<=<string>).*(?=<\/string>)/g)).toEqual([
    'my-app.login',
    '/Apps/Tom &amp; &lt;Jerry&gt;/app',
    '--hidden',
    'Interactive',
    'com.vezorivarive.app',
  ]);
  // macOS notifies the user of each new file, even an unchanged one.
  const { ino } = await stat(join(agents, 'my-app.login.plist'));
  await desktop.setLoginItem('My App', item);
  expect((await stat(join(agents, 'my-app.login.plist'))).ino).toBe(ino);
  await desktop.setLoginItem('My App', undefined);
  // Removing an item that is already gone must resolve, too.
  await desktop.setLoginItem('My App', undefined);
  expect(await readdir(agents)).toEqual([]);
});

test('builds a bundle for links, once per program', async () => {
  const bundle = join(setup.dir, 'links', 'VezorIvarive.app');
  await desktop.registerUrlScheme('vezorivarive', '/apps/a');
  const calls = await setup.calls();
  // Signing follows the `plutil` calls, because a later change to the bundle's property list would
  // invalidate the signature.
  expect(calls.map(([tool]) => tool)).toEqual([
    'osacompile',
    'plutil',
    'plutil',
    'plutil',
    'xcode-select',
    'codesign',
    'lsregister',
  ]);
  expect(calls[0]).toEqual(['osacompile', '-o', bundle, '-e', linkOpener('/apps/a')]);
  expect(calls.flat()).toContain(
    '[{"CFBundleURLName":"vezorivarive","CFBundleURLSchemes":["vezorivarive"]}]',
  );

  // The same program needs no new bundle, so the count stays at 7. Another path repeats all steps,
  // which makes 14.
  await desktop.registerUrlScheme('vezorivarive', '/apps/a');
  expect(await setup.calls()).toHaveLength(calls.length);
  await desktop.registerUrlScheme('vezorivarive', '/apps/b');
  expect(await setup.calls()).toHaveLength(2 * calls.length);
});

test.each(['xcode-select', 'codesign'])('registers links, once, also when %s fails', async (name) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Replaces the recording substitute with one that only fails. A failing `codesign` therefore
  // leaves no entry of its own, whereas in the `xcode-select` case the missing entry shows that
  // signing was skipped.
  await setup.program(`usr/bin/${name}`, { command: 'false', args: [] });
  for (let start = 1; start <= 2; start++) await desktop.registerUrlScheme('vezorivarive', '/apps/a');
  const tools = (await setup.calls()).map(([tool]) => tool);
  expect(tools.filter((tool) => tool === 'lsregister')).toHaveLength(1);
  expect(tools).not.toContain('codesign');
});

test("quotes the program's path in the script", () => {
  const script = linkOpener('/apps/"; do shell script "rm \\');
  // Each quote gets a backslash and the final backslash is doubled, so the last quote still ends
  // the AppleScript text.
  expect(script.split('\n')[1]).toBe('  set theProgram to "/apps/\\"; do shell script \\"rm \\\\"');
});

test("opens links and folders, and reports the system's errors", async () => {
  await mkdir(join(setup.dir, 'a b'));
  const url = 'https://example.com/?a=%221%22&b';
  await desktop.openLink('https://example.com/?a="1"&b');
  await desktop.openPath(join(setup.dir, 'a b'));
  // This helper exits at once and cannot name the default browser, so the link goes to plain
  // `open`, without `-n` and `-a`.
  const silent = new DesktopHelper(() => ({ command: 'false', args: [] }));
  desktop = createMacDesktop({ root: setup.dir, helper: silent });
  await desktop.openLink(url);
  expect(await setup.calls()).toEqual([
    // Otherwise the browser that shows the window could receive the link.
    ['open', '-n', '-a', '/Applications/Google Chrome.app', '--args', url],
    ['open', join(setup.dir, 'a b')],
    ['open', url],
  ]);
  await setup.program('usr/bin/open', { command: 'sh', args: ['-c', 'echo No such file >&2; exit 1'] });
  await expect(desktop.openPath('/missing')).rejects.toThrow('No such file');
  const link = 'https://example.org/signed-in/secret';
  const refuses = ['-c', `echo No application opens ${link} here >&2; exit 1`];
  await setup.program('usr/bin/open', { command: 'sh', args: refuses });
  // The replaced address ends at the next space, so `here` survives. The anchors ensure that
  // nothing else of the link remains.
  await expect(desktop.openLink(link)).rejects.toThrow(/^No application opens the address here$/);
});

test('controls macOS through the real script', async () => {
  const mac = desktopFunctionsOf(helper);
  const power: string[] = [];
  try {
    const tray = await mac.createTray({ id: 'app', title: 'App', imagePath: '/icons/a.png', template: true });
    tray.setMenu([
      { kind: 'item', label: 'Größe', icon: '/icons/b.png' },
      { kind: 'separator' },
      { kind: 'item', label: 'Quit', shortcut: 'Cmd+Q' },
    ]);
    const filters = [{ name: 'Java', extensions: ['jar'] }];
    expect(await mac.chooseFiles({ title: 'Mod', kind: 'file', filters })).toEqual(['/Users/größe/a.jar']);
    const question = { kind: 'warning', title: 'Delete?', message: 'It is gone then.' } as const;
    // The substitute presses the second button, 1001. As the first one is 1000, the index is 1.
    expect(await mac.showMessage({ ...question, buttons: ['Delete', 'Cancel'] })).toBe(1);
    await mac.notify({ title: 'Server', body: 'is online' });
    expect(await helper.ask('window.find', { process: 4711 })).toBe(4711);
    await helper.ask('window.hide', { window: 4711 });
    await helper.ask('window.show', { window: 4711 });
    mac.onPower((event) => power.push(event), 'Saving worlds');
    // The substitute logs the user out after the script sets a delegate, so this event arrives on
    // its own and must be awaited.
    await vi.waitFor(() => expect(power).toEqual(['shutdown']));
    await tray.destroy();
    await expect(helper.ask('unknown')).rejects.toThrow('unknown');
  } finally {
    await mac.close();
  }
  const calls = (await setup.log()).map(({ member, args }) => [member, ...(args as readonly unknown[])]);
  // Other calls and the order are ignored. `Quit` has index 2 because the separator counts, and
  // `…` replaces an argument that is a function or one of the substitute's objects.
  expect(calls).toEqual(
    expect.arrayContaining([
      ['setTemplate', true],
      ['initWithTitleActionKeyEquivalent', 'Größe', 'menuItemChosen:', ''],
      ['initWithTitleActionKeyEquivalent', 'Quit', 'menuItemChosen:', 'q'],
      ['setRepresentedObject', '{"event":"tray.menu","tray":"app","revision":1,"index":2}'],
      ['setAllowedFileTypes', ['jar']],
      ['setInformativeText', 'It is gone then.'],
      ['displayNotification', 'is online', { withTitle: 'Server' }],
      ['hide'],
      ['unhide'],
      ['ends', 2], // "later": as soon as the helper has exited
      ['removeStatusItem', '…'],
    ]),
  );
});
