import { constants } from 'node:fs';
import { mkdir, readdir, readFile, readlink, realpath, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { throwIfAborted } from '../cancellation';
import { flushFolder } from '../durable';
import { codeOf, messageOf } from '../errors';
import { FailureError } from '../failure';
import { isAlive } from '../processes';
import { renameWhenFree, replaceFile } from '../safe-file';
import { access, lstat } from './disk';
import { removeTree } from './remove';
import { type Choice, isThere, makeAlike, share, takeFolderRights, walkTree } from './tree';

const STATES = ['filling', 'exchanging', 'in place', 'done'] as const;

/** What stands beside a folder while it gets new content, for whoever finds that unfinished. */
interface Note {
  /** The name of the folder; others may lie beside it. */
  readonly folder: string;
  readonly pid: number;
  /**
   * "filling": the folder is as it was. "exchanging": it is the old one or the new one, or for a moment neither.
   * "in place": it is being changed entry by entry, or back when there is no swap folder. "done": it is whole.
   */
  readonly state: (typeof STATES)[number];
  /** Paths that stay as they are, besides those that the caller always leaves alone. */
  readonly kept: readonly string[];
}

const NOTE = /^vezorivarive-restore-swap-(\d+)\.json(?:\.(\d+)-\w+\.tmp)?$/;

/** Virus scanners let go of a folder soon. Who does not do so within some seconds will not. */
const renameWithBackoff = (source: string, destination: string) =>
  renameWhenFree(source, destination, [120, 240, 480, 700, 700, 700]);

/** The step that an exchange is in, as the log of a restore tells it. */
export type ExchangePhase =
  | 'mkdir_swap'
  | 'extract_zip'
  | 'merge_protected'
  | 'rename_live_to_old'
  | 'rename_swap_to_live'
  | 'inplace_restore'
  | 'rm_old_server_dir';

/** A file cannot have two places: across disks, on some kinds of them, or when it is somebody else's. */
const CANNOT_SHARE = new Set([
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
  /** Chooses what stays as it is in the folder. */
  readonly isKept?: Choice;
  readonly enter?: (phase: ExchangePhase) => void;
  /** Counts until the new content is whole. What has begun to take its place goes on to the end. */
  readonly signal?: AbortSignal;
}

/**
 * Puts new content in the place of a folder, which may not be there yet. Whatever breaks off on the way, and be it the
 * machine, the folder is the old one or the new one, at the latest when `endInterruptedExchanges` has run.
 */
class FolderExchange {
  /** Holds the new content. */
  readonly swap: string;
  readonly old: string;
  /** What becomes of the new content when it cannot be put in its place. */
  readonly #dropped: string;
  readonly #note: string;
  /** The folder is whole, and nothing else is needed any more. */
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
    await mkdir(this.swap, { mode: 0o700 }); // what is private in the folder is so on its way too
  }

  /** Fails when the folder holds one of another user, out of which nothing can be deleted. */
  async checkCanGo(): Promise<void> {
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

  async complete(): Promise<void> {
    if ((await this.#bringKept()) && (await this.#exchange())) return;
    this.#enter('inplace_restore');
    await this.#write('filling');
    await mkdir(this.old);
    for await (const entry of walkTree(this.live, this.#isKept)) {
      if (!entry.isChosen) await share(entry, this.live, this.old, { mayCopy: true });
    }
    await this.#write('in place');
    await this.#changeInPlace();
  }

  /** Ends what another service began. */
  async settle(state: Note['state']): Promise<void> {
    const [isOldThere, isSwapThere] = [await isThere(this.old), await isThere(this.swap)];
    if (state === 'exchanging' && isOldThere && isSwapThere) await this.#putBack();
    if (state === 'in place') await (isSwapThere ? this.#changeInPlace() : this.#changeBack());
  }

  /** Removes all but the folder itself. */
  async cleanUp(): Promise<void> {
    if (!this.#isSettled) return;
    this.#enter('rm_old_server_dir');
    try {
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
    const note: Note = { folder: basename(this.live), pid: process.pid, state, kept: this.kept };
    await replaceFile(this.#note, JSON.stringify(note));
  }

  /** Brings along what is kept. Answers false when the old folder cannot be given up as a whole. */
  async #bringKept(): Promise<boolean> {
    this.#enter('merge_protected');
    if (!(await isThere(this.live))) return true;
    const { dev } = await lstat(this.live);
    for await (const entry of walkTree(this.live, this.#isKept)) {
      // What is mounted somewhere in the old folder would be deleted with it.
      if (entry.kind === 'folder' && (await lstat(join(this.live, entry.name))).dev !== dev) return false;
      if (!entry.isChosen) continue;
      try {
        await share(entry, this.live, this.swap);
      } catch (error) {
        if (CANNOT_SHARE.has(codeOf(error) ?? '')) return false;
        throw error;
      }
    }
    await takeFolderRights(this.swap, this.live);
    return true;
  }

  /** Answers false when the system does not let the folders go. */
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
      const found = `${this.old}-found`;
      await renameWithBackoff(this.live, found);
      console.error('[Files] A new folder had been made meanwhile. It is now', found);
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
      await makeAlike(this.live, this.swap, this.#isKept, { witness: this.old });
      await this.#settleInPlace();
    } catch (error) {
      // From now on there is only the way back, also for a later service.
      await renameWithBackoff(this.swap, this.#dropped).catch(() => rm(this.#note, { force: true }));
      await this.#changeBack(error);
      throw error;
    }
  }

  async #changeBack(reason?: unknown): Promise<void> {
    this.#isSettled = false;
    try {
      await makeAlike(this.live, this.old, this.#isKept, { thorough: true });
    } catch (error) {
      await rm(this.#note, { force: true }); // no later service may touch what the user makes of it
      throw new Error(
        `The server folder is only partly restored: ${messageOf(reason ?? error)}. ` +
          `Its old content is in ${this.old}, that of the backup in ${this.#dropped}`,
      );
    }
    await this.#settleInPlace();
  }

  /** The folder is whole. Nobody must begin again later, and be it that leftovers stay for ever. */
  async #settleInPlace(): Promise<void> {
    await this.#write('done').catch(() => rm(this.#note, { force: true }));
    this.#isSettled = true;
  }
}

export interface NewContent {
  readonly folder: string;
  /** Puts the new content into another folder, and may name paths of the old one that are to `keep`. */
  readonly fill: (folder: string, keep: (paths: readonly string[]) => void) => Promise<void>;
  /** Chooses what stays in this folder, in place of what is said for all. */
  readonly isKept?: Choice;
}

/**
 * Gives folders new content. None is touched before the new content of all is whole; after a failure until then, they are
 * as they were.
 */
export async function exchangeFolders(
  contents: readonly NewContent[],
  options: ExchangeOptions = {},
): Promise<void> {
  const exchanges: FolderExchange[] = [];
  try {
    for (const { folder, fill, isKept = options.isKept } of contents) {
      const id = Date.now() + exchanges.length; // they may lie beside each other
      const exchange = new FolderExchange(await whereItLies(folder), id, [], { ...options, isKept });
      exchanges.push(exchange);
      await exchange.begin();
      options.enter?.('extract_zip');
      await fill(exchange.swap, (paths) => {
        exchange.kept = paths;
      });
    }
    throwIfAborted(options.signal);
    for (const exchange of exchanges) await exchange.checkCanGo();
    for (const exchange of exchanges) await exchange.complete();
  } finally {
    for (const exchange of exchanges) await exchange.cleanUp();
  }
}

/** Reads a note. Nothing for one that was damaged: it must not stand in the way of others. */
async function readNote(path: string): Promise<Note | undefined> {
  try {
    const { folder, pid, state, kept } = JSON.parse(await readFile(path, 'utf8'));
    if (typeof folder === 'string' && STATES.includes(state) && Array.isArray(kept)) {
      return { folder, pid, state, kept };
    }
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
  }
  console.warn(`[Files] ${path} says nothing, and what lies beside it stays`);
  return undefined;
}

/** The folders in a place whose exchange is under way, or was cut short. */
export async function interruptedIn(place: string): Promise<readonly string[]> {
  const notes = (await readdir(place)).filter(
    (name) => NOTE.exec(name)?.[2] === undefined && NOTE.test(name),
  );
  const found = await Promise.all(notes.map((name) => readNote(join(place, name))));
  return found.flatMap((note) => (note ? join(place, note.folder) : []));
}

/** Whether a folder is being exchanged, or was when that was cut short. */
export async function isInterrupted(folder: string): Promise<boolean> {
  const live = await whereItLies(folder);
  return (await interruptedIn(dirname(live))).includes(live);
}

/**
 * Finishes or undoes what others were doing with a folder when they ended. Whoever cannot tell what stays as it is in the
 * folder leaves one that is changed entry by entry to its control service.
 */
export async function endInterruptedExchanges(folder: string, options: ExchangeOptions = {}): Promise<void> {
  if (!(await isThere(dirname(folder)))) return;
  const live = await whereItLies(folder);
  for (const name of await readdir(dirname(live))) {
    const [, id, writer] = NOTE.exec(name) ?? [];
    if (!id) continue;
    const path = join(dirname(live), name);
    if (writer) {
      if (!isAlive(Number(writer))) await rm(path, { force: true }); // a note that was not finished
      continue;
    }
    const note = await readNote(path);
    if (note?.folder !== basename(live) || (isAtWork(note.pid, Number(id)) && (await isThere(live))))
      continue;
    if (note.state === 'in place' && !options.isKept) continue;
    const exchange = new FolderExchange(live, id, note.kept, options);
    await exchange.settle(note.state);
    await exchange.cleanUp();
  }
}

/** Whether another process is still busy with it. After the machine was started anew, its number is somebody else's. */
const isAtWork = (pid: number, begunAt: number) =>
  pid !== process.pid && isAlive(pid) && begunAt > Date.now() - uptime() * 1000;

/** The folder itself, which a link may lead to, and which may be gone for the moment. */
async function whereItLies(folder: string): Promise<string> {
  try {
    return await realpath(folder);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
    const target = await readlink(folder).catch(() => undefined);
    if (target !== undefined) return whereItLies(resolve(dirname(folder), target));
    return join(await realpath(dirname(folder)), basename(folder));
  }
}
