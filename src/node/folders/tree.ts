import { constants, type Dirent } from 'node:fs';
import { dirname, join } from 'node:path';
import { flushFile, seconds } from '../durable';
import { codeOf } from '../errors';
import { renameWhenFree, unlessReplacing } from '../safe-file';
import {
  chmod,
  copyFile,
  link,
  lstat,
  lstatExactly,
  mkdir,
  onDisk,
  open,
  readdir,
  readlink,
  rename,
  rm,
  rmdir,
  symlink,
  utimes,
} from './disk';

type Kind = 'folder' | 'file' | 'link';

/** Something below a folder. */
interface TreeEntry {
  /** Its path from that folder on, with forward slashes. */
  readonly name: string;
  readonly kind: Kind;
  /** It was chosen, or a folder around it. */
  readonly isChosen: boolean;
}

/** Chooses paths. Folders, and links, which may lead to one, have a slash at the end. */
export type Choice = (path: string) => boolean;

function kindOf(entry: Pick<Dirent, 'isDirectory' | 'isFile' | 'isSymbolicLink'>): Kind | undefined {
  if (entry.isDirectory()) return 'folder';
  if (entry.isFile()) return 'file';
  return entry.isSymbolicLink() ? 'link' : undefined;
}

/** What a path itself names, be it a link. Undefined when nothing is there. */
export async function look(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

export const isThere = async (path: string): Promise<boolean> => (await look(path)) !== undefined;

/** Everything below a folder; each folder comes before what it holds. Links are not followed. */
export async function* walkTree(
  root: string,
  choice: Choice,
  above = '',
  isChosen = false,
): AsyncGenerator<TreeEntry, void> {
  for (const entry of await readdir(join(root, above))) {
    const name = above + entry.name;
    const kind = kindOf(entry);
    if (!kind) continue;
    const chosen = isChosen || choice(kind === 'file' ? name : `${name}/`);
    yield { name, kind, isChosen: chosen };
    if (kind === 'folder') yield* walkTree(root, choice, `${name}/`, chosen);
  }
}

/** Gives the folders of a tree the rights of those that another tree has in their places, itself included. */
export async function takeFolderRights(tree: string, from: string): Promise<void> {
  const folders = [''];
  for await (const { name, kind } of walkTree(tree, () => false)) if (kind === 'folder') folders.push(name);
  for (const name of folders.reverse()) {
    const twin = await look(join(from, name));
    if (twin?.isDirectory()) await chmod(join(tree, name), twin.mode & 0o7777);
  }
}

async function linkOrCopy(source: string, target: string): Promise<void> {
  try {
    await link(source, target);
  } catch {
    await copyFile(source, target, constants.COPYFILE_FICLONE);
    await finishCopy(source, target);
  }
}

/** Gives a copy the times of its source, and brings it to the disk. */
async function finishCopy(source: string, copy: string): Promise<void> {
  const { atimeMs, mtimeMs } = await lstat(source);
  await utimes(copy, seconds(atimeMs), seconds(mtimeMs));
  await flushFile(onDisk(copy));
}

/** Makes a folder with the rights of another one, and room for what belongs into it. */
async function makeLike(source: string, target: string): Promise<void> {
  if (await isThere(target)) return;
  await mkdir(target, { recursive: true });
  await chmod(target, ((await lstat(source)).mode & 0o7777) | 0o700);
}

/**
 * Gives an entry a second place, below another folder. That takes neither time nor space; where the disk cannot do it, it
 * fails, or copies when it may.
 */
export async function share(
  { name, kind }: TreeEntry,
  from: string,
  to: string,
  { mayCopy = false } = {},
): Promise<void> {
  const source = join(from, name);
  const target = join(to, name);
  if (kind === 'folder') return makeLike(source, target);
  await mkdir(dirname(target), { recursive: true });
  await rm(target, { force: true });
  if (kind === 'link') await symlink(await readlink(source), target, 'junction');
  else await (mayCopy ? linkOrCopy : link)(source, target).catch(unlessReplacing(source));
}

interface AlikeOptions {
  /** A third folder, which may share files with the one changed and must keep its own content. */
  readonly witness?: string;
  readonly thorough?: boolean;
}

/**
 * Gives a folder the content of another one, entry by entry, for when it cannot be exchanged as a whole. What is chosen
 * stays as it is. Ends at the first failure, or, when it is to be `thorough`, tells it after everything else is done.
 */
export async function makeAlike(
  target: string,
  source: string,
  isKept: Choice,
  { witness, thorough = false }: AlikeOptions = {},
): Promise<void> {
  const failures: unknown[] = [];
  const attempt = async (step: Promise<unknown>) => {
    await step.catch((error) => {
      if (!thorough) throw error;
      failures.push(error);
    });
  };
  const surplus: TreeEntry[] = [];
  for await (const entry of walkTree(target, isKept)) {
    const twin = await look(join(source, entry.name));
    if (!entry.isChosen && (!twin || kindOf(twin) !== entry.kind)) surplus.push(entry);
  }
  for (const { name, kind } of surplus.reverse()) {
    const path = join(target, name);
    await attempt(kind === 'folder' ? rmdir(path).catch(unlessFull) : rm(path, { maxRetries: 5 }));
  }
  for await (const entry of walkTree(source, isKept)) {
    if (entry.isChosen && (await isThere(join(target, entry.name)))) continue;
    const isFile = entry.kind === 'file';
    await attempt(isFile ? replaceFile(entry.name, target, source, witness) : share(entry, source, target));
  }
  if (failures.length > 0) throw failures[0];
}

/** A folder that still holds something that is kept stays. */
function unlessFull(error: unknown): void {
  if (codeOf(error) !== 'ENOTEMPTY') throw error;
}

async function isSameFile(a: string, b: string): Promise<boolean> {
  const [one, other] = await Promise.all([a, b].map(lstatExactly));
  return one?.ino === other?.ino && one?.dev === other?.dev;
}

async function replaceFile(name: string, target: string, source: string, witness?: string): Promise<void> {
  const path = join(target, name);
  const wanted = join(source, name);
  const exists = await isThere(path);
  if (exists && (await isSameFile(path, wanted))) return;
  const aside = join(dirname(path), '.vezorivarive-restoring');
  await rm(aside, { force: true });
  await linkOrCopy(wanted, aside);
  try {
    await renameWhenFree(onDisk(aside), onDisk(path));
  } catch (error) {
    if (!exists) throw error;
    // Somebody holds it open. If its content can still be changed, that must not show where else it is shared.
    await (await open(path, 'r+')).close();
    if (witness && (await isThere(join(witness, name)))) await copyOver(path, join(witness, name));
    await copyFile(aside, path);
    await finishCopy(aside, path);
    await rm(aside);
  }
}

/** Puts a copy in the place of a file, not into it. */
async function copyOver(source: string, target: string): Promise<void> {
  const aside = `${target}.copy`;
  await copyFile(source, aside);
  await finishCopy(source, aside);
  await rename(aside, target);
}
