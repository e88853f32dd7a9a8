import { stat } from 'node:fs/promises';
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
