import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { TimeoutError } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { sendToWindow } from '../../../channels';
import type { ShellWindow } from '../../../shell';

type Entries = readonly CachedJavaEntry[];

export type FoundJava = Omit<CachedJavaEntry, 'updatedAt'>;

/** Returns `ifSilent` for a file on a drive that does not respond. */
export const isFile = (path: string, ifSilent = false): Promise<boolean> =>
  withFolderTimeout(dirname(path), () => stat(path)).then(
    (entry) => entry.isFile(),
    (error) => error instanceof TimeoutError && ifSilent,
  );

const isEntry = (read: Partial<CachedJavaEntry> | null) =>
  typeof read?.path === 'string' && typeof read.version === 'string' && typeof read.majorVersion === 'number';

/** Updates known runtimes and adds new ones. */
function merge(entries: Entries, javas: readonly FoundJava[]): Entries {
  const byPath = new Map(entries.map((entry) => [entry.path, entry]));
  const updatedAt = new Date().toISOString();
  for (const java of javas) byPath.set(java.path, { ...byPath.get(java.path), ...java, updatedAt });
  return [...byPath.values()];
}

/** The saved list of known Java runtimes, to which windows can subscribe. */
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

  /** The runtimes that still exist. */
  read(): Promise<Entries> {
    return this.#change((entries) => entries);
  }

  /** Adds runtimes and returns the whole list. */
  async add(...javas: readonly FoundJava[]): Promise<Entries> {
    const list = await this.#change((entries) => merge(entries, javas));
    for (const window of this.#subscribers) this.#tell(window, list);
    return list;
  }

  /** Sends the list to the window now and after every change. */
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

  /** If the list cannot be saved, it is still used during this run. */
  #change(change: (entries: Entries) => Entries): Promise<Entries> {
    return this.#queue.run(async () => {
      const stored = this.#known ?? (await this.#file.read().catch(() => []));
      const isThere = await Promise.all(stored.map(({ path }) => isFile(path, true)));
      const left = isThere.includes(false) ? stored.filter((_, index) => isThere[index]) : stored;
      const changed = change(left);
      this.#known = changed;
      if (changed !== stored) {
        await this.#file
          .write(changed)
          .catch((error) => console.warn('[Java] The list of runtimes was not saved:', messageOf(error)));
      }
      return changed;
    });
  }
}
