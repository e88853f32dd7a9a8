import { createCipheriv, createHash } from 'node:crypto';

const CHUNK = 64 * 1024;

/** A file of any size that is stored nowhere. The same seed gives the same bytes, which do not compress. */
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

  /** The key stream of a cipher: random to look at, and any part of it is at hand without the ones before. */
  #chunk(index: number): Buffer {
    const counter = Buffer.alloc(16);
    counter.writeUInt32BE(index);
    return createCipheriv('aes-128-ctr', this.#key, counter).update(Buffer.alloc(CHUNK));
  }
}
