import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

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
