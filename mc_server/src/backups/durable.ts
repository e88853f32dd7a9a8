import { open } from 'node:fs/promises';
import { codeOf } from '#node/errors';

const onWindows = process.platform === 'win32';

/** Answers when the content of a file is on the disk. */
export async function flushFile(path: string): Promise<void> {
  const file = await open(path, onWindows ? 'r+' : 'r').catch((error) => {
    if (onWindows && codeOf(error) === 'EPERM') return undefined; // write-protected, so nothing of it is waiting
    throw error;
  });
  try {
    await file?.sync();
  } finally {
    await file?.close();
  }
}

/** Answers when the names in a folder are on the disk. Windows sees to that by itself. */
export async function flushFolder(path: string): Promise<void> {
  if (onWindows) return;
  const folder = await open(path);
  try {
    await folder.sync();
  } catch (error) {
    if (!['EINVAL', 'ENOTSUP', 'EOPNOTSUPP'].includes(codeOf(error) ?? '')) throw error; // some network disks cannot
  } finally {
    await folder.close();
  }
}

/** A time for `utimes`, which takes seconds. A bare division often ends up a millisecond short. */
export const seconds = (ms: number): number => (ms + 0.0005) / 1000;
