import { type FSWatcher, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { readGameText } from '#node/game-text';

const SAMPLE_MS = 50;

export interface Patience {
  /** How long a file has to be left alone until it counts as written. */
  readonly stableMs: number;
  readonly longestMs: number;
}

/** Waits until nobody writes the file any more, but not for ever. */
async function waitForFileStability(path: string, { stableMs, longestMs }: Patience): Promise<void> {
  const end = performance.now() + longestMs;
  let before = '';
  while (performance.now() < end) {
    const found = await stat(path).catch(() => undefined);
    const now = `${found?.size} ${found?.mtimeMs}`;
    if (found && found.size > 0 && now === before && Date.now() - found.mtimeMs >= stableMs) return;
    before = now;
    await abortableSleep(SAMPLE_MS);
  }
}

interface WatchOptions {
  /** The files, by their paths in the folder, each with its patience. */
  readonly files: Readonly<Record<string, Patience>>;
  /** Gets what stands in a file after a change. Changes of one file come one after another. */
  readonly changed: (file: string, text: string) => void | Promise<void>;
  readonly failed: (file: string, error: unknown) => void;
}

/**
 * Follows some files of a folder. Their folders are watched and not the files, so that one that is replaced by another
 * is still followed. A file that is gone or empty tells nothing: it is on its way to a new content, or lost.
 */
export class FileWatch {
  readonly #watchers: FSWatcher[] = [];
  readonly #running = new Map<string, Promise<void>>();
  readonly #changedAgain = new Set<string>();
  #isClosed = false;

  constructor(
    private readonly folder: string,
    private readonly options: WatchOptions,
  ) {
    const files = Object.keys(options.files);
    for (const parent of new Set(files.map(dirname))) {
      const inParent = files.filter((file) => dirname(file) === parent);
      const failed = (error: unknown) => options.failed(inParent.join(', '), error);
      try {
        const watcher = watch(join(folder, parent), (_event, name) => {
          for (const file of inParent) if (name === null || basename(file) === name) this.#note(file);
        });
        this.#watchers.push(watcher.on('error', failed));
      } catch (error) {
        failed(error);
      }
    }
  }

  /** Nothing is told from now on. Answers when nothing is being read any more either. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const watcher of this.#watchers) watcher.close();
    await Promise.all(this.#running.values());
  }

  #note(file: string): void {
    this.#changedAgain.add(file);
    if (this.#isClosed || this.#running.has(file)) return;
    this.#running.set(
      file,
      this.#follow(file).finally(() => this.#running.delete(file)),
    );
  }

  async #follow(file: string): Promise<void> {
    const path = join(this.folder, file);
    while (this.#changedAgain.has(file) && !this.#isClosed) {
      await waitForFileStability(path, this.options.files[file] as Patience);
      this.#changedAgain.delete(file); // what changed until here is read now
      const text = await readGameText(path).catch(() => '');
      if (text === '' || this.#isClosed) continue;
      try {
        await this.options.changed(file, text);
      } catch (error) {
        this.options.failed(file, error);
      }
    }
  }
}
