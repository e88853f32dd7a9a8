import { constants, type Dirent } from 'node:fs';
import { dirname, join } from 'node:path';
import { flushFile, seconds } from '../durable';
import { codeOf } from '../errors';
import { ignoreTemporaryFile, renameWhenFree } from '../safe-file';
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
  rm,
  rmdir,
  symlink,
  utimes,
} from './disk';

type Kind = 'folder' | 'file' | 'link';

/** A file, folder or link below a folder. */
interface TreeEntry {
  /** The relative path with forward slashes. */
  readonly name: string;
  readonly kind: Kind;
  /** Whether this entry or one of its parents was selected. */
  readonly isChosen: boolean;
}

/** Selects paths. Folders and links, which may lead to folders, end with a slash. */
export type PathFilter = (path: string) => boolean;

function kindOf(entry: Pick<Dirent, 'isDirectory' | 'isFile' | 'isSymbolicLink'>): Kind | undefined {
  if (entry.isDirectory()) return 'folder';
  if (entry.isFile()) return 'file';
  return entry.isSymbolicLink() ? 'link' : undefined;
}

/** The file information of a path without following links. Undefined when it does not exist. */
export async function lstatIfExists(path: string) {
  try {
    return await lstat(path);
  } catch (error) {
    if (codeOf(error) === 'ENOENT' || codeOf(error) === 'ENOTDIR') return undefined;
    throw error;
  }
}

export const isThere = async (path: string): Promise<boolean> => (await lstatIfExists(path)) !== undefined;

/** Everything below a folder; each folder comes before its contents. Links are not followed. */
export async function* walkTree(
  root: string,
  choice: PathFilter,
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

/** Copies the permissions of all folders from one tree to another, including the top folder. */
export async function copyFolderPermissions(tree: string, from: string): Promise<void> {
  const folders = [''];
  for await (const { name, kind } of walkTree(tree, () => false)) if (kind === 'folder') folders.push(name);
  for (const name of folders.reverse()) {
    const counterpart = await lstatIfExists(join(from, name));
    if (counterpart?.isDirectory()) await chmod(join(tree, name), counterpart.mode & 0o7777);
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

/** Copies the times of the source and flushes the copy to the disk. */
async function finishCopy(source: string, copy: string): Promise<void> {
  const { atimeMs, mtimeMs } = await lstat(source);
  await utimes(copy, seconds(atimeMs), seconds(mtimeMs));
  await flushFile(onDisk(copy));
}

/** Creates a folder with the permissions of another one, and keeps it writable for its contents. */
async function makeFolderLike(source: string, target: string): Promise<void> {
  if (await isThere(target)) return;
  await mkdir(target, { recursive: true });
  await chmod(target, ((await lstat(source)).mode & 0o7777) | 0o700);
}

/**
 * Creates a hard link in another folder, which takes neither time nor space. Where that is impossible, copies the
 * entry if allowed, and throws otherwise.
 */
export async function hardLink(
  { name, kind }: TreeEntry,
  from: string,
  to: string,
  { mayCopy = false } = {},
): Promise<void> {
  const source = join(from, name);
  const target = join(to, name);
  if (kind === 'folder') return makeFolderLike(source, target);
  await mkdir(dirname(target), { recursive: true });
  await rm(target, { force: true });
  if (kind === 'link') await symlink(await readlink(source), target, 'junction');
  else await (mayCopy ? linkOrCopy : link)(source, target).catch(ignoreTemporaryFile(source));
}

interface MirrorOptions {
  /** A third folder that may share files with the changed one; its own contents must stay the same. */
  readonly linkedFolder?: string;
  readonly continueOnError?: boolean;
}

/**
 * Makes the contents of a folder equal to another one, entry by entry, when the folder cannot be exchanged as a
 * whole. Selected paths stay unchanged. Stops at the first failure; with `continueOnError`, continues and throws it at the
 * end.
 */
export async function mirrorFolder(
  target: string,
  source: string,
  isKept: PathFilter,
  { linkedFolder, continueOnError = false }: MirrorOptions = {},
): Promise<void> {
  const failures: unknown[] = [];
  const attempt = async (step: Promise<unknown>) => {
    await step.catch((error) => {
      if (!continueOnError) throw error;
      failures.push(error);
    });
  };
  const surplus: TreeEntry[] = [];
  for await (const entry of walkTree(target, isKept)) {
    const counterpart = await lstatIfExists(join(source, entry.name));
    if (!entry.isChosen && (!counterpart || kindOf(counterpart) !== entry.kind)) surplus.push(entry);
  }
  for (const { name, kind } of surplus.reverse()) {
    const path = join(target, name);
    await attempt(kind === 'folder' ? rmdir(path).catch(ignoreNotEmpty) : rm(path, { maxRetries: 5 }));
  }
  for await (const entry of walkTree(source, isKept)) {
    if (entry.isChosen && (await isThere(join(target, entry.name)))) continue;
    const isFile = entry.kind === 'file';
    await attempt(
      isFile ? replaceFromSource(entry.name, target, source, linkedFolder) : hardLink(entry, source, target),
    );
  }
  if (failures.length > 0) throw failures[0];
}

/** A folder that still contains kept files stays. */
function ignoreNotEmpty(error: unknown): void {
  if (codeOf(error) !== 'ENOTEMPTY') throw error;
}

async function isSameFile(a: string, b: string): Promise<boolean> {
  const [one, other] = await Promise.all([a, b].map(lstatExactly));
  return one?.ino === other?.ino && one?.dev === other?.dev;
}

async function replaceFromSource(
  name: string,
  target: string,
  source: string,
  linkedFolder?: string,
): Promise<void> {
  const path = join(target, name);
  const sourcePath = join(source, name);
  const exists = await isThere(path);
  if (exists && (await isSameFile(path, sourcePath))) return;
  const aside = join(dirname(path), '.vezorivarive-restoring');
  await rm(aside, { force: true });
  await linkOrCopy(sourcePath, aside);
  try {
    await renameWhenFree(onDisk(aside), onDisk(path));
  } catch (error) {
    if (!exists) throw error;
    // The file is in use. If its content can still be overwritten, its shared copies must be separated first.
    await (await open(path, 'r+')).close();
    if (linkedFolder && (await isThere(join(linkedFolder, name))))
      await copyOver(path, join(linkedFolder, name));
    await copyFile(aside, path);
    await finishCopy(aside, path);
    await rm(aside);
  }
}

/** Replaces a file by a copy instead of overwriting it. */
async function copyOver(source: string, target: string): Promise<void> {
  const aside = `${target}.copy`;
  await copyFile(source, aside);
  await finishCopy(source, aside);
  await renameWhenFree(onDisk(aside), onDisk(target));
}
