import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isDiskFull, messageOf } from '#node/errors';
import { removeTree } from '#node/folders/remove';
import { exists } from '#node/paths';

/** Folders that a server does not need or creates again. */
const EXPENDABLE = new Set(['logs', 'crash-reports', 'cache']);
const MOST_VALUABLE = new Set(['worlds', 'backups']);

async function valueOfEntry(folder: string, name: string): Promise<number> {
  if (EXPENDABLE.has(name)) return 0;
  return MOST_VALUABLE.has(name) || (await exists(join(folder, name, 'level.dat'))) ? 2 : 1;
}

/** The entries of a folder, worlds and backups last. */
async function contentsOf(folder: string, onlyExpendable: boolean): Promise<readonly string[]> {
  const names = (await readdir(folder)).filter((name) => !onlyExpendable || EXPENDABLE.has(name));
  const entries = await Promise.all(
    names.map(async (name) => ({ name, value: await valueOfEntry(folder, name) })),
  );
  return entries.sort((one, other) => one.value - other.value).map(({ name }) => join(folder, name));
}

/**
 * Deletes the contents of folders that are about to be removed, entry by entry, until `store` succeeds. Skips folders
 * on other disks than `target`, where deleting would not help. `onlyExpendable` keeps the files that a server needs.
 */
export async function storeAfterFreeingSpace(
  folders: readonly string[],
  target: string,
  store: () => Promise<unknown>,
  { onlyExpendable = false } = {},
): Promise<'stored' | 'nothing deleted' | 'still full'> {
  const { dev } = await stat(target);
  let outcome: 'nothing deleted' | 'still full' = 'nothing deleted';
  for (const folder of folders) {
    const stats = await lstat(folder).catch(() => undefined); // may have been inside a folder that is already deleted
    if (!stats?.isDirectory() || stats.dev !== dev) continue; // the target of a link does not belong to the server
    for (const path of await contentsOf(folder, onlyExpendable)) {
      await removeTree(path).catch((error) =>
        console.warn(`[ServerList] ${path} was not deleted:`, messageOf(error)),
      );
      outcome = 'still full';
      try {
        await store();
        return 'stored';
      } catch (error) {
        if (!isDiskFull(error)) throw error;
      }
    }
  }
  return outcome;
}
