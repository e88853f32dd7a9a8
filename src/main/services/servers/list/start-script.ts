import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inAnsweringFolder } from '#node/folders/answering';

/** Whether a folder itself, not one below it, holds a script that starts the server in its own way. */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  // The list does not wait for a drive that is away.
  return inAnsweringFolder(folder, () => holdsStartScript(folder), 2000).catch(() => false);
}

async function holdsStartScript(folder: string): Promise<boolean> {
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
