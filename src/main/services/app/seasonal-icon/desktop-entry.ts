import { execFile } from 'node:child_process';
import { copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { codeOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';

/** The first line of entries that this application wrote; it never deletes others. */
export const DESKTOP_OVERRIDE_MARKER = '# Managed by VezorIvarive seasonal icon';

const ENTRY = 'vezorivarive.desktop';
/** Packages install the entry under one of these names. */
const SYSTEM_ENTRIES = [ENTRY, 'com.vezorivarive.app.desktop'];

interface DesktopEntryChange {
  readonly isDefault: boolean;
  readonly png: string;
  /** The user's own entries, which override the system's. */
  readonly applicationsDir: string;
  readonly systemDir: string;
  /** A folder for icons that must exist when the application is not running. */
  readonly lastingIconsDir: string;
  readonly env: NodeJS.ProcessEnv;
}

const withIcon = (entry: string, png: string): string => entry.replace(/^Icon=.*$/m, () => `Icon=${png}`);

async function readIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, 'utf8');
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}

async function firstSystemEntry(systemDir: string): Promise<string | undefined> {
  for (const name of SYSTEM_ENTRIES) {
    const entry = await readIfThere(join(systemDir, name));
    if (entry !== undefined) return entry;
  }
  return undefined;
}

/** An AppImage is mounted only while it runs, but menus need the icon afterwards too. */
async function lastingPicture({ png, lastingIconsDir, env }: DesktopEntryChange): Promise<string> {
  if (!env.APPIMAGE) return png;
  const copy = join(lastingIconsDir, basename(png));
  await mkdir(lastingIconsDir, { recursive: true });
  await copyFile(png, copy);
  return copy;
}

/** On Linux, menus and docks take the icon from the desktop entry. */
export async function updateDesktopEntry(change: DesktopEntryChange): Promise<void> {
  const { isDefault, applicationsDir, systemDir, env } = change;
  // The entries of a Flatpak or Snap are managed by the system.
  if (env.FLATPAK_ID || env.SNAP) return;
  const path = join(applicationsDir, ENTRY);
  const own = await readIfThere(path);
  if (isDefault && own?.includes(DESKTOP_OVERRIDE_MARKER)) {
    await rm(path);
  } else {
    const model = own ?? (isDefault ? undefined : await firstSystemEntry(systemDir));
    if (model === undefined) return;
    const entry = withIcon(model, await lastingPicture(change));
    if (entry === model) return;
    await replaceFile(path, own === undefined ? `${DESKTOP_OVERRIDE_MARKER}\n${entry}` : entry);
  }
  // Makes menus notice the change at once; without this program they notice it at the next login.
  execFile('update-desktop-database', [applicationsDir], () => {});
}
