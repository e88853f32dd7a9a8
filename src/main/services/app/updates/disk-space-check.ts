import { statfs } from 'node:fs/promises';
import { isDiskFull } from '#node/errors';
import { FailureError } from '#node/failure';

/** Disk space that stays free for running servers, which save their worlds, often on the same disk. */
const RESERVED_BYTES = 500 * 1024 * 1024;

/** Returns a function that throws when an update needs more bytes than the folder's disk can spare. */
export async function createDiskSpaceCheck(folder: string): Promise<(bytes: number) => void> {
  const { bavail, bsize } = await statfs(folder);
  const room = bavail * bsize - RESERVED_BYTES;
  return (bytes) => {
    if (bytes > room) throw new FailureError('diskFull');
  };
}

/** Replaces the system's error for a full disk with one that players understand. */
export const explainFullDisk = (error: unknown): unknown =>
  isDiskFull(error) ? new FailureError('diskFull', undefined, { cause: error }) : error;
