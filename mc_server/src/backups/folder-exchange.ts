import { lstat, mkdir, readdir, readFile, readlink, realpath, rm } from 'node:fs/promises';
import { uptime } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { codeOf, messageOf } from '#node/errors';
import { isAlive } from '#node/processes';
import { renameWhenFree, replaceFile } from '#node/safe-file';
import { logError, logWarn } from '../log';
import { flushFolder } from './durable';
import { isKept } from './exclusions';
import { exists, makeAlike, share, walkTree } from './folder-tree';

/** What a restore notes beside the server folder, for the service that finds it unfinished. */
interface Note {
  /** The name of the server folder; others may lie beside it. */
  readonly folder: string;
  readonly pid: number;
  /**
   * "filling": the server folder is as it was. "exchanging": it is the old one or the new one, or for a moment neither.
   * "in place": it is being changed entry by entry, or back when there is no swap folder. "done": it is whole.
   */
  readonly state: 'filling' | 'exchanging' | 'in place' | 'done';
  /** Paths that stay as they are, besides those that every restore leaves alone. */
  readonly kept: readonly string[];
}

const NOTE = /^vezorivarive-restore-swap-(\d+)\.json(?:\.(\d+)-\w+\.tmp)?$/;

/** Virus scanners let go of a folder soon. Who does not do so within some seconds will not. */
const renameWithBackoff = (source: string, destination: string) =>
  renameWhenFree(source, destination, [120, 240, 480, 700, 700, 700]);

/** The step that a restore is in, as its log tells it. */
export type RestorePhase =
  | 'init'
  | 'stop_server_for_restore'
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

/**
 * Puts a new folder in the place of a server folder. Whatever breaks off on the way, and be it the machine, the server
 * folder is the old one or the new one, at the latest when `endInterruptedExchanges` has run.
 */
class FolderExchange {
  /** Holds the new content. */
  readonly swap: string;
  readonly old: string;
  /** What becomes of the new content when it cannot be put in its place. */
  readonly #dropped: string;
  readonly #note: string;
  /** The server folder is whole, and nothing else is needed any more. */
  #isSettled = true;

  constructor(
    private readonly live: string,
    id: string | number,
    public kept: readonly string[],
    private readonly enter: (phase: RestorePhase) => void = () => {},
  ) {
    this.swap = join(dirname(live), `vezorivarive-restore-swap-${id}`);
    this.old = join(dirname(live), `old-server-${id}`);
    this.#dropped = `${this.swap}-dropped`;
    this.#note = `${this.swap}.json`;
  }

  async begin(): Promise<void> {
    this.enter('mkdir_swap');
    await this.#write('filling');
    await mkdir(this.swap);
  }

  async complete(): Promise<void> {
    if ((await this.#bringKept()) && (await this.#exchange())) return;
    this.enter('inplace_restore');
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
    const [isOldThere, isSwapThere] = [await exists(this.old), await exists(this.swap)];
    if (state === 'exchanging' && isOldThere && isSwapThere) await this.#putBack();
    if (state === 'in place') await (isSwapThere ? this.#changeInPlace() : this.#changeBack());
  }

  /** Removes all but the server folder. */
  async cleanUp(): Promise<void> {
    if (!this.#isSettled) return;
    this.enter('rm_old_server_dir');
    try {
      for (const folder of [this.old, this.swap, this.#dropped]) {
        await rm(folder, { recursive: true, force: true, maxRetries: 3 });
      }
      await rm(this.#note, { force: true });
    } catch (error) {
      const text = '[Backup][mc_server][restore] rm_old_server incomplete (disk layout is still valid)';
      logWarn(text, messageOf(error)); // the next service tries again
    }
  }

  readonly #isKept = (path: string): boolean => isKept(path) || this.kept.includes(path);

  async #write(state: Note['state']): Promise<void> {
    const note: Note = { folder: basename(this.live), pid: process.pid, state, kept: this.kept };
    await replaceFile(this.#note, JSON.stringify(note));
  }

  /** Brings along what is kept. Answers false when the old folder cannot be given up as a whole. */
  async #bringKept(): Promise<boolean> {
    this.enter('merge_protected');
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
    return true;
  }

  /** Answers false when the system does not let the folders go. */
  async #exchange(): Promise<boolean> {
    await this.#write('exchanging');
    this.enter('rename_live_to_old');
    try {
      await renameWithBackoff(this.live, this.old);
    } catch {
      return false;
    }
    this.#isSettled = false;
    this.enter('rename_swap_to_live');
    try {
      await renameWithBackoff(this.swap, this.live);
    } catch {
      await this.#putBack();
      return false;
    }
    await flushFolder(dirname(this.live));
    this.#isSettled = true;
    return true;
  }

  async #putBack(): Promise<void> {
    this.#isSettled = false;
    if (await exists(this.live)) {
      const found = `${this.old}-found`;
      await renameWithBackoff(this.live, found);
      logError('[Backup][mc_server][restore] a new server folder had been made meanwhile. It is now', found);
    }
    try {
      await renameWithBackoff(this.old, this.live);
    } catch (error) {
      const { old, live } = this;
      logError('[Backup][mc_server][restore] rollback after failed swap rename also failed', { old, live });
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

  /** The server folder is whole. A later service must not begin again, and be it that leftovers stay for ever. */
  async #settleInPlace(): Promise<void> {
    await this.#write('done').catch(() => rm(this.#note, { force: true }));
    this.#isSettled = true;
  }
}

/**
 * Gives a server folder the content that `fill` puts into another one. What every restore leaves alone stays, and so do
 * the paths that `fill` answers. After a failure, the server folder is as it was.
 */
export async function exchangeFolder(
  serverDir: string,
  fill: (folder: string) => Promise<readonly string[]>,
  enter: (phase: RestorePhase) => void,
): Promise<void> {
  const exchange = new FolderExchange(await whereItLies(serverDir), Date.now(), [], enter);
  try {
    await exchange.begin();
    enter('extract_zip');
    exchange.kept = await fill(exchange.swap);
    await exchange.complete();
  } finally {
    await exchange.cleanUp();
  }
}

/** Finishes or undoes what earlier services of this folder were doing when they ended. */
export async function endInterruptedExchanges(serverDir: string): Promise<void> {
  if (!(await exists(dirname(serverDir)))) return;
  const live = await whereItLies(serverDir);
  for (const name of await readdir(dirname(live))) {
    const [, id, writer] = NOTE.exec(name) ?? [];
    if (!id) continue;
    const path = join(dirname(live), name);
    if (writer) {
      if (!isAlive(Number(writer))) await rm(path, { force: true }); // a note that was not finished
      continue;
    }
    const note: Note = JSON.parse(await readFile(path, 'utf8'));
    if (note.folder !== basename(live) || (isAtWork(note.pid, Number(id)) && (await exists(live)))) continue;
    const exchange = new FolderExchange(live, id, note.kept);
    await exchange.settle(note.state);
    await exchange.cleanUp();
  }
}

/** Whether another service is still busy with it. After the machine was started anew, its number is somebody else's. */
const isAtWork = (pid: number, begunAt: number) =>
  pid !== process.pid && isAlive(pid) && begunAt > Date.now() - uptime() * 1000;

/** The server folder itself, which a link may lead to, and which may be gone for the moment. */
async function whereItLies(serverDir: string): Promise<string> {
  try {
    return await realpath(serverDir);
  } catch (error) {
    if (codeOf(error) !== 'ENOENT') throw error;
    const target = await readlink(serverDir).catch(() => undefined);
    if (target !== undefined) return whereItLies(resolve(dirname(serverDir), target));
    return join(await realpath(dirname(serverDir)), basename(serverDir));
  }
}
