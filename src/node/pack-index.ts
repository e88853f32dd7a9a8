import { join } from 'node:path';
import { ZipReader } from './zip-reader';

/** The place of a server's pack in its folder, if no catalogue has the pack. The owner's own game needs it. */
export const PACK_OF_PLAYERS = join('.vezorivarive', 'modpack-of-players.zip');

const INDEX = 'modrinth.index.json';

/** The index of a Modrinth pack, also if a folder contains the whole pack. Undefined for other archives. */
export function findPackIndex({ entries }: ZipReader): ZipReader['entries'][number] | undefined {
  const own = entries.find(({ path, isFolder }) => path === INDEX && !isFolder);
  if (own) return own;
  const tops = new Set(entries.map(({ path }) => path.split('/', 1)[0]).filter((top) => top !== '__MACOSX'));
  const [top] = tops;
  return tops.size === 1 ? entries.find(({ path }) => path === `${top}/${INDEX}`) : undefined;
}

/** Whether an archive is a Modrinth pack, whatever its name: browsers save some as ".zip". */
export async function isModrinthPack(archive: string): Promise<boolean> {
  const zip = await ZipReader.open(archive);
  try {
    return findPackIndex(zip) !== undefined;
  } finally {
    await zip.close();
  }
}
