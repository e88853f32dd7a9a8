import { randomBytes } from 'node:crypto';
import { createReadStream, type PathLike } from 'node:fs';
import { copyFile, type FileHandle, open, readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { flushFolder } from './durable';
import { codeOf, isDiskFull } from './errors';
import { makeFolder } from './paths';
import { isAlive } from './processes';

/** Errors while a virus scanner or an indexer has a file open for a moment. */
const BUSY = new Set(['EPERM', 'EACCES', 'EBUSY']);

const PAUSES_MS = [20, 50, 100, 250, 500, 1000];

/** Retries work on a file while another program keeps the file busy. */
export async function whenFree<Value>(
  work: () => Promise<Value>,
  pausesMs: readonly number[] = PAUSES_MS,
): Promise<Value> {
  for (const pause of pausesMs) {
    try {
      return await work();
    } catch (error) {
      if (!BUSY.has(codeOf(error) ?? '')) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  return work();
}

/** Renames a file or folder, and retries while one of the paths is busy. */
export const renameWhenFree = (from: PathLike, to: PathLike, pausesMs?: readonly number[]): Promise<void> =>
  whenFree(() => rename(from, to), pausesMs);

/**
 * Moves a file onto one that may stay busy for long, such as a jar in use. After 8 seconds of failed attempts, copies
 * the content instead. When that fails too, both files are unchanged.
 */
export async function renameWithRetry(source: string, destination: string): Promise<void> {
  try {
    await renameWhenFree(source, destination, [100, 250, 500, 1000, 2000, 4000]);
  } catch (refused) {
    if (!BUSY.has(codeOf(refused) ?? '')) throw refused;
    await copyOver(source, destination).catch((error) => {
      throw codeOf(error) === 'EBUSY' ? error : refused; // names the file that is open elsewhere
    });
    await rm(source, { force: true }).catch(() => {});
  }
}

async function isWritableFile(path: string): Promise<boolean> {
  try {
    await (await open(path, 'r+')).close();
    return true;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false;
    throw error;
  }
}

/** Copies over a file, and restores its old content when the copy fails. */
async function copyOver(source: string, destination: string): Promise<void> {
  const exists = await isWritableFile(destination);
  const old = `${destination}.old-${randomBytes(4).toString('hex')}`;
  if (exists) await copyFile(destination, old);
  try {
    await copyFile(source, destination);
  } catch (error) {
    if (exists) await rename(old, destination).catch(() => copyFile(old, destination).then(() => rm(old)));
    throw error;
  }
  if (exists) await rm(old, { force: true }).catch(() => {});
}

const temporaryName = (path: string) => `${path}.${process.pid}-${randomBytes(4).toString('hex')}.tmp`;
const TEMPORARY = /\.\d+-[0-9a-f]{8}\.tmp$/;

/**
 * For copies of a folder in which other programs write: ignores a missing file if it was the temporary file of a
 * replacement. Throws all other errors again.
 */
export const ignoreTemporaryFile =
  (path: string) =>
  (error: unknown): void => {
    if (codeOf(error) !== 'ENOENT' || !TEMPORARY.test(path)) throw error;
  };

/** Deletes temporary files beside a file whose process ended during a write. */
async function removeLeftovers(path: string): Promise<void> {
  const prefix = `${basename(path)}.`;
  for (const name of await readdir(dirname(path))) {
    if (!name.startsWith(prefix)) continue;
    const pid = /^(\d+)-[0-9a-f]{8}\.tmp$/.exec(name.slice(prefix.length))?.[1];
    if (pid && !isAlive(Number(pid))) await rm(join(dirname(path), name), { force: true });
  }
}

export interface ReplaceOptions {
  /** Permissions of the file; by default those of the replaced file, or 0o644. */
  readonly mode?: number;
  /** For files such as jars that may be in use: waits longer, and finally copies the content. */
  readonly isOftenBusy?: boolean;
  /** For files that are not needed after a crash: does not wait until the file is on the disk. */
  readonly skipsFlush?: boolean;
}

/**
 * Replaces a file as a whole: readers see either the old or the new content, even after a crash. After a failure the
 * old file is unchanged, and no temporary file remains.
 */
export const replaceFile = (
  path: string,
  content: string | Uint8Array,
  options?: ReplaceOptions,
): Promise<void> => replaceFileWith(path, (file) => file.writeFile(content), options);

/**
 * `replaceFile` for content that is written in pieces. The old file stays until `write` has succeeded. `write` also
 * receives the temporary path.
 */
export async function replaceFileWith(
  path: string,
  write: (file: FileHandle, path: string) => Promise<void>,
  { mode, isOftenBusy, skipsFlush }: ReplaceOptions = {},
): Promise<void> {
  const folder = dirname(path);
  await makeFolder(folder);
  await removeLeftovers(path).catch(() => {});
  const kept = mode === undefined ? await stat(path).catch(() => undefined) : undefined;
  const aside = temporaryName(path);
  try {
    const handle = await open(aside, 'wx', mode ?? 0o644);
    try {
      if (kept) await handle.chmod(kept.mode & 0o777);
      await write(handle, aside);
      if (!skipsFlush) await handle.sync();
    } finally {
      await handle.close();
    }
    await (isOftenBusy ? renameWithRetry : renameWhenFree)(aside, path);
  } catch (error) {
    await rm(aside, { force: true }).catch(() => {});
    const failed = error as NodeJS.ErrnoException;
    if (isDiskFull(error)) failed.path = folder;
    else if (failed.path === aside) failed.path = path; // the user does not know the temporary file
    throw error;
  }
  if (!skipsFlush) await flushFolder(folder).catch(() => {});
}

/** Replaces a file with a copy of another one. */
export const replaceWithCopy = (
  path: string,
  source: string,
  { signal, ...options }: ReplaceOptions & { readonly signal?: AbortSignal } = {},
): Promise<void> =>
  replaceFileWith(path, (file) => writeFile(file, createReadStream(source), { signal }), options);
