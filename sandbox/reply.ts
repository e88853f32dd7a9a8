/*
 * Turns a described reply into an HTTP response, optionally with faults during its transfer. The
 * reply is first reduced to a content with a known size that can be read in parts. From this,
 * `sendReply` works out range, status and headers, and then sends the body whole, slowed, cut or
 * stalled. Text, JSON and generated files thus share one path.
 */
import type { IncomingHttpHeaders, OutgoingHttpHeaders, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import type { GeneratedFile } from './generated-file';

/**
 * If both are given, `json` wins over `body`; with neither, the body is empty.
 */
export interface Reply {
  readonly status?: number;
  readonly headers?: OutgoingHttpHeaders;
  /** Sent as JSON; `body` is sent unchanged. */
  readonly json?: unknown;
  readonly body?: string | Uint8Array | GeneratedFile;
  /** Sends no size and ignores ranges, like a generated page. */
  readonly withoutLength?: boolean;
}

/** Faults during the transfer of a body. */
export interface Disturbance {
  /** Limits the speed of the body. */
  readonly bytesPerSecond?: number;
  /** Closes the connection after this number of bytes. */
  readonly cutAfter?: number;
  /** Stops sending after this number of bytes, but keeps the connection open. */
  readonly stallAfter?: number;
}

interface Content {
  readonly size: number;
  /**
   * `from` is included and `to` is not, as with `subarray`.
   */
  read(from: number, to: number): Iterable<Uint8Array>;
}

function inMemory(data: string | Uint8Array): Content {
  // Converting first makes the size count bytes and not characters: "é" has a length of 1 but a
  // size of 2.
  const bytes = Buffer.from(data);
  return { size: bytes.length, read: (from, to) => [bytes.subarray(from, to)] };
}

function contentOf({ json, body = '' }: Reply): readonly [Content, type: string] {
  // Only undefined means absent, so a `json` of null is sent as the text `null`.
  if (json !== undefined) return [inMemory(JSON.stringify(json)), 'application/json'];
  if (typeof body === 'string') return [inMemory(body), 'text/plain; charset=utf-8'];
  return [body instanceof Uint8Array ? inMemory(body) : body, 'application/octet-stream'];
}

/** The requested range as start and exclusive end, or undefined without a range. */
function rangeOf(header: string | undefined, size: number): readonly [number, number] | undefined {
  // With a size of 100, `bytes=10-19` gives [10, 20], `bytes=90-` gives [90, 100] and `bytes=-30`
  // gives [70, 100]. Other forms, such as several ranges, do not match, and the whole content is
  // sent.
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return undefined;
  if (!first) return [Math.max(0, size - Number(last)), size];
  return [Number(first), last ? Math.min(Number(last) + 1, size) : size];
}

export async function sendReply(
  reply: Reply,
  request: { readonly method: string; readonly headers: IncomingHttpHeaders },
  response: ServerResponse,
  { cutAfter = Number.POSITIVE_INFINITY, stallAfter = Number.POSITIVE_INFINITY, bytesPerSecond }: Disturbance,
  signal: AbortSignal,
): Promise<void> {
  const [content, type] = contentOf(reply);
  const { status = 200, withoutLength = false } = reply;
  const range = status === 200 && !withoutLength ? rangeOf(request.headers.range, content.size) : undefined;
  const [from, to] = range ?? [0, content.size];
  // Happens when the start is at or after the end of the content, or the range is reversed:
  // `bytes=20-10` becomes [20, 11].
  if (range && from >= to) {
    response.writeHead(416, { 'content-range': `bytes */${content.size}` }).end();
    return;
  }
  // The headers of the reply come last and can therefore replace the computed ones.
  response.writeHead(range ? 206 : status, {
    'content-type': type,
    ...(!withoutLength && { 'content-length': to - from, 'accept-ranges': 'bytes' }),
    ...(range && { 'content-range': `bytes ${from}-${to - 1}/${content.size}` }),
    ...reply.headers,
  });
  if (request.method === 'HEAD') {
    response.end();
    return;
  }
  // Takes precedence over a cut and ignores the speed limit. The response is never ended here, so
  // the client keeps waiting; flushing shows it the headers even if no byte follows.
  if (stallAfter < to - from) {
    response.flushHeaders();
    for (const chunk of content.read(from, from + stallAfter)) response.write(chunk);
    return;
  }
  const cut = cutAfter < to - from;
  if (cut) response.flushHeaders(); // also when no body follows the headers
  const body = paced(content.read(from, cut ? from + cutAfter : to), bytesPerSecond, signal);
  // After a cut the response must stay unended: a proper end would make a body without a length
  // look complete.
  await pipeline(Readable.from(body), response, { end: !cut });
  // Closes the socket only after the bytes already written have gone out, so the client still
  // receives the part before the cut.
  if (cut) response.socket?.destroySoon();
}

async function* paced(
  chunks: Iterable<Uint8Array>,
  bytesPerSecond: number | undefined,
  signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
  for (const chunk of chunks) {
    if (!bytesPerSecond) {
      yield chunk;
      continue;
    }
    // Sends about 20 pieces a second: at 500,000 bytes per second a piece has 25,000 bytes, and a
    // chunk of 100,000 takes four pauses of 50 ms. The minimum of 1 keeps the loop moving when a
    // tiny speed rounds to 0.
    const step = Math.max(1, Math.round(bytesPerSecond / 20));
    for (let at = 0; at < chunk.length; at += step) {
      yield chunk.subarray(at, at + step);
      // The signal ends the pause with an error, so a slow transfer does not go on after the
      // client has left.
      await sleep(50, undefined, { signal });
    }
  }
}
