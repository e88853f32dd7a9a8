import type { Dirent } from 'node:fs';
import * as files from 'node:fs/promises';

/*
 * The functions of "node:fs/promises" for folders of players. Not every name there is valid Unicode: old systems and
 * archives wrote "Häuser" in other encodings. In a path here, an invalid byte is represented by half of a surrogate
 * pair.
 */

const BYTES = /([\udc80-\udcff]+)/u;

/** A path for system functions that are not in this file. */
export const onDisk = (path: string): string | Buffer =>
  BYTES.test(path)
    ? Buffer.concat(path.split(BYTES).map((part, index) => Buffer.from(part, index % 2 ? 'latin1' : 'utf8')))
    : path;

function textOf(bytes: Buffer): string {
  const text = bytes.toString();
  if (!text.includes('\ufffd') || Buffer.from(text).equals(bytes)) return text;
  return bytes
    .toString('latin1')
    .replace(/[\x80-\xff]/g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)));
}

export async function readdir(folder: string): Promise<readonly Dirent[]> {
  const entries = await files.readdir(onDisk(folder), { withFileTypes: true });
  if (!entries.some(({ name }) => name.includes('\ufffd'))) return entries;
  const dirents = await files.readdir(onDisk(folder), { withFileTypes: true, encoding: 'buffer' });
  return dirents.map((entry) => Object.assign(entry as unknown as Dirent, { name: textOf(entry.name) }));
}

export const readlink = async (path: string): Promise<string> =>
  textOf(await files.readlink(onDisk(path), 'buffer'));
export const realpath = async (path: string): Promise<string> =>
  textOf(await files.realpath(onDisk(path), 'buffer'));

export const access = (path: string, mode?: number) => files.access(onDisk(path), mode);
export const chmod = (path: string, mode: number) => files.chmod(onDisk(path), mode);
export const copyFile = (from: string, to: string, mode?: number) =>
  files.copyFile(onDisk(from), onDisk(to), mode);
export const link = (from: string, to: string) => files.link(onDisk(from), onDisk(to));
export const lstat = (path: string) => files.lstat(onDisk(path));
/** With bigint values, because file ids can exceed the numbers of `lstat`. */
export const lstatExactly = (path: string) => files.lstat(onDisk(path), { bigint: true });
export const mkdir = (path: string, options?: { recursive?: boolean; mode?: number }) =>
  files.mkdir(onDisk(path), options);
export const open = (path: string, flags: string) => files.open(onDisk(path), flags);
export const rename = (from: string, to: string) => files.rename(onDisk(from), onDisk(to));
export const rm = (path: string, options?: Parameters<typeof files.rm>[1]) => files.rm(onDisk(path), options);
export const rmdir = (path: string) => files.rmdir(onDisk(path));
export const stat = (path: string) => files.stat(onDisk(path));
export const symlink = (text: string, path: string, type: 'file' | 'junction') =>
  files.symlink(onDisk(text), onDisk(path), type);
export const unlink = (path: string) => files.unlink(onDisk(path));
export const utimes = (path: string, atime: number, mtime: number) =>
  files.utimes(onDisk(path), atime, mtime);
