import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { extractZip } from '#node/archive';
import { FailureError } from '#node/failure';
import { FileThread } from '#node/folders/file-thread';
import { inGroups, mapConcurrently } from '#node/map-concurrently';
import { archiveKeyOf, type FetchedFile, objectKeyOf } from '../world-files';
import { fetchDeltaZipBatchTimestampsMs } from './cloud-index';
import type { ArchiveProgress } from './progress-rules';
import { fetchFile, fetchObject, unpack } from './storage';
import { isRefused, presignDownloadUrlMap } from './web-api';

const AT_ONCE = 32;
/** While one group of files is fetched, the addresses of the next are asked for. */
const GROUPS_AT_ONCE = 2;
/** Files of at most this compressed size are unpacked together, if there are many files. */
const SMALL_FILE = 64 * 1024;
/** Archives are large, and one after another fills the line as well. */
const ARCHIVES_AT_ONCE = 4;
/** Addresses are good for two hours: they are asked for when their files have their turn. */
const KEYS_AT_ONCE = 200;

interface FetchJob {
  readonly cloudServerId: string;
  readonly files: readonly FetchedFile[];
  /** An empty folder that nobody else uses. */
  readonly into: string;
  readonly signal: AbortSignal;
  readonly onProgress: (done: number, archives: readonly ArchiveProgress[]) => void;
}

/**
 * Brings files of the cloud into a folder, but for empty ones. All of them, or it fails. Returns the hashes of those that
 * were not in an archive.
 */
export async function fetchFiles(job: FetchJob): Promise<ReadonlyMap<string, string>> {
  const fetching = new Fetching(job);
  await fetching.run();
  return fetching.contents;
}

class Fetching {
  readonly contents = new Map<string, string>();
  readonly #archives = new Map<number, ArchiveProgress>();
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
    const isArchived = ({ ms }: FetchedFile) => archived.size === 0 || archived.has(ms);

    const single = await this.#fetchArchives(stored.filter(isArchived));
    const missing = await this.#fetchSingly([...single, ...stored.filter((file) => !isArchived(file))]);
    const lost = await this.#fetchArchives(missing.filter((file) => !isArchived(file)));
    const [first = missing.find(isArchived)] = lost;
    if (first) throw new FailureError('cloudFilesLost', { file: first.path });
  }

  #tell(): void {
    this.job.onProgress(this.#done, [...this.#archives.values()]);
  }

  readonly #placeOf = (path: string) => join(this.job.into, path);

  /** Answers the files that the storage does not have. */
  async #fetchSingly(files: readonly FetchedFile[]): Promise<readonly FetchedFile[]> {
    const { cloudServerId, signal } = this.job;
    const missing: FetchedFile[] = [];
    const keyOf = ({ path, ms }: FetchedFile) => objectKeyOf(cloudServerId, path, ms);
    const smallSize = files.length > KEYS_AT_ONCE ? SMALL_FILE : 0;
    const groups = inGroups(files, KEYS_AT_ONCE);
    await mapConcurrently(groups, GROUPS_AT_ONCE, signal, async (group, ofGroups) => {
      const urls = await presignDownloadUrlMap(cloudServerId, group.map(keyOf), ofGroups);
      const small = new Map<string, Buffer>();
      await mapConcurrently(group, AT_ONCE, ofGroups, async (file, shared) => {
        const fetch = async (url: string) => {
          const content = await fetchFile(url, this.#placeOf(file.path), shared, undefined, smallSize);
          if (typeof content === 'string') this.contents.set(file.path, content);
          else if (content) small.set(file.path, content);
          return content !== undefined;
        };
        if (!(await this.#fetch(keyOf(file), urls, shared, fetch))) {
          missing.push(file);
          return;
        }
        this.#done += 1;
        this.#tell();
      });
      if (small.size > 0) await this.#unpack(small, ofGroups);
    });
    return missing;
  }

  /** Unpacks small files, which are not flushed to the disk yet. */
  async #unpack(small: ReadonlyMap<string, Buffer>, signal: AbortSignal): Promise<void> {
    this.#thread ??= new FileThread();
    const files = [...small].map(([path, { length }]) => ({ size: length, to: this.#placeOf(path) }));
    const packed = Buffer.concat([...small.values()]);
    const [contents = []] = await this.#thread.run([{ kind: 'gunzip', packed, files }]);
    for (const [index, [path, content]] of [...small].entries()) {
      const unpackHere = () => unpack(Readable.from([content]), this.#placeOf(path), signal);
      this.contents.set(path, contents[index] ?? (await unpackHere()));
    }
  }

  /** On a slow line an address can expire before its turn comes, and is renewed once. */
  async #fetch(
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

  /** Takes files out of the archives of their batches. Answers those that are in none. */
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
        const wanted = batches.get(ms) ?? [];
        for (const file of await this.#takeFromArchive(ms, wanted, urls, shared)) left.delete(file);
      });
    }
    return [...left];
  }

  /** Answers the files that were in the archive. */
  async #takeFromArchive(
    ms: number,
    wanted: readonly FetchedFile[],
    urls: ReadonlyMap<string, string>,
    signal: AbortSignal,
  ): Promise<readonly FetchedFile[]> {
    const archive = `${this.job.into}.${ms}.zip`;
    const onProgress = (received: number, totalBytes: number) => {
      this.#archives.set(ms, { fileCount: wanted.length, received, totalBytes });
      this.#tell();
    };
    const key = archiveKeyOf(this.job.cloudServerId, ms);
    const fetch = (url: string) => fetchObject(url, archive, signal, onProgress);
    if (!(await this.#fetch(key, urls, signal, fetch))) return [];
    const files = new Map(wanted.map((file) => [file.path, file]));
    const found = new Set<string>();
    await extractZip(archive, this.job.into, {
      signal,
      rename: (name) => [name.replaceAll('\\', '/').replace(/^\/+/, '')].find((path) => files.has(path)),
      onEntry: ({ path }) => void found.add(path),
    });
    await rm(archive);
    const taken = wanted.filter(({ path }) => found.has(path));
    this.#done += taken.length;
    this.#archives.delete(ms);
    this.#tell();
    return taken;
  }
}
