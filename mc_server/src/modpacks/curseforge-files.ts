/*
 * Gets the files of a CurseForge pack in two phases: ids are first exchanged for records in one
 * batch request, then the records are downloaded or copied into a folder. Addresses or paths
 * supplied from outside take precedence over those in the records. Throughout, a size of 0 stands
 * for unknown or absent, which decides whether a file is reused and whether its size is checked.
 */
import { copyFile, mkdir, stat } from 'node:fs/promises';
import { basename, isAbsolute, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { HttpError, requestJson } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { stageOf } from '#shared/texts/stages';
import { fetchCurseForgeFile } from '../content';
import type { OnStage } from '../jars';

/** Addresses or paths, by file id, of files that the service cannot download itself. */
type ResolvedFiles = ReadonlyMap<number, string>;

/**
 * Converts an untyped object into the map, as {"12": " /tmp/a.jar "} becomes 12 → "/tmp/a.jar".
 * Entries with a non-numeric key or a blank source are dropped, and null gives an empty map.
 */
export const normalizeResolvedUrls = (given: unknown): ResolvedFiles =>
  new Map(
    Object.entries(given ?? {}).flatMap(([id, source]) => {
      const [number, text] = [Number(id), String(source ?? '').trim()];
      return Number.isFinite(number) && text !== '' ? [[number, text] as const] : [];
    }),
  );

interface CfFileObject {
  readonly id: number;
  readonly fileName: string;
  readonly downloadUrl: string | undefined;
  readonly fileLength: number;
  readonly sha1: string | undefined;
}

const SHA1 = 1;

/**
 * Reduces the name to its last segment, with backslashes treated as separators, so "mods\a.jar"
 * becomes "a.jar" and joins directly onto the target folder. A missing or unreadable length
 * becomes 0, and an empty address becomes undefined so that it counts as no source.
 */
function toCfFileObject(row: Readonly<Record<string, unknown>>): CfFileObject {
  const { id, fileName, downloadUrl, hashes } = row;
  const lists = Array.isArray(hashes) ? (hashes as readonly { algo?: number; value?: string }[]) : [];
  return {
    id: Number(id),
    fileName: basename(String(fileName ?? '').replaceAll('\\', '/')).trim(),
    downloadUrl: typeof downloadUrl === 'string' && downloadUrl !== '' ? downloadUrl : undefined,
    fileLength: Number(row['fileLength'] ?? row['fileSize'] ?? row['size']) || 0,
    sha1: lists.find(({ algo }) => algo === SHA1)?.value,
  };
}

/**
 * Separates three cases: an HTTP status with up to 400 characters of its body on one line, an
 * answer that is not JSON, recognised by its SyntaxError cause, and everything else.
 */
function failureOf(error: unknown): string {
  if (error instanceof HttpError) {
    const body = error.body.replace(/\s+/g, ' ').trim().slice(0, 400);
    return `Batch file fetch failed: HTTP ${error.status}${body && ` — ${body}`}`;
  }
  const cause = error instanceof Error ? error.cause : undefined;
  if (cause instanceof SyntaxError) return `Batch file fetch: invalid JSON body (${cause.message})`;
  return `Batch file fetch failed: ${messageOf(error)}`;
}

/** Fetches the records of several files in one request. Throws unless all of them exist. */
export async function batchFetchFileObjects(
  ids: readonly number[],
  signal?: AbortSignal,
): Promise<CfFileObject[]> {
  if (ids.length === 0) return [];
  const { webApi } = services();
  if (webApi === '') throw new FailureError('curseForgeNotSetUp');
  // Duplicates are removed because the row count is compared with this list below: [5, 5, 7] asks
  // for two files and expects two rows.
  const fileIds = [...new Set(ids)];
  const url = `${webApi}/api/curseforge/batch-files`;
  const ask = () => requestJson(url, { method: 'POST', body: { fileIds }, signal, isRepeatable: true });
  let answer: unknown;
  try {
    const steady = { initialDelayMs: 1000, backoffStrategy: 'steady', jitterRatio: 0 };
    answer = await reliableRetry(ask, { ...steady, maxRetries: 2, disableDefaultHealthCheck: true, signal });
  } catch (error) {
    // Comes before the wrapping, so that a cancelled job is not reported as a failed batch fetch.
    throwIfAborted(signal);
    throw new Error(failureOf(error), { cause: error });
  }
  const { data } = (answer ?? {}) as { readonly data?: unknown };
  const rows = Array.isArray(data) ? (data as readonly Readonly<Record<string, unknown>>[]) : [];
  if (rows.length !== fileIds.length) {
    const cause = new Error(
      `CurseForge batch-files returned ${rows.length} rows for ${fileIds.length} manifest file ids — cannot map downloads safely`,
    );
    const values = { missing: fileIds.length - rows.length, count: fileIds.length };
    throw new FailureError('packFilesUnknown', values, { cause });
  }
  return rows.map(toCfFileObject);
}

/**
 * Returns 0 for a missing path, a folder and an empty file alike, so callers need only one test
 * for "not there".
 */
const sizeOf = async (path: string): Promise<number> => {
  const stats = await stat(path).catch(() => undefined);
  return stats?.isFile() ? stats.size : 0;
};

/**
 * Accepts a web address, or an absolute path to a file that is not empty. Relative paths are
 * refused.
 */
async function isUsableResolvedUrl(source: string): Promise<boolean> {
  return /^https?:\/\//i.test(source) || (isAbsolute(source) && (await sizeOf(source)) > 0);
}

/** Whether one of the folders already contains the file, judged by name and size. */
async function isPackFilePresent({ fileName, fileLength }: CfFileObject, folders: readonly string[]) {
  const sizes = await Promise.all(folders.map((folder) => sizeOf(join(folder, fileName))));
  // With an unknown length, any file of that name that is not empty is accepted.
  return sizes.some((size) => size > 0 && (fileLength === 0 || size === fileLength));
}

export interface PackFilesOptions {
  readonly onStage: OnStage;
  readonly resolved: ResolvedFiles;
  /** A second folder, from which files are copied instead of downloaded again. */
  readonly modsInPlace?: string;
  readonly signal?: AbortSignal;
}

/**
 * Downloads the files of a pack into a folder. All sources are determined before the first download: files without
 * one are reported together, so that the host can let the user download them in a browser window.
 */
export async function fetchPackFiles(
  files: readonly CfFileObject[],
  folder: string,
  { onStage, resolved, modsInPlace, signal }: PackFilesOptions,
): Promise<{ readonly present: number }> {
  const folders = modsInPlace ? [folder, modsInPlace] : [folder];
  const planned = [];
  for (const file of files) {
    const given = resolved.get(file.id);
    const isGiven = given !== undefined && (await isUsableResolvedUrl(given));
    const isPresent = await isPackFilePresent(file, folders);
    // An unusable given source falls back to the record's own address. The result may therefore be
    // a local path as well as an address.
    planned.push({ file, isPresent, source: isGiven ? given : file.downloadUrl });
  }
  // A file that is already present needs no source, so it is never reported as missing.
  const missing = planned.filter(({ isPresent, source }) => !isPresent && !source);
  if (missing.length > 0) {
    const ids = missing.map(({ file }) => file.id).join(',');
    throw new Error(`CF_REQUIRES_BROWSER_RESOLUTION: modpack files missing CDN URLs (fileIds=${ids})`);
  }

  await mkdir(folder, { recursive: true });
  for (const [index, { file, isPresent, source }] of planned.entries()) {
    const { id: fileId, fileName, fileLength, sha1 } = file;
    const place = { number: index + 1, count: planned.length, name: fileName };
    onStage(stageOf(isPresent ? 'packFilePresent' : 'packFile', place));
    const path = join(folder, fileName);
    // Size 0 in the target folder means that the match came from modsInPlace, so the file still
    // has to be copied.
    if (isPresent && modsInPlace && (await sizeOf(path)) === 0)
      await copyFile(join(modsInPlace, fileName), path);
    if (isPresent) continue;
    // A length of 0 becomes undefined, since it means unknown and must not be passed on as an
    // expected size.
    const options = { digests: { sha1 }, size: fileLength || undefined, signal };
    await fetchCurseForgeFile({ fileId, fileName, downloadUrl: source }, folder, undefined, options);
  }
  // Counts files found before the loop, including those copied from modsInPlace, but not the
  // downloaded ones.
  return { present: planned.filter(({ isPresent }) => isPresent).length };
}
