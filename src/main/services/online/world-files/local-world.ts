import type { Dirent } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { abortableSleep, throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { readServerPropertiesIn } from '#node/game-text';
import { exists } from '#node/paths';
import { replaceFile } from '#node/safe-file';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { type Ledger, ledgerText, parseLedger } from './ledger';
import { isPlainPath, LEDGER } from './names';
import type { IsShared } from './rules';

/** Where a download is brought together, and the journal that lies there while the folder changes. */
export const MERGE_PLACE = '.vezorivarive/download';
export const MERGE_JOURNAL = `${MERGE_PLACE}/journal.json`;

/** A file as it was found. Its time, in whole milliseconds, is its version. */
export interface LocalFile {
  readonly ms: number;
  readonly size: number;
  /** Stays the same when the file gets another name or content. Absent where the system gives no numbers to files. */
  readonly id?: string;
  /** The last change of anything about the file, its name included. */
  readonly changedMs?: number;
}

/** A file as it was when it was last the same as in the cloud. */
export interface KnownFile extends LocalFile {
  /** The hash of what it held. */
  readonly content?: string;
}

export type KnownFiles = Readonly<Record<string, KnownFile>>;

/** Versions of files by their paths. */
export type Versions = Readonly<Record<string, number>>;

/** The shared files of a server folder. */
export interface LocalWorld {
  readonly folder: string;
  readonly files: ReadonlyMap<string, LocalFile>;
  /** Files and folders whose names mean something else on other systems. They stay on this computer. */
  readonly leftOut: readonly string[];
  readonly ledger?: Ledger;
}

export interface ListOptions {
  readonly signal?: AbortSignal;
}

const GONE = new Set(['ENOENT', 'ENOTDIR']);

/** Returns nothing for what is gone, and fails when the system does not tell: a file out of reach is not deleted. */
async function unlessGone<Found>(path: string, look: () => Promise<Found>): Promise<Found | undefined> {
  try {
    return await look();
  } catch (error) {
    if (GONE.has(codeOf(error) ?? '')) return undefined;
    throw new FailureError('sharedFileUnreadable', { path, detail: messageOf(error) }, { cause: error });
  }
}

export async function lookAt(folder: string, path: string): Promise<LocalFile | undefined> {
  const place = join(folder, path);
  const found = await unlessGone(place, () => lstat(place, { bigint: true }));
  if (!found?.isFile()) return undefined;
  return {
    ms: Number(found.mtimeMs),
    size: Number(found.size),
    // Systems give the number of a deleted file to a new one.
    id: found.ino ? `${found.ino}-${found.birthtimeMs}` : undefined,
    changedMs: Number(found.ctimeMs),
  };
}

export const isSameFile = (one: LocalFile | undefined, other: LocalFile | undefined): boolean =>
  one?.ms === other?.ms && one?.size === other?.size;

/** So many questions at a time keep the disk busy and the memory flat. */
const AT_ONCE = 64;

class Walk {
  readonly files = new Map<string, LocalFile>();
  readonly leftOut: string[] = [];

  constructor(
    private readonly folder: string,
    private readonly isShared: IsShared,
    private readonly signal: AbortSignal | undefined,
  ) {}

  async enter(above: string): Promise<void> {
    throwIfAborted(this.signal);
    const place = resolve(this.folder, above);
    const entries = await unlessGone(place, () => readdir(place, { withFileTypes: true }));
    if (!entries) return this.#miss(above);
    const files = entries.flatMap((entry) => (entry.isFile() ? this.#wanted(above, entry) : []));
    for (let start = 0; start < files.length; start += AT_ONCE) {
      await Promise.all(files.slice(start, start + AT_ONCE).map((path) => this.#take(path)));
    }
    for (const entry of entries) {
      const path = `${above}${entry.name}/`;
      if (entry.isDirectory() && this.isShared(path)) await this.enter(path);
    }
  }

  #wanted(above: string, { name }: Dirent): string[] {
    const path = above + name;
    if (path === LEDGER || !this.isShared(path)) return [];
    if (isPlainPath(path)) return [path];
    this.leftOut.push(path);
    return [];
  }

  async #take(path: string): Promise<void> {
    const found = await lookAt(this.folder, path);
    if (found) this.files.set(path, found);
    else this.#miss(path);
  }

  /** A listed path that leads nowhere is gone, or its name is in an old encoding, of which this sign is left. */
  #miss(path: string): void {
    if (path.includes('\ufffd')) this.leftOut.push(path);
  }
}

/**
 * Lists what is shared of a server folder. Fails when any part of it cannot be read: what is missing from this list may
 * be deleted for everybody.
 */
export async function listWorld(
  folder: string,
  isShared: IsShared,
  { signal }: ListOptions = {},
): Promise<LocalWorld> {
  if (!(await withFolderTimeout(folder, () => exists(folder))))
    throw new FailureError('folderMissing', { folder });
  if (await exists(join(folder, MERGE_JOURNAL))) throw new FailureError('sharedDownloadCutShort', { folder });
  const walk = new Walk(folder, isShared, signal);
  await walk.enter('');
  await checkWorldIsSeen(folder, walk.files);
  const place = join(folder, LEDGER);
  const text = await unlessGone(place, () => readFile(place, 'utf8'));
  const ledger = text === undefined ? undefined : parseLedger(text);
  const file = ledger && (await lookAt(folder, LEDGER));
  if (file) walk.files.set(LEDGER, file);
  return { folder, files: walk.files, leftOut: walk.leftOut.sort(), ledger };
}

/** A world behind a link, or in a folder with the name of one that is left out, would silently stay here. */
async function checkWorldIsSeen(folder: string, files: ReadonlyMap<string, LocalFile>): Promise<void> {
  const settings = await readServerPropertiesIn(folder).catch(() => '');
  const world = levelNameOf(parseServerPropertiesRobust(settings));
  for (const path of [`${world}/level.dat`, `worlds/${world}/level.dat`]) {
    if (isPlainPath(path) && !files.has(path) && (await exists(join(folder, path)))) {
      throw new FailureError('sharedWorldOutOfSight', { world });
    }
  }
}

/** A game that saves a file moves the old one away before the new one takes its name. */
const SAVE_MS = 100;
/** It may just be saving the next time. */
const MOST_LOOKS = 3;

interface UploadListOptions extends ListOptions {
  /** The files that the folder had after the last transfer. */
  readonly expected?: Versions;
}

/**
 * Lists a folder for an upload. Whatever is missing is looked for again, since it is about to be deleted for
 * everybody. Prepared files that were edited or deleted are the group's from then on, and leave the ledger, which is
 * written only when that changes it.
 */
export async function listForUpload(
  folder: string,
  isShared: IsShared,
  { expected = {}, ...options }: UploadListOptions = {},
): Promise<LocalWorld> {
  const listed = await listWorld(folder, isShared, options);
  const files = new Map(listed.files);
  const isMissing = (path: string) => path !== LEDGER && isShared(path) && !files.has(path);
  let missing = Object.keys(expected).filter(isMissing);
  for (let look = 1; look <= MOST_LOOKS && missing.length > 0; look++) {
    await abortableSleep(SAVE_MS, options.signal);
    for (const path of missing) {
      const found = await lookAt(folder, path);
      if (found) files.set(path, found);
    }
    missing = missing.filter(isMissing);
  }
  const { ledger } = listed;
  if (!ledger) return { ...listed, files };
  const paths = new Set(
    [...ledger.paths].filter((path) => {
      const ms = files.get(path)?.ms;
      return !isShared(path) || (ms !== undefined && ms <= ledger.baselineMs);
    }),
  );
  if (paths.size === ledger.paths.size) return { ...listed, files };
  const left = { ...ledger, paths };
  await replaceFile(join(folder, LEDGER), ledgerText(left));
  const file = await lookAt(folder, LEDGER);
  if (file) files.set(LEDGER, file);
  return { ...listed, files, ledger: left };
}
