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

/** Renames a file or folder, and retries while one of the paths is busy. */
export async function renameWhenFree(
  from: PathLike,
  to: PathLike,
  pausesMs: readonly number[] = [20, 50, 100, 250, 500, 1000],
): Promise<void> {
  for (const pause of pausesMs) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!BUSY.has(codeOf(error) ?? '')) throw error;
      await new Promise((resolve) => setTimeout(resolve, pause));
    }
  }
  await rename(from, to);
}

/**
 * Moves a file onto one that may stay busy for long, such as a jar in use. After 8 seconds of failed attempts, copies
 * the content instead. When that fails too, both files are unchanged.
 */
export async function renameWithRetry(source: string, destination: string): Promise<void> {
  try {
    await renameWhenFree(source, destination, [100, 250, 500, 1000, 2000, 4000]);
  } catch (refused) {
    if (!BUSY.has(codeOf(refused) ?? '')) throw refused;
    await copyOver(source, destination).catch(() => {
      throw refused;
    });
    await rm(source, { force: true }).catch(() => {});
  }
}

/** Copies over an existing file, and restores its old content when the copy fails. */
async function copyOver(source: string, destination: string): Promise<void> {
  const old = `${destination}.old-${randomBytes(4).toString('hex')}`;
  const existed = await copyFile(destination, old).then(
    () => true,
    (error) => {
      if (codeOf(error) === 'ENOENT') return false;
      throw error;
    },
  );
  try {
    await copyFile(source, destination);
  } catch (error) {
    if (existed) await rename(old, destination).catch(() => copyFile(old, destination).then(() => rm(old)));
    throw error;
  }
  if (existed) await rm(old, { force: true }).catch(() => {});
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
    throw isDiskFull(error) ? Object.assign(error as Error, { path: folder }) : error;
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
