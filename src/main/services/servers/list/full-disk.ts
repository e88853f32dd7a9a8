import { lstat, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isDiskFull, messageOf } from '#node/errors';
import { removeTree } from '#node/folders/remove';
import { exists } from '#node/places';

/** What a server does without, or makes again. */
const SPARE = new Set(['logs', 'crash-reports', 'cache']);
const DEAREST = new Set(['worlds', 'backups']);

async function worthOf(folder: string, name: string): Promise<number> {
  if (SPARE.has(name)) return 0;
  return DEAREST.has(name) || (await exists(join(folder, name, 'level.dat'))) ? 2 : 1;
}

/** What lies in a folder, the worlds last. */
async function contentsOf(folder: string, onlySpare: boolean): Promise<readonly string[]> {
  const names = (await readdir(folder)).filter((name) => !onlySpare || SPARE.has(name));
  const found = await Promise.all(names.map(async (name) => ({ name, worth: await worthOf(folder, name) })));
  return found.sort((one, other) => one.worth - other.worth).map(({ name }) => join(folder, name));
}

/**
 * Deletes what lies in folders that are to go anyway, piece by piece, until `store` finds room. Nothing is deleted on
 * other disks than that of `target`, where it would not help, and `onlySpare` leaves what a server needs.
 */
export async function storeInFreedRoom(
  folders: readonly string[],
  target: string,
  store: () => Promise<unknown>,
  { onlySpare = false } = {},
): Promise<'stored' | 'nothing deleted' | 'still full'> {
  const { dev } = await stat(target);
  let outcome: 'nothing deleted' | 'still full' = 'nothing deleted';
  for (const folder of folders) {
    const found = await lstat(folder).catch(() => undefined); // it may have lain in the one before
    if (!found?.isDirectory() || found.dev !== dev) continue; // what a link leads to is not ours
    for (const path of await contentsOf(folder, onlySpare)) {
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
