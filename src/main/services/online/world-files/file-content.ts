import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { isSameFile, type KnownFile, type LocalFile } from './local-world';

export const contentHash = () => createHash('sha1');

export async function contentOf(path: string): Promise<string> {
  const hash = contentHash();
  for await (const chunk of createReadStream(path, { highWaterMark: 256 * 1024 })) hash.update(chunk);
  return hash.digest('base64url');
}

/** Whether nothing has happened to a file since, as far as the system tells. */
export const isUntouched = (found: LocalFile, known: LocalFile): boolean =>
  isSameFile(found, known) && found.id === known.id && found.changedMs === known.changedMs;

/**
 * Whether a file still is the known one. It is read only when it was touched, which a copy or a backup does too. Undefined
 * when it is gone meanwhile.
 */
export async function isKnownFile(
  folder: string,
  path: string,
  found: LocalFile,
  known: KnownFile,
): Promise<boolean | undefined> {
  if (isUntouched(found, known)) return true;
  if (!isSameFile(found, known)) return false;
  try {
    return (await contentOf(join(folder, path))) === known.content;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined;
    throw error;
  }
}
