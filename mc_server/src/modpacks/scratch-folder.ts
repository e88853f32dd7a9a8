import { rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { makeFolder } from '#node/paths';

/**
 * Runs work on a pack in a temporary folder inside the server folder, so that the result can be moved instead of
 * copied. Files that the user has downloaded manually lie beside that folder, and stay until the pack is installed.
 */
export async function inScratchFolder<Result>(
  serverDir: string,
  work: (scratch: string) => Promise<Result>,
): Promise<Result> {
  const place = join(serverDir, '.quorl-modpack-prep');
  const scratch = join(place, 'scratch');
  const remove = (path: string) => rm(path, { recursive: true, force: true, maxRetries: 5 });
  try {
    await remove(scratch); // left behind by a killed service
    await makeFolder(scratch);
    const result = await work(scratch);
    await remove(place).catch(() => {});
    return result;
  } finally {
    await remove(scratch).catch(() => {});
    await rmdir(place).catch(() => {}); // fails while the folder contains files
  }
}
