import { constants, type Dirent } from 'node:fs';
import { dirname, isAbsolute, join, relative, resolve } from 'node:path';
import { abortableSleep, throwIfAborted } from '../cancellation';
import { seconds } from '../durable';
import { codeOf } from '../errors';
import { isWithin, makeFolder } from '../paths';
import { whenFree } from '../safe-file';
import {
  chmod,
  copyFile,
  lstatExactly,
  mkdir,
  readdir,
  readlink,
  realpath,
  rm,
  stat,
  symlink,
  utimes,
} from './disk';
import { flushTree } from './flush';
import { ParallelWork } from './parallel-work';
import { isThere } from './tree';

export interface CopyOptions {
  readonly signal?: AbortSignal;
  /** Names to skip in all folders. */
  readonly without?: readonly string[];
  /**
   * How to treat links to places outside the folder. By default they are skipped, because the author of a downloaded
   * world could copy any file of the user. "follow" copies their targets, for a copy that is independent of its
   * source; "keep" creates links to the same targets.
   */
  readonly outerLinks?: 'leave out' | 'follow' | 'keep';
  /** The target was created for this copy. An existing folder keeps its own permissions and times otherwise. */
  readonly isNewTarget?: boolean;
  /** All files are on the disk at the end, which is necessary before the source is deleted. */
  readonly isDurable?: boolean;
  /** Makes the copy writable, even when the source is write-protected, as on a disc. */
  readonly isWritable?: boolean;
}

/** While a program replaces a file, its name may be missing for a moment. */
const REPLACE_MS = 100;
const MAX_ATTEMPTS = 3;

/**
 * Copies the contents of a folder with permissions and times into another one, and replaces existing files. Links
 * inside the folder become links inside the copy, also broken ones. Files that other programs delete meanwhile are
 * left out.
 */
export async function copyTree(source: string, target: string, options: CopyOptions = {}): Promise<void> {
  const root = await realpath(source);
  await makeFolder(dirname(target));
  await new TreeCopy(root, options).run(target);
  if (options.isDurable) await flushTree(target);
}

async function idOf(folder: string): Promise<string | undefined> {
  const stats = await lstatExactly(folder).catch(() => undefined);
  return stats && `${stats.dev}-${stats.ino}`;
}

class TreeCopy {
  readonly #files = new ParallelWork();
  /** The ids of the copied folder and of the folders that its links lead to, by their paths. */
  readonly #sources = new Map<string, string | undefined>();
  /** Work on the new folders after their contents are copied. */
  readonly #finishes: (() => Promise<void>)[] = [];

  constructor(
    private readonly root: string,
    private readonly options: CopyOptions,
  ) {}

  async run(target: string): Promise<void> {
    await this.#folder(this.root, target, [this.root]).finally(() => this.#files.end());
    for (const finish of this.#finishes.reverse()) await finish();
  }

  /** `trail` contains the copied folder and the targets of all links on the path. */
  async #folder(from: string, to: string, trail: readonly string[]): Promise<void> {
    if (from === trail.at(-1)) this.#sources.set(from, await idOf(from));
    const contents = await this.#unlessDeleted(from, trail, () => Promise.all([stat(from), readdir(from)]));
    if (!contents) return;
    const [{ mode, atimeMs, mtimeMs }, entries] = contents;
    const isNew = await mkdir(to, { mode: 0o700 }).then(
      () => true,
      async (error) => {
        if (codeOf(error) !== 'EEXIST' || !(await stat(to)).isDirectory()) throw error;
        return from === this.root && this.options.isNewTarget === true;
      },
    );
    if (isNew) {
      this.#finishes.push(async () => {
        await chmod(to, (mode & 0o7777) | (this.options.isWritable ? 0o700 : 0));
        await utimes(to, seconds(atimeMs), seconds(mtimeMs));
      });
    }
    for (const entry of entries) {
      throwIfAborted(this.options.signal);
      if (this.options.without?.includes(entry.name)) continue;
      const path = join(to, entry.name);
      if (!isNew && !entry.isDirectory()) await rm(path, { force: true });
      await this.#entry(entry, join(from, entry.name), path, trail);
    }
  }

  /**
   * Runs work on a file or folder of a source. Returns undefined when another program has deleted it meanwhile. Throws
   * when the whole source is gone, as after its drive was disconnected.
   */
  async #unlessDeleted<Value>(
    from: string,
    trail: readonly string[],
    work: () => Promise<Value>,
  ): Promise<Value | undefined> {
    const source = trail.at(-1) ?? this.root;
    for (let attempt = 1; ; attempt++) {
      try {
        return await work();
      } catch (error) {
        if (codeOf(error) !== 'ENOENT' || attempt === MAX_ATTEMPTS) throw error;
        await abortableSleep(REPLACE_MS, this.options.signal);
        if (await isThere(from)) continue;
        const id = await idOf(source);
        if (id !== undefined && id === this.#sources.get(source)) return undefined;
      }
    }
  }

  /** Sockets and similar entries are useless without their program and are skipped. */
  async #entry(entry: Dirent, from: string, to: string, trail: readonly string[]): Promise<void> {
    if (entry.isSymbolicLink()) await this.#link(from, to, trail);
    else if (entry.isDirectory()) await this.#folder(from, to, trail);
    else if (entry.isFile()) await this.#copy(from, to, trail);
  }

  async #link(from: string, to: string, trail: readonly string[]): Promise<void> {
    const { outerLinks = 'leave out' } = this.options;
    const text = await this.#unlessDeleted(from, trail, () => readlink(from));
    if (text === undefined) return;
    const target = await realpath(from).catch(() => undefined);
    const place = target ?? resolve(dirname(from), text);
    if (isWithin(place, this.root) && isWithin(from, this.root)) {
      return symlink(relative(dirname(from), place) || '.', to, 'junction');
    }
    if (outerLinks === 'leave out') {
      console.warn(`[Files] ${from} is a link to another folder and is not copied`);
      return;
    }
    if (outerLinks === 'keep' || !target) return symlink(isAbsolute(text) ? text : place, to, 'junction');
    if (trail.some((above) => isWithin(above, place))) return; // a circle of links
    const kind = await stat(place);
    if (kind.isDirectory()) await this.#folder(place, to, [...trail, place]);
    else if (kind.isFile()) await this.#copy(place, to, [place]);
  }

  #copy(from: string, to: string, trail: readonly string[]): Promise<void> {
    const isWritable = this.options.isWritable === true;
    const copy = () => this.#unlessDeleted(from, trail, () => this.#file(from, to));
    return this.#files.begin(copy, {
      kind: 'copy',
      from,
      to,
      isWritable,
    });
  }

  /** Clones the file when the file system supports that, which takes neither time nor space. */
  async #file(from: string, to: string): Promise<void> {
    await whenFree(() => copyFile(from, to, constants.COPYFILE_FICLONE));
    const { mode, atimeMs, mtimeMs } = await stat(from);
    if (this.options.isWritable) await chmod(to, (mode & 0o777) | 0o600);
    await utimes(to, seconds(atimeMs), seconds(mtimeMs));
  }
}
