import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { chmod, open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { throwIfAborted } from '#node/cancellation';
import { download } from '#node/download';
import { flushFile } from '#node/durable';
import { FailureError } from '#node/failure';
import { openAnswer, runRequest } from '#node/http';
import { reliableRetry } from '#node/retry';
import { UPLOAD_PIECE, upload } from '#node/upload';
import { createContentHash } from '../world-files';
import type { PackedFile } from './pack-file';
import { StallDetector } from './stall-detector';
import { httpErrorIn, isRefused, type UploadTarget } from './web-api';

/** A transfer may take any time, but must not be inactive for longer than this. */
const SILENCE_MS = 60_000;
const MAX_SILENT_ATTEMPTS = 5;
const CHUNK = 256 * 1024;

async function* contentOf(path: string): AsyncGenerator<Buffer> {
  const file = await open(path);
  try {
    for (;;) {
      const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(UPLOAD_PIECE));
      if (bytesRead === 0) return;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

interface StoreOptions {
  readonly signal: AbortSignal;
  readonly silenceMs?: number;
  readonly stallDetector?: StallDetector;
}

async function put(
  { packed, size }: PackedFile,
  { uploadUrl, headers }: UploadTarget,
  { signal, silenceMs = SILENCE_MS }: StoreOptions,
  onSent: (bytes: number) => void,
): Promise<void> {
  const content = typeof packed === 'string' ? contentOf(packed) : packed;
  try {
    await upload(uploadUrl, content, size, { headers, signal, silenceMs, onSent });
  } catch (error) {
    if (!isRefused(error)) throw error;
    throw new Error(`Client error: ${httpErrorIn(error)?.status}`, { cause: error });
  }
}

const isServiceTimeout = (error: unknown): error is FailureError =>
  error instanceof FailureError && error.failure.code === 'serviceSilent';

/** `reliableRetry` stops at a `TimeoutError`, but here a time-out must only end one attempt. */
const asRetryableError = (error: unknown): unknown =>
  isServiceTimeout(error) ? Object.assign(new Error(error.message), { failure: error.failure }) : error;

/** Uploads a file, and keeps trying while the connection is down. `renew` requests a new address when the old one expires. */
export async function storeObject(
  file: PackedFile,
  place: UploadTarget,
  renew: (signal: AbortSignal) => Promise<readonly UploadTarget[]>,
  options: StoreOptions,
): Promise<void> {
  const { signal, stallDetector = new StallDetector() } = options;
  let current = place;
  /** Whether the current address has replaced a refused one and was not used yet. */
  let isRenewed = false;
  let maxSent = 0;
  // Each attempt starts from the beginning, and repeated bytes are no progress.
  const onSent = (bytes: number) => {
    if (bytes <= maxSent) return;
    maxSent = bytes;
    stallDetector.recordProgress();
  };
  const attempt = async () => {
    try {
      await put(file, current, options, onSent);
    } catch (error) {
      stallDetector.recordError(error);
      const isExpired = isRefused(error) && !isRenewed;
      if (isExpired) [current = place] = await renew(signal);
      isRenewed = isExpired;
      throw asRetryableError(error);
    }
  };
  await stallDetector.track(new URL(place.uploadUrl).host, () =>
    reliableRetry(attempt, {
      signal,
      maxRetries: 100,
      initialDelayMs: 1000,
      shouldRetry: (error) => isRenewed || !isRefused(error),
    }),
  );
}

/** Returns false when the storage does not have the object. */
export async function fetchObject(
  url: string,
  target: string,
  signal: AbortSignal,
  onProgress?: (received: number, total: number) => void,
  silenceMs = SILENCE_MS,
): Promise<boolean> {
  for (let attempt = 1; ; attempt++) {
    try {
      await download(url, target, {
        signal,
        firstByteMs: silenceMs,
        silenceMs,
        skipsFlush: true, // the file is unpacked at once
        onProgress: ({ received, total = 0 }) => onProgress?.(received, total),
      });
      return true;
    } catch (error) {
      if (httpErrorIn(error)?.status === 404) return false;
      if (!isServiceTimeout(error) || attempt === MAX_SILENT_ATTEMPTS) throw error;
    }
  }
}

const MAX_GROWTH = 200;

/**
 * Limits the unpacked data of a download to 200 times its packed size and a constant. Otherwise a member could fill the
 * disks of all others with a small upload.
 */
export class UnpackLimit {
  #excess = 0;

  constructor(private readonly maxExcess = 2 ** 30) {}

  add(file: string, bytes: { readonly packed?: number; readonly unpacked?: number }): void {
    const { packed = 0, unpacked = 0 } = bytes;
    this.#excess += unpacked - MAX_GROWTH * packed;
    if (this.#excess > this.maxExcess) throw new FailureError('cloudFileGrows', { file });
  }
}

interface UnpackOptions {
  readonly signal: AbortSignal;
  readonly limit: UnpackLimit;
}

/** Returns the content hash. Permissions are not shared, but scripts of the server may call each other. */
export async function unpack(
  content: Readable,
  target: string,
  { signal, limit }: UnpackOptions,
): Promise<string> {
  const hash = createContentHash();
  const gunzip = createGunzip({ chunkSize: CHUNK });
  let packed = 0;
  let isScript: boolean | undefined;
  await pipeline(
    content,
    gunzip,
    async function* read(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        limit.add(basename(target), { packed: gunzip.bytesWritten - packed, unpacked: chunk.length });
        packed = gunzip.bytesWritten;
        isScript ??= chunk.toString('latin1', 0, 2) === '#!';
        hash.update(chunk);
        yield chunk;
      }
    },
    createWriteStream(target),
    { signal },
  );
  if (isScript) await chmod(target, 0o755);
  return hash.digest('base64url');
}

interface FetchOptions extends UnpackOptions {
  readonly silenceMs?: number;
  /** A file of at most this compressed size may be returned compressed, without being written. */
  readonly smallSize?: number;
}

/** Unpacks a file during the download and returns its content hash, or returns a small file still compressed. */
async function streamFile(url: string, target: string, options: FetchOptions): Promise<string | Buffer> {
  const { signal, limit, silenceMs = SILENCE_MS, smallSize = 0 } = options;
  let content: string | Buffer = '';
  await runRequest(url, signal, async (deadline) => {
    deadline.setLimit(silenceMs);
    const { body, headers } = await openAnswer(
      url,
      { headers: { 'accept-encoding': 'identity' } },
      deadline.signal,
    );
    body.on('data', () => deadline.setLimit(silenceMs));
    const isSmall = Number(headers['content-length'] ?? Number.NaN) <= smallSize;
    content = isSmall ? await buffer(body) : await unpack(body, target, { signal: deadline.signal, limit });
  });
  return content;
}

/**
 * Downloads and unpacks a file into an existing folder, flushes it to the disk and returns its content hash. Returns
 * undefined when the storage does not have the file.
 */
export async function fetchFile(
  url: string,
  target: string,
  options: FetchOptions,
): Promise<string | Buffer | undefined> {
  const content = await receiveFile(url, target, options);
  if (typeof content === 'string') await flushFile(target); // in parallel with other downloads
  return content;
}

/**
 * After a broken connection, downloads the compressed file to the disk, because only such a download can continue where
 * it stopped.
 */
async function receiveFile(
  url: string,
  target: string,
  options: FetchOptions,
): Promise<string | Buffer | undefined> {
  const { signal, silenceMs } = options;
  try {
    return await streamFile(url, target, options);
  } catch (error) {
    throwIfAborted(signal);
    if (httpErrorIn(error)?.status === 404) return undefined;
    if (isRefused(error)) throw error;
  }
  // A hash, because the file's own name with a suffix could be too long. No shared file has such a name.
  const name = createHash('sha1').update(basename(target)).digest('hex');
  const packed = join(dirname(target), `.vezorivarive-${name}.gz`);
  if (!(await fetchObject(url, packed, signal, undefined, silenceMs))) return undefined;
  const content = await unpack(createReadStream(packed), target, options);
  await rm(packed);
  return content;
}
