import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#node/errors';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToWindow } from '../../../channels';
import type { ShellWindow } from '../../../shell';

type Entries = readonly CachedJavaEntry[];

/** A runtime as a look at it tells. */
export type FoundJava = Omit<CachedJavaEntry, 'updatedAt'>;

export const isFile = (path: string): Promise<boolean> =>
  stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );

const isEntry = (read: Partial<CachedJavaEntry> | null) =>
  typeof read?.path === 'string' && typeof read.version === 'string' && typeof read.majorVersion === 'number';

/** What is found replaces what was known of the same executable; the rest follows. */
function merge(known: Entries, found: readonly FoundJava[]): Entries {
  const byPath = new Map(known.map((entry) => [entry.path, entry]));
  const updatedAt = new Date().toISOString();
  for (const java of found) byPath.set(java.path, { ...byPath.get(java.path), ...java, updatedAt });
  return [...byPath.values()];
}

/** The runtimes that were picked, found or installed, also in earlier runs. Windows can follow it. */
export class JavaList {
  readonly #file: JsonFile<Entries>;
  readonly #queue = new SerialQueue();
  readonly #subscribers = new Set<ShellWindow>();
  #known: Entries | undefined;

  constructor(userDataDir: string) {
    this.#file = new JsonFile(join(userDataDir, 'java-paths.json'), {
      parse: (read) => (Array.isArray(read) ? read.filter(isEntry) : undefined),
      initial: () => [],
      space: 2,
    });
  }

  /** Those that are still there. */
  read(): Promise<Entries> {
    return this.#change((known) => known);
  }

  /** Takes in what was found, and answers the whole list. */
  async add(...found: readonly FoundJava[]): Promise<Entries> {
    const list = await this.#change((known) => merge(known, found));
    for (const window of this.#subscribers) this.#tell(window, list);
    return list;
  }

  /** Tells the window what is known, and then of every change. */
  async subscribe(window: ShellWindow): Promise<void> {
    this.#subscribers.add(window);
    this.#tell(window, await this.read());
  }

  unsubscribe(window: ShellWindow): void {
    this.#subscribers.delete(window);
  }

  #tell(window: ShellWindow, list: Entries): void {
    if (window.destroyed) this.unsubscribe(window);
    else sendToWindow(window, IPC_CHANNELS.JAVA_LIST_UPDATED, { list });
  }

  /** A list that cannot be stored still serves for this run. */
  #change(change: (known: Entries) => Entries): Promise<Entries> {
    return this.#queue.run(async () => {
      const stored = this.#known ?? (await this.#file.read().catch(() => []));
      const isThere = await Promise.all(stored.map(({ path }) => isFile(path)));
      const left = isThere.includes(false) ? stored.filter((_, index) => isThere[index]) : stored;
      const changed = change(left);
      this.#known = changed;
      if (changed !== stored) {
        await this.#file
          .write(changed)
          .catch((error) => console.warn('[Java] The list of runtimes was not stored:', messageOf(error)));
      }
      return changed;
    });
  }
}
