import { mkdtemp, rm } from 'node:fs/promises';
import { join } from 'node:path';

export const SCRATCH_PREFIX = '.java-update-';

/** Gives work a folder beside the runtimes, from which it can move what it made into place at once. */
export async function withScratchFolder<Value>(
  root: string,
  work: (folder: string) => Promise<Value>,
): Promise<Value> {
  const folder = await mkdtemp(join(root, SCRATCH_PREFIX));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}
