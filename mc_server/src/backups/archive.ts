import type { Stats } from 'node:fs';
import { type FileHandle, readdir, rm } from 'node:fs/promises';
import { availableParallelism } from 'node:os';
import { dirname, join, posix } from 'node:path';
import { isUnfinishedBackup, nameOfBackup } from '#node/backup-files';
import { throwIfAborted } from '#node/cancellation';
import { flushFolder } from '#node/durable';
import { codeOf, messageOf } from '#node/errors';
import { open, stat } from '#node/folders/disk';
import { checkFolderExists, folderState } from '#node/folders/folder-state';
import { type BeginStep, WAKE_MS } from '#node/folders/folder-timeout';
import { makeFolder } from '#node/paths';
import { renameWhenFree, whenFree } from '#node/safe-file';
import { type SavedLengths, savedLength } from '#shared/rules/saved-lengths';
import type { BackupType, ContentLists } from '#shared/types/control/backups';
import { logError } from '../log';
import { findAwayWorld } from './away-folders';
import { readBackupDirectory } from './directory';
import { BACKUP_MANIFEST_PATH, ManifestWriter, TOP_FOLDER } from './manifest';
import { mapInOrder } from './map-in-order';
import { filesForBackup, type SourceFile } from './source-files';
import { trace } from './trace';
import { findWorldOutside, worldNameOf } from './world';
import { compressBlock, ZipWriter } from './zip-writer';

const BLOCK_SIZE = 512 * 1024;
/** Blocks compressed at a time. The rest of the threads stay free for the game and for other requests. */
const PARALLEL_BLOCKS = Math.min(4, Math.max(2, Math.floor(availableParallelism() / 2)));
const FILES_AHEAD = 16;

export interface ArchiveOptions {
  readonly savedLengths?: SavedLengths;
  readonly content?: ContentLists;
  /** Aborted when the game writes to its world. */
  readonly signal?: AbortSignal;
  /** Finishes the archive even if the game has written meanwhile, and marks that in the archive's name. */
  readonly mayMixStates?: boolean;
  readonly beginStep: BeginStep;
}

function throwIfMixed({ signal, mayMixStates }: ArchiveOptions): void {
  if (!mayMixStates) throwIfAborted(signal);
}

interface FinishedArchive {
  readonly path: string;
  /** Files that are missing in the archive, because a running program has locked their content. */
  readonly locked: readonly string[];
}

/** Creates the backup folder if necessary. Throws if the folder may lie on a disconnected drive. */
export async function prepareBackupsFolder(backupsDir: string): Promise<void> {
  if ((await folderState(backupsDir, WAKE_MS)) === 'deleted') await makeFolder(backupsDir);
  else await checkFolderExists(backupsDir, WAKE_MS);
}

/** Removes the archives that failed backups and crashes have left. */
export async function removeUnfinishedBackups(backupsDir: string): Promise<void> {
  const names = (await readdir(backupsDir)).filter(isUnfinishedBackup);
  for (const name of names) await rm(join(backupsDir, name)).catch(() => {});
  if (names.length === 0) return;
  trace('removing stale temp zips before new archive', { backupsDir, names: names.slice(0, 20) });
}

/**
 * Archives the server folder. The archive gets its final name only when it is complete, on the disk and readable: an
 * unfinished one is never listed as a backup.
 */
export async function createBackupArchive(
  type: BackupType,
  serverDir: string,
  backupsDir: string,
  options: ArchiveOptions,
): Promise<FinishedArchive> {
  const beginAccess = () => options.beginStep(backupsDir);
  const begunAt = new Date();
  const aside = join(backupsDir, `temp-${nameOfBackup(begunAt, type)}`);
  let path: string;
  let locked: readonly string[];
  try {
    const zip = await ZipWriter.create(aside, beginAccess);
    try {
      locked = await pack(zip, serverDir, options);
      await zip.end();
    } finally {
      await zip.close();
    }
    beginAccess();
    await assertReadable(aside, zip.entries);
    beginAccess();
    throwIfMixed(options); // the game may have written after the last read
    const isMixed = options.signal?.aborted || undefined;
    const isWorldless = Boolean((await findWorldOutside(serverDir)) ?? (await findAwayWorld(serverDir)));
    path = join(backupsDir, nameOfBackup(begunAt, type, { isMixed, isWorldless: isWorldless || undefined }));
    await renameWhenFree(aside, path);
  } catch (error) {
    await rm(aside, { force: true }).catch(() => {});
    throw error;
  }
  await flushFolder(backupsDir);
  return { path, locked };
}

/** A file that is being archived, with its state when it was opened. */
interface OpenFile extends SourceFile {
  readonly stats: Stats;
  /** Only this many bytes are archived. */
  readonly size: number;
  readonly start: Buffer;
  /** Absent when the first block holds the whole file. */
  readonly handle?: FileHandle;
}

/** Opens source files, and closes the remaining ones at the end. */
class SourceReader {
  readonly #open = new Set<FileHandle>();
  /** Files whose content a running program has locked, as some databases of plugins do on Windows. */
  readonly locked: string[] = [];

  constructor(private readonly savedLengths?: SavedLengths) {}

  /** Returns undefined for files that are not archived after all. */
  async open({ path, name }: SourceFile): Promise<OpenFile | undefined> {
    const saved = savedLength(name, this.savedLengths);
    if (saved === undefined) return undefined;
    let handle: FileHandle | undefined;
    try {
      handle = await whenFree(() => open(path, 'r'));
      this.#open.add(handle);
      const stats = await handle.stat();
      const size = Math.min(stats.size, saved);
      const start = await readBlock(handle, 0, size);
      if (size > BLOCK_SIZE) return { path, name, stats, size, start, handle };
      await this.close(handle);
      return { path, name, stats, size, start };
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return undefined; // deleted since its folder was read
      // Other programs lock parts of a file, or an empty file that holds no data. A world that cannot be opened at all
      // must not be missing in a backup.
      const isLocked = codeOf(error) === 'EBUSY' && (handle || (await stat(path)).size === 0);
      if (!isLocked) throw new Error(`${path}: ${messageOf(error)}`, { cause: error });
      logError('[Backup][mc_server] skipped a file that another program has locked:', path);
      if (handle) this.locked.push(name);
      return undefined;
    }
  }

  async close(handle: FileHandle): Promise<void> {
    this.#open.delete(handle);
    await handle.close();
  }

  async closeAll(): Promise<void> {
    for (const handle of this.#open) await this.close(handle);
  }
}

/** Returns less than a block at the end, or when the file has become shorter since it was opened. */
async function readBlock(handle: FileHandle, from: number, size: number): Promise<Buffer> {
  const block = Buffer.allocUnsafe(Math.min(BLOCK_SIZE, size - from));
  let length = 0;
  while (length < block.length) {
    const { bytesRead } = await whenFree(() =>
      handle.read(block, length, block.length - length, from + length),
    );
    if (bytesRead === 0) break;
    length += bytesRead;
  }
  return block.subarray(0, length);
}

/** Returns the names of the locked files that are left out. */
async function pack(zip: ZipWriter, serverDir: string, options: ArchiveOptions): Promise<readonly string[]> {
  options.beginStep(serverDir);
  const begunAt = new Date();
  const manifest = new ManifestWriter(begunAt);
  const reader = new SourceReader(options.savedLengths);
  /** Folders by their names in the archive. */
  const folders = new Map([[TOP_FOLDER, serverDir]]);
  const world = await worldNameOf(serverDir);
  const realNames = new Map<string, string>();

  async function* blocks() {
    const files = filesForBackup(serverDir, world, realNames);
    for await (const file of mapInOrder(files, FILES_AHEAD, (one) => reader.open(one))) {
      if (!file) continue;
      for (let at = 0; at === 0 || at < file.size; at += BLOCK_SIZE) yield { file, at };
    }
  }
  const packed = mapInOrder(blocks(), PARALLEL_BLOCKS, async ({ file, at }) => {
    throwIfMixed(options);
    const content = at > 0 && file.handle ? await readBlock(file.handle, at, file.size) : file.start;
    return { file, at, block: await compressBlock(content) };
  });

  try {
    for await (const { file, at, block } of packed) {
      const { path, name, stats, size, handle } = file;
      if (at === 0) zip.begin({ name, modifiedAt: stats.mtime, mode: stats.mode, maxSize: size });
      await zip.write(block);
      options.beginStep(serverDir);
      if (at + BLOCK_SIZE < size) continue;
      zip.finish();
      for (let [above, place] = [posix.dirname(name), dirname(path)]; !folders.has(above); ) {
        folders.set(above, place);
        [above, place] = [posix.dirname(above), dirname(place)];
      }
      manifest.add(name, { mtimeMs: Math.floor(stats.mtimeMs), atimeMs: Math.floor(stats.atimeMs) });
      if (handle) await reader.close(handle);
      if (zip.entries % 5000 === 1) trace('archive progress', { filesAdded: zip.entries, lastRel: name });
    }
  } finally {
    await reader.closeAll();
  }

  zip.begin({ name: BACKUP_MANIFEST_PATH, modifiedAt: new Date(), mode: 0o644, maxSize: 0 });
  const notes = {
    busy: reader.locked,
    folders: await folderRights(folders),
    names: Object.fromEntries(realNames),
    world,
    content: options.content,
  };
  for (const block of manifest.blocks(notes)) await zip.write(await compressBlock(block));
  zip.finish();
  trace('archive walk done', { filesAdded: zip.entries, ms: Date.now() - begunAt.getTime() });
  return reader.locked;
}

async function folderRights(folders: ReadonlyMap<string, string>): Promise<Map<string, number>> {
  const rights = new Map<string, number>();
  for (const [name, path] of folders) {
    const stats = await stat(path).catch(() => undefined); // deleted meanwhile
    if (stats) rights.set(name, stats.mode & 0o777);
  }
  return rights;
}

/** Checks the archive now, while the older backups still exist. */
async function assertReadable(path: string, written: number): Promise<void> {
  const { entries, manifest } = await readBackupDirectory(path);
  if (entries !== written || !manifest) throw new Error(`The archive lists ${entries} of ${written} files`);
}
