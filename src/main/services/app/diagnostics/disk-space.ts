import { statfs } from 'node:fs/promises';
import { dirname } from 'node:path';
import { withFolderTimeout } from '#node/folders/folder-timeout';

const MAX_FOLDERS = 5;

interface DiskSpace {
  readonly freeBytes: number;
  readonly totalBytes: number;
}

/** The disk space at a folder, or at its nearest existing parent folder. Throws when neither can be read. */
export async function readDiskSpace(folder: string, foldersLeft = MAX_FOLDERS): Promise<DiskSpace> {
  try {
    const { bavail, blocks, bsize } = await withFolderTimeout(folder, () => statfs(folder));
    return { freeBytes: bavail * bsize, totalBytes: blocks * bsize };
  } catch (error) {
    const parent = dirname(folder);
    if (foldersLeft === 1 || parent === folder) throw error;
    return readDiskSpace(parent, foldersLeft - 1);
  }
}
