import { cp, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from '#node/errors';
import { renameWhenFree } from '#node/safe-file';

/** Packs often lie in folders of their own inside the archive, deeper than this never. */
const DEEPEST = 6;

/**
 * Where the content of an unpacked archive begins: behind folders that hold nothing beside the next one, or that hold
 * one of their own name.
 */
export async function findSingleFolderRoot(folder: string): Promise<string> {
  let root = folder;
  let name = '';
  for (let depth = 0; depth < DEEPEST; depth++) {
    const entries = await readdir(root, { withFileTypes: true });
    if (entries.some((entry) => /^(?:mods|manifest\.json)$/i.test(entry.name))) break;
    const counted = entries.filter((entry) => !entry.name.startsWith('__') && entry.name !== '.DS_Store');
    const folders = counted.filter((entry) => entry.isDirectory());
    const [only] = folders;
    if (!only || folders.length > 1) break;
    if (counted.length > 1 && only.name.toLowerCase() !== name.toLowerCase()) break;
    name = only.name;
    root = join(root, name);
  }
  return root;
}

/** The mods and plugins of an unpacked pack, by their paths in it. */
export async function jarsIn(root: string): Promise<readonly string[]> {
  const folders = ['mods', 'plugins'].map(async (folder) => {
    const names = await readdir(join(root, folder)).catch(() => []);
    return names.filter((name) => /\.jar$/i.test(name)).map((name) => `${folder}/${name}`);
  });
  return (await Promise.all(folders)).flat();
}

/** Answers true for what stays as it is, by its path in the folder moved into. Only asked about what is there. */
export type IsKept = (path: string, isFolder: boolean) => boolean;

/** Moves what a folder holds into another, in the place of what is there unless that is kept. */
export async function moveInto(source: string, target: string, isKept: IsKept, within = ''): Promise<void> {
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
