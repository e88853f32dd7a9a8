import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { FailureError } from './failure';
import { inAnsweringFolder } from './folders/answering';
import { readServerPropertiesIn } from './game-text';
import { isHeld } from './held-file';
import { exists } from './places';

/** Where the games of both editions lock a world that they have open. */
const LOCKS = ['session.lock', join('db', 'LOCK')];

const namesIn = (folder: string): Promise<readonly string[]> => readdir(folder).catch(() => []);

/** Every folder in which a game of this server may keep a world, by its path in the server folder. */
async function worldsIn(folder: string): Promise<ReadonlySet<string>> {
  const settings = await readServerPropertiesIn(folder).catch(() => '');
  const name = levelNameOf(parseServerPropertiesRobust(settings)); // may lie deeper than the others
  const [beside, ofBedrock] = await Promise.all([namesIn(folder), namesIn(join(folder, 'worlds'))]);
  return new Set([
    ...['', '_nether', '_the_end'].map((suffix) => name + suffix),
    ...beside,
    ...ofBedrock.map((world) => join('worlds', world)),
  ]);
}

async function findHeldWorld(folder: string): Promise<string | undefined> {
  for (const world of await worldsIn(folder)) {
    for (const lock of LOCKS) {
      const path = join(folder, world, lock);
      if ((await exists(path)) && (await isHeld(path))) return world;
    }
  }
  return undefined;
}

/**
 * The world of a server folder that a game has open, whoever started that game. It also finds those that left no note in
 * the folder: started by hand in a terminal, or by a script that has let go of them.
 */
export const heldWorldIn = (folder: string): Promise<string | undefined> =>
  inAnsweringFolder(folder, () => findHeldWorld(folder));

/** Fails while a game has a world of the folder open: nobody may start another one there, nor change its files. */
export async function checkWorldsAreFree(folder: string): Promise<void> {
  const world = await heldWorldIn(folder);
  if (world) throw new FailureError('worldPlayedElsewhere', { world });
}
