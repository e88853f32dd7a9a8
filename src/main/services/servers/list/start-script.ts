import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

/** Whether a folder itself, not one below it, holds a script that starts the server in its own way. */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  // Asked for every server each time the list is read: names alone are read twice as fast.
  const names = await readdir(folder).catch(() => []);
  for (const name of names.filter((name) => /\.(sh|bat)$/i.test(name))) {
    if (
      await stat(join(folder, name)).then(
        (found) => found.isFile(),
        () => false,
      )
    )
      return true;
  }
  return false;
}
