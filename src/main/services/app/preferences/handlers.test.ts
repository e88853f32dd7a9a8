/*
 * Sends requests through `receiveFromPage` to the registered preference handlers and checks the
 * answers, the stored values and the effects outside the file. Each test gets a new service on a
 * new temporary folder, which on Linux also holds the autostart file. Quitting, hiding and
 * changing the login item through `desktop` add a word to the shared `done` list, so a test sees
 * what happened and how often. Storage failures are provoked by putting a plain file where a
 * folder belongs, or the reverse.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { startLines } from '#node/desktop-entry';
import { stubTemporaryFolder } from '#node/testing/machine';
import { application } from '../../../application';
import { receiveFromPage } from '../../../channels';
import type { ShellWindow } from '../../../shell';
import { WatchingWindow } from '../../servers/running/testing/window';
import { registerPreferenceChannels } from './handlers';
import { isOpenAtLogin, setOpenAtLogin } from './open-at-login';
import { UserPreferencesService } from './service';

// Vitest moves this call above the imports, so the handlers already get the replacement when they
// load. Its `hideToTray` calls `hide` on the fake window, which leaves 'hidden' in `done`.
vi.mock('../tray', () => ({
  hasTray: () => false,
  hideToTray: async (window: ShellWindow) => window.hide(),
}));

let folder: string;
let preferences: UserPreferencesService;
let window: ShellWindow | undefined;
let done: string[];

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'preference-channels-'));
  // The autostart path is worked out from this variable at each call, so the tests never touch the
  // autostart folder of the person who runs them.
  vi.stubEnv('XDG_CONFIG_HOME', folder);
  vi.stubEnv('APPIMAGE', undefined);
  preferences = new UserPreferencesService(folder);
  done = [];
  window = { hide: async () => void done.push('hidden') } as unknown as ShellWindow;
  // Registering again for each test binds the channels to the new service. It also loads the
  // preferences, so the folder must exist before.
  await registerPreferenceChannels(preferences, {
    quit: () => done.push('quit'),
    mainWindow: () => window,
    desktop: { setLoginItem: async (_name, item) => void done.push(`login ${item?.args}`) },
  });
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // Some tests leave a plain file at this path; these options remove that as well as a folder.
  await rm(folder, { recursive: true, force: true });
});

/**
 * A failure arrives in one of two forms: channels registered with `handle` answer with a text that
 * begins with "refused: ", those with `handlePlain` with an object that has `success` and `error`.
 */
const ask = (channel: string, ...args: readonly unknown[]) =>
  new WatchingWindow(receiveFromPage).ask(channel, ...args);

it('stores any key, but only known regions', async () => {
  expect(await ask('user-preferences:set', 'defaultPlayitRegion', 'mars')).toMatchObject({
    success: false,
    error: 'Invalid Playit tunnel region',
  });
  expect(await preferences.get('defaultPlayitRegion')).toBe('global');
  expect(await ask('user-preferences:set', 'defaultPlayitRegion', 'europe')).toEqual({ success: true });
  expect(await ask('user-preferences:set', 'dismissedBannerIds', ['a'])).toEqual({ success: true });
  expect(await ask('user-preferences:get-all')).toMatchObject({
    defaultPlayitRegion: 'europe',
    dismissedBannerIds: ['a'],
  });
});

// The rows follow the order of the checks: the first two fail as not absolute, the third as a
// forbidden directory, and the last in `checkPlaceForServer`.
it.each([
  ['servers', 'refused: Default server directory must be an absolute path'],
  [undefined, 'refused: Default server directory must be an absolute path'],
  [
    '/srv/my servers',
    'refused: Invalid default directory (blocked: Path containing spaces (folders with spaces cause script and mod incompatibilities)). Choose a folder outside system, Documents, and app install locations.',
  ],
  ['/proc/servers', 'refused: You may not write to /proc/servers. Choose a folder of your own.'],
])('checks the server folder %s: %s', async (path, answer) => {
  const before = await preferences.get('defaultServerDirectory');
  expect(await ask('save-default-server-directory', path)).toBe(answer);
  expect(await preferences.get('defaultServerDirectory')).toBe(before);
});

it("stores the user's server folder unchanged", async () => {
  stubTemporaryFolder('/temporary'); // servers are not allowed in the temporary folder, where this test has its files
  // The slash at the end shows that the handler stores the text as it was received.
  const path = `${join(folder, 'minecraft')}/`;
  expect(await ask('save-default-server-directory', path)).toBe(true);
  expect(await preferences.get('defaultServerDirectory')).toBe(path);
});

it.each([
  ['quit', 'quit'],
  ['tray', 'hidden'],
])('closes the window as chosen, even if the choice cannot be stored: %s', async (choice, does) => {
  expect(await ask('apply-close-behavior-and-close', choice)).toEqual({ success: true });
  expect(await ask('get-close-behavior')).toBe(choice);
  await rm(folder, { recursive: true });
  // With a plain file in place of the folder, nothing can be written below it, even by a user whom
  // permissions would not stop.
  await writeFile(folder, '');
  expect(await ask('apply-close-behavior-and-close', choice)).toEqual({ success: true });
  expect(done).toEqual([does, does]);
});

it('reports why the window was not closed', async () => {
  expect(await ask('apply-close-behavior-and-close', '')).toMatchObject({
    success: false,
    error: 'Failed to save close behavior: Invalid close behavior provided',
  });
  // The handlers ask for the window at each request, so this assignment takes effect without a new
  // registration.
  window = undefined;
  expect(await ask('apply-close-behavior-and-close', 'quit')).toMatchObject({
    success: false,
    error: 'No main window found',
  });
  expect(done).toEqual([]);
});

it.runIf(process.platform === 'linux')('writes an autostart file for the start at login', async () => {
  const entry = () =>
    readFile(join(folder, 'autostart', 'vezorivarive.desktop'), 'utf8').catch(() => undefined);
  await ask('save-open-on-startup', true);
  // The empty last item stands for the line break at the end of the file.
  expect((await entry())?.split('\n')).toEqual([
    '[Desktop Entry]',
    'Type=Application',
    'Version=1.0',
    'Name=VezorIvarive',
    'Comment=Self-host Minecraft servers',
    ...startLines(application.program, '--hidden'),
    'StartupNotify=false',
    'Terminal=false',
    '',
  ]);
  expect(await ask('get-open-on-startup')).toBe(true);
  // `APPIMAGE` takes precedence over the program's own path, and switching on again writes the
  // whole entry anew.
  vi.stubEnv('APPIMAGE', '/home/ana/Vezor.AppImage');
  await ask('save-open-on-startup', true);
  expect(await entry()).toContain('\nExec=/home/ana/Vezor.AppImage --hidden\n');

  // Both requests succeed, but the changes run one after the other, so the entry is gone in the
  // end.
  expect(await Promise.all([ask('save-open-on-startup', true), ask('save-open-on-startup', false)])).toEqual([
    true,
    true,
  ]);
  expect(await entry()).toBeUndefined();
  expect(await ask('save-open-on-startup', false)).toBe(true);

  const file = join(folder, 'user-preferences.json');
  const stored = await readFile(file);
  await rm(file);
  // The login item is switched on before the setting is stored. When storing fails, the handler
  // goes back to the earlier state, which was off, and the entry disappears again.
  await mkdir(file); // the setting cannot be stored
  expect(await ask('save-open-on-startup', true)).toMatch(/^refused/);
  expect(await entry()).toBeUndefined();
  await rm(file, { recursive: true });
  await writeFile(file, stored);

  await rm(join(folder, 'autostart'), { recursive: true, force: true });
  // Here the login item itself fails, before anything is stored, so the setting stays off.
  await writeFile(join(folder, 'autostart'), 'no folder');
  expect(await ask('save-open-on-startup', true)).toContain('could not be told to start VezorIvarive');
  expect(await ask('get-open-on-startup')).toBe(false);
});

it.runIf(process.platform === 'linux')("updates only the program's path at each start", async () => {
  const path = join(folder, 'autostart', 'vezorivarive.desktop');
  // On Linux the state comes from the autostart file. This `isLoginItemOn` says false, so the true
  // answer below can only come from the file.
  const desktop = { setLoginItem: async () => {}, isLoginItemOn: async () => false };
  await setOpenAtLogin('renewed', desktop); // the entry was removed by hand, or never existed
  await expect(readFile(path)).rejects.toThrow('ENOENT');
  await setOpenAtLogin(true, desktop);
  const entry = await readFile(path, 'utf8');
  // Imitates an entry from another location: no `TryExec` line, and an `Exec` line with an old
  // path.
  const old = entry.replace(/^TryExec=.*\n/m, '').replace(/^Exec=.*$/m, 'Exec="/old/place" --hidden');
  // Without the `m` flag, `$` matches just the end of the text, so the user's own line is appended
  // there. It must survive the renewal.
  await writeFile(path, old.replace(/$/, 'X-Own=1\n'));
  await setOpenAtLogin('renewed', desktop);
  expect(await readFile(path, 'utf8')).toBe(entry.replace(/$/, 'X-Own=1\n'));

  expect(await isOpenAtLogin(desktop)).toBe(true);
  await writeFile(path, `${entry}Hidden=true\n`);
  expect(await isOpenAtLogin(desktop)).toBe(false);
  await rm(path);
  expect(await isOpenAtLogin(desktop)).toBe(false);
});

it('keeps the last 20 commands', async () => {
  expect(await ask('set-command-history', 'say hi')).toBe(false);
  const commands = Array.from({ length: 25 }, (_, number) => ` say ${number} `);
  // The blank text and the number are dropped before the last 20 are taken. Of the 25 commands,
  // "say 5" to "say 24" remain; cutting first would leave 18.
  expect(await ask('set-command-history', [...commands, '  ', 7])).toBe(true);
  expect(await ask('get-command-history')).toEqual(commands.slice(5).map((command) => command.trim()));
});

it('stores the last version whose release notes were seen', async () => {
  expect(await ask('get-last-seen-version')).toBeNull();
  // A version that is not a string is ignored, yet the request succeeds.
  expect(await ask('save-last-seen-version', 12)).toEqual({ success: true });
  expect(await ask('get-last-seen-version')).toBeNull();
  await ask('save-last-seen-version', '0.11.3');
  expect(await ask('get-last-seen-version')).toBe('0.11.3');
});

it('throws when a setting was not stored', async () => {
  await rm(folder, { recursive: true });
  await writeFile(folder, '');
  expect(await ask('analytics:set-enabled', false)).toMatch(/^refused: /);
  // The failed change must not show in memory either, so the default is still in force.
  expect(await preferences.get('analyticsEnabled')).toBe(true);
});
