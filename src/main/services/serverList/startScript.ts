import { readdir } from 'node:fs/promises';

/** Whether a folder itself, not one below it, holds a script that starts the server in its own way. */
export async function checkServerHasCustomStartScript(folder: string | undefined): Promise<boolean> {
  if (!folder) return false;
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.some((entry) => /\.(sh|bat)$/i.test(entry.name) && !entry.isDirectory());
}
