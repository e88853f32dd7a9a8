import { execFile } from 'node:child_process';
import { copyFile, mkdir, readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { codeOf } from '#node/errors';
import { replaceFile } from '#node/safe-file';

/** The first line of an entry that we made; only such an entry is ours to delete. */
export const DESKTOP_OVERRIDE_MARKER = '# Managed by VezorIvarive seasonal icon';

const ENTRY = 'vezorivarive.desktop';
/** Packages install the entry under one of these names. */
const SYSTEM_ENTRIES = [ENTRY, 'com.vezorivarive.app.desktop'];

interface DesktopEntryChange {
  readonly isDefault: boolean;
  readonly png: string;
  /** The user's own entries, which come before the system's. */
  readonly applicationsDir: string;
  readonly systemDir: string;
  /** Where a picture outlasts this run. */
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

/** An AppImage is unpacked only while it runs; menus show the picture afterwards, too. */
async function lastingPicture({ png, lastingIconsDir, env }: DesktopEntryChange): Promise<string> {
  if (!env.APPIMAGE) return png;
  const copy = join(lastingIconsDir, basename(png));
  await mkdir(lastingIconsDir, { recursive: true });
  await copyFile(png, copy);
  return copy;
}

/** Linux: the icon in menus and docks comes from the desktop entry. */
export async function updateDesktopEntry(change: DesktopEntryChange): Promise<void> {
  const { isDefault, applicationsDir, systemDir, env } = change;
  // A Flatpak's and a Snap's entries belong to their system.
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
  // Menus notice the change sooner; where the program is missing, they notice it at the next login.
  execFile('update-desktop-database', [applicationsDir], () => {});
}
