import { createCipheriv, createHash } from 'node:crypto';

const CHUNK = 64 * 1024;

/** A generated file of any size that is not stored. The same seed gives the same bytes, which do not compress. */
export class GeneratedFile {
  readonly size: number;
  readonly #key: Buffer;

  constructor(size: number, seed = '') {
    this.size = size;
    this.#key = createHash('md5').update(seed).digest();
  }

  *read(from = 0, to = this.size): Generator<Buffer> {
    for (let at = from; at < to; ) {
      const index = Math.floor(at / CHUNK);
      const start = index * CHUNK;
      yield this.#chunk(index).subarray(at - start, Math.min(to - start, CHUNK));
      at = start + CHUNK;
    }
  }

  digest(algorithm: string): string {
    const hash = createHash(algorithm);
    for (const chunk of this.read()) hash.update(chunk);
    return hash.digest('hex');
  }

  /** Uses a cipher as the source, because it can start at any position. */
  #chunk(index: number): Buffer {
    const counter = Buffer.alloc(16);
    counter.writeUInt32BE(index);
    return createCipheriv('aes-128-ctr', this.#key, counter).update(Buffer.alloc(CHUNK));
  }
}
