import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { getMinecraftDir } from '../instances';

const numbersOf = (version: string) => version.split('.').map((part) => Number(part) || 0);

function compareNewestFirst(one: string, other: string): number {
  const [a, b] = [numbersOf(one), numbersOf(other)];
  const index = Array.from({ length: Math.max(a.length, b.length) }, (_, at) => at).find(
    (at) => (a[at] ?? 0) !== (b[at] ?? 0),
  );
  return index === undefined ? 0 : (b[index] ?? 0) - (a[index] ?? 0);
}

/** The versions of the Fabric loader that the player's own launcher has installed for a version of the game. */
export async function getCachedFabricVersions(gameVersion: string): Promise<readonly string[]> {
  const entries = await readdir(join(getMinecraftDir(), 'versions'), { withFileTypes: true }).catch(
    (error) => {
      if (codeOf(error) === 'ENOENT') return [];
      throw error;
    },
  );
  const [start, end] = ['fabric-loader-', `-${gameVersion}`];
  return entries
    .filter((entry) => entry.isDirectory() && entry.name.startsWith(start) && entry.name.endsWith(end))
    .map(({ name }) => name.slice(start.length, -end.length))
    .filter(Boolean)
    .toSorted(compareNewestFirst);
}
