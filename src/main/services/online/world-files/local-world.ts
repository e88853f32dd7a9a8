import { type BigIntStats, type Dirent, lstat } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { dirname, join, posix, resolve } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { codeOf, messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { checkFolderExists } from '#node/folders/folder-state';
import { withFolderTimeout } from '#node/folders/folder-timeout';
import { readServerPropertiesIn } from '#node/game-text';
import { exists } from '#node/paths';
import { normalSpellingOf } from '#shared/rules/file-names';
import { levelNameOf, parseServerPropertiesRobust } from '#shared/rules/server-properties';
import { type Ledger, parseLedger } from './ledger';
import { isSafePath, LEDGER } from './names';
import type { IsSharedFile } from './rules';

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
  /** Only for the main file of a world, which games and the application replace: the id of the world's folder. */
  readonly worldId?: string;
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
  /** The name of the world that the game loads. */
  readonly levelName: string;
  readonly files: ReadonlyMap<string, LocalFile>;
  /** Links to packs, and names that other systems would read differently. They are not uploaded. */
  readonly skippedFiles: readonly string[];
  readonly ledger?: Ledger;
}

export interface ListOptions {
  readonly signal?: AbortSignal;
  /** Fails for every link in a world, also for those that an upload can leave out. */
  readonly refusesAllLinks?: boolean;
}

/** Parts of a world without which the game keeps all terrain and player data. Mods store such data anywhere else. */
const DISPENSABLE =
  /^(?:datapacks|behavior_packs|resource_packs|resources\.zip|icon\.png|world_icon\.jpeg)(?:\/|$)/;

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
    lstat(path, { bigint: true }, (error, stats) => (error ? reject(error) : resolve(stats)));
  });

/** File systems reuse the inode numbers of deleted files. */
const idOf = ({ ino, birthtimeMs }: BigIntStats): string | undefined =>
  ino ? `${ino}-${birthtimeMs}` : undefined;

/** Whether a file is the main file of a world. */
export const isLevel = (path: string): boolean => path.endsWith('/level.dat');

/** Where the main file of a named world can be, in the Java and the Bedrock Edition. */
export const mainLevelsOf = (levelName: string): readonly string[] => [
  `${levelName}/level.dat`,
  `worlds/${levelName}/level.dat`,
];

export async function statLocalFile(folder: string, path: string): Promise<LocalFile | undefined> {
  const place = join(folder, path);
  const stats = await ignoreMissing(place, () => lstatQuickly(place));
  if (!stats?.isFile()) return undefined;
  const world = isLevel(path) ? await ignoreMissing(place, () => lstatQuickly(dirname(place))) : undefined;
  return {
    ms: Number(stats.mtimeMs),
    size: Number(stats.size),
    id: idOf(stats),
    changedMs: Number(stats.ctimeMs),
    ...(world && { worldId: idOf(world) }),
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
    private readonly isSharedFile: IsSharedFile,
    private readonly options: ListOptions,
    /** The paths of the world's folders, from the game's settings. */
    private readonly worldFolders: readonly string[],
  ) {}

  /** `outerWorld`: the folder of the world that contains this folder. */
  async addFolder(above: string, outerWorld?: string): Promise<void> {
    throwIfAborted(this.options.signal);
    const place = resolve(this.folder, above);
    const entries = await ignoreMissing(place, () => readdir(place, { withFileTypes: true }));
    if (!entries) return this.#addUnreadableName(above);
    await this.#spellLikeSettings(above, entries);
    const isWorld = entries.some(({ name }) => name.startsWith('level.dat'));
    const world = outerWorld ?? (isWorld ? above : undefined);
    for (const entry of entries) {
      if (entry.isSymbolicLink()) await this.#checkLink(above + entry.name, world);
    }
    const files = entries.flatMap((entry) => (entry.isFile() ? this.#sharedPaths(above, entry) : []));
    for (let start = 0; start < files.length; start += AT_ONCE) {
      await Promise.all(files.slice(start, start + AT_ONCE).map((path) => this.#addFile(path)));
    }
    for (const entry of entries) {
      const path = `${above}${entry.name}/`;
      if (entry.isDirectory() && this.isSharedFile(path)) await this.addFolder(path, world);
    }
  }

  /** Throws for a link to a world or in a world, because a world without these files would replace that of the others. */
  async #checkLink(path: string, world: string | undefined): Promise<void> {
    if (!this.isSharedFile(path) || !this.isSharedFile(`${path}/`)) return;
    const isInWorld = world !== undefined;
    if (isInWorld && !this.options.refusesAllLinks && DISPENSABLE.test(path.slice(world.length))) {
      this.skippedFiles.push(path);
      return;
    }
    const place = join(this.folder, path);
    const leadsToWorld = () => withFolderTimeout(place, () => exists(join(place, 'level.dat')));
    if (isInWorld || this.worldFolders.includes(path) || (await leadsToWorld()))
      throw new FailureError('sharedWorldLinked', { path: place });
  }

  /**
   * On Windows and macOS, the game finds its world under any spelling, and Java on macOS stores accents apart from their
   * letters. Other computers find the world only under the name in the settings.
   */
  async #spellLikeSettings(above: string, entries: readonly Dirent[]): Promise<void> {
    for (const world of this.worldFolders) {
      const name = posix.basename(world);
      if (above + name !== world || entries.some((entry) => entry.name === name)) continue;
      const folder = entries.find((entry) => normalSpellingOf(entry.name) === normalSpellingOf(name));
      if (folder && (await exists(join(this.folder, world)))) folder.name = name;
    }
  }

  #sharedPaths(above: string, { name }: Dirent): string[] {
    const path = above + name;
    if (path === LEDGER || !this.isSharedFile(path)) return [];
    if (isSafePath(path)) return [path];
    this.skippedFiles.push(path);
    return [];
  }

  async #addFile(path: string): Promise<void> {
    const localFile = await statLocalFile(this.folder, path);
    if (localFile) this.files.set(path, localFile);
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
  isSharedFile: IsSharedFile,
  options: ListOptions = {},
): Promise<LocalWorld> {
  await checkFolderExists(folder);
  if (await exists(join(folder, MERGE_JOURNAL))) throw new FailureError('sharedDownloadCutShort', { folder });
  const settings = await readServerPropertiesIn(folder).catch(() => '');
  const world = levelNameOf(parseServerPropertiesRobust(settings));
  const worldFolders = [world, `${world}_nether`, `${world}_the_end`, `worlds/${world}`];
  const list = async () => {
    const listing = new FolderListing(folder, isSharedFile, options, worldFolders);
    await listing.addFolder('');
    return listing;
  };
  let listing = await list();
  // The game may have saved the world's main file after its folder was read.
  if (await isWorldUnlisted(folder, world, listing.files)) listing = await list();
  if (await isWorldUnlisted(folder, world, listing.files)) {
    throw new FailureError('sharedWorldOutOfSight', { world });
  }
  const place = join(folder, LEDGER);
  const text = await ignoreMissing(place, () => readFile(place, 'utf8'));
  const ledger = text === undefined ? undefined : parseLedger(text);
  const file = ledger && (await statLocalFile(folder, LEDGER));
  if (file) listing.files.set(LEDGER, file);
  return {
    folder,
    levelName: world,
    files: listing.files,
    skippedFiles: listing.skippedFiles.sort(),
    ledger,
  };
}

/** A world behind a link, or in a folder that is excluded by its name, would silently not be uploaded. */
async function isWorldUnlisted(
  folder: string,
  world: string,
  files: ReadonlyMap<string, LocalFile>,
): Promise<boolean> {
  for (const path of mainLevelsOf(world)) {
    if (isSafePath(path) && !files.has(path) && (await exists(join(folder, path)))) return true;
  }
  return false;
}
