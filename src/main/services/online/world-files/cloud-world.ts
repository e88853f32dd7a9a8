import { parseMeaningfulLastUploadedMs } from '#shared/rules/last-upload';
import { batchTimeOf, LEDGER, pathOfCloudName } from './names';
import { eachInSteps, runSynchronously, type Steps } from './steps';
import type { WorldNote } from './world-note';

/** A row of the table `files`: one version of one file. Older versions have rows of their own. */
export interface CloudFileRow {
  readonly file_name: string;
  readonly last_uploaded: string;
  readonly size?: number | null;
}

export interface CloudFile {
  /** The version: the time of the batch that uploaded this file, in milliseconds. */
  readonly ms: number;
  /** The same time as the backend wrote it. A request to delete the file needs it. */
  readonly lastUploaded: string;
  /** The storage has no object for an empty file. */
  readonly isEmpty: boolean;
}

/** The newest version of every file in the cloud. */
export interface CloudWorld {
  /** The time of the newest batch, in milliseconds. Undefined while nothing was ever uploaded. */
  readonly version?: number;
  readonly files: ReadonlyMap<string, CloudFile>;
}

/** The value of `lastUploaded` in a server record before the first upload or download. */
export const MULTIHOST_NEVER_UPLOADED_SENTINEL = '1970-01-01T00:00:00.000Z';

/**
 * Finds the newest version of each file. The world's version is the newest time of all, because a late repeat of an old
 * batch can set back `last_uploaded` in the server's own row.
 */
export const readCloudWorld = (rows: readonly CloudFileRow[], lastUploaded?: string | null): CloudWorld =>
  runSynchronously(cloudWorldSteps(rows, lastUploaded));

export function* cloudWorldSteps(
  rows: readonly CloudFileRow[],
  lastUploaded?: string | null,
): Steps<CloudWorld> {
  const files = new Map<string, CloudFile>();
  let version = parseMeaningfulLastUploadedMs(lastUploaded) ?? undefined;
  yield* eachInSteps(rows, (row) => {
    const path = pathOfCloudName(row.file_name);
    if (path === undefined) return;
    const ms = Date.parse(row.last_uploaded);
    // Skipping the row would make the file look deleted.
    if (!Number.isFinite(ms)) throw new Error(`The cloud has no time for ${path}`);
    version = Math.max(version ?? 0, ms);
    if (ms < (files.get(path)?.ms ?? Number.NEGATIVE_INFINITY)) return;
    const isEmpty = row.size !== undefined && row.size !== null && Number(row.size) <= 0;
    files.set(path, { ms, lastUploaded: row.last_uploaded, isEmpty });
  });
  return { version, files };
}

/** The cloud version that the local copy is based on. Undefined when this computer has no record of it. */
export function lastSyncedWorld({ version, files }: WorldNote): CloudWorld | undefined {
  if (!files) return undefined;
  const batches = new Map<number, CloudFile>(); // one object for all files of a batch saves memory
  const fileOf = (ms: number): CloudFile => {
    const file = batches.get(ms) ?? { ms, lastUploaded: batchTimeOf(ms), isEmpty: false };
    batches.set(ms, file);
    return file;
  };
  const cloudFiles = new Map<string, CloudFile>();
  for (const path of Object.keys(files)) cloudFiles.set(path, fileOf(files[path] as number));
  return { version, files: cloudFiles };
}

/** Whether the cloud has any file besides the ledger. */
export const hasFiles = ({ files }: CloudWorld): boolean => files.size > (files.has(LEDGER) ? 1 : 0);

/** The time of a new batch. Members' clocks differ, and a newer version must have a later time. */
export const nextBatchMs = ({ version = 0 }: CloudWorld, now = Date.now()): number =>
  Math.max(Math.floor(now), version + 1);
