import type { FileHandle } from 'node:fs/promises';
import { RandomAccessReader } from 'yauzl';

const READ_SIZE = 256 * 1024;

interface Part {
  readonly start: number;
  readonly bytes: Buffer;
}

/** yauzl reads an archive's directory entry by entry, which would cause a system call for each. */
export class BufferedFile extends RandomAccessReader {
  #last: Part = { start: 0, bytes: Buffer.alloc(0) };

  /** The caller closes `file`. */
  constructor(
    private readonly file: FileHandle,
    /** The size of the file, which limits the buffer for small files. */
    private readonly size = Number.POSITIVE_INFINITY,
    /** The position in the file that counts as 0. */
    private readonly start = 0,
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
    this.#partWith(position, length).then(({ start, bytes }) => {
      const from = position - start;
      done(null, bytes.copy(target, offset, from, from + length));
    }, done);
  }

  async #partWith(position: number, length: number): Promise<Part> {
    const { start, bytes } = this.#last;
    if (position >= start && position + length <= start + bytes.length) return this.#last;
    const buffer = Buffer.alloc(Math.max(length, Math.min(READ_SIZE, this.size - position)));
    const { bytesRead } = await this.file.read(buffer, 0, buffer.length, this.start + position);
    const part = { start: position, bytes: buffer.subarray(0, bytesRead) };
    this.#last = part;
    return part;
  }

  override _readStreamForRange(start: number, end: number) {
    const range = { start: this.start + start, end: this.start + end - 1 };
    return this.file.createReadStream({ ...range, autoClose: false });
  }
}
