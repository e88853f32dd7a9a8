import { lstat, mkdir, open, readdir, readFile, rm, rmdir } from 'node:fs/promises';
import { dirname, join, posix, win32 } from 'node:path';
import { flush, flushFolder } from '../durable';
import { codeOf, isDiskFull, messageOf } from '../errors';
import { withFullDriveName } from '../failure';
import { JsonFile } from '../json-file';
import { canonicalPath, exists, isWithin, makeFolder } from '../paths';
import { renameWhenFree } from '../safe-file';
import { WAKE_MS, withFolderTimeout } from './folder-timeout';
import { makeWritable, removeTree } from './remove';
import { isThere } from './tree';

/*
 * Records work on whole folders that may be interrupted at any moment: creating, copying, moving, removing. A mark in
 * the folder names the work, and a list in the application's data names the folders. After a crash, one rule applies
 * to all: a marked folder that belongs to a server stays and loses its mark; any other marked folder is deleted.
 */

type FolderWork = 'creation' | 'copy' | 'move' | 'removal';

interface WorkMark {
  readonly work: FolderWork;
  /** The former path of a folder that was moved as a whole. Such a folder is moved back and never deleted. */
  readonly from?: string;
  /** The mark itself was not completely written, so the kind of work is unknown. */
  readonly isUnreadable?: true;
}

const MARK = '.vezorivarive-work.json';

/**
 * The running or interrupted work on a folder. An incomplete mark counts as "creation". Throws when the mark cannot be
 * read: a folder that was moved as a whole must not be taken for another one and deleted.
 */
export async function readWorkMark(folder: string): Promise<WorkMark | undefined> {
  const path = join(folder, MARK);
  const stats = await lstat(path).catch((error) => {
    if (!['ENOENT', 'ENOTDIR'].includes(codeOf(error) ?? '')) throw error;
  });
  if (!stats?.isFile()) return undefined;
  const text = await readFile(path, 'utf8');
  try {
    const { work, from } = JSON.parse(text);
    return { work, from: typeof from === 'string' ? from : undefined };
  } catch {
    return { work: 'creation', isUnreadable: true };
  }
}

async function mark(folder: string, work: WorkMark): Promise<void> {
  const file = await open(join(folder, MARK), 'w', 0o600);
  try {
    await file.writeFile(JSON.stringify(work));
    await flush(file);
  } finally {
    await file.close();
  }
}

/** Renames a new folder that occupies the place of a folder that is moved back. */
async function setAside(folder: string): Promise<void> {
  const aside = `${folder}-found-${Date.now()}`;
  await renameWhenFree(folder, aside);
  await rmdir(aside).catch(() =>
    console.warn(`[Files] ${folder} was created again meanwhile. Its contents are now in ${aside}`),
  );
}

const unmark = (folder: string): Promise<void> => rm(join(folder, MARK), { force: true });

/** Returns the same text for all spellings of a path. Windows may add a prefix without a meaning. */
export function normalizeDir(path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return posix.resolve(path.trim());
  return win32.resolve(path.trim().replace(/^\\\\\?\\(UNC\\)?/i, (_, share) => (share ? '\\\\' : '')));
}

const isSameDir = (path: string, other: string): boolean => {
  const [one, two] = [normalizeDir(path), normalizeDir(other)];
  return process.platform === 'win32' ? one.toLowerCase() === two.toLowerCase() : one === two;
};

/** Deletes a folder. Its mark is deleted last, so that an interrupted deletion can be recognised. */
export async function removeFolder(folder: string): Promise<void> {
  const stats = await lstat(folder).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  if (!stats) return;
  if (!stats.isDirectory()) return rm(folder); // a link; its target belongs to the user
  await makeWritable(folder);
  for (const name of await readdir(folder)) if (name !== MARK) await removeTree(join(folder, name));
  await unmark(folder);
  await removeTree(folder);
}

/** What `settle` needs to know about the application. */
interface SettleOptions {
  /** All folders that belong to servers, with their worlds and backups. */
  readonly owned: readonly string[];
  /** Ends the processes that work in a folder before the folder is deleted or renamed. */
  readonly endWorkers: (folder: string) => Promise<void>;
}

type Folders = readonly string[];

/** The canonical path of a folder, or undefined if its drive does not respond. */
const placeOf = (folder: string): Promise<string | undefined> =>
  withFolderTimeout(folder, () => canonicalPath(folder), WAKE_MS).catch(() => undefined);

export class FolderJournal {
  readonly #list: JsonFile<Folders>;
  /** The folders of work that this process has begun, which `settle` must not undo. */
  readonly #ownFolders = new Set<string>();
  #settling: Promise<unknown> = Promise.resolve();

  constructor(path: string) {
    this.#list = new JsonFile<Folders>(path, {
      parse: (read) => (Array.isArray(read) ? read.filter((entry) => typeof entry === 'string') : undefined),
      initial: () => [],
      space: 2,
    });
  }

  /** All folders with unfinished work. */
  folders(): Promise<Folders> {
    return this.#list.read();
  }

  async has(folder: string): Promise<boolean> {
    return (await this.folders()).some((entry) => isSameDir(entry, folder));
  }

  /** Creates a folder and marks it as unfinished. The folder must be missing or empty. */
  async begin(folder: string, work: FolderWork): Promise<void> {
    await this.#add(folder).catch((error) => {
      // A move may be the user's way to free space, so it continues without an entry in the list. If it is
      // interrupted, its copy remains and the source is complete.
      if (work !== 'move' || !isDiskFull(error)) withFullDriveName(dirname(this.#list.path))(error);
    });
    try {
      await makeFolder(dirname(folder));
      await mkdir(folder).catch(async (error) => {
        if (codeOf(error) !== 'EEXIST' || (await readdir(folder)).length > 0) throw error;
      });
    } catch (error) {
      await this.forget(folder);
      throw error;
    }
    await mark(folder, { work });
  }

  /** Marks a folder for deletion before the last server releases it. This must work on a full disk. */
  async markForRemoval(folder: string): Promise<void> {
    try {
      if (!(await lstat(folder)).isDirectory()) return;
      await this.#add(folder);
      await mark(folder, { work: 'removal' });
    } catch (error) {
      console.warn(`[Files] ${folder} could not be marked before its deletion:`, messageOf(error));
    }
  }

  /** Moves a folder on the same disk. Call `finish` after its new path is stored. */
  async rename(from: string, to: string): Promise<void> {
    await this.#add(from, to);
    try {
      await mark(from, { work: 'move', from });
      await renameWhenFree(from, to);
    } catch (error) {
      await this.finish(from).catch(() => {});
      await this.forget(to);
      throw error;
    }
    await flushFolder(dirname(to));
  }

  /** Undoes `rename`. */
  async renameBack(from: string, to: string): Promise<void> {
    await renameWhenFree(to, from);
    await this.finish(from);
    await this.forget(to);
  }

  /** Removes the mark: the folder is complete and belongs to a server. */
  async finish(folder: string): Promise<void> {
    await unmark(folder);
    await this.forget(folder);
  }

  /** Deletes a folder only if it is marked as unfinished or given up. */
  async discard(folder: string): Promise<void> {
    if (await readWorkMark(folder)) await removeFolder(folder);
    else await rmdir(folder).catch(() => {}); // interrupted before the mark was written; a folder with files stays
    await this.forget(folder);
  }

  /** Finishes the folders of new servers that are on the list now. */
  async finishCreations(owned: Folders): Promise<void> {
    for (const folder of await this.folders()) {
      if (!owned.some((other) => isSameDir(other, folder))) continue;
      const workMark = await withFolderTimeout(folder, () => readWorkMark(folder));
      if (!workMark || workMark.work === 'creation') await this.finish(folder);
    }
  }

  /**
   * Finishes or undoes interrupted work of the last run. Folders that fail or do not respond do not stop the others.
   */
  settle(options: SettleOptions): Promise<void> {
    const settling = this.#settleAll(options);
    this.#settling = settling.catch(() => {});
    return settling;
  }

  async #settleAll({ owned, endWorkers }: SettleOptions): Promise<void> {
    const folders = (await this.folders()).filter((folder) => !this.#ownFolders.has(normalizeDir(folder)));
    if (folders.length === 0) return;
    const places = await Promise.all(owned.map(placeOf));
    const settled = folders.map(async (folder) => {
      try {
        await withFolderTimeout(folder, () => exists(folder));
        await this.#settle(folder, places, endWorkers);
      } catch (error) {
        console.error(`[Files] Unfinished work on ${folder} is retried at the next start:`, messageOf(error));
      }
    });
    await Promise.all(settled);
  }

  async #settle(
    folder: string,
    owned: readonly (string | undefined)[],
    endWorkers: SettleOptions['endWorkers'],
  ): Promise<void> {
    const workMark = await readWorkMark(folder);
    const place = await canonicalPath(folder);
    if (owned.includes(place)) return this.finish(folder);
    const from = workMark?.from;
    if (from !== undefined && owned.includes(await canonicalPath(from))) {
      if (await isThere(from)) {
        await endWorkers(from);
        await setAside(from);
      }
      return this.renameBack(from, folder);
    }
    const folders = owned.filter((other) => other !== undefined);
    // Another path of this folder may lead through the drive that does not respond.
    if (folders.length < owned.length) throw new Error('the folder of a server does not respond');
    if (from !== undefined) return this.finish(folder);
    if (!(await exists(dirname(folder)))) return; // on a disconnected drive
    if (folders.some((other) => isWithin(other, place))) return this.forget(folder); // servers use folders inside this one
    if (workMark) await endWorkers(folder);
    await this.discard(folder);
  }

  async #add(...folders: Folders): Promise<void> {
    await this.#settling; // it may be deleting or renaming the same folder
    for (const folder of folders) this.#ownFolders.add(normalizeDir(folder));
    await this.#change((list) => [
      ...list,
      ...folders
        .map((folder) => normalizeDir(folder))
        .filter((folder) => !list.some((one) => isSameDir(one, folder))),
    ]);
  }

  async forget(folder: string): Promise<void> {
    await this.#change((list) => list.filter((entry) => !isSameDir(entry, folder)));
  }

  /** Writes the list only when it changes. */
  async #change(change: (list: Folders) => Folders): Promise<void> {
    const list = await this.#list.read();
    if (change(list).length !== list.length) await this.#list.update(change);
  }
}
