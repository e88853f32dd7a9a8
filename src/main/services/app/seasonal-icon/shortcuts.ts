import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import type { Desktop } from '../../../shell';

/** The folders where Windows keeps the shortcuts to programs. */
export const shortcutFolders = (env: NodeJS.ProcessEnv, home: string): readonly string[] => [
  join(home, 'Desktop'),
  // When OneDrive backs up the desktop, its folder is here.
  ...(env.OneDrive ? [join(env.OneDrive, 'Desktop')] : []),
  join(env.APPDATA ?? join(home, 'AppData', 'Roaming'), 'Microsoft', 'Windows', 'Start Menu', 'Programs'),
];

/** The shortcuts in a folder and in its direct subfolders. */
async function shortcutsIn(folder: string, levels = 1): Promise<readonly string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const shortcuts = await Promise.all(
    entries.map((entry) => {
      const path = join(folder, entry.name);
      if (entry.isDirectory()) return levels > 0 ? shortcutsIn(path, levels - 1) : [];
      return entry.name.toLowerCase().endsWith('.lnk') ? [path] : [];
    }),
  );
  return shortcuts.flat();
}

const comparable = (path: string): string => win32.normalize(path).toLowerCase();

/** Sets the icon of every Windows shortcut to the program. A shortcut that cannot be changed is skipped. */
export async function updateShortcuts(
  desktop: Pick<Desktop, 'readShortcut' | 'writeShortcutIcon'>,
  folders: readonly string[],
  program: string,
  ico: string,
): Promise<void> {
  if (!existsSync(ico)) return;
  for (const path of (await Promise.all(folders.map((folder) => shortcutsIn(folder)))).flat()) {
    try {
      const { target = '', icon = '' } = (await desktop.readShortcut(path)) ?? {};
      // A file that is written is also sent to OneDrive.
      if (comparable(target) !== comparable(program) || comparable(icon) === comparable(ico)) continue;
      await desktop.writeShortcutIcon(path, ico, 0);
    } catch {
      // An unreadable shortcut keeps its icon.
    }
  }
}
