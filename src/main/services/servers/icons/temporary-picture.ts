import { randomUUID } from 'node:crypto';
import { readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'vezorivarive-temp-icon-';

/** Puts a picture of the window's where others can read it, in place of the one before, and answers its path. */
export async function saveTemporaryPicture(picture: Uint8Array): Promise<string> {
  const folder = tmpdir();
  const names = await readdir(folder).catch(() => []);
  const earlier = names.filter((name) => name.startsWith(PREFIX) && name.endsWith('.png'));
  await Promise.all(earlier.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  const path = join(folder, `${PREFIX}${randomUUID()}.png`);
  try {
    // Bytes travel from the window as an object of numbers.
    await writeFile(path, Uint8Array.from(Object.values(picture)), { flag: 'wx', mode: 0o600 });
  } catch (cause) {
    throw new Error('Failed to save temporary file.', { cause });
  }
  return path;
}
