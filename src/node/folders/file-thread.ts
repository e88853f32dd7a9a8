import { Worker } from 'node:worker_threads';

/**
 * An operation on one small file, as plain data for a thread. A "packed" file is inside a ZIP archive. Times are in
 * seconds.
 */
export type FileTask =
  | { readonly kind: 'remove'; readonly path: string }
  | { readonly kind: 'copy'; readonly from: string; readonly to: string; readonly isWritable: boolean }
  | ({ readonly kind: 'unpack'; readonly archive: string; readonly to: string } & PackedFile &
      FileAttributes);

export interface PackedFile {
  /** The offset of the entry's header in the archive. */
  readonly offset: number;
  readonly packedSize: number;
  readonly size: number;
  readonly isDeflated: boolean;
  readonly sum: number;
}

export interface FileAttributes {
  /** Permissions of a new file, reduced by the user's umask. */
  readonly usualMode?: number;
  /** Exact permissions, independent of the umask. */
  readonly mode?: number;
  readonly times?: readonly [atime: number, mtime: number];
}

/**
 * The program of the thread. It is started from its source text, so it cannot use anything outside this function.
 * Returns the tasks of a batch that were not done, because a file is large or an entry is in the way.
 */
function serve(): void {
  const files = process.getBuiltinModule('node:fs');
  const { crc32, inflateRawSync } = process.getBuiltinModule('node:zlib');
  const { parentPort } = process.getBuiltinModule('node:worker_threads');
  const LARGEST = 1024 * 1024;
  const archives = new Map<string, number>();

  const write = (path: string, content: Uint8Array, { usualMode, mode, times }: FileAttributes) => {
    const file = files.openSync(path, 'wx', usualMode ?? 0o600);
    try {
      for (let at = 0; at < content.length; ) at += files.writeSync(file, content, at);
      if (mode !== undefined) files.fchmodSync(file, mode);
      if (times) files.futimesSync(file, times[0], times[1]);
    } finally {
      files.closeSync(file);
    }
  };
  const read = (file: number, length: number, from: number) => {
    const bytes = Buffer.allocUnsafe(length);
    for (let at = 0; at < length; ) {
      const count = files.readSync(file, bytes, at, length - at, from + at);
      if (count === 0) throw new Error('The file has become shorter');
      at += count;
    }
    return bytes;
  };
  const copy = (from: string, to: string, isWritable: boolean) => {
    const file = files.openSync(from, 'r');
    try {
      const { size, mode, atimeMs, mtimeMs } = files.fstatSync(file);
      if (size > LARGEST) throw new Error('A large file');
      const rights = (mode & 0o777) | (isWritable ? 0o600 : 0);
      const times = [(atimeMs + 0.0005) / 1000, (mtimeMs + 0.0005) / 1000] as const;
      write(to, read(file, size, 0), { mode: rights, times });
    } finally {
      files.closeSync(file);
    }
  };
  const unpack = (task: FileTask & { readonly kind: 'unpack' }) => {
    const { archive, offset, packedSize, size, isDeflated, sum } = task;
    if (size > LARGEST || packedSize > LARGEST) throw new Error('A large file');
    const file = archives.get(archive) ?? files.openSync(archive, 'r');
    archives.set(archive, file);
    const head = read(file, 30, offset);
    const packed = read(file, packedSize, offset + 30 + head.readUInt16LE(26) + head.readUInt16LE(28));
    const content = isDeflated ? inflateRawSync(packed, { maxOutputLength: Math.max(1, size) }) : packed;
    if (content.length !== size || crc32(content) !== sum) throw new Error('A damaged file');
    write(task.to, content, task);
  };
  parentPort?.on('message', (batch: readonly FileTask[]) => {
    const left: number[] = [];
    for (const [index, task] of batch.entries()) {
      try {
        if (task.kind === 'remove') files.unlinkSync(task.path);
        else if (task.kind === 'copy') copy(task.from, task.to, task.isWritable);
        else unpack(task);
      } catch {
        left.push(index);
      }
    }
    parentPort.postMessage(left);
  });
}

/**
 * Works on many small files in a thread of its own. Synchronous system calls there are faster than the thread pool
 * that all files share, and block no other work.
 */
export class FileThread {
  readonly #worker = new Worker(`(${serve})()`, { eval: true, execArgv: [] });
  readonly #waiting: ((left?: readonly number[]) => void)[] = [];
  #hasEnded = false;

  constructor() {
    this.#worker.on('message', (left: readonly number[]) => this.#waiting.shift()?.(left));
    this.#worker.on('error', (error) => console.warn('[Files] The thread for small files has ended:', error));
    this.#worker.on('exit', () => {
      this.#hasEnded = true;
      for (const answer of this.#waiting.splice(0)) answer();
    });
  }

  /** Returns the indexes of the tasks that the caller has to do. */
  async run(batch: readonly FileTask[]): Promise<readonly number[]> {
    const left = await new Promise<readonly number[] | undefined>((resolve) => {
      if (this.#hasEnded) return resolve(undefined);
      this.#waiting.push(resolve);
      this.#worker.postMessage(batch);
    });
    return left ?? [...batch.keys()];
  }

  async end(): Promise<void> {
    await this.#worker.terminate();
  }
}
