/*
 * Puts a user's Bedrock world into the `worlds` folder of a server. The source is compared with
 * the target first, then `fill` extracts or copies it into a fresh folder, and `exchangeFolders`
 * puts that folder in place of the old world. An error thrown by `fill` therefore reports a bad
 * source while the old world still exists.
 */
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { copyTree } from '#node/folders/copy';
import { exchangeFolders } from '#node/folders/exchange';
import { canonicalPath, isWithin } from '#node/paths';
import { safeWorldFolderName } from '#node/world-folder-name';
import { extractZip } from '../files';
import { guardWorldCopy } from '../worlds';

export const worldsOf = (serverDir: string): string => join(serverDir, 'worlds');

const isWorld = (folder: string) => ['level.dat', 'db'].every((name) => existsSync(join(folder, name)));

/**
 * Installs the user's world, given as a folder or an exported archive. An older world of that name is removed only
 * when the new one is complete.
 */
export async function installBedrockWorld(
  serverDir: string,
  source: string,
  worldName?: string,
  signal?: AbortSignal,
): Promise<void> {
  const world = join(worldsOf(serverDir), safeWorldFolderName(worldName));
  // Compares canonical paths, so that two spellings of the same folder count as one.
  const [chosen, target] = await Promise.all([canonicalPath(source), canonicalPath(world)]);
  if (chosen === target) return; // the chosen world is already in place
  // Replacing the target would remove the source with it, for example when `worlds/A/backup` is
  // chosen for the world `A`.
  if (isWithin(chosen, target)) throw new Error('The chosen world lies inside the one it would replace');

  const invalid = () => new Error('Not a valid Bedrock world (missing level.dat or db/)');
  const fill = async (fresh: string) => {
    if (/\.mcworld$/i.test(source)) {
      await extractZip(source, fresh, { signal }).catch((error) => {
        // After a cancellation the caller gets the abort itself, not a message about a broken
        // archive.
        throwIfAborted(signal);
        throw new Error(`Failed to extract .mcworld: ${messageOf(error)}`, { cause: error });
      });
    } else {
      // Refuses a wrong folder before a possibly long copy.
      if (!isWorld(source)) throw invalid();
      const guarded = await guardWorldCopy({
        world: worldName ?? basename(source),
        lock: join(source, 'db', 'LOCK'),
        folders: [source],
      });
      await guarded(() => copyTree(source, fresh, { signal, isNewTarget: true, isWritable: true }));
    }
    // The content of an archive is known only now; for a folder this confirms that the copy has
    // both parts.
    if (!isWorld(fresh)) throw invalid();
  };
  await mkdir(dirname(world), { recursive: true });
  await exchangeFolders([{ folder: world, fill }]);
}
