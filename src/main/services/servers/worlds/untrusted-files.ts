import { open, stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { codeOf } from '#node/errors';

const NOTHING_THERE: readonly unknown[] = ['ENOENT', 'ENOTDIR'];

/**
 * The file information for a path, or undefined if nothing exists. Throws without access, which is a different case.
 */
const statIfExists = (path: string) =>
  stat(path).catch((error) => {
    if (NOTHING_THERE.includes(codeOf(error))) return undefined;
    throw error;
  });

export const isThereAt = async (path: string): Promise<boolean> => (await statIfExists(path)) !== undefined;
export const isFolderAt = async (path: string): Promise<boolean> =>
  (await statIfExists(path))?.isDirectory() === true;
export const isFileAt = async (path: string): Promise<boolean> =>
  (await statIfExists(path))?.isFile() === true;

/**
 * Reads a file of an untrusted world. Throws if the file is too large or not a regular file, because reading a pipe or
 * a device may never end.
 */
export async function readWorldFile(path: string, largest: number): Promise<Buffer> {
  const stats = await stat(path);
  const { size } = stats;
  if (!stats.isFile()) throw new Error(`${path} is no ordinary file`);
  if (size > largest) throw new Error(`${path} is too large: ${size} bytes`);
  if (size === 0) return Buffer.alloc(0);
  const file = await open(path);
  return buffer(file.createReadStream({ end: size - 1 }));
}
