import { randomUUID } from 'node:crypto';
import { readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'vezorivarive-temp-icon-';

/** Saves a picture from the window to a temporary file, replaces the previous one, and returns the path. */
export async function saveTemporaryPicture(picture: Uint8Array): Promise<string> {
  const folder = tmpdir();
  const names = await readdir(folder).catch(() => []);
  const earlier = names.filter((name) => name.startsWith(PREFIX) && name.endsWith('.png'));
  await Promise.all(earlier.map((name) => rm(join(folder, name), { force: true }).catch(() => {})));
  const path = join(folder, `${PREFIX}${randomUUID()}.png`);
  try {
    // The window sends bytes as an object with numeric keys.
    await writeFile(path, Uint8Array.from(Object.values(picture)), { flag: 'wx', mode: 0o600 });
  } catch (cause) {
    throw new Error('Failed to save temporary file.', { cause });
  }
  return path;
}
