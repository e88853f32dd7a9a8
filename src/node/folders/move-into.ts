import { cp, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../errors';
import { renameWhenFree } from '../safe-file';
import { checkIsNoShortName } from './short-names';

/** Returns true for existing paths that stay unchanged, relative to the target folder. */
export type IsKept = (path: string, isFolder: boolean) => boolean;

/** Moves the contents of a folder into another one. Existing files are replaced unless they are kept. */
export async function moveInto(
  source: string,
  target: string,
  isKept: IsKept = () => false,
  within = '',
): Promise<void> {
  await mkdir(target, { recursive: true });
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    await checkIsNoShortName(to);
    const replaced = await stat(to).catch(() => undefined);
    const path = within + entry.name;
    if (replaced && isKept(path, replaced.isDirectory())) continue;
    if (entry.isDirectory() && replaced?.isDirectory()) await moveInto(from, to, isKept, `${path}/`);
    else await replace(from, to);
  }
}

async function replace(from: string, to: string): Promise<void> {
  await rm(to, { force: true }); // throws for a folder, which a file must not replace
  try {
    await renameWhenFree(from, to);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error; // a linked folder of the server may be on another disk
    await cp(from, to, { recursive: true, preserveTimestamps: true });
  }
}
