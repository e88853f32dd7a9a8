import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { openAnswer, runRequest } from '#node/http';
import { LONGEST_DESCRIPTION } from '#node/zip-reader';

interface Part {
  readonly start: number;
  readonly bytes: Buffer;
  /** The size of the whole file. */
  readonly size: number;
}

type Headers = Readonly<Record<string, string>>;

const PART_SIZE = 256 * 1024;
const MAX_BYTES = 64 * 1024 * 1024;
const TIMEOUT_MS = 15_000;

/** Fetches a part of a file. A host without range support sends the whole file, which is accepted if it is small. */
const fetchPart = (url: string, headers: Headers, range: string): Promise<Part> =>
  runRequest(url, undefined, async (deadline) => {
    deadline.setLimit(TIMEOUT_MS);
    const request = { headers: { ...headers, range: `bytes=${range}` } };
    const answer = await openAnswer(url, request, deadline.signal);
    const chunks: Buffer[] = [];
    let received = 0;
    for await (const chunk of answer.body as AsyncIterable<Buffer>) {
      deadline.setLimit(TIMEOUT_MS);
      received += chunk.length;
      if (received > MAX_BYTES) throw new Error('The archive is too large to be looked into');
      chunks.push(chunk);
    }
    const place = /^bytes (\d+)-\d+\/(\d+)$/.exec(String(answer.headers['content-range'] ?? ''));
    const bytes = Buffer.concat(chunks);
    if (answer.statusCode !== 206 || !place) return { start: 0, bytes, size: bytes.length };
    return { start: Number(place[1]), bytes, size: Number(place[2]) };
  });

class RemoteFile extends RandomAccessReader {
  constructor(
    private last: Part,
    private readonly fetch: (range: string) => Promise<Part>,
  ) {
    super();
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    done: (error: Error | null, bytesRead?: number) => void,
  ): void {
    this.#bytesAt(position, length).then((bytes) => done(null, bytes.copy(target, offset)), done);
  }

  async #bytesAt(position: number, length: number): Promise<Buffer> {
    const { start, bytes, size } = this.last;
    if (position < start || position + length > start + bytes.length) {
      const end = Math.min(size, position + Math.max(length, PART_SIZE));
      this.last = await this.fetch(`${position}-${end - 1}`);
    }
    const from = position - this.last.start;
    return this.last.bytes.subarray(from, from + length);
  }

  override _readStreamForRange(start: number, end: number) {
    return Readable.from([this.#bytesAt(start, end - start)]);
  }
}

/**
 * Reads one small file from an archive on the web, the one nearest to its root; undefined if there is none. Fetches
 * only the necessary parts, because modpacks can be large.
 */
export async function readRemoteEntry(
  url: string,
  name: string,
  headers: Headers = {},
): Promise<string | undefined> {
  const fetch = (range: string) => fetchPart(url, headers, range);
  const end = await fetch(`-${PART_SIZE}`);
  const zip = await fromRandomAccessReaderPromise(new RemoteFile(end, fetch), end.size, { autoClose: false });
  const depthOf = (path: string) => path.split('/').length;
  let best: Entry | undefined;
  for await (const entry of zip.eachEntry()) {
    const isNamed = entry.fileName.split('/').at(-1)?.toLowerCase() === name;
    if (isNamed && (!best || depthOf(entry.fileName) < depthOf(best.fileName))) best = entry;
  }
  if (!best) return undefined;
  if (best.uncompressedSize > LONGEST_DESCRIPTION) throw new Error(`${name} is too large`);
  return (await buffer(await zip.openReadStreamPromise(best))).toString();
}
