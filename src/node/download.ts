import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import type { FileHandle } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';
import type { Dispatcher } from 'undici';
import { abortable, abortableSleep, type Deadline, throwIfAborted } from './cancellation';
import { connection } from './connection';
import { codeOf } from './errors';
import { namingSilent } from './failure';
import { type CommonOptions, exchange, FIRST_ANSWER_MS, HttpError, openAnswer, withDefaults } from './http';
import { computeDelayMs } from './retry';
import { type ReplaceOptions, replaceFileWith } from './safe-file';

/** What a file must have, in hexadecimal. */
export type Digests = Readonly<Partial<Record<'sha1' | 'sha256' | 'sha512' | 'md5', string>>>;

export interface DownloadProgress {
  readonly received: number;
  /** Undefined when the other side does not say. */
  readonly total: number | undefined;
}

interface DownloadOptions extends CommonOptions, Pick<ReplaceOptions, 'isPassing'> {
  /** Every one given is checked. */
  readonly digests?: Digests;
  /** In bytes, when it is known. */
  readonly size?: number;
  readonly maxBytes?: number;
  /** Looks at the whole file before it takes its place, and throws to refuse it. */
  readonly check?: (path: string) => Promise<void>;
  /** Called about ten times a second, and at the end. */
  readonly onProgress?: (progress: DownloadProgress) => void;
  /** Called before each request, with its number from 1. */
  readonly onTry?: (number: number) => void;
  /** How long nothing may come, over all tries together: 15 s before the first byte, 60 s after it. */
  readonly firstByteMs?: number;
  readonly silenceMs?: number;
}

type Headings = Dispatcher.ResponseData['headers'];

const SILENCE_MS = 60_000;
/** So many requests in a row may bring next to nothing. */
const MOST_POOR_TRIES = 3;
const WORTHWHILE_BYTES = 256 * 1024;
const SHORTEST_WAIT_MS = 50;
/** A service that wants to be left alone for longer is not waited for. */
const LONGEST_WAIT_MS = 90_000;
const PROGRESS_MS = 100;

/**
 * Downloads into a file and answers the headers that came with it. A connection that breaks is taken up where it broke.
 * The file is replaced only by a whole and right one: whatever goes wrong before, it stays as it was and nothing is
 * left beside it.
 */
export function download(url: string, target: string, options: DownloadOptions = {}): Promise<Headings> {
  return exchange(url, options.signal, async (deadline) => {
    let headers: Headings = {};
    const write = async (file: FileHandle, path: string) => {
      headers = await new Transfer(url, file, deadline, options).run();
      await options.check?.(path);
      throwIfAborted(deadline.signal);
    };
    await replaceFileWith(target, write, { isOftenBusy: true, isPassing: options.isPassing });
    return headers;
  });
}

/** Whether a file is there already and is the right one. False when nothing tells what is right. */
export async function isInPlace(file: string, digests: Digests): Promise<boolean> {
  const [algorithm, digest] = Object.entries(digests).find(([, value]) => value) ?? [];
  return digest !== undefined && (await digestOf(file, algorithm)) === digest.toLowerCase();
}

/** In hexadecimal; undefined for a file that cannot be read. */
export async function digestOf(file: string, algorithm = 'sha512'): Promise<string | undefined> {
  const hash = createHash(algorithm);
  try {
    await pipeline(createReadStream(file), hash);
  } catch {
    return undefined;
  }
  return hash.digest('hex');
}

/** The network or the other side failed, and another request may do better. */
class Interruption extends Error {
  constructor(override readonly cause: unknown) {
    super('The download was interrupted', { cause });
  }
}

const isPassing = (error: unknown) =>
  error instanceof HttpError
    ? [408, 416, 425, 429].includes(error.status) || error.status >= 500
    : codeOf(error) !== undefined; // a refused redirect and the like have none

const beginHashes = (digests: Digests = {}) =>
  Object.entries(digests).flatMap(([algorithm, digest]) =>
    digest ? [{ algorithm, digest: digest.toLowerCase(), hash: createHash(algorithm) }] : [],
  );

/** One file on its way, over as many requests as it takes. */
class Transfer {
  #received = 0;
  /** By the latest request alone. */
  #brought = 0;
  #total: number | undefined;
  /** By which the other side knows whether the rest still belongs to what is here. */
  #version: string | undefined;
  #isPatched = false;
  #hashes: ReturnType<typeof beginHashes> = [];
  #toldAt = Number.NEGATIVE_INFINITY;

  constructor(
    private readonly url: string,
    private readonly file: FileHandle,
    private readonly deadline: Deadline,
    private readonly options: DownloadOptions,
  ) {}

  async run(): Promise<Headings> {
    const { onTry, firstByteMs = FIRST_ANSWER_MS } = this.options;
    this.deadline.allow(firstByteMs);
    let furthest = 0;
    let poorTries = 0;
    for (let number = 1; ; number++) {
      onTry?.(number);
      try {
        return await this.#request();
      } catch (error) {
        if (!(error instanceof Interruption)) throw error;
        const gained = this.#received - furthest;
        furthest = Math.max(furthest, this.#received);
        // An outage in the middle of a file is waited out, as long as silence may last.
        const isOutage = furthest > 0 && this.#brought === 0 && !(error.cause instanceof HttpError);
        if (gained >= WORTHWHILE_BYTES) poorTries = 0;
        else if (!isOutage) poorTries += 1;
        if (poorTries >= MOST_POOR_TRIES) {
          throw furthest > 0 ? error.cause : namingSilent(new URL(this.url).host, error.cause);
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
    this.deadline.allow(undefined); // it is not silent, it has said when to come back
    await abortableSleep(askedFor, signal);
    this.#expectMore();
  }

  #expectMore(): void {
    const { firstByteMs = FIRST_ANSWER_MS, silenceMs = SILENCE_MS } = this.options;
    this.deadline.allow(this.#received > 0 ? silenceMs : firstByteMs);
  }

  async #request(): Promise<Headings> {
    const { checkUrl, digests = {} } = this.options;
    this.#brought = 0;
    const headers = withDefaults(this.options.headers, { 'accept-encoding': 'identity' });
    const isKnown = this.#version !== undefined || Object.values(digests).some(Boolean);
    if (this.#received > 0 && isKnown) {
      headers.set('range', `bytes=${this.#received}-`);
      if (this.#version) headers.set('if-range', this.#version);
    }
    const answer = await this.#fromOutside(openAnswer(this.url, { headers, checkUrl }, this.deadline.signal));
    try {
      await this.#take(answer);
    } finally {
      answer.body.on('error', () => {}).destroy();
    }
    await this.#check();
    return answer.headers;
  }

  /** Whatever happens on this computer, such as a full disk, is no reason to ask again. */
  async #fromOutside<Value>(work: Promise<Value>): Promise<Value> {
    try {
      return await work;
    } catch (error) {
      throwIfAborted(this.deadline.signal);
      if (error instanceof HttpError && error.status === 416) await this.#beginAnew();
      throw isPassing(error) ? new Interruption(error) : error;
    }
  }

  async #take({ statusCode, headers, body }: Dispatcher.ResponseData): Promise<void> {
    if (statusCode === 206) {
      const [, from, total] = /^bytes (\d+)-\d+\/(\d+|\*)$/.exec(String(headers['content-range'])) ?? [];
      const isRest = Number(from) === this.#received;
      const isSameFile = total === '*' || this.#total === undefined || Number(total) === this.#total;
      if (!isRest || !isSameFile) {
        await this.#beginAnew();
        throw new Interruption(
          new Error(`${new URL(this.url).host} sent another part than it was asked for`),
        );
      }
      this.#isPatched = true;
    } else {
      await this.#beginAnew();
      const length = headers['content-length'];
      this.#total = length === undefined ? undefined : Number(length);
      const etag = [headers.etag].flat()[0];
      this.#version = etag && !etag.startsWith('W/') ? etag : [headers['last-modified']].flat()[0];
    }

    const chunks = (body as AsyncIterable<Buffer>)[Symbol.asyncIterator]();
    for (;;) {
      const { done, value } = await this.#fromOutside(chunks.next());
      if (done) return;
      this.deadline.allow(undefined); // a slow disk is not the other side's fault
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
    this.#brought += chunk.length;
    if (performance.now() - this.#toldAt >= PROGRESS_MS) this.#tell();
  }

  #tell(): void {
    this.#toldAt = performance.now();
    this.options.onProgress?.({ received: this.#received, total: this.#total });
  }

  async #beginAnew(): Promise<void> {
    if (this.#received > 0) await this.file.truncate();
    this.#received = 0;
    this.#isPatched = false;
    this.#hashes = beginHashes(this.options.digests);
  }

  /** Fails when the file is not what it must be. */
  async #check(): Promise<void> {
    const { size = this.#received } = this.options;
    const wrong = [
      ...(this.#received === size ? [] : [`The file has ${this.#received} bytes instead of ${size}`]),
      ...this.#hashes.flatMap(({ algorithm, digest, hash }) => {
        const found = hash.digest('hex');
        return found === digest ? [] : [`The file's ${algorithm} is ${found} instead of ${digest}`];
      }),
    ];
    if (wrong.length === 0) return this.#tell();
    const failure = new Error(wrong.join('. '));
    if (!this.#isPatched) throw failure;
    await this.#beginAnew(); // its parts may not have belonged together
    throw new Interruption(failure);
  }
}
