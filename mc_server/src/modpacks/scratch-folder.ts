import { rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder } from '#node/places';

/**
 * Gives work on a pack a folder inside the server's, so that its result needs no copying. Beside it lie the files that
 * the user has fetched by hand: they stay until the pack has succeeded.
 */
export async function inScratchFolder<Result>(
  serverDir: string,
  work: (scratch: string) => Promise<Result>,
): Promise<Result> {
  const place = join(serverDir, '.quorl-modpack-prep');
  const scratch = join(place, 'scratch');
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  try {
    await remove(scratch); // of a service that was killed
    await makeFolder(scratch);
    const result = await work(scratch);
    await remove(place).catch(() => {});
    return result;
  } finally {
    await remove(scratch).catch(() => {});
    await rmdir(place).catch(() => {}); // unless it holds something
  }
}
