import { isShowable } from '#node/picture-size';
import type { PageSession } from './devtools';
import type { Events } from './protocol';

const MAX_BYTES = 30_000_000;
const PIECE_BYTES = 1_000_000;

/** Reads a complete picture. Undefined when it is too large. */
async function readAll(session: PageSession, handle: string): Promise<Buffer | undefined> {
  const pieces: Buffer[] = [];
  let length = 0;
  try {
    for (;;) {
      const { data, base64Encoded, eof } = await session.send('IO.read', { handle, size: PIECE_BYTES });
      const piece = Buffer.from(data, base64Encoded ? 'base64' : 'utf8');
      pieces.push(piece);
      length += piece.length;
      if (length > MAX_BYTES) return undefined;
      if (eof) return Buffer.concat(pieces);
    }
  } finally {
    session.send('IO.close', { handle }).catch(() => {});
  }
}

/** Passes a picture from the web to the page, unless decoding it could block the window. */
export async function passPicture(
  session: PageSession,
  { requestId, responseStatusCode = 200, responseHeaders = [] }: Events['Fetch.requestPaused'],
): Promise<void> {
  const response = await session.send('Fetch.takeResponseBodyAsStream', { requestId }).catch(() => undefined); // a redirect has no body
  if (!response && responseStatusCode >= 300 && responseStatusCode < 400) {
    await session.send('Fetch.continueRequest', { requestId });
    return;
  }
  const body = response && (await readAll(session, response.stream).catch(() => undefined));
  if (!body || !isShowable(body)) {
    await session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    return;
  }
  await session.send('Fetch.fulfillRequest', {
    requestId,
    responseCode: responseStatusCode,
    // The body is already decompressed.
    responseHeaders: responseHeaders.filter(({ name }) => !/^content-(?:encoding|length)$/i.test(name)),
    body: body.toString('base64'),
  });
}
