import { constants, type Dirent } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { throwIfAborted } from '../cancellation';
import { seconds } from '../durable';
import { codeOf } from '../errors';
import { isWithin, makeFolder } from '../places';
import { unlessReplacing } from '../safe-file';
import { chmod, copyFile, mkdir, readdir, readlink, realpath, rm, stat, symlink, utimes } from './disk';
import { flushTree } from './flush';
import { Lanes } from './lanes';

export interface CopyOptions {
  readonly signal?: AbortSignal;
  /** Names that are left out, wherever they lie. */
  readonly without?: readonly string[];
  /**
   * What becomes of links to something outside of the folder. They are left out unless the folder is the user's own:
   * whoever made a downloaded world could bring any file of the user into the copy. "follow" copies what they lead to,
   * for a copy that shares nothing with its source; "keep" makes links to the same places.
   */
  readonly outerLinks?: 'leave out' | 'follow' | 'keep';
  /** The target was made for this copy. Otherwise a folder that is there keeps its own rights and times. */
  readonly isBegun?: boolean;
  /** Every file is on the disk in the end, for when the source is deleted next. */
  readonly isDurable?: boolean;
  /** Its owner may write everywhere in the copy, also when the source is write-protected, as on a disc. */
  readonly isWritable?: boolean;
}

/**
 * Copies what a folder holds into another one, over the files there, with its rights and times. Links within the folder
 * become links within the copy, and one that leads nowhere stays such a link.
 */
export async function copyTree(source: string, target: string, options: CopyOptions = {}): Promise<void> {
  const root = await realpath(source);
  await makeFolder(dirname(target));
  await new TreeCopy(root, options).run(target);
  if (options.isDurable) await flushTree(target);
}

class TreeCopy {
  readonly #files = new Lanes();
  /** What is left to do to the new folders once all is in them. */
  readonly #finishes: (() => Promise<void>)[] = [];

  constructor(
    private readonly root: string,
    private readonly options: CopyOptions,
  ) {}

  async run(target: string): Promise<void> {
    await this.#folder(this.root, target, [this.root]).finally(() => this.#files.end());
    for (const finish of this.#finishes.reverse()) await finish();
  }

  /** `trail` are the places that links have led to on the way here. */
  async #folder(from: string, to: string, trail: readonly string[]): Promise<void> {
    const { mode, atimeMs, mtimeMs } = await stat(from);
    const isNew = await mkdir(to, { mode: 0o700 }).then(
      () => true,
      async (error) => {
        if (codeOf(error) !== 'EEXIST' || !(await stat(to)).isDirectory()) throw error;
        return from === this.root && this.options.isBegun === true;
      },
    );
    if (isNew) {
      this.#finishes.push(async () => {
        await chmod(to, (mode & 0o7777) | (this.options.isWritable ? 0o700 : 0));
        await utimes(to, seconds(atimeMs), seconds(mtimeMs));
      });
    }
    for (const entry of await readdir(from)) {
      throwIfAborted(this.options.signal);
      if (this.options.without?.includes(entry.name)) continue;
      const path = join(to, entry.name);
      if (!isNew && !entry.isDirectory()) await rm(path, { force: true });
      await this.#entry(entry, join(from, entry.name), path, trail);
    }
  }

  /** Sockets and the like are nothing without the program that made them. */
  async #entry(entry: Dirent, from: string, to: string, trail: readonly string[]): Promise<void> {
    if (entry.isSymbolicLink()) await this.#link(from, to, trail);
    else if (entry.isDirectory()) await this.#folder(from, to, trail);
    else if (entry.isFile()) await this.#copy(from, to);
  }

  async #link(from: string, to: string, trail: readonly string[]): Promise<void> {
    const { outerLinks = 'leave out' } = this.options;
    const text = await readlink(from);
    const found = await realpath(from).catch(() => undefined);
    const place = found ?? resolve(dirname(from), text);
    if (isWithin(place, this.root) && isWithin(from, this.root)) {
      return symlink(relative(dirname(from), place) || '.', to, 'junction');
    }
    if (outerLinks === 'leave out') {
      console.warn(`[Files] ${from} leads out of its folder and is not copied`);
      return;
    }
    if (outerLinks === 'keep' || !found) return symlink(isAbsolute(text) ? text : place, to, 'junction');
    if (trail.some((above) => isWithin(above, place))) return; // round in a circle
    const kind = await stat(place);
    if (kind.isDirectory()) await this.#folder(place, to, [...trail, place]);
    else if (kind.isFile()) await this.#copy(place, to);
  }

  #copy(from: string, to: string): Promise<void> {
    const isWritable = this.options.isWritable === true;
    return this.#files.begin(() => this.#file(from, to).catch(unlessReplacing(from)), {
      kind: 'copy',
      from,
      to,
      isWritable,
    });
  }

  /** Takes neither time nor space where the disk can do that. */
  async #file(from: string, to: string): Promise<void> {
    await copyFile(from, to, constants.COPYFILE_FICLONE);
    const { mode, atimeMs, mtimeMs } = await stat(from);
    if (this.options.isWritable) await chmod(to, (mode & 0o777) | 0o600);
    await utimes(to, seconds(atimeMs), seconds(mtimeMs));
  }
}
