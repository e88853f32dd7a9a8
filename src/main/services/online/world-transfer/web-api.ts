import { FailureError } from '#node/failure';
import { HttpError } from '#node/http';
import { reliableRetry } from '#node/retry';
import { services } from '#node/services';
import { askWebApi, resolveAccessToken } from '../backend';
import { batchTimeOf } from '../world-files';
import type { PackedFile } from './pack';

/** A batch of thousands of files takes the web interface its time. */
const PATIENCE_MS = 60_000;
const DOWNLOAD_SECONDS = 7200;

/** The answer of the web interface or of the storage that an error comes from, if there was one. */
export function refusalIn(error: unknown): HttpError | undefined {
  if (error instanceof HttpError) return error;
  return error instanceof Error && error.cause !== undefined ? refusalIn(error.cause) : undefined;
}

/** Whether the other side has refused, and asking again is of no use. */
export function isRefused(error: unknown): boolean {
  const status = refusalIn(error)?.status ?? 0;
  return status >= 400 && status < 500 && ![408, 425, 429].includes(status);
}

async function ask(
  name: string,
  body: object,
  signal: AbortSignal,
  headers?: Readonly<Record<string, string>>,
) {
  if (!(await resolveAccessToken())) throw new FailureError('cloudNeedsSignIn');
  const request = { method: 'POST', what: name, body, headers, signal, timeoutMs: PATIENCE_MS };
  return reliableRetry(() => askWebApi(`/api/cloud/${name}`, request), {
    signal,
    shouldRetry: (error) => !isRefused(error),
  });
}

/** Where one object is to be sent. */
export interface UploadPlace {
  readonly uploadUrl: string;
  readonly headers?: Readonly<Record<string, string>>;
}

/** Asks for the places of these files in a batch, and answers them in the same order. */
export async function presignUploads(
  cloudServerId: string,
  batchMs: number,
  files: readonly PackedFile[],
  signal: AbortSignal,
): Promise<readonly (UploadPlace & { readonly file: PackedFile })[]> {
  const { presignKey } = services();
  const body = {
    server_id: cloudServerId,
    files: files.map(({ objectName, size, sha1 }) => ({ filename: objectName, size, checksum: sha1 })),
    timestamp: batchTimeOf(batchMs),
  };
  const answer = await ask('presign-upload', body, signal, { 'x-quorl-presign-key': presignKey });
  const { uploads = [] } = (answer ?? {}) as { readonly uploads?: readonly Partial<UploadPlace>[] };
  if (!Array.isArray(uploads) || uploads.length < files.length) {
    throw new Error('Presign response missing or incomplete uploads');
  }
  return files.map((file, index) => {
    const { uploadUrl, headers } = uploads[index] ?? {};
    if (!uploadUrl) throw new Error(`Missing upload URL for file ${file.objectName}`);
    return { file, uploadUrl, headers };
  });
}

/** What makes the files of a batch the newest version of the world. */
export interface BatchPost {
  readonly server_id: string;
  readonly timestamp: string;
  readonly folder_hash: string | null;
  readonly uploaded_files: readonly { readonly filename: string; readonly origRelativePath: string }[];
  readonly deleted_files: readonly { readonly relative_path: string; readonly last_uploaded: string }[];
}

export async function postBatch(post: BatchPost, signal: AbortSignal): Promise<void> {
  await ask('postsign-upload', post, signal);
}

export async function deleteBackup(entry: object, signal: AbortSignal): Promise<void> {
  await ask('delete-backup', entry, signal);
}

/** Makes the world what it was when a backup was made, for everybody. */
export async function rollBackWorld(body: object, signal: AbortSignal): Promise<void> {
  await ask('rollback-server', body, signal);
}

/** Where stored objects can be fetched, by their keys. Those that are not there are missing. */
export async function presignDownloadUrlMap(
  cloudServerId: string,
  keys: readonly string[],
  signal: AbortSignal,
): Promise<ReadonlyMap<string, string>> {
  const body = { server_id: cloudServerId, keys, expiresInSeconds: DOWNLOAD_SECONDS };
  const answer = await ask('presign-download', body, signal);
  const { urls } = (answer ?? {}) as {
    readonly urls?: readonly { readonly key?: string; readonly url?: string }[];
  };
  if (!Array.isArray(urls)) throw new Error('[CloudWorldSync] presign-download response missing urls array');
  return new Map(urls.flatMap(({ key, url }) => (key && url ? [[key, url]] : [])));
}
