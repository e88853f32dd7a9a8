import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeTree } from '#node/folders/remove';
import { walkTree } from '#node/folders/tree';
import { isRefusedFromPacks } from '#shared/rules/kept-from-packs';

/** Packs are often nested in folders of the archive, but never deeper. */
const MAX_DEPTH = 6;

/**
 * The folder in which an unpacked archive's content begins. Skips folders that contain only one folder, or one with
 * their own name.
 */
export async function findSingleFolderRoot(folder: string): Promise<string> {
  let root = folder;
  let name = '';
  for (let depth = 0; depth < MAX_DEPTH; depth++) {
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

/** Deletes what an unpacked pack must not bring to a server. */
export async function removeRefusedFiles(root: string): Promise<void> {
  const refused: string[] = [];
  for await (const { name, isChosen } of walkTree(root, isRefusedFromPacks)) if (isChosen) refused.push(name);
  for (const name of refused) await removeTree(join(root, name));
}

/** The relative paths of all files below a folder. */
export async function filesIn(root: string): Promise<readonly string[]> {
  const files: string[] = [];
  for await (const { name, kind } of walkTree(root, () => false)) if (kind === 'file') files.push(name);
  return files;
}

/** The relative paths of all mods and plugins in an unpacked pack. */
export async function jarsIn(root: string): Promise<readonly string[]> {
  const folders = ['mods', 'plugins'].map(async (folder) => {
    const names = await readdir(join(root, folder)).catch(() => []);
    return names.filter((name) => /\.jar$/i.test(name)).map((name) => `${folder}/${name}`);
  });
  return (await Promise.all(folders)).flat();
}
