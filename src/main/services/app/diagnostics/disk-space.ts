import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { inAnsweringFolder } from '#node/folders/answering';

const MOST_FOLDERS = 5;

interface DiskSpace {
  readonly freeBytes: number;
  readonly totalBytes: number;
}

/** The space where a folder lies, or is going to lie. Fails when none of the folders above it tells. */
export async function diskSpaceAt(folder: string, foldersLeft = MOST_FOLDERS): Promise<DiskSpace> {
  try {
    const { bavail, blocks, bsize } = await inAnsweringFolder(folder, () => statfs(folder));
    return { freeBytes: bavail * bsize, totalBytes: blocks * bsize };
  } catch (error) {
    const parent = dirname(folder);
    if (foldersLeft === 1 || parent === folder) throw error;
    return diskSpaceAt(parent, foldersLeft - 1);
  }
}
