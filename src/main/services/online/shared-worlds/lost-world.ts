import { FailureError } from '#node/failure';
import { listWorld, lookAt } from '../world-files';
import type { SharedWorld } from '../world-transfer';

const isWorld = (path: string): boolean => path.endsWith('/level.dat');

/**
 * Whether the folder has lost every world that it had after the last transfer, as when its drive is away. One that was
 * renamed is still there.
 */
export async function isWorldLost({ folder, isShared, note }: SharedWorld): Promise<boolean> {
  const noted = Object.keys((await note.read()).files ?? {}).filter(isWorld);
  if (noted.length === 0) return false;
  for (const path of noted) if (await lookAt(folder, path)) return false;
  const { files } = await listWorld(folder, isShared);
  return ![...files.keys()].some(isWorld);
}

/** A game would make a new world there, which would then replace the one of the group. */
export async function checkWorldIsHere(copy: SharedWorld): Promise<void> {
  if (await isWorldLost(copy)) throw new FailureError('sharedWorldLost', { folder: copy.folder });
}
