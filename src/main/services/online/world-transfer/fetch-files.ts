import { rm, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { extractZip } from '#node/archive';
import { FailureError } from '#node/failure';
import { FileThread } from '#node/folders/file-thread';
import { inGroups, mapConcurrently } from '#node/map-concurrently';
import { makeFolder } from '#node/paths';
import { archiveKeyOf, type FetchedFile, objectKeyOf } from '../world-files';
import { fetchDeltaZipBatchTimestampsMs } from './cloud-index';
import type { ArchiveProgress } from './progress-rules';
import { fetchFile, fetchObject, UnpackLimit, unpack } from './storage';
import { isRefused, presignDownloadUrlMap } from './web-api';

const AT_ONCE = 32;
/** While one group of files downloads, the addresses of the next group are requested. */
const GROUPS_AT_ONCE = 2;
/** In large downloads, files up to this compressed size are unpacked together. */
const SMALL_FILE = 64 * 1024;
/** Archives are large, so a few downloads use the whole bandwidth. */
const ARCHIVES_AT_ONCE = 4;
/** Addresses expire after two hours, so they are requested in groups shortly before use. */
const KEYS_AT_ONCE = 200;

interface FetchJob {
  readonly cloudServerId: string;
  readonly files: readonly FetchedFile[];
  /** An empty folder for this download alone. */
  readonly into: string;
  readonly signal: AbortSignal;
  readonly onProgress: (done: number, archives: readonly ArchiveProgress[]) => void;
}

/**
 * Downloads all files except empty ones, and fails when any is missing. Returns the content hashes of files that were not
 * in an archive.
 */
export async function fetchFiles(job: FetchJob): Promise<ReadonlyMap<string, string>> {
  const fetcher = new FileFetcher(job);
  await fetcher.run();
  return fetcher.contents;
}

class FileFetcher {
  readonly contents = new Map<string, string>();
  readonly #archives = new Map<number, ArchiveProgress>();
  readonly #folders = new Set<string>();
  readonly #limit = new UnpackLimit();
  #thread: FileThread | undefined;
  #done = 0;

  constructor(private readonly job: FetchJob) {}

  async run(): Promise<void> {
    try {
      await this.#run();
    } finally {
      await this.#thread?.end();
    }
  }

  async #run(): Promise<void> {
    const { files, cloudServerId } = this.job;
    const stored = files.filter(({ isEmpty }) => !isEmpty);
    if (stored.length === 0) return;
    const archived = await fetchDeltaZipBatchTimestampsMs(cloudServerId);
    // Archives may exist although none is listed.
    const isArchived = ({ ms }: FetchedFile) => archived.size === 0 || archived.has(ms);

    // Each file is first looked for where it is expected, and then in the other place.
    const single = await this.#fetchArchives(stored.filter(isArchived));
    const missing = await this.#fetchSingly([...single, ...stored.filter((file) => !isArchived(file))]);
    const missingAgain = await this.#fetchArchives(missing.filter((file) => !isArchived(file)));
    const [first = missing.find(isArchived)] = missingAgain;
    if (first) throw new FailureError('cloudFilesLost', { file: first.path });
  }

  #reportProgress(): void {
    this.job.onProgress(this.#done, [...this.#archives.values()]);
  }

  readonly #targetOf = (path: string) => join(this.job.into, path);

  /** Creates each folder once, because a world can have many thousands of files in a few folders. */
  async #makeFolders(files: readonly FetchedFile[]): Promise<void> {
    for (const { path } of files) {
      const folder = dirname(this.#targetOf(path));
      if (this.#folders.has(folder)) continue;
      await makeFolder(folder);
      this.#folders.add(folder);
    }
  }

  /** Returns the files that the storage does not have. */
  async #fetchSingly(files: readonly FetchedFile[]): Promise<readonly FetchedFile[]> {
    const { cloudServerId, signal } = this.job;
    const missing: FetchedFile[] = [];
    const keyOf = ({ path, ms }: FetchedFile) => objectKeyOf(cloudServerId, path, ms);
    const smallSize = files.length > KEYS_AT_ONCE ? SMALL_FILE : 0;
    const groups = inGroups(files, KEYS_AT_ONCE);
    await mapConcurrently(groups, GROUPS_AT_ONCE, signal, async (group, groupSignal) => {
      const urls = await presignDownloadUrlMap(cloudServerId, group.map(keyOf), groupSignal);
      await this.#makeFolders(group);
      const small = new Map<string, Buffer>();
      await mapConcurrently(group, AT_ONCE, groupSignal, async (file, shared) => {
        const fetch = async (url: string) => {
          const options = { signal: shared, limit: this.#limit, smallSize };
          const content = await fetchFile(url, this.#targetOf(file.path), options);
          if (typeof content === 'string') this.contents.set(file.path, content);
          else if (content) small.set(file.path, content);
          return content !== undefined;
        };
        if (!(await this.#fetchWithRenewal(keyOf(file), urls, shared, fetch))) {
          missing.push(file);
          return;
        }
        this.#done += 1;
        this.#reportProgress();
      });
      if (small.size > 0) await this.#unpack(small, groupSignal);
    });
    return missing;
  }

  /** Does not flush the files to the disk. */
  async #unpack(small: ReadonlyMap<string, Buffer>, signal: AbortSignal): Promise<void> {
    this.#thread ??= new FileThread();
    const files = [...small].map(([path, { length }]) => ({ size: length, to: this.#targetOf(path) }));
    const packed = Buffer.concat([...small.values()]);
    const [contents = []] = await this.#thread.run([{ kind: 'gunzip', packed, files }]);
    for (const [index, [path, content]] of [...small].entries()) {
      const unpackHere = () =>
        unpack(Readable.from([content]), this.#targetOf(path), { signal, limit: this.#limit });
      this.contents.set(path, contents[index] ?? (await unpackHere()));
    }
  }

  /** On a slow connection an address can expire before its use, and is renewed once. */
  async #fetchWithRenewal(
    key: string,
    urls: ReadonlyMap<string, string>,
    signal: AbortSignal,
    fetch: (url: string) => Promise<boolean>,
  ): Promise<boolean> {
    const url = urls.get(key);
    if (!url) return false;
    try {
      return await fetch(url);
    } catch (error) {
      if (!isRefused(error)) throw error;
      const renewed = await presignDownloadUrlMap(this.job.cloudServerId, [key], signal);
      return fetch(renewed.get(key) ?? url);
    }
  }

  /** Extracts files from the archives of their batches. Returns the files that no archive contains. */
  async #fetchArchives(files: readonly FetchedFile[]): Promise<readonly FetchedFile[]> {
    const { cloudServerId, signal } = this.job;
    const left = new Set(files);
    const batches = new Map<number, FetchedFile[]>();
    for (const file of files) {
      const batch = batches.get(file.ms);
      if (batch) batch.push(file);
      else batches.set(file.ms, [file]);
    }
    for (const group of inGroups([...batches.keys()], KEYS_AT_ONCE)) {
      const keys = group.map((ms) => archiveKeyOf(cloudServerId, ms));
      const urls = await presignDownloadUrlMap(cloudServerId, keys, signal);
      await mapConcurrently(group, ARCHIVES_AT_ONCE, signal, async (ms, shared) => {
        const batch = batches.get(ms) ?? [];
        for (const file of await this.#takeFromArchive(ms, batch, urls, shared)) left.delete(file);
      });
    }
    return [...left];
  }

  /** Returns the files that the archive contained. */
  async #takeFromArchive(
    ms: number,
    batch: readonly FetchedFile[],
    urls: ReadonlyMap<string, string>,
    signal: AbortSignal,
  ): Promise<readonly FetchedFile[]> {
    const archive = `${this.job.into}.${ms}.zip`;
    const onProgress = (received: number, totalBytes: number) => {
      this.#archives.set(ms, { fileCount: batch.length, received, totalBytes });
      this.#reportProgress();
    };
    const key = archiveKeyOf(this.job.cloudServerId, ms);
    const fetch = (url: string) => fetchObject(url, archive, signal, onProgress);
    if (!(await this.#fetchWithRenewal(key, urls, signal, fetch))) return [];
    const files = new Map(batch.map((file) => [file.path, file]));
    const receivedPaths = new Set<string>();
    this.#limit.add(archive, { packed: (await stat(archive)).size });
    await extractZip(archive, this.job.into, {
      signal,
      rename: (name) => [name.replaceAll('\\', '/').replace(/^\/+/, '')].find((path) => files.has(path)),
      onEntry: ({ path, size }) => {
        this.#limit.add(path, { unpacked: size });
        receivedPaths.add(path);
      },
    });
    await rm(archive);
    const taken = batch.filter(({ path }) => receivedPaths.has(path));
    this.#done += taken.length;
    this.#archives.delete(ms);
    this.#reportProgress();
    return taken;
  }
}
