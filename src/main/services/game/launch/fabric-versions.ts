/*
 * Finds folders named `fabric-loader-<loader>-<game>` in the `versions` folder and returns their
 * loader parts, newest first.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import { getMinecraftDir } from '../instances';

/** The Fabric loader versions that the official launcher has installed for a game version. */
export async function getCachedFabricVersions(gameVersion: string): Promise<readonly string[]> {
  const entries = await readdir(join(getMinecraftDir(), 'versions'), { withFileTypes: true }).catch(
    (error) => {
      // A missing `versions` folder counts as no versions; other errors reach the caller.
      if (codeOf(error) === 'ENOENT') return [];
      throw error;
    },
  );
  // For `1.21.4`, `fabric-loader-0.16.9-1.21.4` gives `0.16.9`.
  const [start, end] = ['fabric-loader-', `-${gameVersion}`];
  return entries
    .filter((entry) => entry.isDirectory() && entry.name.startsWith(start) && entry.name.endsWith(end))
    .map(({ name }) => name.slice(start.length, -end.length))
    .filter(Boolean)
    .toSorted(compareNewestFirst);
}
