import { type FSWatcher, watch } from 'node:fs';
import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { abortableSleep } from '#node/cancellation';
import { codeOf } from '#node/errors';
import { readGameText } from '#node/game-text';

const SAMPLE_MS = 50;

export interface StabilityLimits {
  /** How long a file must be unchanged to count as completely written. */
  readonly stableMs: number;
  readonly longestMs: number;
}

/** Waits until the file is no longer being written, up to a time limit. */
async function waitForFileStability(path: string, { stableMs, longestMs }: StabilityLimits): Promise<void> {
  const end = performance.now() + longestMs;
  let before = '';
  while (performance.now() < end) {
    const stats = await stat(path).catch(() => undefined);
    const now = `${stats?.size} ${stats?.mtimeMs}`;
    if (stats && stats.size > 0 && now === before && Date.now() - stats.mtimeMs >= stableMs) return;
    before = now;
    await abortableSleep(SAMPLE_MS);
  }
}

interface WatchOptions {
  /** The waiting times by file path in the folder. */
  readonly files: Readonly<Record<string, StabilityLimits>>;
  /** Called with the new text after a change. Calls for the same file never overlap. */
  readonly changed: (file: string, text: string) => void | Promise<void>;
  readonly deleted: (file: string) => void;
  readonly failed: (file: string, error: unknown) => void;
  /** Called once when the folder was deleted or moved, or its drive was disconnected. Nothing is watched any more. */
  readonly lost: () => void;
}

/**
 * Watches some files of a folder. The watchers are on the parent folders, so that a replaced file is still watched.
 * A file that is missing only for a moment is being replaced. Empty files are ignored, because they are usually about to
 * be written.
 */
export class FileWatch {
  readonly #watchers: FSWatcher[] = [];
  readonly #running = new Map<string, Promise<void>>();
  readonly #changedAgain = new Set<string>();
  #isClosed = false;
  #isLost = false;

  constructor(
    readonly folder: string,
    private readonly options: WatchOptions,
  ) {
    const files = Object.keys(options.files);
    for (const parent of new Set(files.map(dirname))) {
      const inParent = files.filter((file) => dirname(file) === parent);
      const failed = (error: unknown) => options.failed(inParent.join(', '), error);
      try {
        const watcher = watch(join(folder, parent), (event, name) => {
          // Node reports the end of the folder itself under the folder's own name.
          if (event === 'rename' && name === basename(folder) && parent === '.') this.#noteLoss();
          for (const file of inParent) if (name === null || basename(file) === name) this.#note(file);
        });
        watcher.on('error', (error) => {
          failed(error);
          this.#noteLoss();
        });
        this.#watchers.push(watcher);
      } catch (error) {
        failed(error);
      }
    }
  }

  /** Stops all notifications, and resolves when no file is being read any more. */
  async close(): Promise<void> {
    this.#isClosed = true;
    for (const watcher of this.#watchers) watcher.close();
    await Promise.all(this.#running.values());
  }

  #noteLoss(): void {
    if (this.#isClosed || this.#isLost) return;
    this.#isLost = true;
    this.options.lost();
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
      await waitForFileStability(path, this.options.files[file] as StabilityLimits);
      this.#changedAgain.delete(file); // changes until now are included in the next read
      const text = await readGameText(path).catch((error) => (codeOf(error) === 'ENOENT' ? undefined : ''));
      if (text === '' || this.#isClosed) continue;
      try {
        if (text === undefined) this.options.deleted(file);
        else await this.options.changed(file, text);
      } catch (error) {
        this.options.failed(file, error);
      }
    }
  }
}
