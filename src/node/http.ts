import { createHash } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { STATUS_CODES } from 'node:http';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { Dispatcher } from 'undici';
import { abortable, Deadline, throwIfAborted } from './cancellation';
import { connection } from './connection';
import { codeOf } from './errors';
import { replaceFileWith } from './safe-file';

type HeadersInit = ConstructorParameters<typeof Headers>[0];

/** The library takes its time to load; a process that asks nobody does without it. */
export const request: typeof import('undici').request = async (...args) =>
  (await import('undici')).default.request(...args);

/** Addresses may carry keys in their query and a password before their host: neither belongs into a message. */
const nameOf = (url: URL) => url.origin + url.pathname;

/** An answer whose status is not a success. */
export class HttpError extends Error {
  override readonly name = 'HttpError';

  constructor(
    url: URL,
    readonly status: number,
    /** What the answer said, which often explains the refusal. */
    readonly body: string,
  ) {
    super(`${nameOf(url)} answered ${status} ${STATUS_CODES[status] ?? ''}`.trimEnd());
  }
}

interface CommonOptions {
  readonly headers?: HeadersInit;
  readonly signal?: AbortSignal;
  /** Sees each address before it is asked, those of redirects too, and throws to refuse it. */
  readonly checkUrl?: (url: URL) => void;
}

export interface RequestOptions extends CommonOptions {
  readonly method?: string;
  /** Texts and bytes are sent as they are, everything else as JSON. */
  readonly body?: unknown;
  /** For the whole exchange: 30 s when nothing is said. */
  readonly timeoutMs?: number;
}

const MAX_REDIRECTS = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

function withDefaults(headers: HeadersInit | undefined, defaults: Readonly<Record<string, string>>): Headers {
  const all = new Headers(headers);
  for (const [name, value] of Object.entries(defaults)) if (!all.has(name)) all.set(name, value);
  return all;
}

/** Runs an exchange under the caller's signal and the time-outs that `work` sets, and tells a lost connection plainly. */
async function exchange<Result>(
  signal: AbortSignal | undefined,
  work: (deadline: Deadline) => Promise<Result>,
): Promise<Result> {
  await connection()?.confirm();
  const signals = [signal, connection()?.signal].filter((one) => one !== undefined);
  const deadline = new Deadline(signals.length > 1 ? AbortSignal.any(signals) : signals[0]);
  try {
    return await work(deadline);
  } catch (error) {
    if (!['UND_ERR_SOCKET', 'UND_ERR_RES_CONTENT_LENGTH_MISMATCH'].includes(codeOf(error) ?? '')) throw error;
    throw Object.assign(new Error('The connection broke off', { cause: error }), { code: 'ECONNRESET' });
  } finally {
    deadline.end();
  }
}

/** After so long without an answer, work that does not wait for the network asks whether there is one. */
const SILENCE_MS = 3000;

async function answered<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const known = connection();
  if (!known) return answer;
  const doubt = setTimeout(() => void known.check(), SILENCE_MS);
  try {
    const received = await answer;
    known.noteAnswer();
    return received;
  } finally {
    clearTimeout(doubt);
  }
}

/** Asks, follows redirects and answers once a success begins to arrive. */
async function open(
  address: string,
  { method = 'GET', headers: given, body, checkUrl }: Omit<RequestOptions, 'signal'>,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const isRaw = body === undefined || typeof body === 'string' || body instanceof Uint8Array;
  let payload = isRaw ? body : JSON.stringify(body);
  const headers = withDefaults(given, {
    'user-agent': 'vezorivarive',
    ...(isRaw ? {} : { 'content-type': 'application/json' }),
  });

  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    checkUrl?.(url);
    const answer = await answered(
      // Time-outs come through the signal, which a request that is still connecting does not hear.
      abortable(
        request(url, { method, headers, body: payload, signal, headersTimeout: 0, bodyTimeout: 0 }),
        signal,
      ),
    );
    const { statusCode: status } = answer;
    const location = REDIRECTS.has(status) ? [answer.headers.location].flat()[0] : undefined;
    if (location === undefined) {
      if (status >= 200 && status < 300) return answer;
      throw new HttpError(url, status, await answer.body.text());
    }

    await answer.body.dump();
    if (redirects === MAX_REDIRECTS) throw new Error(`${nameOf(url)} redirects too often`);
    const next = new URL(location, url);
    if (url.protocol === 'https:' && next.protocol !== 'https:') {
      throw new Error(`${nameOf(url)} redirects to the insecure ${nameOf(next)}`);
    }
    if (next.origin !== url.origin) {
      for (const secret of ['authorization', 'cookie']) headers.delete(secret);
    }
    if (status === 303 || (status < 303 && method === 'POST')) {
      method = method === 'HEAD' ? 'HEAD' : 'GET';
      payload = undefined;
      headers.delete('content-type');
    }
    url = next;
  }
}

/** Asks and answers the whole text. Fails with an `HttpError` when the status is not a success. */
export function requestText(url: string, options: RequestOptions = {}): Promise<string> {
  const { signal, timeoutMs = 30_000, ...rest } = options;
  return exchange(signal, async (deadline) => {
    deadline.allow(timeoutMs, `${new URL(url).host} did not answer within ${timeoutMs / 1000} s`);
    const headers = withDefaults(rest.headers, { 'accept-encoding': 'gzip' });
    const answer = await open(url, { ...rest, headers }, deadline.signal);
    const bytes = Buffer.from(await answer.body.arrayBuffer());
    const isPacked = answer.headers['content-encoding'] === 'gzip';
    return (isPacked ? await promisify(gunzip)(bytes) : bytes).toString('utf8');
  });
}

/** `requestText` for JSON. An empty answer is undefined; what is in the others is for the caller to check. */
export async function requestJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const headers = withDefaults(options.headers, { accept: 'application/json' });
  const text = await requestText(url, { ...options, headers });
  if (text === '') return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${nameOf(new URL(url))} answered something other than JSON`, { cause: error });
  }
}

export interface DownloadProgress {
  readonly received: number;
  /** Undefined when the other side does not say. */
  readonly total: number | undefined;
}

export interface DownloadOptions extends CommonOptions {
  /** What the file must have, in hexadecimal; every one given is checked. */
  readonly digests?: Readonly<Partial<Record<'sha1' | 'sha256' | 'sha512' | 'md5', string>>>;
  /** Called about ten times a second, and at the end. */
  readonly onProgress?: (progress: DownloadProgress) => void;
  /** How long the answer may take to begin, and how long it may then stand still: 30 s each. */
  readonly headerTimeoutMs?: number;
  readonly stallTimeoutMs?: number;
  readonly maxBytes?: number;
}

/**
 * Downloads into a file and answers the headers that came with it. The file is replaced only by a whole and right
 * one: whatever goes wrong before, it stays as it was and nothing is left beside it.
 */
export function download(
  url: string,
  target: string,
  options: DownloadOptions = {},
): Promise<Dispatcher.ResponseData['headers']> {
  const { signal, checkUrl, headerTimeoutMs = 30_000, stallTimeoutMs = 30_000 } = options;
  return exchange(signal, async (deadline) => {
    const { host } = new URL(url);
    deadline.allow(headerTimeoutMs, `${host} did not answer within ${headerTimeoutMs / 1000} s`);
    const asked = { checkUrl, headers: withDefaults(options.headers, { 'accept-encoding': 'identity' }) };
    const { headers, body } = await open(url, asked, deadline.signal);

    async function* chunks() {
      const expectMore = () =>
        deadline.allow(stallTimeoutMs, `${host} sent nothing for ${stallTimeoutMs / 1000} s`);
      expectMore();
      for await (const chunk of body as AsyncIterable<Buffer>) {
        deadline.allow(undefined); // a slow disk is not the other side's fault
        yield chunk;
        expectMore();
      }
      deadline.allow(undefined);
    }

    const length = headers['content-length'];
    const total = length === undefined ? undefined : Number(length);
    try {
      await replaceFileWith(target, async (file) => {
        await writeFile(file, checked(chunks(), total, options));
        throwIfAborted(signal);
      });
    } finally {
      body.on('error', () => {}).destroy();
    }
    return headers;
  });
}

/** Passes the chunks on, tells the progress, and fails when they are too many or not what they must be. */
async function* checked(
  chunks: AsyncIterable<Buffer>,
  total: number | undefined,
  { digests = {}, onProgress, maxBytes = Number.POSITIVE_INFINITY }: DownloadOptions,
): AsyncIterable<Buffer> {
  const expected = Object.entries(digests).flatMap(([algorithm, digest]) =>
    digest === undefined ? [] : [{ algorithm, digest: digest.toLowerCase(), hash: createHash(algorithm) }],
  );
  let received = 0;
  let toldAt = Number.NEGATIVE_INFINITY;
  for await (const chunk of chunks) {
    received += chunk.length;
    if (Math.max(received, total ?? 0) > maxBytes)
      throw new Error(`The file is larger than ${maxBytes} bytes`);
    for (const { hash } of expected) hash.update(chunk);
    yield chunk;
    if (onProgress && performance.now() - toldAt >= 100) {
      toldAt = performance.now();
      onProgress({ received, total });
    }
  }
  for (const { algorithm, digest, hash } of expected) {
    const found = hash.digest('hex');
    if (found !== digest) throw new Error(`The file's ${algorithm} is ${found} instead of ${digest}`);
  }
  onProgress?.({ received, total });
}
