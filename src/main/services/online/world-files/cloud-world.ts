import { parseMeaningfulLastUploadedMs } from '#shared/rules/last-upload';
import { batchTimeOf, LEDGER, pathOfCloudName } from './names';
import type { WorldNote } from './note';

/** A row of the table `files`: one version of one file. Older versions have rows of their own. */
export interface CloudFileRow {
  readonly file_name: string;
  readonly last_uploaded: string;
  readonly size?: number | null;
  readonly file_size?: number | null;
}

export interface CloudFile {
  /** Its version: the instant of the batch that brought it, in milliseconds. */
  readonly ms: number;
  /** The same as the backend wrote it, for whoever reports the file as deleted. */
  readonly lastUploaded: string;
  /** An empty file, for which nothing is stored. */
  readonly isEmpty: boolean;
}

/** The newest version of every file in the cloud. */
export interface CloudWorld {
  /** Undefined while nothing was ever uploaded. */
  readonly version?: number;
  readonly files: ReadonlyMap<string, CloudFile>;
}

/** What `lastUploaded` of a record says before the first upload or download. */
export const MULTIHOST_NEVER_UPLOADED_SENTINEL = '1970-01-01T00:00:00.000Z';

/**
 * Reads the rows of all versions, in the order of the listing. A late repeat of an old batch can set back the time in the
 * server's own row, so that the newest file counts too.
 */
export function readCloudWorld(rows: readonly CloudFileRow[], lastUploaded?: string | null): CloudWorld {
  const files = new Map<string, CloudFile>();
  let version = parseMeaningfulLastUploadedMs(lastUploaded) ?? undefined;
  for (const row of rows) {
    const path = pathOfCloudName(row.file_name);
    if (path === undefined) continue;
    const ms = Date.parse(row.last_uploaded);
    // Left out, the file would count as deleted by somebody.
    if (!Number.isFinite(ms)) throw new Error(`The cloud has no time for ${path}`);
    version = Math.max(version ?? 0, ms);
    if (ms < (files.get(path)?.ms ?? Number.NEGATIVE_INFINITY)) continue;
    const size = row.size ?? row.file_size;
    const isEmpty = size !== undefined && size !== null && Number(size) <= 0;
    files.set(path, { ms, lastUploaded: row.last_uploaded, isEmpty });
  }
  return { version, files };
}

/** The version from which the copy here has grown. Undefined where nobody knows it any more. */
export function notedWorld({ version, files }: WorldNote): CloudWorld | undefined {
  if (!files) return undefined;
  const batches = new Map<number, CloudFile>();
  const fileOf = (ms: number): CloudFile => {
    const file = batches.get(ms) ?? { ms, lastUploaded: batchTimeOf(ms), isEmpty: false };
    batches.set(ms, file);
    return file;
  };
  return { version, files: new Map(Object.entries(files).map(([path, ms]) => [path, fileOf(ms)])) };
}

/** Whether the cloud has anything but the list of prepared files. */
export const hasFiles = ({ files }: CloudWorld): boolean => files.size > (files.has(LEDGER) ? 1 : 0);

/** The instant of a new batch. Clocks of members differ, and a later version must have the later time. */
export const nextBatchMs = ({ version = 0 }: CloudWorld, now = Date.now()): number =>
  Math.max(Math.floor(now), version + 1);
