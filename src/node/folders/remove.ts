import { join } from 'node:path';
import { codeOf } from '../errors';
import { chmod, lstat, readdir, rm, rmdir, unlink } from './disk';
import { ParallelWork } from './parallel-work';

/** Makes a write-protected folder writable, so that its files can be deleted. Another user's folder stays unchanged. */
export async function makeWritable(folder: string): Promise<void> {
  const { mode } = await lstat(folder);
  if ((mode & 0o700) !== 0o700) await chmod(folder, (mode & 0o7777) | 0o700).catch(() => {});
}

/** Retries for a while, since on Windows another program may have the file open for a moment. */
const removeWithRetries = (path: string) =>
  rm(path, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });

/** Deletes a file or a whole folder, even if it is write-protected. */
export async function removeTree(path: string): Promise<void> {
  const stats = await lstat(path).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  if (!stats?.isDirectory()) return removeWithRetries(path);
  const folders: string[] = [];
  const files = new ParallelWork();
  const entriesOf = async (folder: string) => {
    await makeWritable(folder);
    return readdir(folder);
  };
  const empty = async (folder: string) => {
    folders.push(folder);
    // A folder that cannot be read may be gone already. Otherwise its own removal below reports the error.
    for (const entry of await entriesOf(folder).catch(() => [])) {
      const inner = join(folder, entry.name);
      if (entry.isDirectory()) await empty(inner);
      else
        await files.begin(() => unlink(inner).catch(() => removeWithRetries(inner)), {
          kind: 'remove',
          path: inner,
        });
    }
  };
  await empty(path).finally(() => files.end());
  for (const folder of folders.reverse()) await rmdir(folder).catch(() => removeWithRetries(folder));
}
