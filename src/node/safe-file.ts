import { randomBytes } from 'node:crypto';
import { mkdir, open, rename, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
import { codeOf } from './errors';

/** Virus scanners and indexers hold a file for a moment; these say so. */
const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY']);
const BUSY_PAUSES_MS = [20, 50, 100, 250, 500, 1000];

/** Renames, and tries again while one of the two is busy. */
export async function renameWhenFree(from: string, to: string): Promise<void> {
  for (const pause of BUSY_PAUSES_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!BUSY.has(codeOf(error) ?? '')) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  await rename(from, to);
}

async function flushFolder(folder: string): Promise<void> {
  if (process.platform === 'win32') return; // a folder cannot be opened there, and the rename is durable
  const handle = await open(folder, 'r');
  try {
    await handle.sync();
  } finally {
    await handle.close();
  }
}

/**
 * Replaces a file as a whole: whoever reads it, also after a crash at any moment, finds the old content or the
 * new one. When it fails, the old file stands untouched and nothing is left beside it.
 */
export async function replaceFile(
  path: string,
  content: string | Uint8Array,
  { mode = 0o644 }: { mode?: number } = {},
): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  const aside = `${path}.${process.pid}-${randomBytes(4).toString('hex')}.tmp`;
  try {
    const handle = await open(aside, 'wx', mode);
    try {
      await handle.writeFile(content);
      await handle.sync();
    } finally {
      await handle.close();
    }
    await renameWhenFree(aside, path);
  } catch (error) {
    await rm(aside, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(folder).catch(() => {});
}
