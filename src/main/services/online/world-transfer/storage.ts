import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { abortable, throwIfAborted } from '#node/cancellation';
import { download } from '#node/download';
import { flushFile } from '#node/durable';
import { FailureError } from '#node/failure';
import { exchange, HttpError, openAnswer, request } from '#node/http';
import { makeFolder } from '#node/paths';
import { reliableRetry } from '#node/retry';
import { contentHash } from '../world-files';
import { Movement } from './movement';
import type { PackedFile } from './pack';
import { isRefused, refusalIn, type UploadPlace } from './web-api';

/** A transfer may take as long as it wants, but not stand still for longer. */
const SILENCE_MS = 60_000;
const MOST_SILENT_ATTEMPTS = 5;
const CHUNK = 256 * 1024;
/** Small enough for a slow line to take one every few seconds. */
const PIECE = 64 * 1024;

/** The file piece by piece, each of which shows that the connection is alive. */
async function* contentOf(path: string, onPiece: (sent: number) => void): AsyncGenerator<Buffer> {
  const file = await open(path);
  try {
    for (let sent = 0; ; ) {
      onPiece(sent);
      const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(PIECE));
      if (bytesRead === 0) return;
      sent += bytesRead;
      yield buffer.subarray(0, bytesRead);
    }
  } finally {
    await file.close();
  }
}

interface StoreOptions {
  readonly signal: AbortSignal;
  readonly silenceMs?: number;
  readonly movement?: Movement;
}

async function put(
  { packed, size }: PackedFile,
  { uploadUrl, headers = {} }: UploadPlace,
  { signal, silenceMs = SILENCE_MS }: StoreOptions,
  onSent: (bytes: number) => void,
): Promise<void> {
  const hasType = Object.keys(headers).some((name) => name.toLowerCase() === 'content-type');
  await exchange(uploadUrl, signal, async (deadline) => {
    const onPiece = (sent: number) => {
      deadline.setLimit(silenceMs);
      onSent(sent);
    };
    deadline.setLimit(silenceMs);
    const answer = await abortable(
      request(uploadUrl, {
        method: 'PUT',
        headers: {
          ...headers,
          ...(!hasType && { 'content-type': 'application/octet-stream' }),
          'content-length': String(size),
        },
        body:
          typeof packed === 'string'
            ? Readable.from(contentOf(packed, onPiece), { objectMode: false })
            : packed,
        signal: deadline.signal,
        headersTimeout: 0,
        bodyTimeout: 0,
      }),
      deadline.signal,
    );
    const text = await answer.body.text();
    if (answer.statusCode < 200 || answer.statusCode >= 300) {
      const refusal = new HttpError(new URL(uploadUrl), answer.statusCode, text);
      throw isRefused(refusal) ? new Error(`Client error: ${refusal.status}`, { cause: refusal }) : refusal;
    }
  });
}

const isSilence = (error: unknown): error is FailureError =>
  error instanceof FailureError && error.failure.code === 'serviceSilent';

/** Silence ends one attempt, not all of them. */
const worthAnotherTry = (error: unknown): unknown =>
  isSilence(error) ? Object.assign(new Error(error.message), { failure: error.failure }) : error;

/** Stores a file, however long the connection is away meanwhile. `renew` answers a new place when the old one expires. */
export async function storeObject(
  file: PackedFile,
  place: UploadPlace,
  renew: (signal: AbortSignal) => Promise<readonly UploadPlace[]>,
  options: StoreOptions,
): Promise<void> {
  const { signal, movement = new Movement() } = options;
  let current = place;
  let farthest = 0;
  // What was sent in vain before is sent anew with each attempt.
  const onSent = (bytes: number) => {
    if (bytes <= farthest) return;
    farthest = bytes;
    movement.moved();
  };
  const attempt = async () => {
    try {
      await put(file, current, options, onSent);
    } catch (error) {
      movement.failed(error);
      if (isRefused(error)) [current = place] = await renew(signal);
      throw worthAnotherTry(error);
    }
  };
  await movement.carry(new URL(place.uploadUrl).host, () =>
    reliableRetry(attempt, {
      signal,
      maxRetries: 100,
      initialDelayMs: 1000,
      shouldRetry: (error) => !isRefused(error),
    }),
  );
}

/** Fetches one object. Answers false when the storage does not have it. */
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
        isPassing: true, // it is unpacked at once
        onProgress: ({ received, total = 0 }) => onProgress?.(received, total),
      });
      return true;
    } catch (error) {
      if (refusalIn(error)?.status === 404) return false;
      if (!isSilence(error) || attempt === MOST_SILENT_ATTEMPTS) throw error;
    }
  }
}

/** Unpacks a file. Returns the hash of its content. */
export async function unpack(packed: Readable, target: string, signal: AbortSignal): Promise<string> {
  const hash = contentHash();
  await pipeline(
    packed,
    createGunzip({ chunkSize: CHUNK }),
    async function* read(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        yield chunk;
      }
    },
    createWriteStream(target),
    { signal },
  );
  return hash.digest('base64url');
}

/** Unpacks a file while it arrives. Returns the hash of its content, or a small file as it is. */
async function streamFile(
  url: string,
  target: string,
  signal: AbortSignal,
  silenceMs: number,
  smallSize: number,
): Promise<string | Buffer> {
  let content: string | Buffer = '';
  await exchange(url, signal, async (deadline) => {
    deadline.setLimit(silenceMs);
    const { body, headers } = await openAnswer(
      url,
      { headers: { 'accept-encoding': 'identity' } },
      deadline.signal,
    );
    body.on('data', () => deadline.setLimit(silenceMs));
    const isSmall = Number(headers['content-length'] ?? Number.NaN) <= smallSize;
    content = isSmall ? await buffer(body) : await unpack(body, target, deadline.signal);
  });
  return content;
}

/**
 * Fetches a file, unpacks it and writes it to the disk. Returns the hash of its content; undefined when the storage does
 * not have the file. A file of at most `smallSize` may be returned as it was stored, and is not written then.
 */
export async function fetchFile(
  url: string,
  target: string,
  signal: AbortSignal,
  silenceMs = SILENCE_MS,
  smallSize = 0,
): Promise<string | Buffer | undefined> {
  await makeFolder(dirname(target));
  const content = await receiveFile(url, target, signal, silenceMs, smallSize);
  if (typeof content === 'string') await flushFile(target); // while others still arrive
  return content;
}

/**
 * When the connection breaks, the next attempt can go on where it broke: on a bad line a large file would never arrive
 * otherwise.
 */
async function receiveFile(
  url: string,
  target: string,
  signal: AbortSignal,
  silenceMs: number,
  smallSize: number,
): Promise<string | Buffer | undefined> {
  try {
    return await streamFile(url, target, signal, silenceMs, smallSize);
  } catch (error) {
    throwIfAborted(signal);
    if (refusalIn(error)?.status === 404) return undefined;
    if (isRefused(error)) throw error;
  }
  // No shared file has such a name. Any addition to its own could make that too long.
  const name = createHash('sha1').update(basename(target)).digest('hex');
  const packed = join(dirname(target), `.vezorivarive-${name}.gz`);
  if (!(await fetchObject(url, packed, signal, undefined, silenceMs))) return undefined;
  const content = await unpack(createReadStream(packed), target, signal);
  await rm(packed);
  return content;
}
