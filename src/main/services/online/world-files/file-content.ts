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

/** Whether the file system shows no change of a file since `known` was recorded. */
export const isUntouched = (found: LocalFile, known: LocalFile): boolean =>
  isSameFile(found, known) && found.id === known.id && found.changedMs === known.changedMs;

/**
 * Whether a file still has the recorded content. The file is read only when its metadata changed, which copies and backups
 * cause too. Undefined when the file was deleted meanwhile.
 */
export async function hasKnownContent(
  folder: string,
  path: string,
  found: LocalFile,
  known: KnownFile,
): Promise<boolean | undefined> {
  if (isUntouched(found, known)) return true;
  if (!isSameFile(found, known)) return false;
  try {
    return (await hashFile(join(folder, path))) === known.content;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}
