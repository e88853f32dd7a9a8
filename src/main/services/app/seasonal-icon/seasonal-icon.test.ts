/*
 * Checks the icon change against real files in a temporary folder. On Linux the whole service is
 * driven as the page drives it, through a request on the channel. The desktop entry and the
 * Windows shortcuts are also tested directly, with their folders passed in, so the shortcut rules
 * can be checked without Windows. Reading and writing a shortcut is faked there, while the search
 * through the folders is real.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { stubHome } from '#node/testing/machine';
import type { FromPage } from '#shared/types/core/bridge-protocol';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import type { Desktop, ShellWindow, Tray } from '../../../shell';
import { DESKTOP_OVERRIDE_MARKER, updateDesktopEntry } from './desktop-entry';
import { shortcutFolders, updateShortcuts } from './shortcuts';

let home: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'seasonal-'));
});
afterEach(async () => {
  vi.unstubAllEnvs();
  // `update-desktop-database` may still write to this folder.
  await rm(home, { recursive: true, force: true, maxRetries: 5 });
});

/**
 * Creates the missing parent folders, and returns the path so that a call can stand where the path
 * is needed.
 */
async function put(path: string, content: string): Promise<string> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, content);
  return path;
}

/**
 * Has two Icon lines on purpose: only the first, which belongs to the application, may change. The
 * icon of the action must stay "new".
 */
const SYSTEM_ENTRY =
  '[Desktop Entry]\nExec=vezorivarive %u\nIcon=vezorivarive\n[Desktop Action new]\nIcon=new\n';
const withIcon = (icon: string) => SYSTEM_ENTRY.replace('Icon=vezorivarive', `Icon=${icon}`);

it.runIf(process.platform === 'linux')(
  'changes the icon of the window, the tray and the desktop entry',
  async () => {
    stubHome(home);
    vi.stubEnv('APPIMAGE', '');
    const entry = await put(join(home, '.local/share/applications/vezorivarive.desktop'), SYSTEM_ENTRY);
    // The service keeps its tray and current variant in module variables, so it is loaded afresh.
    // The channels must be imported after the reset too, or the request would reach another
    // instance than the one where the service registers its handler.
    vi.resetModules();
    const service = await import('.');
    const { receiveFromPage } = await import('../../../channels');

    const answers: unknown[] = [];
    const inWindow: string[] = [];
    const inTray: string[] = [];
    const window = {
      destroyed: false,
      setIcon: async (png: string) => void inWindow.push(basename(png)),
      post: (message: unknown) => void answers.push(message),
    } as unknown as ShellWindow;
    const tray = { destroyed: false, setImage: (png: string) => void inTray.push(basename(png)) } as Tray;
    service.registerSeasonalIconHandlers({ mainWindow: () => window, desktop: {} as Desktop });
    const ask = (...args: unknown[]) =>
      receiveFromPage(window, {
        kind: 'request',
        id: 1,
        channel: IPC_CHANNELS.SET_SEASONAL_ICON,
        args,
      } as FromPage);

    // The page chooses before there is a tray. Registering the tray must then show the remembered
    // icon at once.
    await ask({ variant: 'xmas' });
    service.setAppTrayForIconService(tray);
    expect(inTray).toEqual(['xmas.png']);
    const xmas = await readFile(entry, 'utf8');
    const png = /^Icon=(.*)$/m.exec(xmas)?.[1] ?? '';
    expect(basename(png)).toBe('xmas.png');
    expect(existsSync(png)).toBe(true);
    // The user's own entry is edited in place, so it gets no marker line.
    expect(xmas).toBe(withIcon(png));

    // The same choice again updates window and tray, and keeps the user's changes to the entry.
    await put(entry, SYSTEM_ENTRY);
    await ask({ variant: 'xmas' });
    expect(await readFile(entry, 'utf8')).toBe(SYSTEM_ENTRY);

    // An unknown variant falls back to the default icon, but the answer repeats the requested
    // name. A request without a variant gets the default in both.
    await ask({ variant: 'easter' });
    await ask({});
    expect(inWindow).toEqual(['xmas.png', 'xmas.png', 'default.png', 'default.png']);
    // The first item comes from registering the tray, not from the first request; the other three
    // come from the later requests.
    expect(inTray).toEqual(['xmas.png', 'xmas.png', 'default.png', 'default.png']);
    expect(answers.map((answer) => (answer as { value: unknown }).value)).toEqual(
      ['xmas', 'xmas', 'easter', 'default'].map((variant) => ({ success: true, variant })),
    );
  },
);

it("creates a desktop entry from the system's one, and deletes it for the default icon", async () => {
  const applicationsDir = join(home, 'applications');
  const own = join(applicationsDir, 'vezorivarive.desktop');
  // The folder name "$&" is a pattern that String.replace expands to the matched text. The path
  // survives only if the replacement is passed as a function, as in the expected text below.
  const change = {
    isDefault: false,
    png: await put(join(home, 'mount/$&/xmas.png'), 'png'),
    applicationsDir,
    systemDir: join(home, 'system'),
    lastingIconsDir: join(home, 'data/icons'),
    env: {},
  };
  // Neither the user nor the system has an entry yet, so there is no model to copy and nothing is
  // written.
  await updateDesktopEntry(change);
  expect(existsSync(own)).toBe(false);

  // This is the second name that is tried in the system's folder. Even with a model available, the
  // default icon needs no override, and inside a Snap the function returns before it reads
  // anything.
  await put(join(home, 'system/com.vezorivarive.app.desktop'), SYSTEM_ENTRY);
  await updateDesktopEntry({ ...change, isDefault: true });
  await updateDesktopEntry({ ...change, env: { SNAP: '/snap/vezorivarive' } });
  expect(existsSync(own)).toBe(false);

  await updateDesktopEntry(change);
  expect(await readFile(own, 'utf8')).toBe(
    `${DESKTOP_OVERRIDE_MARKER}\n${SYSTEM_ENTRY.replace('Icon=vezorivarive', () => `Icon=${change.png}`)}`,
  );
  // The marker shows that the application wrote this entry, so it is deleted and the system's
  // entry applies again.
  await updateDesktopEntry({ ...change, isDefault: true });
  expect(existsSync(own)).toBe(false);

  // The files of an AppImage do not exist after it has ended.
  await put(own, SYSTEM_ENTRY);
  // With APPIMAGE set, the picture is copied to the lasting folder, and the entry must name that
  // copy instead of the mounted file.
  await updateDesktopEntry({ ...change, env: { APPIMAGE: '/home/x/VezorIvarive.AppImage' } });
  const copy = join(home, 'data/icons/xmas.png');
  expect(await readFile(own, 'utf8')).toBe(withIcon(copy));
  expect(await readFile(copy, 'utf8')).toBe('png');
});

it('changes the icon of shortcuts to the application, including those in subfolders', async () => {
  const folders = shortcutFolders({ APPDATA: join(home, 'Roaming') }, home);
  const programs = join(home, 'Roaming/Microsoft/Windows/Start Menu/Programs');
  const target = 'C:\\Apps\\VezorIvarive\\vezorivarive.cmd';
  const targets = new Map<string, string>();
  // Two shortcuts qualify. The one on the desktop matches because case and ".." are normalised
  // away, and its extension may be in capitals. The one in Games/Servers lies two levels down,
  // beyond the direct subfolders that are searched. The unreadable one must not stop the rest.
  for (const [path, leadsTo] of [
    [join(home, 'Desktop/VezorIvarive.LNK'), 'c:\\apps\\other\\..\\vezorivarive\\VEZORIVARIVE.cmd'],
    [join(home, 'Desktop/Other.lnk'), 'C:\\Apps\\other.exe'],
    [join(home, 'Desktop/Broken.lnk'), 'unreadable'],
    [join(home, 'Desktop/notes.txt'), target],
    [join(programs, 'VezorIvarive/VezorIvarive.lnk'), target],
    [join(programs, 'Games/Servers/VezorIvarive.lnk'), target],
  ] as const) {
    targets.set(await put(path, ''), leadsTo);
  }
  const written: string[] = [];
  let icon = 'C:\\Apps\\old.ico';
  const desktop: Pick<Desktop, 'readShortcut' | 'writeShortcutIcon'> = {
    readShortcut: async (path) => {
      const leadsTo = targets.get(path) ?? '';
      if (leadsTo === 'unreadable') throw new Error('not a shortcut');
      return { target: leadsTo, icon };
    },
    writeShortcutIcon: async (path, icon, index) => void written.push(`${path} ${basename(icon)} ${index}`),
  };
  const ico = join(home, 'xmas.ico');
  await updateShortcuts(desktop, folders, target, ico);
  // The icon file does not exist yet, so no shortcut is touched.
  expect(written).toEqual([]);
  await put(ico, 'ico');
  await updateShortcuts(desktop, folders, target, ico);
  expect(written).toEqual([
    `${join(home, 'Desktop/VezorIvarive.LNK')} xmas.ico 0`,
    `${join(programs, 'VezorIvarive/VezorIvarive.lnk')} xmas.ico 0`,
  ]);
  // The shortcuts now report the wanted icon already, so no further write may happen and the count
  // stays at two.
  icon = ico;
  await updateShortcuts(desktop, folders, target, ico);
  expect(written).toHaveLength(2);
});
