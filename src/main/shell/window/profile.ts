import { existsSync } from 'node:fs';
import { mkdir, readFile, readlink, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '#node/errors';
import { endGroup, isAlive, runPs } from '#node/processes';
import { renameWhenFree } from '#node/safe-file';
import { ORIGIN } from './page-server';

/** The questions of the browser that no switch turns off: whether to keep a password, an address or a card. */
const FIRST_SETTINGS = {
  autofill: { credit_card_enabled: false, profile_enabled: false },
  credentials_enable_service: false,
  download_bubble: { partial_view_enabled: false },
  profile: { password_manager_enabled: false },
  translate: { enabled: false },
};

interface Settings {
  readonly browser?: { readonly app_window_placement?: Readonly<Record<string, unknown>> };
}

/**
 * The browser keeps a window's size and place under a name that begins with the page's host. It takes a dot in there
 * for a step in a path when it writes, and for a part of the name when it reads. So what it wrote last is put where it
 * looks.
 */
async function restorePlacement(settings: string): Promise<void> {
  const stored = JSON.parse(await readFile(settings, 'utf8')) as Settings;
  const places = stored.browser?.app_window_placement;
  const name = `${new URL(ORIGIN).hostname}_/`;
  const last = name.split('.').reduce<unknown>((inner, step) => (inner as typeof places)?.[step], places);
  if (!places || !last || isDeepStrictEqual(places[name], last)) return;
  const changed = {
    ...stored,
    browser: { ...stored.browser, app_window_placement: { ...places, [name]: last } },
  };
  const temporary = `${settings}.new`;
  await writeFile(temporary, JSON.stringify(changed), { mode: 0o600 });
  await renameWhenFree(temporary, settings);
}

/** Makes a profile if there is none. Answers whether it is new, so that no window has left its size and place in it. */
export async function prepareProfile(profileDir: string): Promise<boolean> {
  const settings = join(profileDir, 'Default', 'Preferences');
  if (existsSync(settings)) {
    await restorePlacement(settings).catch((error) =>
      console.warn('[Window] Its last size is not known:', messageOf(error)),
    );
    return false;
  }
  try {
    await mkdir(dirname(settings), { recursive: true, mode: 0o700 });
    // The window waits for this, and the disk need not have it: what is lost here the browser makes anew.
    await writeFile(settings, JSON.stringify(FIRST_SETTINGS), { mode: 0o600 });
  } catch (error) {
    // On a full disk the window matters more than its settings: servers can be deleted there.
    console.warn('[Window] The profile could not be prepared:', messageOf(error));
  }
  return true;
}

/** The command line of a process; a blank stands between its arguments. */
async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === 'linux') {
    return (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).replaceAll('\0', ' ');
  }
  return runPs('-o', 'args=', '-p', String(pid));
}

/** What a browser that was killed leaves in the folder for temporary files. */
async function removeTraces(profileDir: string): Promise<void> {
  const socket = await readlink(join(profileDir, 'SingletonSocket'));
  const folder = dirname(socket);
  for (const file of [socket, join(folder, 'SingletonCookie')]) await rm(file, { force: true });
  await rmdir(folder);
}

/**
 * Ends a browser of an earlier run that still holds the profile: a new one would hand its window over to it and leave.
 * Such a browser ends by itself when its host is gone, unless it hangs. Windows keeps no name of the holder.
 */
export async function freeProfile(profileDir: string): Promise<void> {
  if (process.platform === 'win32') return;
  const holder = await readlink(join(profileDir, 'SingletonLock')).catch(() => '');
  if (!holder) return;
  const pid = Number(holder.slice(holder.lastIndexOf('-') + 1));
  // The number may belong to another program by now.
  if (isAlive(pid) && `${await commandLineOf(pid)} `.includes(` --user-data-dir=${profileDir} `)) {
    console.log('[Window] Ending the browser that an earlier run left behind.');
    await endGroup(pid, { graceMs: 2000 });
  }
  await removeTraces(profileDir).catch(() => {});
  // It names this computer, too, which other networks may name anew: a browser then takes it for that of another one.
  await rm(join(profileDir, 'SingletonLock'), { force: true });
}
