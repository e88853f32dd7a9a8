import { once } from 'node:events';
import { createReadStream } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { PassThrough, pipeline } from 'node:stream';
import { createGunzip } from 'node:zlib';
import { Parser, type ReadEntry } from 'tar';
import { throwIfAborted } from './cancellation';
import { codeOf } from './errors';
import type { FileAttributes } from './folders/file-thread';
import { ParallelWork } from './folders/parallel-work';
import { checkIsNoShortName } from './folders/short-names';
import { ZipReader } from './zip-reader';

export interface ArchiveEntry {
  /** Relative to the target folder, with forward slashes. */
  readonly path: string;
  readonly isFolder: boolean;
  readonly size: number;
}

interface ExtractOptions {
  readonly signal?: AbortSignal;
  /** Returns false for entries to skip. */
  readonly filter?: (entry: ArchiveEntry) => boolean;
  /** ZIP archives only: returns the new name of an entry, or undefined to skip it. Only the new name must be safe. */
  readonly rename?: (name: string) => string | undefined;
  /** Called after an entry was written. */
  readonly onEntry?: (entry: ArchiveEntry) => void;
  /**
   * Permissions and times of a file. Without them, a file gets the current time, and the execute permission if the
   * archive sets it or the file is a script: archives from Windows have no permissions.
   */
  readonly attributes?: (path: string) => FileAttributes;
  /** Limit for all unpacked data; by default 1 GiB or 200 times the archive's size, whichever is larger. */
  readonly maxBytes?: number;
}

/**
 * Extracts a ZIP archive into a folder and replaces existing files. An archive with paths outside the folder is
 * refused before any file is written, and its links are skipped. After a failure, some files may have been replaced.
 */
export async function extractZip(file: string, folder: string, options: ExtractOptions = {}): Promise<void> {
  const extraction = await Extraction.begin(file, folder, options);
  const files = new ParallelWork();
  const zip = await ZipReader.open(file, { listsUnsafeNames: options.rename !== undefined });
  try {
    const writes = new Map<string, () => Promise<void>>(); // the last entry of a repeated name counts
    for (const entry of zip.entries) {
      const name = options.rename ? options.rename(entry.path) : entry.path;
      if (name === undefined) continue;
      const target = { ...entry, path: entryPath(name) };
      if (!extraction.wants(target)) continue;
      writes.set(target.path, async () => {
        const put = () => extraction.put(target, zip.content(entry), entry.isExecutable);
        const packed = zip.packed(entry);
        if (!packed) return files.begin(put);
        const to = await extraction.createParents(target);
        const attributes = extraction.attributesOf(target, entry.isExecutable);
        await files.begin(put, { kind: 'unpack', archive: file, to, ...packed, ...attributes }, () =>
          options.onEntry?.(target),
        );
      });
    }
    // Windows must not have given the name "BACKUP~1.TXT" to another file of the archive before.
    const isLate = ([path]: readonly [string, unknown]) => Number(!path.includes('~'));
    const inOrder = [...writes].sort((one, other) => isLate(one) - isLate(other));
    const unpack = async () => {
      for (const [, begin] of inOrder) await begin();
    };
    await unpack().finally(() => files.end());
  } finally {
    await zip.close();
  }
}

const FILE_TYPES = new Set(['File', 'OldFile', 'ContiguousFile']);

/** `extractZip` for gzip-compressed tar archives. Unsafe names are found only when they are reached. */
export async function extractTarGz(
  file: string,
  folder: string,
  options: ExtractOptions = {},
): Promise<void> {
  const extraction = await Extraction.begin(file, folder, options);
  const parser = new Parser({ strict: true });
  const packed = pipeline(createReadStream(file), createGunzip(), () => {});
  let work = Promise.resolve();
  let content: PassThrough | undefined;

  const take = (entry: ReadEntry) => {
    const isFolder = entry.type === 'Directory';
    const target = { path: entryPath(entry.path), isFolder, size: entry.size };
    if ((!isFolder && !FILE_TYPES.has(entry.type)) || !extraction.wants(target)) return void entry.resume();
    const stream = new PassThrough();
    content = stream.on('error', () => {});
    entry.pipe(stream);
    work = work.then(() => extraction.put(target, stream, ((entry.mode ?? 0) & 0o111) !== 0));
  };
  const failed = new Promise<never>((_, reject) => {
    parser.on('error', reject);
    parser.on('entry', (entry: ReadEntry) => {
      try {
        take(entry);
        work.catch(reject);
      } catch (error) {
        reject(error);
      }
    });
  });
  const feed = async () => {
    for await (const chunk of packed) {
      throwIfAborted(options.signal);
      if (!parser.write(chunk)) await once(parser, 'drain');
    }
    const ended = once(parser, 'end');
    parser.end();
    await ended;
    await work;
  };

  try {
    await Promise.race([feed(), failed]);
  } catch (error) {
    content?.destroy();
    await work.catch(() => {});
    throw error;
  } finally {
    packed.destroy();
  }
}

const DEVICE = /^(con|prn|aux|nul|conin\$|conout\$|(com|lpt)[0-9¹²³])\s*(\.|$)/i;

/**
 * An entry's name as a clean relative path; an empty path is the target folder itself. Throws for paths outside the
 * folder and, on Windows, for names with a special meaning.
 */
export function entryPath(name: string, platform: NodeJS.Platform = process.platform): string {
  const parts = name.replaceAll('\\', '/').split('/');
  const isUnsafe =
    parts.includes('..') ||
    (parts[0] === '' && parts.length > 1) ||
    /^[a-z]:/i.test(name) ||
    name.includes('\0') ||
    (platform === 'win32' &&
      parts.some((part) => part !== '.' && (/[<>:"|?*\x01-\x1f]|[. ]$/.test(part) || DEVICE.test(part))));
  if (isUnsafe) throw new Error(`The archive holds the unsafe name ${JSON.stringify(name)}`);
  return parts.filter((part) => part !== '' && part !== '.').join('/');
}

/** Whether a stored path is a clean relative one, which cannot lead out of its folder. */
export function isInnerPath(path: unknown): path is string {
  try {
    return typeof path === 'string' && path !== '' && entryPath(path) === path;
  } catch {
    return false;
  }
}

/** Writes entries into a folder and never follows links. */
class Extraction {
  /** Folders that are known not to be links. */
  readonly #folders = new Set<string>();
  #bytes = 0;

  private constructor(
    private readonly root: string,
    private readonly maxBytes: number,
    private readonly options: ExtractOptions,
  ) {
    this.#folders.add(root);
  }

  static async begin(archive: string, folder: string, options: ExtractOptions): Promise<Extraction> {
    const { size } = await stat(archive);
    await mkdir(folder, { recursive: true });
    return new Extraction(resolve(folder), options.maxBytes ?? Math.max(2 ** 30, 200 * size), options);
  }

  /** Adds an entry to the total size. Returns false for entries to skip. */
  wants(entry: ArchiveEntry): boolean {
    if (entry.path === '' || this.options.filter?.(entry) === false) return false;
    this.#bytes += entry.size;
    if (this.#bytes > this.maxBytes) {
      throw new Error(`The archive unpacks to more than the ${this.maxBytes} bytes allowed`);
    }
    return true;
  }

  async put(entry: ArchiveEntry, content: AsyncIterable<Buffer>, isExecutable: boolean): Promise<void> {
    const path = await this.createParents(entry);
    if (!entry.isFolder) await this.#write(path, content, this.attributesOf(entry, isExecutable));
    this.options.onEntry?.(entry);
  }

  /** Creates the parent folders of an entry and returns its path. */
  async createParents({ path, isFolder }: ArchiveEntry): Promise<string> {
    throwIfAborted(this.options.signal);
    const place = join(this.root, path);
    await this.#enter(isFolder ? place : dirname(place));
    if (!isFolder) await checkIsNoShortName(place);
    return place;
  }

  attributesOf({ path }: ArchiveEntry, isExecutable: boolean): FileAttributes {
    const usualMode = isExecutable || /\.sh$/i.test(path) ? 0o755 : 0o644;
    return { usualMode, ...this.options.attributes?.(path) };
  }

  async #enter(folder: string): Promise<void> {
    if (this.#folders.has(folder)) return;
    await this.#enter(dirname(folder));
    await mkdir(folder).catch((error) => {
      if (codeOf(error) !== 'EEXIST') throw error;
    });
    if (!(await lstat(folder)).isDirectory()) {
      throw new Error(`${folder} is no folder but a link or a file, and nothing is unpacked through it`);
    }
    await checkIsNoShortName(folder);
    this.#folders.add(folder);
  }

  async #write(
    path: string,
    content: AsyncIterable<Buffer>,
    { usualMode, mode, times }: FileAttributes,
  ): Promise<void> {
    try {
      const file = await openNew(path, usualMode);
      try {
        await writeFile(file, content, { signal: this.options.signal });
        if (mode !== undefined) await file.chmod(mode);
        else if (await isScript(file)) await file.chmod(0o755);
        if (times) await file.utimes(...times);
      } finally {
        await file.close();
      }
    } catch (error) {
      await rm(path, { force: true }).catch(() => {});
      throwIfAborted(this.options.signal);
      throw error;
    }
  }
}

const isScript = async (file: FileHandle): Promise<boolean> =>
  (await file.read(Buffer.alloc(2), 0, 2, 0)).buffer.toString() === '#!';

/** Creates a file and replaces an existing one. A link is replaced too; its target stays unchanged. */
async function openNew(path: string, mode?: number): Promise<FileHandle> {
  try {
    return await open(path, 'wx+', mode);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    await rm(path);
    return open(path, 'wx+', mode);
  }
}
