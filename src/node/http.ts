import { STATUS_CODES } from 'node:http';
import { promisify } from 'node:util';
import { gunzip } from 'node:zlib';
import type { Dispatcher } from 'undici';
import type { Failure } from '#shared/texts/failures';
import { abortable, abortableSleep, Deadline } from './cancellation';
import { connection, networkSignals } from './connection';
import { codeOf } from './errors';
import { FailureError } from './failure';
import { userAgent } from './user-agent';

type HeadersInit = ConstructorParameters<typeof Headers>[0];

/** Loaded on demand, because the library takes time to load. */
export const request: typeof import('undici').request = async (...args) =>
  (await import('undici')).default.request(...args);

let requestsMayStart: Promise<unknown> = Promise.resolve();

/**
 * Delays the requests of this process. The first one blocks the thread for tens of milliseconds, while it loads the
 * library and the root certificates.
 */
export function delayRequestsUntil(event: Promise<unknown>): void {
  requestsMayStart = event;
}

/** The query of an address may contain keys and its host part a password, so both are left out of messages. */
const withoutSecrets = (url: URL) => url.origin + url.pathname;

/** A response with an error status. */
export class HttpError extends Error {
  override readonly name = 'HttpError';
  /** Set for a service that can be asked again later. */
  readonly failure?: Failure;

  constructor(
    url: URL,
    readonly status: number,
    /** The text of the response, which often explains the error. */
    readonly body: string,
    /** The pause that the service asks for. */
    readonly retryAfterMs?: number,
  ) {
    super(`${withoutSecrets(url)} answered ${status} ${STATUS_CODES[status] ?? ''}`.trimEnd());
    if (status === 429 || status >= 500) {
      this.failure = { code: 'serviceRefuses', values: { service: url.host, status } };
    }
  }
}

type ResponseHeaders = Dispatcher.ResponseData['headers'];

/** The pause that an overloaded service asks for. Some use a header of their own. */
function retryAfterOf(status: number, headers: ResponseHeaders): number | undefined {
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
  /** Called before each request, including redirects. Throws to refuse the address. */
  readonly checkUrl?: (url: URL) => void;
}

export interface RequestOptions extends CommonOptions {
  readonly method?: string;
  /** Texts and bytes are sent unchanged, all other values as JSON. */
  readonly body?: unknown;
  /** The longest silence before and during the response; 15 s by default. */
  readonly timeoutMs?: number;
  /** The limit for the whole decompressed text; 32 MB by default. */
  readonly maxBytes?: number;
  /** Whether the service may receive the request twice without harm; true for GET and HEAD by default. */
  readonly isRepeatable?: boolean;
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
 * Runs a request under the caller's signal, the limits of the current operation and the time-outs of `work`. Errors
 * name an unresponsive service and a lost connection.
 */
export async function runRequest<Result>(
  url: string,
  signal: AbortSignal | undefined,
  work: (deadline: Deadline) => Promise<Result>,
): Promise<Result> {
  await requestsMayStart;
  await connection()?.beforeRequest();
  const signals = [signal, ...networkSignals()].filter((one) => one !== undefined);
  const deadline = new Deadline(signals.length > 1 ? AbortSignal.any(signals) : signals[0]);
  try {
    return await work(deadline);
  } catch (error) {
    if (deadline.hasTimedOut) {
      throw new FailureError('serviceSilent', { service: new URL(url).host }, { cause: error });
    }
    if (!['UND_ERR_SOCKET', 'UND_ERR_RES_CONTENT_LENGTH_MISMATCH'].includes(codeOf(error) ?? '')) throw error;
    throw Object.assign(new Error('The connection broke off', { cause: error }), { code: 'ECONNRESET' });
  } finally {
    deadline.end();
  }
}

/** After this time without a response, operations that do not wait for the network test the connection. */
const SILENCE_MS = 3000;

async function answered<Answer>(answer: Promise<Answer>): Promise<Answer> {
  const current = connection();
  if (!current) return answer;
  const connectionCheck = setTimeout(() => void current.check(), SILENCE_MS);
  try {
    const received = await answer;
    current.noteResponse();
    return received;
  } finally {
    clearTimeout(connectionCheck);
  }
}

/** After this time without a response, the request may be lost. */
const SECOND_REQUEST_MS = 5000;

/**
 * Sends a request that the service may receive twice, and a second one while the first stays unanswered. The one that
 * ends first counts, and the other is aborted.
 */
export async function sendTwice<Answer>(
  send: (signal: AbortSignal, isSecond: boolean) => Promise<Answer>,
  signal: AbortSignal,
): Promise<Answer> {
  const [first, second] = [new AbortController(), new AbortController()];
  const requests = [
    { answer: send(AbortSignal.any([signal, first.signal]), false), other: second },
    {
      answer: abortableSleep(SECOND_REQUEST_MS, second.signal).then(() =>
        send(AbortSignal.any([signal, second.signal]), true),
      ),
      other: first,
    },
  ];
  const ended = requests.map(async (request) => {
    await request.answer.catch(() => {});
    return request;
  });
  const { answer, other } = await Promise.race(ended);
  other.abort();
  return answer;
}

/** Longer than any explanation of an error. */
const LONGEST_EXPLANATION = 1024 * 1024;

/** The text of an error response, limited in size: some never end. */
async function errorTextOf({ body }: Dispatcher.ResponseData): Promise<string> {
  const chunks: Buffer[] = [];
  let size = 0;
  body.on('error', () => {}); // the error only reports that the body was discarded
  for await (const chunk of body as AsyncIterable<Buffer>) {
    chunks.push(chunk);
    size += chunk.length;
    if (size >= LONGEST_EXPLANATION) break;
  }
  return Buffer.concat(chunks).toString('utf8');
}

/** With `isFresh`, the request gets a connection of its own: after sleep, all known ones may be dead. */
async function send(
  url: URL,
  content: Pick<Dispatcher.RequestOptions, 'method' | 'headers' | 'body'>,
  signal: AbortSignal,
  isFresh = false,
): Promise<Dispatcher.ResponseData> {
  const dispatcher = isFresh ? new (await import('undici')).default.Agent() : undefined;
  const options = { ...content, signal, dispatcher, headersTimeout: 0, bodyTimeout: 0 };
  try {
    // undici does not react to the signal while it connects, so the time-out is added here.
    const answer = await abortable(request(url, options), signal);
    answer.body.on('error', () => {}); // an answer that comes too late is aborted
    return answer;
  } finally {
    void dispatcher?.close(); // waits for the end of the response
  }
}

/** Sends a request, follows redirects, and returns as soon as a successful response begins. */
export async function openAnswer(
  address: string,
  { method = 'GET', headers: given, body, checkUrl, isRepeatable }: Omit<RequestOptions, 'signal'>,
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
    const content = { method, headers, body: payload };
    const mayRepeat = isRepeatable ?? ['GET', 'HEAD'].includes(method);
    const answer = await answered(
      mayRepeat
        ? sendTwice((one, isSecond) => send(url, content, one, isSecond), signal)
        : send(url, content, signal),
    );
    const { statusCode: status } = answer;
    const location = REDIRECTS.has(status) ? [answer.headers.location].flat()[0] : undefined;
    if (location === undefined) {
      if (status >= 200 && status < 300) return answer;
      const retryAfterMs = retryAfterOf(status, answer.headers);
      throw new HttpError(url, status, await errorTextOf(answer), retryAfterMs);
    }

    await answer.body.dump();
    if (redirects === MAX_REDIRECTS) throw new Error(`${withoutSecrets(url)} redirects too often`);
    const next = new URL(location, url);
    if (url.protocol === 'https:' && next.protocol !== 'https:') {
      throw new Error(`${withoutSecrets(url)} redirects to the insecure ${withoutSecrets(next)}`);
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

/** How long a service may take to begin its response. */
export const FIRST_ANSWER_MS = 15_000;

/** Many times the longest expected list. An endless text would fill the memory. */
const LONGEST_TEXT = 32 * 1024 * 1024;

/** Returns the whole text of a response. Throws an `HttpError` for an error status. */
export function requestText(url: string, options: RequestOptions = {}): Promise<string> {
  const { signal, timeoutMs = FIRST_ANSWER_MS, maxBytes = LONGEST_TEXT, ...rest } = options;
  return runRequest(url, signal, async (deadline) => {
    deadline.setLimit(timeoutMs);
    const headers = withDefaults(rest.headers, { 'accept-encoding': 'gzip' });
    const answer = await openAnswer(url, { ...rest, headers }, deadline.signal);
    const chunks: Buffer[] = [];
    let size = 0;
    answer.body.on('error', () => {}); // the error only reports that the body was discarded
    for await (const chunk of answer.body as AsyncIterable<Buffer>) {
      deadline.setLimit(timeoutMs);
      chunks.push(chunk);
      size += chunk.length;
      if (size > maxBytes)
        throw new Error(`${withoutSecrets(new URL(url))} sent a response above the size limit`);
    }
    const bytes = Buffer.concat(chunks);
    const isPacked = answer.headers['content-encoding'] === 'gzip';
    const unpacked = isPacked ? await promisify(gunzip)(bytes, { maxOutputLength: maxBytes }) : bytes;
    return unpacked.toString('utf8');
  });
}

/** `requestText` for JSON. Returns undefined for an empty response. The caller has to check the content. */
export async function requestJson(url: string, options: RequestOptions = {}): Promise<unknown> {
  const headers = withDefaults(options.headers, { accept: 'application/json' });
  const text = await requestText(url, { ...options, headers });
  if (text === '') return undefined;
  try {
    return JSON.parse(text);
  } catch (error) {
    throw new Error(`${withoutSecrets(new URL(url))} answered something other than JSON`, { cause: error });
  }
}
