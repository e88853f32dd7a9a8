import { basename, dirname } from 'node:path';
import { normalSpellingOf } from '#shared/rules/file-names';
import { readdir } from './disk';
import { isThere } from './tree';

/**
 * Whether the system finds another file under this name: Windows also finds "My great world" as "MYGREA~1", which no
 * check of names would recognise.
 */
export async function isShortName(path: string): Promise<boolean> {
  const name = basename(path);
  if (!name.includes('~') || !(await isThere(path))) return false;
  const names = (await readdir(dirname(path))).map((entry) => normalSpellingOf(entry.name));
  return !names.includes(normalSpellingOf(name));
}

/** For files from other people, which must not replace or enter anything under a short name. */
export async function checkIsNoShortName(path: string): Promise<void> {
  if (await isShortName(path)) throw new Error(`${path} is the short name of another file`);
}
