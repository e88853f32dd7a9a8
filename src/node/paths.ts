import { access, mkdir, realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { codeOf } from './errors';
import { FailureError } from './failure';

/** Returns the same text for all spellings of a folder's path, even if the folder does not exist yet. */
export async function canonicalPath(path: string): Promise<string> {
  const place = await resolveExisting(resolve(path));
  return process.platform === 'linux' ? place : place.toLowerCase();
}

/** Follows links as far as the path exists. */
async function resolveExisting(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  return realpath(path).catch(async () => join(await resolveExisting(parent), basename(path)));
}

/** Whether an absolute path is the folder or inside it, by comparing texts. Use `canonicalPath` on both first. */
export function isWithin(path: string, folder: string): boolean {
  const relativePath = relative(folder, path);
  return relativePath !== '..' && !relativePath.startsWith(`..${sep}`) && !isAbsolute(relativePath);
}

export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

let isReserved: (folder: string) => boolean = () => false;

/**
 * Registers a test for folders that `makeFolder` must not create. When a server's folder is on a disconnected drive
 * or being moved, writing a file would otherwise create an empty folder that looks like the server.
 */
export function reserveFolders(test: (folder: string) => boolean): void {
  isReserved = test;
}

interface MakeOptions {
  /** For callers that fill the folder next. */
  readonly evenReserved?: boolean;
}

/**
 * Creates a folder with its parents. Node's recursive function never returns where nothing can be created, as below
 * `/proc`, and blocks one of its few threads.
 */
export async function makeFolder(path: string, { evenReserved = false }: MakeOptions = {}): Promise<void> {
  if (!evenReserved && isReserved(path) && !(await exists(path))) {
    throw new FailureError('folderMissing', { folder: path });
  }
  const make = () =>
    mkdir(path).catch(async (error) => {
      if (codeOf(error) !== 'EEXIST' || !(await stat(path)).isDirectory()) throw error;
    });
  await make().catch(async (error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
    if (!(await exists(dirname(path)))) await makeFolder(dirname(path));
    await make(); // another process may have created the parent meanwhile
  });
}
