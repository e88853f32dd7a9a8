/*
 * Sends a single timed request to a region and reads from the answer which data centre replied and
 * which addresses were involved. The clock stops when the headers arrive, so reading and checking
 * the body does not count. Any failure is thrown, and the caller decides whether to try again.
 */
import type { Dispatcher } from 'undici';
import { abortable, Deadline } from '#node/cancellation';
import { request } from '#node/http';
import { userAgent } from '#node/user-agent';

const ANSWER_MS = 2000;

export interface Probe {
  /** The data centre that answered. */
  readonly dc: string;
  readonly dc_id: number;
  readonly region: string;
  /** Milliseconds until the response started. */
  readonly latency: number;
  readonly serverIp: string;
  readonly clientIp: string;
}

type Place = Pick<Probe, 'dc' | 'dc_id' | 'region'>;

function isPlace(value: unknown): value is Place {
  const { dc, dc_id, region } = (value ?? {}) as Partial<Record<keyof Place, unknown>>;
  return typeof dc === 'string' && typeof dc_id === 'number' && typeof region === 'string';
}

/**
 * Text that is not JSON leaves `read` undefined and is reported like JSON of the wrong shape.
 * Other errors, such as a cancelled read, are passed on unchanged.
 */
async function placeOf(text: Promise<string>): Promise<Place> {
  let read: unknown;
  try {
    read = JSON.parse(await text);
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
  }
  if (!isPlace(read)) throw new Error('Invalid Playit ping response');
  return { dc: read.dc, dc_id: read.dc_id, region: read.region };
}

/** Sends one request and measures the time to its response. Only GET returns details of the server. */
export async function probe(
  target: string,
  method: 'GET' | 'HEAD',
  signal: AbortSignal,
  dispatcher?: Dispatcher,
): Promise<Probe> {
  const limit = new Deadline(signal);
  // The limit holds until `finally`, so it covers reading the body as well as waiting for the
  // headers.
  limit.setLimit(ANSWER_MS);
  try {
    // Also goes into the query, so that repeated requests differ in their address.
    const startedAt = performance.now();
    const { statusCode, headers, body } = await abortable(
      request(`${target}?s=${startedAt}`, {
        method,
        dispatcher,
        headers: { 'cache-control': 'no-store', 'user-agent': userAgent() },
        signal: limit.signal,
        // Without this, each HEAD request opens a new connection, which would be measured too.
        reset: false,
      }),
      limit.signal,
    );
    const latency = performance.now() - startedAt;
    // A header may be missing, a string or a list; this gives the first value, or an empty string.
    const header = (name: string) => [headers[name]].flat()[0] ?? '';
    if (statusCode < 200 || statusCode > 299) {
      // The body is of no interest, and an error while discarding it must not hide the status
      // code.
      body.dump().catch(() => {});
      throw new Error(`Ping failed: ${statusCode}`);
    }
    const isHead = method === 'HEAD';
    // The response has to be finished before the next request can use the same connection.
    if (isHead) await body.dump();
    const place = isHead ? { dc: '', dc_id: 0, region: '' } : await placeOf(body.text());
    return { ...place, latency, serverIp: header('x-server-ip'), clientIp: header('x-client-ip') };
  } finally {
    limit.end();
  }
}
