import type { PathLike } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import { codeOf } from './errors';

const onWindows = process.platform === 'win32';

/** Some network drives do not support this and store files in their own way. */
const UNSUPPORTED = new Set(['EINVAL', 'ENOTSUP', 'EOPNOTSUPP', 'ENOSYS']);

/** Resolves when the written data is on the disk. */
export async function flush(file: Pick<FileHandle, 'sync'>): Promise<void> {
  await file.sync().catch((error) => {
    if (!UNSUPPORTED.has(codeOf(error) ?? '')) throw error;
  });
}

async function flushPath(path: PathLike, flags: string): Promise<void> {
  const file = await open(path, flags);
  try {
    await flush(file);
  } finally {
    await file.close();
  }
}

export async function flushFile(path: PathLike): Promise<void> {
  try {
    await flushPath(path, onWindows ? 'r+' : 'r');
  } catch (error) {
    if (!onWindows || codeOf(error) !== 'EPERM') throw error; // Windows cannot flush a write-protected file
  }
}

/** Resolves when changes to the names in a folder are on the disk. Windows does this automatically. */
export async function flushFolder(path: PathLike): Promise<void> {
  if (!onWindows) await flushPath(path, 'r');
}

/** A time in seconds for `utimes`. A simple division is often a millisecond too short. */
export const seconds = (ms: number): number => (ms + 0.0005) / 1000;
