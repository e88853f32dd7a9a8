import { createHash } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { STATUS_CODES } from 'node:http';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import { type Dispatcher, Headers, request } from 'undici';
import { abortable, Deadline } from './cancellation';
import { replaceFileWith } from './safe-file';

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
  readonly headers?: Readonly<Record<string, string>>;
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

/** Asks, follows redirects and answers once a success begins to arrive. */
async function open(
  address: string,
  { method = 'GET', headers: given = {}, body, checkUrl }: Omit<RequestOptions, 'signal'>,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const headers = new Headers(given);
  if (!headers.has('user-agent')) headers.set('user-agent', 'vezorivarive');
  let payload: string | Uint8Array | undefined =
    typeof body === 'string' || body instanceof Uint8Array ? body : JSON.stringify(body);
  if (payload !== undefined && payload !== body && !headers.has('content-type')) {
    headers.set('content-type', 'application/json');
  }

  let url = new URL(address);
  for (let redirects = 0; ; redirects++) {
    checkUrl?.(url);
    const answer = await abortable(
      // Time-outs are the caller's, through the signal, which a request that is still connecting does not hear.
      request(url, { method, headers, body: payload, signal, headersTimeout: 0, bodyTimeout: 0 }),
      signal,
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
export async function requestText(url: string, options: RequestOptions = {}): Promise<string> {
  const { timeoutMs = 30_000, signal, headers } = options;
  const deadline = new Deadline(signal);
  try {
    deadline.allow(timeoutMs, `${new URL(url).host} did not answer within ${timeoutMs / 1000} s`);
    const asked = { ...options, headers: { 'accept-encoding': 'gzip', ...headers } };
    const answer = await open(url, asked, deadline.signal);
    const bytes = Buffer.from(await answer.body.arrayBuffer());
    const isPacked = answer.headers['content-encoding'] === 'gzip';
    return (isPacked ? await promisify(gunzip)(bytes) : bytes).toString('utf8');
  } finally {
    deadline.end();
  }
}

/** `requestText` for JSON. An empty answer is undefined; what is in the others is for the caller to check. */
export async function requestJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const text = await requestText(url, {
    ...options,
    headers: { accept: 'application/json', ...options.headers },
  });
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
export async function download(
  url: string,
  target: string,
  options: DownloadOptions = {},
): Promise<Dispatcher.ResponseData['headers']> {
  const {
    digests = {},
    onProgress,
    headerTimeoutMs = 30_000,
    stallTimeoutMs = 30_000,
    maxBytes = Infinity,
  } = options;
  const name = nameOf(new URL(url));
  const deadline = new Deadline(options.signal);
  try {
    deadline.allow(headerTimeoutMs, `${name} did not answer within ${headerTimeoutMs / 1000} s`);
    const asked = {
      checkUrl: options.checkUrl,
      headers: { 'accept-encoding': 'identity', ...options.headers },
    };
    const { headers, body } = await open(url, asked, deadline.signal);
    const total = headers['content-length'] === undefined ? undefined : Number(headers['content-length']);
    const hashes = Object.entries(digests).map(([algorithm, wanted]) => ({
      algorithm,
      wanted: wanted.toLowerCase(),
      hash: createHash(algorithm),
    }));

    let received = 0;
    let reportedAt = 0;
    async function* measured() {
      const expectMore = () =>
        deadline.allow(stallTimeoutMs, `${name} sent nothing for ${stallTimeoutMs / 1000} s`);
      expectMore();
      for await (const chunk of body as AsyncIterable<Buffer>) {
        deadline.allow(undefined); // a slow disk is not the other side's fault
        received += chunk.length;
        if (received > maxBytes) throw new Error(`${name} is larger than the ${maxBytes} bytes allowed`);
        for (const { hash } of hashes) hash.update(chunk);
        if (onProgress && performance.now() - reportedAt >= 100) {
          reportedAt = performance.now();
          onProgress({ received, total });
        }
        yield chunk;
        expectMore();
      }
    }

    try {
      await replaceFileWith(target, async (file) => {
        await writeFile(file, measured());
        for (const { algorithm, wanted, hash } of hashes) {
          const found = hash.digest('hex');
          if (found !== wanted) throw new Error(`${name} has the ${algorithm} ${found} instead of ${wanted}`);
        }
      });
    } finally {
      body.on('error', () => {}).destroy();
    }
    onProgress?.({ received, total });
    return headers;
  } finally {
    deadline.end();
  }
}
