import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { FailureError } from './failure';
import { isFileLocked } from './file-lock';
import { withFolderTimeout } from './folders/folder-timeout';
import { readServerPropertiesIn } from './game-text';
import { exists } from './paths';

/** The lock files of open worlds in both editions. */
const LOCKS = ['session.lock', join('db', 'LOCK')];

const namesIn = (folder: string): Promise<readonly string[]> => readdir(folder).catch(() => []);

/** The relative paths of all folders that may contain a world of this server. */
async function worldsIn(folder: string): Promise<ReadonlySet<string>> {
  const settings = await readServerPropertiesIn(folder).catch(() => '');
  const name = levelNameOf(parseServerPropertiesRobust(settings)); // may be nested deeper than the others
  const [beside, ofBedrock] = await Promise.all([namesIn(folder), namesIn(join(folder, 'worlds'))]);
  return new Set([
    ...['', '_nether', '_the_end'].map((suffix) => name + suffix),
    ...beside,
    ...ofBedrock.map((world) => join('worlds', world)),
  ]);
}

async function findOpenWorld(folder: string): Promise<string | undefined> {
  for (const world of await worldsIn(folder)) {
    for (const lock of LOCKS) {
      const path = resolve(folder, world, lock); // a world may be named by its full path
      if ((await exists(path)) && (await isFileLocked(path))) return world;
    }
  }
  return undefined;
}

/**
 * The world of a server folder that any game has open. Also finds games without a record in the folder, started
 * manually in a terminal or by a script that has ended.
 */
export const openWorldIn = (folder: string): Promise<string | undefined> =>
  withFolderTimeout(folder, () => findOpenWorld(folder));

/** Throws while a game has a world of the folder open: no other game may start there, and the files must not change. */
export async function checkWorldsAreFree(folder: string): Promise<void> {
  const world = await openWorldIn(folder);
  if (world) throw new FailureError('worldPlayedElsewhere', { world });
}
