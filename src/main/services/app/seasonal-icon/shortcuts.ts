import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import type { Desktop } from '../../../shell';

/** Where Windows keeps the shortcuts that a user starts programs from. */
export const shortcutFolders = (env: NodeJS.ProcessEnv, home: string): readonly string[] => [
  join(home, 'Desktop'),
  // Where OneDrive backs the desktop up, it lies there instead.
  ...(env.OneDrive ? [join(env.OneDrive, 'Desktop')] : []),
  join(env.APPDATA ?? join(home, 'AppData', 'Roaming'), 'Microsoft', 'Windows', 'Start Menu', 'Programs'),
];

/** The shortcuts of a folder and, one level deep, of the folders in it. */
async function shortcutsIn(folder: string, levels = 1): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = await Promise.all(
    entries.map((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return levels > 0 ? shortcutsIn(path, levels - 1) : [];
      return entry.name.toLowerCase().endsWith('.lnk') ? [path] : [];
    }),
  );
  return found.flat();
}

const comparable = (path: string): string => win32.normalize(path).toLowerCase();

/** Windows: gives every shortcut to the program this icon. One that cannot be read or written keeps its own. */
export async function updateShortcuts(
  desktop: Pick<Desktop, 'readShortcut' | 'writeShortcutIcon'>,
  folders: readonly string[],
  program: string,
  ico: string,
): Promise<void> {
  if (!existsSync(ico)) return;
  for (const path of (await Promise.all(folders.map((folder) => shortcutsIn(folder)))).flat()) {
    try {
      const shortcut = await desktop.readShortcut(path);
      if (shortcut?.target && comparable(shortcut.target) === comparable(program)) {
        await desktop.writeShortcutIcon(path, ico, 0);
      }
    } catch {
      // Not ours to repair.
    }
  }
}
