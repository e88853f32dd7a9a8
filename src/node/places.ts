import { access, mkdir, realpath, stat } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { codeOf } from './errors';
import { FailureError } from './failure';

/** One text for every way to name a folder, also one that is not there yet. */
export async function placeOf(path: string): Promise<string> {
  const place = await whereItLies(resolve(path));
  return process.platform === 'linux' ? place : place.toLowerCase();
}

/** Links are followed as far as there is anything. */
async function whereItLies(path: string): Promise<string> {
  const parent = dirname(path);
  if (parent === path) return path;
  return realpath(path).catch(async () => join(await whereItLies(parent), basename(path)));
}

/** Whether an absolute path is the folder or lies in it, as the two are written. `placeOf` makes them comparable. */
export function isWithin(path: string, folder: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export const exists = (path: string): Promise<boolean> =>
  access(path).then(
    () => true,
    () => false,
  );

let isReserved: (folder: string) => boolean = () => false;

/**
 * Names the folders that `makeFolder` never makes. A server's folder that is away, on a drive or by a move, would come back
 * empty with the first file written into it, and pass for the server.
 */
export function reserveFolders(test: (folder: string) => boolean): void {
  isReserved = test;
}

interface MakeOptions {
  /** For a caller that fills the folder next. */
  readonly evenReserved?: boolean;
}

/**
 * Makes a folder with those above it. Node's own way never returns where nothing can be made, as below `/proc`, and
 * takes one of its few threads with it.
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
    await make(); // somebody else may have made the folder above meanwhile
  });
}
