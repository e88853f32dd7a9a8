import { constants } from 'node:fs';
import { mkdir, readdir, readFile, readlink, realpath, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { throwIfAborted } from '../cancellation';
import { flushFolder } from '../durable';
import { codeOf, messageOf } from '../errors';
import { FailureError, knownFailureOf } from '../failure';
import { isRunning, ownMark, type ProcessMark } from '../process-mark';
import { isAlive } from '../processes';
import { renameWhenFree, replaceFile } from '../safe-file';
import { access, lstat } from './disk';
import { removeTree } from './remove';
import { copyFolderPermissions, hardLink, isThere, mirrorFolder, type PathFilter, walkTree } from './tree';

const STATES = ['filling', 'exchanging', 'in place', 'done'] as const;

/** A file beside a folder that is being replaced, so that an interrupted exchange can be finished. */
interface Note extends ProcessMark {
  /** The name of the folder, since several folders may be in the same place. */
  readonly folder: string;
  /**
   * "filling": the folder is unchanged. "exchanging": the old or the new folder is in place, or neither for a moment.
   * "in place": the folder is being changed entry by entry, or changed back when there is no swap folder. "done": the
   * folder is complete, and only temporary files remain to be deleted.
   */
  readonly state: (typeof STATES)[number];
  /** Paths that stay unchanged, besides those that the caller always keeps. */
  readonly kept: readonly string[];
}

/** The name of a note, or of the temporary file to which a process writes a note. */
const NOTE = /^vezorivarive-restore-swap-(\d+)\.json(?:\.(\d+)-\w+\.tmp)?$/;

/** Virus scanners release a folder soon. A program that keeps it open for several seconds will not. */
const renameWithBackoff = (source: string, destination: string) =>
  renameWhenFree(source, destination, [120, 240, 480, 700, 700, 700]);

/** The current step of an exchange, for the log of a restore. */
export type ExchangePhase =
  | 'mkdir_swap'
  | 'extract_zip'
  | 'merge_protected'
  | 'rename_live_to_old'
  | 'rename_swap_to_live'
  | 'inplace_restore'
  | 'rm_old_server_dir';

/** A hard link is impossible across disks, on some file systems, and for other users' files. */
const NO_HARD_LINK = new Set([
  'EXDEV',
  'EPERM',
  'EMLINK',
  'ENOTSUP',
  'EOPNOTSUPP',
  'ENOSYS',
  'EISDIR',
  'EINVAL',
]);

interface ExchangeOptions {
  /** Selects the paths that stay unchanged. */
  readonly isKept?: PathFilter;
  readonly enter?: (phase: ExchangePhase) => void;
  /** Cancels only until the new content is complete. Once the exchange has begun, it is finished. */
  readonly signal?: AbortSignal;
}

/**
 * Replaces a folder, which may not exist yet. After any interruption, even a power cut, the folder is either the old
 * or the new one, at the latest after `endInterruptedExchanges`.
 */
class FolderExchange {
  /** The folder with the new content. */
  readonly swap: string;
  readonly old: string;
  /** The place of new content that could not be exchanged, before it is deleted. */
  readonly #dropped: string;
  readonly #note: string;
  #state: Note['state'] = 'filling';
  /** Nothing remains to be finished or undone. */
  #isSettled = true;

  constructor(
    private readonly live: string,
    id: string | number,
    public kept: readonly string[],
    private readonly options: ExchangeOptions,
  ) {
    this.swap = join(dirname(live), `vezorivarive-restore-swap-${id}`);
    this.old = join(dirname(live), `old-server-${id}`);
    this.#dropped = `${this.swap}-dropped`;
    this.#note = `${this.swap}.json`;
  }

  async begin(): Promise<void> {
    this.#enter('mkdir_swap');
    await this.#write('filling');
    await mkdir(this.swap, { mode: 0o700 }); // keeps private files private while they are copied
  }

  /** Throws when the folder contains a folder of another user, whose files cannot be deleted. */
  async checkIsRemovable(): Promise<void> {
    const user = process.getuid?.();
    if (user === undefined || !(await isThere(this.live))) return;
    for await (const { name, kind, isChosen } of walkTree(this.live, this.#isKept)) {
      if (kind !== 'folder' || isChosen) continue;
      const folder = join(this.live, name);
      const isOpen = await access(folder, constants.W_OK | constants.X_OK).then(
        () => true,
        () => false,
      );
      if (isOpen || (await lstat(folder)).uid === user) continue;
      const isEmpty = (await readdir(folder).catch(() => ['unknown'])).length === 0;
      if (!isEmpty) throw new FailureError('folderOfOtherUser', { folder });
    }
  }

  /** Replaces the folder. The old content is kept until `cleanUp`. */
  async complete(): Promise<void> {
    if ((await this.#addKeptFiles()) && (await this.#exchange())) return;
    this.#enter('inplace_restore');
    await this.#checkIsWritable();
    await this.#write('filling');
    await mkdir(this.old);
    for await (const entry of walkTree(this.live, this.#isKept)) {
      if (!entry.isChosen) await hardLink(entry, this.live, this.old, { mayCopy: true });
    }
    await this.#write('in place');
    await this.#changeInPlace();
  }

  /** A read-only folder could be neither changed nor changed back. */
  async #checkIsWritable(): Promise<void> {
    await access(this.live, constants.W_OK | constants.X_OK).catch((error) => {
      throw knownFailureOf(error) ? error : new FailureError('folderNotWritable', { folder: this.live });
    });
  }

  /** Finishes an exchange of an earlier process. */
  async settle(state: Note['state']): Promise<void> {
    const [isOldThere, isSwapThere] = [await isThere(this.old), await isThere(this.swap)];
    if (state === 'exchanging' && isOldThere && isSwapThere) await this.#putBack();
    if (state === 'in place') await (isSwapThere ? this.#changeInPlace() : this.#changeBack());
  }

  /** Puts the old folder back, also after a complete exchange. */
  async undo(state = this.#state): Promise<void> {
    if (state === 'exchanging' && (await isThere(this.old))) {
      this.#isSettled = false;
      if (!(await isThere(this.swap))) await renameWithBackoff(this.live, this.swap);
      await this.#putBack();
    }
    if (state === 'in place') await this.#changeBack();
  }

  /** Removes all temporary files. */
  async cleanUp(): Promise<void> {
    if (!this.#isSettled) return;
    this.#enter('rm_old_server_dir');
    try {
      await this.#markAsDone(); // an incomplete old folder must never be put back
      for (const folder of [this.old, this.swap, this.#dropped]) {
        await removeTree(folder);
      }
      await rm(this.#note, { force: true });
    } catch (error) {
      console.warn('[Files] rm_old_server incomplete (disk layout is still valid)', messageOf(error));
    }
  }

  readonly #isKept = (path: string): boolean =>
    this.options.isKept?.(path) === true || this.kept.includes(path);

  #enter(phase: ExchangePhase): void {
    this.options.enter?.(phase);
  }

  async #write(state: Note['state']): Promise<void> {
    const note: Note = { folder: basename(this.live), ...(await ownMark()), state, kept: this.kept };
    await replaceFile(this.#note, JSON.stringify(note));
    this.#state = state;
  }

  /** Adds the kept files to the new content. Returns false when the old folder cannot be replaced as a whole. */
  async #addKeptFiles(): Promise<boolean> {
    this.#enter('merge_protected');
    if (!(await isThere(this.live))) return true;
    const { dev } = await lstat(this.live);
    for await (const entry of walkTree(this.live, this.#isKept)) {
      // Replacing the old folder would delete the files of a drive that is mounted in it.
      if (entry.kind === 'folder' && (await lstat(join(this.live, entry.name))).dev !== dev) return false;
      if (!entry.isChosen) continue;
      try {
        await hardLink(entry, this.live, this.swap);
      } catch (error) {
        if (NO_HARD_LINK.has(codeOf(error) ?? '')) return false;
        throw error;
      }
    }
    await copyFolderPermissions(this.swap, this.live);
    return true;
  }

  /** Returns false when another program keeps one of the folders in use. */
  async #exchange(): Promise<boolean> {
    await this.#write('exchanging');
    const wasThere = await isThere(this.live);
    this.#enter('rename_live_to_old');
    try {
      if (wasThere) await renameWithBackoff(this.live, this.old);
    } catch {
      return false;
    }
    this.#isSettled = false;
    this.#enter('rename_swap_to_live');
    try {
      await renameWithBackoff(this.swap, this.live);
    } catch (error) {
      if (!wasThere) {
        this.#isSettled = true;
        throw error;
      }
      await this.#putBack();
      return false;
    }
    await flushFolder(dirname(this.live));
    this.#isSettled = true;
    return true;
  }

  async #putBack(): Promise<void> {
    this.#isSettled = false;
    if (await isThere(this.live)) {
      const aside = `${this.old}-found`;
      await renameWithBackoff(this.live, aside);
      console.error('[Files] A new folder was created meanwhile and renamed to', aside);
    }
    try {
      await renameWithBackoff(this.old, this.live);
    } catch (error) {
      const { old, live } = this;
      console.error('[Files] rollback after failed swap rename also failed', { old, live });
      throw new Error(
        `The server folder is now ${old}, until its service starts again and puts it back: ${messageOf(error)}`,
      );
    }
    await flushFolder(dirname(this.live));
    this.#isSettled = true;
  }

  async #changeInPlace(): Promise<void> {
    this.#isSettled = false;
    try {
      await mirrorFolder(this.live, this.swap, this.#isKept, { linkedFolder: this.old });
      this.#isSettled = true;
    } catch (error) {
      // From here on, the exchange can only be undone, also by a later process.
      await renameWithBackoff(this.swap, this.#dropped).catch(() => rm(this.#note, { force: true }));
      await this.#changeBack(error);
      throw error;
    }
  }

  async #changeBack(reason?: unknown): Promise<void> {
    this.#isSettled = false;
    try {
      await mirrorFolder(this.live, this.old, this.#isKept, { continueOnError: true });
    } catch (error) {
      await rm(this.#note, { force: true }); // a later process must not undo the user's new changes
      throw new Error(
        `The server folder is only partly restored: ${messageOf(reason ?? error)}. ` +
          `Its old content is in ${this.old}, that of the backup in ${this.#dropped}`,
      );
    }
    await this.#markAsDone();
    this.#isSettled = true;
  }

  /** The exchange must not be repeated or undone later, even if temporary files remain for ever. */
  async #markAsDone(): Promise<void> {
    await this.#write('done').catch(() => rm(this.#note, { force: true }));
  }
}

export interface NewContent {
  readonly folder: string;
  /** Writes the new content into another folder. It may add paths of the old folder to `keep`. */
  readonly fill: (folder: string, keep: (paths: readonly string[]) => void) => Promise<void>;
  /** Replaces the general `isKept` for this folder. */
  readonly isKept?: PathFilter;
}

/**
 * Replaces the contents of several folders. None is changed before all new contents are complete. After a failure the
 * old contents are in place.
 */
export async function exchangeFolders(
  contents: readonly NewContent[],
  options: ExchangeOptions = {},
): Promise<void> {
  const exchanges: FolderExchange[] = [];
  try {
    for (const { folder, fill, isKept = options.isKept } of contents) {
      const id = Date.now() + exchanges.length; // different ids, because the folders may be in the same place
      const exchange = new FolderExchange(await realFolderPath(folder), id, [], { ...options, isKept });
      exchanges.push(exchange);
      await exchange.begin();
      options.enter?.('extract_zip');
      await fill(exchange.swap, (paths) => {
        exchange.kept = paths;
      });
    }
    throwIfAborted(options.signal);
    for (const exchange of exchanges) await exchange.checkIsRemovable();
    await completeAll(exchanges);
  } finally {
    for (const exchange of exchanges) await exchange.cleanUp();
  }
}

/** When one folder cannot be replaced, the others get their old content back. */
async function completeAll(exchanges: readonly FolderExchange[]): Promise<void> {
  const complete: FolderExchange[] = [];
  try {
    for (const exchange of exchanges) {
      await exchange.complete();
      complete.push(exchange);
    }
  } catch (error) {
    for (const exchange of complete) {
      await exchange
        .undo()
        .catch((reason) => console.error('[Files] A folder could not be put back:', messageOf(reason)));
    }
    throw error;
  }
}

/** Reads a note. Returns undefined for a damaged one, which must not block the others. */
async function readNote(path: string): Promise<Note | undefined> {
  try {
    const { folder, pid, port, state, kept } = JSON.parse(await readFile(path, 'utf8'));
    if (typeof folder === 'string' && STATES.includes(state) && Array.isArray(kept)) {
      return { folder, pid, port, state, kept };
    }
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return undefined; // its exchange has just ended
    if (!(error instanceof SyntaxError)) throw error;
  }
  console.warn(`[Files] ${path} is damaged, so its interrupted exchange is not finished`);
  return undefined;
}

async function notesIn(place: string): Promise<readonly (Note & { readonly id: number })[]> {
  const notes = await Promise.all(
    (await readdir(place)).map(async (name) => {
      const [, id, writer] = NOTE.exec(name) ?? [];
      const note = id && !writer ? await readNote(join(place, name)) : undefined;
      return note ? [{ ...note, id: Number(id) }] : [];
    }),
  );
  return notes.flat();
}

/** The folders in this place with a running or interrupted exchange. */
export const interruptedIn = async (place: string): Promise<readonly string[]> =>
  (await notesIn(place)).map(({ folder }) => join(place, folder));

/** Whether a folder is being exchanged, or has an interrupted exchange. */
export async function isInterrupted(folder: string): Promise<boolean> {
  const live = await realFolderPath(folder);
  return (await interruptedIn(dirname(live))).includes(live);
}

/** Whether another process will still change the folder. Deleting the old content does not count. */
export async function isBeingExchanged(folder: string): Promise<boolean> {
  const live = await realFolderPath(folder);
  const place = dirname(live);
  for (const { folder: name, id, state, ...writer } of await notesIn(place)) {
    if (name !== basename(live) || state === 'done' || !(await isStillWorking(writer, id))) continue;
    const isReplaced =
      state === 'exchanging' && !(await isThere(join(place, `vezorivarive-restore-swap-${id}`)));
    if (!isReplaced) return true;
  }
  return false;
}

interface SettleOptions extends ExchangeOptions {
  /** Also undoes complete exchanges, because another folder of the same exchange was not replaced. */
  readonly isUndone?: boolean;
}

/**
 * Finishes or undoes exchanges of ended processes. Without `isKept`, folders that are changed entry by entry are left
 * to their control service.
 */
export async function endInterruptedExchanges(folder: string, options: SettleOptions = {}): Promise<void> {
  const live = await realFolderPath(folder);
  if (!(await isThere(dirname(live)))) return;
  for (const name of await readdir(dirname(live))) {
    const [, id, writer] = NOTE.exec(name) ?? [];
    if (!id) continue;
    const path = join(dirname(live), name);
    if (writer) {
      if (!isAlive(Number(writer))) await rm(path, { force: true }); // an unfinished note
      continue;
    }
    const note = await readNote(path);
    if (note?.folder !== basename(live)) continue;
    if ((await isStillWorking(note, Number(id))) && (await isThere(live))) continue;
    if (note.state === 'in place' && !options.isKept) continue;
    const exchange = new FolderExchange(live, id, note.kept, options);
    await (options.isUndone ? exchange.undo(note.state) : exchange.settle(note.state));
    await exchange.cleanUp();
  }
}

/** Whether another process still works on its exchange. Notes of earlier versions tell only its process id. */
const isStillWorking = async (writer: ProcessMark, begunAt: number): Promise<boolean> =>
  writer.pid !== process.pid &&
  (writer.port !== undefined || begunAt > Date.now() - uptime() * 1000) &&
  (await isRunning(writer));

/** The real path of the folder, even if the folder or its drive is missing at the moment. */
export async function realFolderPath(folder: string): Promise<string> {
  try {
    return await realpath(folder);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
    const target = await readlink(folder).catch(() => undefined);
    if (target !== undefined) return realFolderPath(resolve(dirname(folder), target));
    return join(await realFolderPath(dirname(folder)), basename(folder));
  }
}
