import { lstat, mkdir, open, readdir, readFile, rename, rm, rmdir } from 'node:fs/promises';
import { dirname, join, posix, win32 } from 'node:path';
import { flush, flushFolder } from '../durable';
import { codeOf, isDiskFull, messageOf } from '../errors';
import { namingFullDrive } from '../failure';
import { JsonFile } from '../json-file';
import { exists, isWithin, makeFolder, placeOf } from '../places';
import { renameWhenFree } from '../safe-file';
import { inAnsweringFolder, placeInTime } from './answering';
import { makeWritable, removeTree } from './remove';
import { isThere } from './tree';

/*
 * Work on whole folders that may be cut short at any moment: creating, copying, moving, removing. A mark in the folder
 * says what was being done with it, and a list in the application's data says where such folders are. After a crash, one
 * rule settles them all: a marked folder that a server has stays, and loses its mark; one that nobody has goes.
 */

type FolderWork = 'creation' | 'copy' | 'move' | 'removal';

interface WorkMark {
  readonly work: FolderWork;
  /** Where the folder stood before it was moved as a whole. It goes back there, and is never deleted. */
  readonly from?: string;
  /** The mark itself was cut short, and may have been about any work. */
  readonly isTorn?: true;
}

const MARK = '.vezorivarive-work.json';

/** What is being done with a folder, or was when it was cut short. A mark that was not finished says "creation". */
export async function workOn(folder: string): Promise<WorkMark | undefined> {
  const path = join(folder, MARK);
  if (!(await lstat(path).catch(() => undefined))?.isFile()) return undefined;
  try {
    const { work, from } = JSON.parse(await readFile(path, 'utf8'));
    return { work, from: typeof from === 'string' ? from : undefined };
  } catch {
    return { work: 'creation', isTorn: true };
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

/** Makes way for a folder that comes back to its place. What was put there meanwhile stays beside it. */
async function setAside(folder: string): Promise<void> {
  const aside = `${folder}-found-${Date.now()}`;
  await rename(folder, aside);
  await rmdir(aside).catch(() =>
    console.warn(`[Files] ${folder} had been made anew meanwhile. What was in it is now in ${aside}`),
  );
}

const unmark = (folder: string): Promise<void> => rm(join(folder, MARK), { force: true });

/** One text for each folder. Windows may write a prefix before a path that changes nothing about it. */
export function normalizeDir(path: string, platform: NodeJS.Platform = process.platform): string {
  if (platform !== 'win32') return posix.resolve(path.trim());
  return win32.resolve(path.trim().replace(/^\\\\\?\\(UNC\\)?/i, (_, share) => (share ? '\\\\' : '')));
}

const isSameDir = (path: string, other: string): boolean => {
  const [one, two] = [normalizeDir(path), normalizeDir(other)];
  return process.platform === 'win32' ? one.toLowerCase() === two.toLowerCase() : one === two;
};

/** Deletes a folder. Its mark goes last: whatever interrupts this, the rest can still be told from a folder in use. */
export async function removeFolder(folder: string): Promise<void> {
  const found = await lstat(folder).catch((error) => {
    if (codeOf(error) !== 'ENOENT') throw error;
  });
  if (!found) return;
  if (!found.isDirectory()) return rm(folder); // a link; what it leads to is not ours
  await makeWritable(folder);
  for (const name of await readdir(folder)) if (name !== MARK) await removeTree(join(folder, name));
  await unmark(folder);
  await removeTree(folder);
}

/** What settling the folders needs to know of the application. */
interface SettleOptions {
  /** All folders that servers have, for their worlds and for their backups. */
  readonly owned: readonly string[];
  /** Ends what still works in a folder that is about to be deleted or to make way. */
  readonly endWorkers: (folder: string) => Promise<void>;
}

type Folders = readonly string[];

export class FolderJournal {
  readonly #list: JsonFile<Folders>;

  constructor(path: string) {
    this.#list = new JsonFile<Folders>(path, {
      parse: (read) => (Array.isArray(read) ? read.filter((entry) => typeof entry === 'string') : undefined),
      initial: () => [],
      space: 2,
    });
  }

  /** The folders that work was begun on. */
  folders(): Promise<Folders> {
    return this.#list.read();
  }

  async has(folder: string): Promise<boolean> {
    return (await this.folders()).some((entry) => isSameDir(entry, folder));
  }

  /** Makes a folder for something that is yet to be whole. It must not exist, or be empty. */
  async begin(folder: string, work: FolderWork): Promise<void> {
    await this.#add(folder).catch((error) => {
      // A move may be what makes room. Cut short, it leaves a folder that nobody clears, and the source whole.
      if (work !== 'move' || !isDiskFull(error)) namingFullDrive(dirname(this.#list.path))(error);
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

  /** Says that a folder is about to go, before the last server lets go of it. A full disk must not forbid that. */
  async giveUp(folder: string): Promise<void> {
    try {
      if (!(await lstat(folder)).isDirectory()) return;
      await this.#add(folder);
      await mark(folder, { work: 'removal' });
    } catch (error) {
      console.warn(`[Files] ${folder} is removed without a mark:`, messageOf(error));
    }
  }

  /** Moves a folder on its disk; `finish` it when its new place is known. */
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

  /** Takes back `rename`. */
  async renameBack(from: string, to: string): Promise<void> {
    await rename(to, from);
    await this.finish(from);
    await this.forget(to);
  }

  /** The folder is whole, and somebody's. */
  async finish(folder: string): Promise<void> {
    await unmark(folder);
    await this.forget(folder);
  }

  /** Deletes a folder that was begun or given up, and nothing that does not say so itself. */
  async discard(folder: string): Promise<void> {
    if (await workOn(folder)) await removeFolder(folder);
    else await rmdir(folder).catch(() => {}); // cut short before it was marked, or somebody else's by now
    await this.forget(folder);
  }

  /** Folders of new servers that now stand in the list are finished. */
  async finishCreations(owned: Folders): Promise<void> {
    for (const folder of await this.folders()) {
      if (!owned.some((other) => isSameDir(other, folder))) continue;
      const found = await inAnsweringFolder(folder, () => workOn(folder));
      if (!found || found.work === 'creation') await this.finish(folder);
    }
  }

  /** Settles what was cut short when the application ended. One folder that fails or does not answer stops no other. */
  async settle({ owned, endWorkers }: SettleOptions): Promise<void> {
    const folders = await this.folders();
    if (folders.length === 0) return;
    const places = await Promise.all(owned.map(placeInTime));
    const settled = folders.map(async (folder) => {
      try {
        await inAnsweringFolder(folder, () => exists(folder));
        await this.#settle(folder, places, endWorkers);
      } catch (error) {
        console.error(`[Files] ${folder} is settled at the next start:`, messageOf(error));
      }
    });
    await Promise.all(settled);
  }

  async #settle(folder: string, owned: Folders, endWorkers: SettleOptions['endWorkers']): Promise<void> {
    const found = await workOn(folder);
    const place = await placeOf(folder);
    const hasOwner = (path: string) => owned.includes(path);
    if (found?.from !== undefined) {
      const { from } = found;
      if (hasOwner(place) || !hasOwner(await placeOf(from))) return this.finish(folder);
      if (await isThere(from)) {
        await endWorkers(from);
        await setAside(from);
      }
      return this.renameBack(from, folder);
    }
    if (hasOwner(place)) return this.finish(folder);
    if (!(await exists(dirname(folder)))) return; // on a drive that is away
    if (owned.some((other) => isWithin(other, place))) return this.forget(folder); // servers have moved in
    if (found) await endWorkers(folder);
    await this.discard(folder);
  }

  async #add(...folders: Folders): Promise<void> {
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

  /** Writes the list only when folders come or go. */
  async #change(change: (list: Folders) => Folders): Promise<void> {
    const list = await this.#list.read();
    if (change(list).length !== list.length) await this.#list.update(change);
  }
}
