import { existsSync } from 'node:fs';
import { mkdir, readFile, readlink, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { messageOf } from '#node/errors';
import { endGroup, isAlive, runPs } from '#node/processes';
import { renameWhenFree } from '#node/safe-file';
import { ORIGIN } from './page-server';

/** The browser's first settings: no stored passwords, addresses or cards, no translation, no pop-up about downloads. */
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
 * Restores the window's size and position. The browser stores them under a name that contains the page's
 * host, but treats the dot in it as a path separator when it writes and not when it reads. So the last
 * values are copied to where it reads them.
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

/** Creates a profile if there is none. Returns whether it is new and so contains no window position. */
export async function prepareProfile(profileDir: string): Promise<boolean> {
  const settings = join(profileDir, 'Default', 'Preferences');
  if (existsSync(settings)) {
    await restorePlacement(settings).catch((error) =>
      console.warn("[Window] Could not restore the window's size:", messageOf(error)),
    );
    return false;
  }
  try {
    await mkdir(dirname(settings), { recursive: true, mode: 0o700 });
    // Not flushed to the disk, because the window waits for this and the browser can recreate the file.
    await writeFile(settings, JSON.stringify(FIRST_SETTINGS), { mode: 0o600 });
  } catch (error) {
    // On a full disk the window must still open, because the user can delete servers there.
    console.warn("[Window] Could not prepare the browser's profile:", messageOf(error));
  }
  return true;
}

/** The command line of a process, with spaces between its arguments. */
async function commandLineOf(pid: number): Promise<string> {
  if (process.platform === 'linux') {
    return (await readFile(`/proc/${pid}/cmdline`, 'utf8').catch(() => '')).replaceAll('\0', ' ');
  }
  return runPs('-o', 'args=', '-p', String(pid));
}

/** Deletes the temporary files of a killed browser. */
async function removeTraces(profileDir: string): Promise<void> {
  const socket = await readlink(join(profileDir, 'SingletonSocket'));
  const folder = dirname(socket);
  for (const file of [socket, join(folder, 'SingletonCookie')]) await rm(file, { force: true });
  await rmdir(folder);
}

/**
 * Ends a browser of an earlier run that still uses the profile, because a new one would pass its window to
 * it and exit. Usually such a browser exits with its host, unless it hangs. Windows does not record the
 * process that uses a profile.
 */
export async function endLeftoverBrowser(profileDir: string): Promise<void> {
  if (process.platform === 'win32') return;
  const holder = await readlink(join(profileDir, 'SingletonLock')).catch(() => '');
  if (!holder) return;
  const pid = Number(holder.slice(holder.lastIndexOf('-') + 1));
  // The process id may belong to another program now.
  if (isAlive(pid) && `${await commandLineOf(pid)} `.includes(` --user-data-dir=${profileDir} `)) {
    console.log('[Window] Ending the browser that an earlier run left behind.');
    await endGroup(pid, { graceMs: 2000 });
  }
  await removeTraces(profileDir).catch(() => {});
  // Deleted, because the file contains this computer's host name: if that changes, the browser thinks that
  // another computer uses the profile.
  await rm(join(profileDir, 'SingletonLock'), { force: true });
}
