import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { isSameFile, type KnownFile, type LocalFile } from './local-world';

export const createContentHash = () => createHash('sha1');

export async function hashFile(path: string): Promise<string> {
  const hash = createContentHash();
  for await (const chunk of createReadStream(path, { highWaterMark: 256 * 1024 })) hash.update(chunk);
  return hash.digest('base64url');
}

/** Whether the file system shows no change of a file since `noted` was recorded. */
export const isUntouched = (file: LocalFile, noted: LocalFile): boolean =>
  isSameFile(file, noted) && file.id === noted.id && file.changedMs === noted.changedMs;

/**
 * Whether a file still has the recorded content. The file is read only when its metadata changed, which copies and backups
 * cause too. Undefined when the file was deleted meanwhile.
 */
export async function hasKnownContent(
  folder: string,
  path: string,
  file: LocalFile,
  noted: KnownFile,
): Promise<boolean | undefined> {
  if (isUntouched(file, noted)) return true;
  if (!isSameFile(file, noted)) return false;
  try {
    return (await hashFile(join(folder, path))) === noted.content;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}
