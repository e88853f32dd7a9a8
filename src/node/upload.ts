import { Readable } from 'node:stream';
import { abortable } from './cancellation';
import { HttpError, request, runRequest, withDefaults } from './http';

/** Small enough for a slow connection to send one every few seconds. */
export const UPLOAD_PIECE = 64 * 1024;

function* piecesOf(bytes: Buffer): Generator<Buffer> {
  for (let at = 0; at < bytes.length; at += UPLOAD_PIECE) yield bytes.subarray(at, at + UPLOAD_PIECE);
}

interface UploadOptions {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly signal?: AbortSignal;
  readonly silenceMs?: number;
  /** Called with the number of bytes sent so far. */
  readonly onSent?: (bytes: number) => void;
}

/**
 * Uploads content in small pieces. The upload may take any time, but must not be inactive for longer than `silenceMs`.
 * Throws an `HttpError` for an error status.
 */
export function upload(
  url: string,
  content: Buffer | AsyncIterable<Buffer>,
  size: number,
  { method = 'PUT', headers, signal, silenceMs = 60_000, onSent }: UploadOptions = {},
): Promise<void> {
  return runRequest(url, signal, async (deadline) => {
    async function* pieces() {
      let sent = 0;
      for await (const piece of Buffer.isBuffer(content) ? piecesOf(content) : content) {
        yield piece;
        sent += piece.length;
        deadline.setLimit(silenceMs); // each sent piece shows that the connection is alive
        onSent?.(sent);
      }
    }
    deadline.setLimit(silenceMs);
    const answer = await abortable(
      request(url, {
        method,
        headers: {
          ...Object.fromEntries(withDefaults(headers, { 'content-type': 'application/octet-stream' })),
          'content-length': String(size),
        },
        body: Readable.from(pieces(), { objectMode: false }),
        signal: deadline.signal,
        headersTimeout: 0,
        bodyTimeout: 0,
      }),
      deadline.signal,
    );
    const text = await answer.body.text();
    if (answer.statusCode < 200 || answer.statusCode >= 300) {
      throw new HttpError(new URL(url), answer.statusCode, text);
    }
  });
}
