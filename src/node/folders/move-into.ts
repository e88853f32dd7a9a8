import { cp, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '../errors';
import { renameWhenFree } from '../safe-file';

/** Answers true for what stays as it is, by its path in the folder moved into. Only asked about what is there. */
export type IsKept = (path: string, isFolder: boolean) => boolean;

/** Moves what a folder holds into another, in the place of what is there unless that is kept. */
export async function moveInto(
  source: string,
  target: string,
  isKept: IsKept = () => false,
  within = '',
): Promise<void> {
  await mkdir(target, { recursive: true });
  for (const entry of await readdir(source, { withFileTypes: true })) {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    const there = await stat(to).catch(() => undefined);
    const path = within + entry.name;
    if (there && isKept(path, there.isDirectory())) continue;
    if (entry.isDirectory() && there?.isDirectory()) await moveInto(from, to, isKept, `${path}/`);
    else await replace(from, to);
  }
}

async function replace(from: string, to: string): Promise<void> {
  await rm(to, { force: true }); // fails for a folder, which no file may replace
  try {
    await renameWhenFree(from, to);
  } catch (error) {
    if (codeOf(error) !== 'EXDEV') throw error; // a folder of the server may lead to another disk
    await cp(from, to, { recursive: true, preserveTimestamps: true });
  }
}
