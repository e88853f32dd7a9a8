import { access, realpath } from 'node:fs/promises';
import { basename, dirname, join, resolve, sep } from 'node:path';

/** One text for every way to name a folder, also one that is not there yet. */
export async function placeOf(path: string): Promise<string> {
  const whole = resolve(path);
  const place = await realpath(whole).catch(async () => {
    const parent = dirname(whole);
    return join(await realpath(parent).catch(() => parent), basename(whole));
  });
  return process.platform === 'linux' ? place : place.toLowerCase();
}

export const isWithin = (path: string, folder: string) => path === folder || path.startsWith(folder + sep);

export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );
