import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { JsonFile } from '#node/json-file';
import { SerialQueue } from '#node/serial-queue';
import type { CfCacheEntry } from '#shared/types/contract/content/curseforge';

const METADATA = 'metadata.json';
/** The subfolder for files that the user has downloaded in a browser window, each in a folder named by its id. */
const BY_HAND = 'by-hand';

const isFilled = async (path: string) => {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() === true && stats.size > 0;
};

/**
 * Caches CurseForge files for new servers. Unwanted files are deleted only when no server is being created.
 */
export class CreationCache {
  readonly #metadata: JsonFile<readonly CfCacheEntry[]>;
  readonly #work = new SerialQueue();
  /** The names of files to delete later. */
  readonly #unwanted = new Set<string>();
  #holders = 0;

  constructor(readonly folder: string) {
    this.#metadata = new JsonFile(join(folder, METADATA), {
      parse: (read) => (Array.isArray(read) ? (read as CfCacheEntry[]) : undefined),
      initial: () => [],
      space: 2,
    });
  }

  /** Prevents deletions until the returned function is called. */
  hold(): () => void {
    this.#holders += 1;
    let isHeld = true;
    return () => {
      if (!isHeld) return;
      isHeld = false;
      this.#holders -= 1;
      this.#sweep().catch((error) => console.warn('[CurseForge] Old downloads were not deleted:', error));
    };
  }

  async list(): Promise<readonly CfCacheEntry[]> {
    const entries = await this.#metadata.read();
    return entries.filter(({ fileName }) => !this.#unwanted.has(fileName));
  }

  /** Adds a file that is already in the folder. Replaces another file of the same project. */
  async add(entry: CfCacheEntry): Promise<void> {
    const isReplaced = (other: CfCacheEntry) =>
      other.fileID === entry.fileID || (entry.projectId !== 0 && other.projectId === entry.projectId);
    this.#unwanted.delete(entry.fileName);
    await this.#metadata.update((entries) => {
      for (const other of entries.filter(isReplaced)) {
        if (other.fileName !== entry.fileName) this.#unwanted.add(other.fileName);
      }
      // Keeps replaced entries, because a running creation may still need the file by its id.
      return [
        ...entries.filter((other) => other.fileID !== entry.fileID && other.fileName !== entry.fileName),
        entry,
      ];
    });
    await this.#sweep();
  }

  /** The path of a cached file. */
  async find(fileId: number): Promise<string | undefined> {
    const entry = (await this.#metadata.read()).find(({ fileID }) => fileID === fileId);
    const folder = this.folderByHand(fileId);
    const names = await readdir(folder).catch(() => []);
    const paths = [
      ...(entry ? [join(this.folder, entry.fileName)] : []),
      ...names.map((name) => join(folder, name)),
    ];
    for (const path of paths) if (await isFilled(path)) return path;
    return undefined;
  }

  folderByHand(fileId: number): string {
    return join(this.folder, BY_HAND, String(fileId));
  }

  async delete(fileName: string): Promise<void> {
    await stat(join(this.folder, fileName)); // throws for a missing file
    this.#unwanted.add(fileName);
    await this.#sweep();
  }

  /** Deletes the present files, but not those that the user is downloading now, perhaps for a game. */
  async clear(): Promise<void> {
    const names = await readdir(this.folder).catch(() => []);
    for (const name of names) if (![METADATA, BY_HAND].includes(name)) this.#unwanted.add(name);
    const fileIds = (await readdir(join(this.folder, BY_HAND)).catch(() => [])).filter((name) =>
      /^\d+$/.test(name),
    );
    for (const fileId of fileIds) this.#unwanted.add(join(BY_HAND, fileId));
    await this.#sweep();
  }

  #sweep(): Promise<void> {
    return this.#work.run(async () => {
      if (this.#holders > 0 || this.#unwanted.size === 0) return;
      const names = [...this.#unwanted];
      await mkdir(this.folder, { recursive: true });
      await this.#metadata.update((entries) => entries.filter(({ fileName }) => !names.includes(fileName)));
      for (const name of names) {
        await rm(join(this.folder, name), { recursive: true, force: true });
        this.#unwanted.delete(name);
      }
    });
  }
}
