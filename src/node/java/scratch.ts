import { mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isAlive } from '../processes';

export const SCRATCH_PREFIX = '.java-update-';

/** Older temporary folders are abandoned. */
const SCRATCH_AGE_MS = 2 * 60 * 60_000;

/** Runs work with a temporary folder beside the runtimes, so that the result can be moved into place at once. */
export async function withScratchFolder<Value>(
  root: string,
  work: (folder: string) => Promise<Value>,
): Promise<Value> {
  const folder = await mkdtemp(join(root, `${SCRATCH_PREFIX}${process.pid}-`));
  try {
    return await work(folder);
  } finally {
    await rm(folder, { recursive: true, force: true }).catch(() => {});
  }
}

/** Deletes temporary folders whose process has ended. */
export async function removeAbandonedScratch(root: string): Promise<void> {
  for (const name of await readdir(root).catch(() => [])) {
    if (!name.startsWith(SCRATCH_PREFIX)) continue;
    const path = join(root, name);
    const pid = /^(\d+)-/.exec(name.slice(SCRATCH_PREFIX.length))?.[1];
    const { mtimeMs } = await stat(path).catch(() => ({ mtimeMs: Date.now() }));
    const isAbandoned = (pid && !isAlive(Number(pid))) || Date.now() - mtimeMs > SCRATCH_AGE_MS;
    if (isAbandoned) await rm(path, { recursive: true, force: true }).catch(() => {});
  }
}
