import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { askWebApi, resolveAccessToken } from '../backend';
import { batchTimeOf } from '../world-files';
import type { PackedFile } from './pack-file';

/** The web API needs long for a batch of thousands of files. */
const REQUEST_TIMEOUT_MS = 60_000;
/** How long a download address is valid. */
const DOWNLOAD_SECONDS = 7200;

/** The HTTP error of the web API or the storage that caused an error, if any. */
export function httpErrorIn(error: unknown): HttpError | undefined {
  if (error instanceof HttpError) return error;
  return error instanceof Error && error.cause !== undefined ? httpErrorIn(error.cause) : undefined;
}

/** Whether the service rejected the request, so that a retry is useless. */
export function isRefused(error: unknown): boolean {
  const status = httpErrorIn(error)?.status ?? 0;
  return status >= 400 && status < 500 && ![408, 425, 429].includes(status);
}

async function postToCloudApi(
  name: string,
  body: object,
  signal: AbortSignal,
  options?: { readonly headers?: Readonly<Record<string, string>>; readonly isRepeatable?: boolean },
) {
  if (!(await resolveAccessToken())) throw new FailureError('cloudNeedsSignIn');
  const request = { method: 'POST', what: name, body, signal, timeoutMs: REQUEST_TIMEOUT_MS, ...options };
  return reliableRetry(() => askWebApi(`/api/cloud/${name}`, request), {
    signal,
    shouldRetry: (error) => !isRefused(error),
  });
}

/** The address for the upload of one object. */
export interface UploadTarget {
  readonly uploadUrl: string;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Requests upload addresses for files of a batch. Returns them in the same order. */
export async function presignUploads(
  cloudServerId: string,
  batchMs: number,
  files: readonly PackedFile[],
  signal: AbortSignal,
): Promise<readonly (UploadTarget & { readonly file: PackedFile })[]> {
  const { presignKey } = services();
  const body = {
    server_id: cloudServerId,
    files: files.map(({ objectName, size, sha1 }) => ({ filename: objectName, size, checksum: sha1 })),
    timestamp: batchTimeOf(batchMs),
  };
  const answer = await postToCloudApi('presign-upload', body, signal, {
    headers: { 'x-quorl-presign-key': presignKey },
    isRepeatable: true,
  });
  const { uploads = [] } = (answer ?? {}) as { readonly uploads?: readonly Partial<UploadTarget>[] };
  if (!Array.isArray(uploads) || uploads.length < files.length) {
    throw new Error('Presign response missing or incomplete uploads');
  }
  return files.map((file, index) => {
    const { uploadUrl, headers } = uploads[index] ?? {};
    if (!uploadUrl) throw new Error(`Missing upload URL for file ${file.objectName}`);
    return { file, uploadUrl, headers };
  });
}

/** The request that makes a batch the newest version of the world. */
export interface BatchPost {
  readonly server_id: string;
  readonly timestamp: string;
  readonly folder_hash: string | null;
  readonly uploaded_files: readonly { readonly filename: string; readonly origRelativePath: string }[];
  readonly deleted_files: readonly { readonly relative_path: string; readonly last_uploaded: string }[];
}

export async function postBatch(post: BatchPost, signal: AbortSignal): Promise<void> {
  await postToCloudApi('postsign-upload', post, signal);
}

export async function deleteBackup(entry: object, signal: AbortSignal): Promise<void> {
  await postToCloudApi('delete-backup', entry, signal);
}

/** Restores a backup of the world for all members. */
export async function rollBackWorld(body: object, signal: AbortSignal): Promise<void> {
  await postToCloudApi('rollback-server', body, signal);
}

/** Download addresses by key. Objects that the storage does not have are missing. */
export async function presignDownloadUrlMap(
  cloudServerId: string,
  keys: readonly string[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const body = { server_id: cloudServerId, keys, expiresInSeconds: DOWNLOAD_SECONDS };
  const answer = await postToCloudApi('presign-download', body, signal, { isRepeatable: true });
  const { urls } = (answer ?? {}) as {
    readonly urls?: readonly { readonly key?: string; readonly url?: string }[];
  };
  if (!Array.isArray(urls)) throw new Error('[CloudWorldSync] presign-download response missing urls array');
  return new Map(urls.flatMap(({ key, url }) => (key && url ? [[key, url]] : [])));
}
