import { join, posix, win32 } from 'node:path';
import { JsonFile } from '#node/json-file';
import type { StoredServer } from '#shared/types/server-record';
import { application } from '../../../application';

/*
 * The folders that were begun for new servers and belong to none yet. They are written down before anything is in
 * them: whatever cuts a creation short, the next start of the application finds what is left of it.
 */

type Folders = readonly string[];

const list = new JsonFile<Folders>(join(application.userDataDir, 'unfinished-server-directories.json'), {
  parse: (read) => (Array.isArray(read) ? read.filter((entry) => typeof entry === 'string') : undefined),
  initial: () => [],
  space: 2,
});

/** One text for each folder. Windows may write a prefix before a path that changes nothing about it. */
export function normalizeDir(path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return posix.resolve(path.trim());
  return win32.resolve(path.trim().replace(/^\\\\\?\\(UNC\\)?/i, (_, share) => (share ? '\\\\' : '')));
}

const isSameDir = (path: string, other: string): boolean => {
  const [one, two] = [normalizeDir(path), normalizeDir(other)];
  return process.platform === 'win32' ? one.toLowerCase() === two.toLowerCase() : one === two;
};

/** Writes the list only when folders come or go. */
async function change(change: (folders: Folders) => Folders): Promise<void> {
  const folders = await list.read();
  if (change(folders).length !== folders.length) await list.update(change);
}

export const readUnfinishedServerDirectories = (): Promise<Folders> => list.read();

export const isUnfinishedServerDirectory = async (folder: string): Promise<boolean> =>
  (await list.read()).some((entry) => isSameDir(entry, folder));

export const registerUnfinishedServerDirectory = (folder: string): Promise<void> =>
  change((folders) =>
    folders.some((entry) => isSameDir(entry, folder)) ? folders : [...folders, normalizeDir(folder)],
  );

export const removeUnfinishedServerDirectory = (folder: string): Promise<void> =>
  change((folders) => folders.filter((entry) => !isSameDir(entry, folder)));

/** A server that stands in the list is finished. */
export const prunePendingUnfinishedServerDirectories = (
  servers: readonly Pick<StoredServer, 'serverPath'>[],
): Promise<void> =>
  change((folders) =>
    folders.filter((entry) => !servers.some(({ serverPath }) => serverPath && isSameDir(serverPath, entry))),
  );
