import { readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { FailureError } from '#node/failure';
import { LONGEST_DESCRIPTION } from '#node/zip-reader';

/** Parses the list of files of an unpacked modpack. Throws if the list is missing, damaged or too large. */
export async function readPackDescription(
  folder: string,
  name: 'modrinth.index.json' | 'manifest.json',
): Promise<object> {
  const path = join(folder, name);
  if ((await stat(path)).size > LONGEST_DESCRIPTION) throw new FailureError('packDamaged');
  return Object(JSON.parse((await readFile(path, 'utf8')).replace(/^\uFEFF/, '')));
}
