import { open, stat } from 'node:fs/promises';
import { buffer } from 'node:stream/consumers';
import { codeOf } from '#node/errors';

const NOTHING_THERE: readonly unknown[] = ['ENOENT', 'ENOTDIR'];

/** What lies at a path, or nothing. Fails where the user has no right to look: that is not the same as nothing. */
const lookAt = (path: string) =>
  stat(path).catch((error) => {
    if (NOTHING_THERE.includes(codeOf(error))) return undefined;
    throw error;
  });

export const isThereAt = async (path: string): Promise<boolean> => (await lookAt(path)) !== undefined;
export const isFolderAt = async (path: string): Promise<boolean> =>
  (await lookAt(path))?.isDirectory() === true;
export const isFileAt = async (path: string): Promise<boolean> => (await lookAt(path))?.isFile() === true;

/**
 * The content of a file of a world, which may come from anybody. Fails when it is too large, or no ordinary file: a pipe
 * never says anything, and a device never ends.
 */
export async function readWorldFile(path: string, largest: number): Promise<Buffer> {
  const found = await stat(path);
  const { size } = found;
  if (!found.isFile()) throw new Error(`${path} is no ordinary file`);
  if (size > largest) throw new Error(`${path} is too large: ${size} bytes`);
  if (size === 0) return Buffer.alloc(0);
  const file = await open(path);
  return buffer(file.createReadStream({ end: size - 1 }));
}
