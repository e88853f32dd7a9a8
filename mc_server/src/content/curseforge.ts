import { basename, isAbsolute, join } from 'node:path';
import { throwIfAborted } from '#node/cancellation';
import { askForCurseForgeFile, statusOf } from '#node/curseforge-access';
import { FailureError, knownFailureOf } from '#node/failure';
import { requestJson } from '#node/http';
import { replaceWithCopy } from '#node/safe-file';
import { services } from '#node/services';
import { stageOf } from '#shared/texts/stages';
import { type FetchOptions, fetchFile, type OnStage, reportProgress } from '../jars';
import { logWarn } from '../log';
import { isFileName } from './rows';

interface CurseForgeFileRequest {
  readonly fileId: number;
  readonly fileName: string;
  /** An address, or a path on this computer when the host has already downloaded the file. */
  readonly downloadUrl?: string;
}

/** When a failure contains this code, the host downloads the file in a browser window and repeats the request. */
const NEEDS_BROWSER = 'CF_REQUIRES_BROWSER_RESOLUTION:';

export const isWebAddress = (text: string): boolean => /^https?:\/\//i.test(text);

/** The author of the file allows downloads only in browsers. */
class NoAddress extends Error {
  constructor() {
    super('CurseForge has no download address for the file');
  }
}

/** Whether the user can download the file in a browser. All other failures have a failure code or a system error. */
export const needsBrowser = (error: unknown): boolean =>
  error instanceof Error &&
  (error instanceof NoAddress || [401, 403].includes(statusOf(error) ?? 0) || needsBrowser(error.cause));

/** Adds a text for players, because the code above would blame the author of the file. */
function explained(error: unknown, fileName: string): unknown {
  const isOfDisk = error instanceof Error && 'path' in error;
  if (knownFailureOf(error) || isOfDisk || needsBrowser(error)) return error;
  return new FailureError('contentNotDownloaded', { names: fileName }, { cause: error });
}

/** Downloads a file of CurseForge into a folder and returns its path. Some authors allow downloads only in browsers. */
export async function fetchCurseForgeFile(
  { fileId, fileName, downloadUrl }: CurseForgeFileRequest,
  folder: string,
  onProgress: OnStage = () => {},
  options: FetchOptions = {},
): Promise<string> {
  const { signal } = options;
  try {
    const name = basename(fileName.replaceAll('\\', '/'));
    if (!isFileName(name)) throw new Error(`${JSON.stringify(fileName)} is not a file name`);
    const path = join(folder, name);
    const given = downloadUrl?.trim() ?? '';
    if (isAbsolute(given)) {
      await replaceWithCopy(path, given, { signal });
      onProgress(stageOf('copiedFile', { name }));
      return path;
    }
    const source = await findFile(fileId, given, options);
    onProgress(stageOf('downloadingFile', { name }));
    const digests = { ...options.digests, ...source.digests };
    await downloadCurseForgeFile(fileId, source.url, path, onProgress, { ...options, digests });
    onProgress(stageOf('downloadedFile', { name }));
    return path;
  } catch (error) {
    throwIfAborted(signal);
    logWarn(`[CurseForge] ${fileName} (fileId=${fileId}) cannot be fetched:`, error);
    const cause = explained(error, fileName);
    throw new Error(`${NEEDS_BROWSER} ${fileName} (fileId=${fileId})`, { cause });
  }
}

/** The catalogue's record of a file. `downloadUrl` is null for files that only browsers may download. */
interface FileRecord {
  readonly id?: number;
  readonly downloadUrl?: string | null;
  readonly hashes?: readonly { readonly algo: number; readonly value: string }[];
}

const SHA1 = 1;

interface FoundFile {
  readonly url: string;
  readonly digests?: FetchOptions['digests'];
}

/** The catalogue knows the digest of the file, which a caller with an address may not know. */
async function findFile(
  fileId: number,
  given: string,
  { digests, signal }: FetchOptions,
): Promise<FoundFile> {
  if (!isWebAddress(given)) return lookupCurseForgeFile(fileId, signal);
  if (Object.values(digests ?? {}).some(Boolean)) return { url: given };
  const record = await lookupCurseForgeFile(fileId, signal).catch(() => undefined);
  return { ...record, url: given };
}

async function lookupCurseForgeFile(fileId: number, signal: AbortSignal | undefined): Promise<FoundFile> {
  const url = `${services().webApi}/api/curseforge/batch-files`;
  const answer = await requestJson(url, {
    method: 'POST',
    body: { fileIds: [fileId] },
    signal,
    isRepeatable: true,
  });
  const [file] = (answer as { readonly data?: readonly FileRecord[] } | undefined)?.data ?? [];
  if (!file?.downloadUrl) throw new NoAddress();
  const sha1 = file.hashes?.find(({ algo }) => algo === SHA1)?.value;
  return { url: file.downloadUrl, digests: sha1 ? { sha1 } : {} };
}

async function downloadCurseForgeFile(
  fileId: number,
  address: string,
  path: string,
  onProgress: OnStage,
  options: FetchOptions,
): Promise<void> {
  const name = basename(path);
  await askForCurseForgeFile(fileId, address, (url, headers) =>
    fetchFile(url, path, {
      ...options,
      headers,
      refusal: (status) => `HTTP ${status} while downloading ${name}`,
      onProgress: reportProgress(stageOf('downloading', { name }), onProgress),
    }),
  );
}
