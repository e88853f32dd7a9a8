import { chmod, lstat, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../errors';

/** Nothing can be deleted from a write-protected folder. One of somebody else stays as it is. */
export async function makeWritable(folder: string): Promise<void> {
  const { mode } = await lstat(folder);
  if ((mode & 0o700) !== 0o700) await chmod(folder, (mode & 0o7777) | 0o700).catch(() => {});
}

async function makeAllWritable(folder: string): Promise<void> {
  await makeWritable(folder);
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isDirectory()) await makeAllWritable(join(folder, entry.name));
  }
}

/** Deletes a file, or a folder with all that it holds, also where that is write-protected. */
export async function removeTree(path: string): Promise<void> {
  const remove = () => rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
  try {
    await remove();
  } catch (error) {
    if (codeOf(error) !== 'EACCES' || !(await lstat(path)).isDirectory()) throw error;
    await makeAllWritable(path);
    await remove();
  }
}
