import { statfs } from 'node:fs/promises';
import { isDiskFull } from '#node/errors';
import { FailureError } from '#node/failure';

/** Servers that run at the moment save their worlds, often on the same disk. */
const LEFT_TO_OTHERS = 500 * 1024 * 1024;

/** Returns a function that throws when an update would take more bytes than the disk of a folder can spare. */
export async function diskRoomAt(folder: string): Promise<(bytes: number) => void> {
  const { bavail, bsize } = await statfs(folder);
  const room = bavail * bsize - LEFT_TO_OTHERS;
  return (bytes) => {
    if (bytes > room) throw new FailureError('diskFull');
  };
}

/** The system's own words for a full disk help no player. */
export const namingFullDisk = (error: unknown): unknown =>
  isDiskFull(error) ? new FailureError('diskFull', undefined, { cause: error }) : error;
