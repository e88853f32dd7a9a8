import { type BigIntStats, type Dirent, lstat } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { readServerPropertiesIn } from '#node/game-text';
import { exists } from '#node/paths';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { type Ledger, parseLedger } from './ledger';
import { isSafePath, LEDGER } from './names';
import type { IsShared } from './rules';

/** Where a download is collected, and its journal while files are moved. */
export const MERGE_FOLDER = '.vezorivarive/download';
export const MERGE_JOURNAL = `${MERGE_FOLDER}/journal.json`;

/** The metadata of a file. Its modification time, in whole milliseconds, is its version. */
export interface LocalFile {
  readonly ms: number;
  readonly size: number;
  /** Stays the same when the file is renamed or edited. Absent where the file system has no inode numbers. */
  readonly id?: string;
  /** The last change of the content or the metadata, including the name. */
  readonly changedMs?: number;
}

/** A file as it was when it last matched the cloud. */
export interface KnownFile extends LocalFile {
  /** The hash of the content. */
  readonly content?: string;
}

export type KnownFiles = Readonly<Record<string, KnownFile>>;

/** File versions by path. */
export type Versions = Readonly<Record<string, number>>;

/** The shared files of a server folder. */
export interface LocalWorld {
  readonly folder: string;
  readonly files: ReadonlyMap<string, LocalFile>;
  /** Files and folders whose names other systems would read differently. They are not uploaded. */
  readonly skippedFiles: readonly string[];
  readonly ledger?: Ledger;
}

export interface ListOptions {
  readonly signal?: AbortSignal;
}

const MISSING_CODES = new Set(['ENOENT', 'ENOTDIR']);

/** Fails for every other error: an unreadable file must not count as deleted. */
async function ignoreMissing<Found>(path: string, look: () => Promise<Found>): Promise<Found | undefined> {
  try {
    return await look();
  } catch (error) {
    if (MISSING_CODES.has(codeOf(error) ?? '')) return undefined;
    throw new FailureError('sharedFileUnreadable', { path, detail: messageOf(error) }, { cause: error });
  }
}

/** For thousands of files, callbacks take a third of the time of the promise API. */
const lstatQuickly = (path: string) =>
  new Promise<BigIntStats>((resolve, reject) => {
    lstat(path, { bigint: true }, (error, found) => (error ? reject(error) : resolve(found)));
  });

export async function statLocalFile(folder: string, path: string): Promise<LocalFile | undefined> {
  const place = join(folder, path);
  const found = await ignoreMissing(place, () => lstatQuickly(place));
  if (!found?.isFile()) return undefined;
  return {
    ms: Number(found.mtimeMs),
    size: Number(found.size),
    // File systems reuse the inode numbers of deleted files.
    id: found.ino ? `${found.ino}-${found.birthtimeMs}` : undefined,
    changedMs: Number(found.ctimeMs),
  };
}

export const isSameFile = (one: LocalFile | undefined, other: LocalFile | undefined): boolean =>
  one?.ms === other?.ms && one?.size === other?.size;

/** Enough parallel calls to keep the disk busy, few enough to keep memory low. */
const AT_ONCE = 64;

class FolderListing {
  readonly files = new Map<string, LocalFile>();
  readonly skippedFiles: string[] = [];

  constructor(
    private readonly folder: string,
    private readonly isShared: IsShared,
    private readonly signal: AbortSignal | undefined,
  ) {}

  async addFolder(above: string): Promise<void> {
    throwIfAborted(this.signal);
    const place = resolve(this.folder, above);
    const entries = await ignoreMissing(place, () => readdir(place, { withFileTypes: true }));
    if (!entries) return this.#addUnreadableName(above);
    const files = entries.flatMap((entry) => (entry.isFile() ? this.#sharedPaths(above, entry) : []));
    for (let start = 0; start < files.length; start += AT_ONCE) {
      await Promise.all(files.slice(start, start + AT_ONCE).map((path) => this.#addFile(path)));
    }
    for (const entry of entries) {
      const path = `${above}${entry.name}/`;
      if (entry.isDirectory() && this.isShared(path)) await this.addFolder(path);
    }
  }

  #sharedPaths(above: string, { name }: Dirent): string[] {
    const path = above + name;
    if (path === LEDGER || !this.isShared(path)) return [];
    if (isSafePath(path)) return [path];
    this.skippedFiles.push(path);
    return [];
  }

  async #addFile(path: string): Promise<void> {
    const found = await statLocalFile(this.folder, path);
    if (found) this.files.set(path, found);
    else this.#addUnreadableName(path);
  }

  /** A name in an old encoding contains this replacement character, and its file cannot be opened. */
  #addUnreadableName(path: string): void {
    if (path.includes('\ufffd')) this.skippedFiles.push(path);
  }
}

/**
 * Lists the shared files of a server folder. Fails when any part cannot be read, because an upload deletes files missing
 * from this list for all members.
 */
export async function listWorld(
  folder: string,
  isShared: IsShared,
  { signal }: ListOptions = {},
): Promise<LocalWorld> {
  if (!(await withFolderTimeout(folder, () => exists(folder))))
    throw new FailureError('folderMissing', { folder });
  if (await exists(join(folder, MERGE_JOURNAL))) throw new FailureError('sharedDownloadCutShort', { folder });
  const listing = new FolderListing(folder, isShared, signal);
  await listing.addFolder('');
  await checkWorldIsListed(folder, listing.files);
  const place = join(folder, LEDGER);
  const text = await ignoreMissing(place, () => readFile(place, 'utf8'));
  const ledger = text === undefined ? undefined : parseLedger(text);
  const file = ledger && (await statLocalFile(folder, LEDGER));
  if (file) listing.files.set(LEDGER, file);
  return { folder, files: listing.files, skippedFiles: listing.skippedFiles.sort(), ledger };
}

/** A world behind a link, or in a folder that is excluded by its name, would silently not be uploaded. */
async function checkWorldIsListed(folder: string, files: ReadonlyMap<string, LocalFile>): Promise<void> {
  const settings = await readServerPropertiesIn(folder).catch(() => '');
  const world = levelNameOf(parseServerPropertiesRobust(settings));
  for (const path of [`${world}/level.dat`, `worlds/${world}/level.dat`]) {
    if (isSafePath(path) && !files.has(path) && (await exists(join(folder, path)))) {
      throw new FailureError('sharedWorldOutOfSight', { world });
    }
  }
}
