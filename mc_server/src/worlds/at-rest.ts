import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { look, walkTree } from '#node/folders/tree';
import { isHeld } from '#node/held-file';

interface WorldAtRest {
  /** As the player knows it. */
  readonly world: string;
  /** The file that the game locks while it has the world open. */
  readonly lock: string;
  /** Everything that is copied of the world. */
  readonly folders: readonly string[];
}

/** The files of folders with their sizes and times. The same text again means that nobody has written there since. */
async function stateOf(folders: readonly string[]): Promise<string> {
  const files: string[] = [];
  for (const folder of folders) {
    for await (const { name, kind } of walkTree(folder, () => false)) {
      if (kind !== 'file') continue;
      const path = join(folder, name);
      const found = await look(path);
      files.push(`${path} ${found?.size} ${found?.mtimeMs}`);
    }
  }
  return files.sort().join('\n');
}

/**
 * Fails while a game has the world open. Answers a function that runs the work of copying it, and fails when a game has
 * opened the world since: the copy would hold some files of before and some of after.
 */
export async function copyingAtRest({
  world,
  lock,
  folders,
}: WorldAtRest): Promise<(copy: () => Promise<void>) => Promise<void>> {
  const refuse = () => {
    throw new FailureError('worldInUse', { world });
  };
  const before = await stateOf(folders);
  if (await isHeld(lock)) refuse();
  return async (copy) => {
    const failure = await copy().then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    // Files that come and go under a copy make it fail as well.
    if ((await isHeld(lock)) || (await stateOf(folders)) !== before) refuse();
    if (failure) throw failure.error;
  };
}
