import { STATUS_CODES } from 'node:http';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { Dispatcher } from 'undici';
import type { Failure } from '#shared/texts/failures';
import { abortable, Deadline } from './cancellation';
import { connection, outsideSignals } from './connection';
import { codeOf } from './errors';
import { FailureError } from './failure';
import { userAgent } from './user-agent';

type HeadersInit = ConstructorParameters<typeof Headers>[0];

/** The library takes its time to load; a process that asks nobody does without it. */
export const request: typeof import('undici').request = async (...args) =>
  (await import('undici')).default.request(...args);

/** Addresses may carry keys in their query and a password before their host: neither belongs into a message. */
const nameOf = (url: URL) => url.origin + url.pathname;

/** An answer whose status is not a success. */
export class HttpError extends Error {
  override readonly name = 'HttpError';
  /** Of a service that can be asked again later. */
  readonly failure?: Failure;

  constructor(
    url: URL,
    readonly status: number,
    /** What the answer said, which often explains the refusal. */
    readonly body: string,
    /** How long the other side wants to be left alone. */
    readonly retryAfterMs?: number,
  ) {
    super(`${nameOf(url)} answered ${status} ${STATUS_CODES[status] ?? ''}`.trimEnd());
    if (status === 429 || status >= 500) {
      this.failure = { code: 'serviceRefuses', values: { service: url.host, status } };
    }
  }
}

type Headings = Dispatcher.ResponseData['headers'];

/** How long a service that is asked too often wants to be left alone. Some say it in a header of their own. */
function retryAfterOf(status: number, headers: Headings): number | undefined {
  if (![429, 503, 507].includes(status)) return undefined;
  const given = [
    headers['retry-after'] ?? (status === 429 ? headers['x-ratelimit-reset'] : undefined),
  ].flat()[0];
  if (!given) return undefined;
  const ms = /^\d+(?:\.\d+)?$/.test(given) ? Number(given) * 1000 : Date.parse(given) - Date.now();
  return ms >= 0 ? ms : undefined;
}

export interface CommonOptions {
  readonly headers?: HeadersInit;
  readonly signal?: AbortSignal;
  /** Sees each address before it is asked, those of redirects too, and throws to refuse it. */
  readonly checkUrl?: (url: URL) => void;
}

export interface RequestOptions extends CommonOptions {
  readonly method?: string;
  /** Texts and bytes are sent as they are, everything else as JSON. */
  readonly body?: unknown;
  /** How long the other side may be silent, before its answer and in the middle of it: 15 s when nothing is said. */
  readonly timeoutMs?: number;
  /** For the whole text, unpacked: 32 MB when nothing is said. */
  readonly maxBytes?: number;
}

const MAX_REDIRECTS = 5;
const REDIRECTS = new Set([301, 302, 303, 307, 308]);

export function withDefaults(
  headers: HeadersInit | undefined,
  defaults: Readonly<Record<string, string>>,
): Headers {
  const all = new Headers(headers);
  for (const [name, value] of Object.entries(defaults)) if (!all.has(name)) all.set(name, value);
  return all;
}

/**
 * Runs an exchange with a service under the caller's signal, the limits of the work around it and the time-outs that
 * `work` sets. A service that stays silent is named, and a lost connection is told plainly.
 */
export async function exchange<Result>(
  url: string,
  signal: AbortSignal | undefined,
  work: (deadline: Deadline) => Promise<Result>,
): Promise<Result> {
  await connection()?.confirm();
  const signals = [signal, ...outsideSignals()].filter((one) => one !== undefined);
  const deadline = new Deadline(signals.length > 1 ? AbortSignal.any(signals) : signals[0]);
  try {
    return await work(deadline);
  } catch (error) {
    if (deadline.hasRunOut) {
      throw new FailureError('serviceSilent', { service: new URL(url).host }, { cause: error });
    }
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

/** Longer than any reason for a refusal. */
const LONGEST_EXPLANATION = 1024 * 1024;

/** What a refusal says, as far as anybody reads it: some never end. */
async function explanationIn({ body }: Dispatcher.ResponseData): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  body.on('error', () => {}); // that it was given up
  for await (const chunk of body as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    size += chunk.length;
    if (size >= LONGEST_EXPLANATION) break;
  }
  return Buffer.concat(chunks).toString('utf8');
}

/** Asks, follows redirects and answers once a success begins to arrive. */
export async function openAnswer(
  address: string,
  { method = 'GET', headers: given, body, checkUrl }: Omit<RequestOptions, 'signal'>,
  signal: AbortSignal,
): Promise<Dispatcher.ResponseData> {
  const isRaw = body === undefined || typeof body === 'string' || body instanceof Uint8Array;
  let payload = isRaw ? body : JSON.stringify(body);
  const headers = withDefaults(given, {
    'user-agent': userAgent(),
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
      const retryAfterMs = retryAfterOf(status, answer.headers);
      throw new HttpError(url, status, await explanationIn(answer), retryAfterMs);
    }

    await answer.body.dump();
    if (redirects === MAX_REDIRECTS) throw new Error(`${nameOf(url)} redirects too often`);
    const next = new URL(location, url);
    if (url.protocol === 'https:' && next.protocol !== 'https:') {
      throw new Error(`${nameOf(url)} redirects to the insecure ${nameOf(next)}`);
    }
    if (next.origin !== url.origin) {
      for (const secret of ['authorization', 'cookie', 'x-api-key']) headers.delete(secret);
    }
    if (status === 303 || (status < 303 && method === 'POST')) {
      method = method === 'HEAD' ? 'HEAD' : 'GET';
      payload = undefined;
      headers.delete('content-type');
    }
    url = next;
  }
}

/** How long a service may take to begin its answer. */
export const FIRST_ANSWER_MS = 15_000;

/** Many times the longest list that anybody is asked for. A text that never ends would fill the memory. */
const LONGEST_TEXT = 32 * 1024 * 1024;

/** Asks and answers the whole text. Fails with an `HttpError` when the status is not a success. */
export function requestText(url: string, options: RequestOptions = {}): Promise<string> {
  const { signal, timeoutMs = FIRST_ANSWER_MS, maxBytes = LONGEST_TEXT, ...rest } = options;
  return exchange(url, signal, async (deadline) => {
    deadline.allow(timeoutMs);
    const headers = withDefaults(rest.headers, { 'accept-encoding': 'gzip' });
    const answer = await openAnswer(url, { ...rest, headers }, deadline.signal);
    const chunks: Buffer[] = [];
    let size = 0;
    answer.body.on('error', () => {}); // that it was given up
    for await (const chunk of answer.body as AsyncIterable<Buffer>) {
      deadline.allow(timeoutMs);
      chunks.push(chunk);
      size += chunk.length;
      if (size > maxBytes) throw new Error(`${nameOf(new URL(url))} answered more than anybody could read`);
    }
    const bytes = Buffer.concat(chunks);
    const isPacked = answer.headers['content-encoding'] === 'gzip';
    const unpacked = isPacked ? await promisify(gunzip)(bytes, { maxOutputLength: maxBytes }) : bytes;
    return unpacked.toString('utf8');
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
