import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { createContentHash, type KnownFile } from '../world-files';

/** A compressed file, ready for the upload. */
export interface PackedFile {
  readonly objectName: string;
  /** The path of the compressed file, or its content. */
  readonly packed: string | Buffer;
  /** The size of the compressed file. */
  readonly size: number;
  readonly sha1: string;
}

/** Already compressed formats: the highest level would take three times as long to save one percent. */
const COMPRESSED_FORMATS = /\.(?:mca|mcc|jar|zip|gz|png|ogg|ldb|mcpack|mcaddon)$/i;

/** The length and the content hash of a file as it was read. */
export type ReadFile = Required<Pick<KnownFile, 'size' | 'content'>>;

/** `change`: edits the content before other members get it. Only for small files, which are read as a whole. */
export async function packFile(
  source: string,
  target: string,
  signal: AbortSignal,
  change?: (content: Buffer) => Buffer,
): Promise<Pick<PackedFile, 'size' | 'sha1'> & { readonly read: ReadFile }> {
  const packedHash = createHash('sha1');
  const contentHash = createContentHash();
  let packedSize = 0;
  let size = 0;
  await pipeline(
    createReadStream(source, { highWaterMark: 256 * 1024 }),
    async function* read(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        contentHash.update(chunk);
        size += chunk.length;
        yield chunk;
      }
    },
    async function* replace(chunks: AsyncIterable<Buffer>) {
      if (!change) return yield* chunks;
      const all: Buffer[] = [];
      for await (const chunk of chunks) all.push(chunk);
      yield change(Buffer.concat(all));
    },
    createGzip({ level: COMPRESSED_FORMATS.test(source) ? 1 : 9, chunkSize: 256 * 1024 }),
    async function* measure(chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        packedHash.update(chunk);
        packedSize += chunk.length;
        yield chunk;
      }
    },
    createWriteStream(target, { mode: 0o600 }),
    { signal },
  );
  const read = { size, content: contentHash.digest('base64url') };
  return { size: packedSize, sha1: packedHash.digest('hex'), read };
}
