import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { isFileLocked } from '#node/file-lock';
import { lstatIfExists, walkTree } from '#node/folders/tree';

interface ClosedWorld {
  /** The world's name for the player. */
  readonly world: string;
  /** The file that the game locks while the world is open. */
  readonly lock: string;
  /** All folders that are copied. */
  readonly folders: readonly string[];
}

/** The names, sizes and times of all files. An unchanged text means that no program has written there. */
async function stateOf(folders: readonly string[]): Promise<string> {
  const files: string[] = [];
  for (const folder of folders) {
    for await (const { name, kind } of walkTree(folder, () => false)) {
      if (kind !== 'file') continue;
      const path = join(folder, name);
      const stats = await lstatIfExists(path);
      files.push(`${path} ${stats?.size} ${stats?.mtimeMs}`);
    }
  }
  return files.sort().join('\n');
}

/**
 * Throws while a game has the world open. Returns a function that runs the copy and throws when a game has opened the
 * world meanwhile, since the copy would mix old and new files.
 */
export async function guardWorldCopy({
  world,
  lock,
  folders,
}: ClosedWorld): Promise<(copy: () => Promise<void>) => Promise<void>> {
  const refuse = () => {
    throw new FailureError('worldInUse', { world });
  };
  const before = await stateOf(folders);
  if (await isFileLocked(lock)) refuse();
  return async (copy) => {
    const failure = await copy().then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    // The copy also fails when files appear or disappear during it.
    if ((await isFileLocked(lock)) || (await stateOf(folders)) !== before) refuse();
    if (failure) throw failure.error;
  };
}
