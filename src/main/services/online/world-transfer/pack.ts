import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { contentHash, type KnownFile } from '../world-files';

/** A file on its way into the cloud. */
export interface PackedFile {
  readonly objectName: string;
  /** The path of the compressed file, or its content. */
  readonly packed: string | Buffer;
  /** Of the compressed file. */
  readonly size: number;
  readonly sha1: string;
}

/** Formats that are compressed inside: the highest level takes three times as long, for one byte in a hundred. */
const DENSE = /\.(?:mca|mcc|jar|zip|gz|png|ogg|ldb|mcpack|mcaddon)$/i;

/** What was read of a file: its length and the hash of its content. */
export type ReadFile = Required<Pick<KnownFile, 'size' | 'content'>>;

/** Compresses a file, piece by piece. `change`: what others get in the place of a small file. */
export async function packFile(
  source: string,
  target: string,
  signal: AbortSignal,
  change?: (content: Buffer) => Buffer,
): Promise<Pick<PackedFile, 'size' | 'sha1'> & { readonly read: ReadFile }> {
  const hash = createHash('sha1');
  const content = contentHash();
  let size = 0;
  let length = 0;
  await pipeline(
    createReadStream(source, { highWaterMark: 256 * 1024 }),
    async function* read(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        content.update(chunk);
        length += chunk.length;
        yield chunk;
      }
    },
    async function* replace(chunks: AsyncIterable<Buffer>) {
      if (!change) return yield* chunks;
      const all: Buffer[] = [];
      for await (const chunk of chunks) all.push(chunk);
      yield change(Buffer.concat(all));
    },
    createGzip({ level: DENSE.test(source) ? 1 : 9, chunkSize: 256 * 1024 }),
    async function* measure(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        size += chunk.length;
        yield chunk;
      }
    },
    createWriteStream(target, { mode: 0o600 }),
    { signal },
  );
  return { size, sha1: hash.digest('hex'), read: { size: length, content: content.digest('base64url') } };
}
