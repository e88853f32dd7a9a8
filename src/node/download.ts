import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import type { Dispatcher } from 'undici';
import { abortable, abortableSleep, type Deadline, throwIfAborted } from './cancellation';
import { connection } from './connection';
import { codeOf } from './errors';
import { withServiceName } from './failure';
import { type CommonOptions, FIRST_ANSWER_MS, HttpError, openAnswer, runRequest, withDefaults } from './http';
import { computeDelayMs } from './retry';
import { type ReplaceOptions, replaceFileWith } from './safe-file';

/** Expected digests in hexadecimal. */
export type Digests = Readonly<Partial<Record<'sha1' | 'sha256' | 'sha512' | 'md5', string>>>;

export interface DownloadProgress {
  readonly received: number;
  /** Undefined when the server sends no size. */
  readonly total: number | undefined;
}

interface DownloadOptions extends CommonOptions, Pick<ReplaceOptions, 'skipsFlush'> {
  /** All given digests are checked. */
  readonly digests?: Digests;
  /** The expected size in bytes. */
  readonly size?: number;
  readonly maxBytes?: number;
  /** Called with the complete file before it replaces the target. Throws to refuse the file. */
  readonly check?: (path: string) => Promise<void>;
  /** Called about ten times a second, and at the end. */
  readonly onProgress?: (progress: DownloadProgress) => void;
  /** Called before each request with its number, starting at 1. */
  readonly onTry?: (number: number) => void;
  /** The longest silence over all attempts together: by default 15 s before the first byte and 60 s after it. */
  readonly firstByteMs?: number;
  readonly silenceMs?: number;
}

type ResponseHeaders = Dispatcher.ResponseData['headers'];

const SILENCE_MS = 60_000;
/** The number of successive requests that may bring almost no data. */
const MAX_POOR_TRIES = 3;
const WORTHWHILE_BYTES = 256 * 1024;
const SHORTEST_WAIT_MS = 50;
/** A service that asks for a longer pause counts as failed. */
const LONGEST_WAIT_MS = 90_000;
const PROGRESS_MS = 100;

/**
 * Downloads a file and returns the response headers. An interrupted download is resumed. The target is replaced only
 * by a complete and verified file; after a failure it is unchanged, and no temporary file remains.
 */
export function download(
  url: string,
  target: string,
  options: DownloadOptions = {},
): Promise<ResponseHeaders> {
  return runRequest(url, options.signal, async (deadline) => {
    let headers: ResponseHeaders = {};
    const write = async (file: FileHandle, path: string) => {
      headers = await new Transfer(url, file, deadline, options).run();
      await options.check?.(path);
      throwIfAborted(deadline.signal);
    };
    await replaceFileWith(target, write, { isOftenBusy: true, skipsFlush: options.skipsFlush });
    return headers;
  });
}

/** Whether a file exists with the expected digests. False without any digest. */
export async function isDownloaded(file: string, digests: Digests): Promise<boolean> {
  const [algorithm, digest] = Object.entries(digests).find(([, value]) => value) ?? [];
  return digest !== undefined && (await digestOf(file, algorithm)) === digest.toLowerCase();
}

/** In hexadecimal, or undefined for an unreadable file. */
export async function digestOf(file: string, algorithm = 'sha512'): Promise<string | undefined> {
  const hash = createHash(algorithm);
  try {
    await pipeline(createReadStream(file), hash);
  } catch {
    return undefined;
  }
  return hash.digest('hex');
}

/** A failure of the network or the server, after which another request may succeed. */
class Interruption extends Error {
  constructor(override readonly cause: unknown) {
    super('The download was interrupted', { cause });
  }
}

const isTemporaryError = (error: unknown) =>
  error instanceof HttpError
    ? [408, 416, 425, 429].includes(error.status) || error.status >= 500
    : codeOf(error) !== undefined; // errors such as a refused redirect have no code

const beginHashes = (digests: Digests = {}) =>
  Object.entries(digests).flatMap(([algorithm, digest]) =>
    digest ? [{ algorithm, digest: digest.toLowerCase(), hash: createHash(algorithm) }] : [],
  );

/** A download over any number of requests. */
class Transfer {
  #received = 0;
  /** The bytes that the latest request has brought. */
  #newBytes = 0;
  #total: number | undefined;
  /** Lets the server detect that the file has changed since the interruption. */
  #version: string | undefined;
  /** Whether the file contains parts from several requests. */
  #isPatched = false;
  #hashes: ReturnType<typeof beginHashes> = [];
  #reportedAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly url: string,
    private readonly file: FileHandle,
    private readonly deadline: Deadline,
    private readonly options: DownloadOptions,
  ) {}

  async run(): Promise<ResponseHeaders> {
    const { onTry, firstByteMs = FIRST_ANSWER_MS } = this.options;
    this.deadline.setLimit(firstByteMs);
    let furthest = 0;
    let poorTries = 0;
    for (let number = 1; ; number++) {
      onTry?.(number);
      try {
        return await this.#request();
      } catch (error) {
        if (!(error instanceof Interruption)) throw error;
        const progressBytes = this.#received - furthest;
        furthest = Math.max(furthest, this.#received);
        // An outage in the middle of a download is waited out within the allowed silence.
        const isOutage = furthest > 0 && this.#newBytes === 0 && !(error.cause instanceof HttpError);
        if (progressBytes >= WORTHWHILE_BYTES) poorTries = 0;
        else if (!isOutage) poorTries += 1;
        if (poorTries >= MAX_POOR_TRIES) {
          throw furthest > 0 ? error.cause : withServiceName(new URL(this.url).host, error.cause);
        }
        await this.#pause(error.cause, number);
      }
    }
  }

  async #pause(failure: unknown, number: number): Promise<void> {
    const { signal } = this.deadline;
    await abortable(Promise.resolve(connection()?.check()), signal); // aborts the signal when there is no network
    const askedFor = failure instanceof HttpError ? failure.retryAfterMs : undefined;
    if (askedFor === undefined) {
      return abortableSleep(Math.max(SHORTEST_WAIT_MS, computeDelayMs(number)), signal);
    }
    if (askedFor > LONGEST_WAIT_MS) throw failure;
    this.deadline.setLimit(undefined); // the service has announced this pause, so it is not counted as silence
    await abortableSleep(askedFor, signal);
    this.#expectMore();
  }

  #expectMore(): void {
    const { firstByteMs = FIRST_ANSWER_MS, silenceMs = SILENCE_MS } = this.options;
    this.deadline.setLimit(this.#received > 0 ? silenceMs : firstByteMs);
  }

  async #request(): Promise<ResponseHeaders> {
    const { checkUrl, digests = {} } = this.options;
    this.#newBytes = 0;
    const headers = withDefaults(this.options.headers, { 'accept-encoding': 'identity' });
    const canDetectChange = this.#version !== undefined || Object.values(digests).some(Boolean);
    if (this.#received > 0 && canDetectChange) {
      headers.set('range', `bytes=${this.#received}-`);
      if (this.#version) headers.set('if-range', this.#version);
    }
    const answer = await this.#markInterruptions(
      openAnswer(this.url, { headers, checkUrl }, this.deadline.signal),
    );
    try {
      await this.#take(answer);
    } finally {
      answer.body.on('error', () => {}).destroy();
    }
    await this.#check();
    return answer.headers;
  }

  /** Marks errors of the network. Local errors, such as a full disk, are not retried. */
  async #markInterruptions<Value>(work: Promise<Value>): Promise<Value> {
    try {
      return await work;
    } catch (error) {
      throwIfAborted(this.deadline.signal);
      if (error instanceof HttpError && error.status === 416) await this.#restart();
      throw isTemporaryError(error) ? new Interruption(error) : error;
    }
  }

  async #take({ statusCode, headers, body }: Dispatcher.ResponseData): Promise<void> {
    if (statusCode === 206) {
      const [, from, total] = /^bytes (\d+)-\d+\/(\d+|\*)$/.exec(String(headers['content-range'])) ?? [];
      const isContinuation = Number(from) === this.#received;
      const isSameFile = total === '*' || this.#total === undefined || Number(total) === this.#total;
      if (!isContinuation || !isSameFile) {
        await this.#restart();
        throw new Interruption(
          new Error(`${new URL(this.url).host} sent another part than it was asked for`),
        );
      }
      this.#isPatched = true;
    } else {
      await this.#restart();
      const length = headers['content-length'];
      this.#total = length === undefined ? undefined : Number(length);
      const etag = [headers.etag].flat()[0];
      this.#version = etag && !etag.startsWith('W/') ? etag : [headers['last-modified']].flat()[0];
    }

    const chunks = (body as AsyncIterable<Buffer>)[Symbol.asyncIterator]();
    for (;;) {
      const { done, value } = await this.#markInterruptions(chunks.next());
      if (done) return;
      this.deadline.setLimit(undefined); // time for writing to a slow disk does not count
      await this.#write(value);
      this.#expectMore();
    }
  }

  async #write(chunk: Buffer): Promise<void> {
    const { size, maxBytes = size ?? Number.POSITIVE_INFINITY } = this.options;
    const bytes = Math.max(this.#received + chunk.length, this.#total ?? 0);
    if (bytes > maxBytes) throw new Error(`The file is larger than ${maxBytes} bytes`);
    for (let at = 0; at < chunk.length; ) {
      const { bytesWritten } = await this.file.write(chunk, at, chunk.length - at, this.#received + at);
      at += bytesWritten;
    }
    for (const { hash } of this.#hashes) hash.update(chunk);
    this.#received += chunk.length;
    this.#newBytes += chunk.length;
    if (performance.now() - this.#reportedAt >= PROGRESS_MS) this.#reportProgress();
  }

  #reportProgress(): void {
    this.#reportedAt = performance.now();
    this.options.onProgress?.({ received: this.#received, total: this.#total });
  }

  async #restart(): Promise<void> {
    if (this.#received > 0) await this.file.truncate();
    this.#received = 0;
    this.#isPatched = false;
    this.#hashes = beginHashes(this.options.digests);
  }

  /** Throws when the file differs from the expected one. */
  async #check(): Promise<void> {
    const { size = this.#received } = this.options;
    const wrong = [
      ...(this.#received === size ? [] : [`The file has ${this.#received} bytes instead of ${size}`]),
      ...this.#hashes.flatMap(({ algorithm, digest, hash }) => {
        const actualDigest = hash.digest('hex');
        return actualDigest === digest
          ? []
          : [`The file's ${algorithm} is ${actualDigest} instead of ${digest}`];
      }),
    ];
    if (wrong.length === 0) return this.#reportProgress();
    const failure = new Error(wrong.join('. '));
    if (!this.#isPatched) throw failure;
    await this.#restart(); // the parts may belong to different versions of the file
    throw new Interruption(failure);
  }
}
