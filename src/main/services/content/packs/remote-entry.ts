import { Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { exchange, openAnswer } from '#node/http';

interface Part {
  readonly start: number;
  readonly bytes: Buffer;
  /** Of the whole file. */
  readonly size: number;
}

type Headers = Readonly<Record<string, string>>;

const PART_SIZE = 256 * 1024;
const MOST_BYTES = 64 * 1024 * 1024;
const PATIENCE_MS = 15_000;

/** A host that does not answer parts sends the whole file, which does as well unless it is large. */
const fetchPart = (url: string, headers: Headers, range: string): Promise<Part> =>
  exchange(url, undefined, async (deadline) => {
    deadline.allow(PATIENCE_MS);
    const wanted = { headers: { ...headers, range: `bytes=${range}` } };
    const answer = await openAnswer(url, wanted, deadline.signal);
    const chunks: Buffer[] = [];
    let received = 0;
    for await (const chunk of answer.body as AsyncIterable<Buffer>) {
      deadline.allow(PATIENCE_MS);
      received += chunk.length;
      if (received > MOST_BYTES) throw new Error('The archive is too large to be looked into');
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
 * One small file out of an archive on the web, the outermost of its name; undefined when there is none. Packs can be
 * large, so only the parts are fetched that it takes.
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
  if (best.uncompressedSize > MOST_BYTES) throw new Error(`${name} is too large`);
  return (await buffer(await zip.openReadStreamPromise(best))).toString();
}
