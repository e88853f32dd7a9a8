import { Worker } from 'node:worker_threads';

/**
 * An operation on one small file, as plain data for a thread. A "packed" file is inside a ZIP archive. Times are in
 * seconds.
 */
export type FileTask =
  | { readonly kind: 'remove'; readonly path: string }
  | { readonly kind: 'move'; readonly from: string; readonly to: string }
  | { readonly kind: 'copy'; readonly from: string; readonly to: string; readonly isWritable: boolean }
  | ({ readonly kind: 'unpack'; readonly archive: string; readonly to: string } & ZippedFile & FileAttributes)
  /** Compresses small files into one file, one after another. */
  | { readonly kind: 'gzip'; readonly from: readonly string[]; readonly to: string }
  /** The reverse, into separate files. `packed` has their contents one after another. */
  | {
      readonly kind: 'gunzip';
      readonly packed: Uint8Array;
      readonly files: readonly { readonly size: number; readonly to: string }[];
    };

/** The sizes of a file before and after its compression, and the SHA-1 hashes of both contents. */
export interface GzippedFile {
  readonly size: number;
  /** The hash of the content, as the records of shared worlds name it. */
  readonly content: string;
  readonly packedSize: number;
  readonly packedSha1: string;
}

/**
 * "gzip" returns what it has packed, "gunzip" the SHA-1 hash of each content; a file that was not done has an undefined
 * entry. Other tasks return true.
 */
type FileResult<Task extends FileTask> = Task extends { readonly kind: 'gzip' }
  ? readonly (GzippedFile | undefined)[]
  : Task extends { readonly kind: 'gunzip' }
    ? readonly (string | undefined)[]
    : true;

export interface ZippedFile {
  /** The offset of the entry's header in the archive. */
  readonly offset: number;
  readonly packedSize: number;
  readonly size: number;
  readonly isDeflated: boolean;
  /** The CRC-32 checksum of the content. */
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
 * Returns the results of a batch; undefined for a task that was not done, because a file is large or an entry is in the
 * way.
 */
function serve(): void {
  const files = process.getBuiltinModule('node:fs');
  const { createHash } = process.getBuiltinModule('node:crypto');
  const { crc32, gunzipSync, gzipSync, inflateRawSync } = process.getBuiltinModule('node:zlib');
  const { parentPort } = process.getBuiltinModule('node:worker_threads');
  const LARGEST = 1024 * 1024;
  /** Files that grow more are left to the caller, who limits their total size. */
  const MAX_GROWTH = 200;
  const archives = new Map<string, number>();

  /** A new script can be executed, even if it comes from a system without such permissions. */
  const write = (path: string, content: Uint8Array, { usualMode = 0o600, mode, times }: FileAttributes) => {
    const isScript = content[0] === 0x23 && content[1] === 0x21; // "#!"
    const file = files.openSync(path, 'wx', isScript ? usualMode | 0o111 : usualMode);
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
      if (size > LARGEST) throw new Error('The file is too large');
      const rights = (mode & 0o777) | (isWritable ? 0o600 : 0);
      const times = [(atimeMs + 0.0005) / 1000, (mtimeMs + 0.0005) / 1000] as const;
      write(to, read(file, size, 0), { mode: rights, times });
    } finally {
      files.closeSync(file);
    }
  };
  const unpack = (task: FileTask & { readonly kind: 'unpack' }) => {
    const { archive, offset, packedSize, size, isDeflated, sum } = task;
    if (size > LARGEST || packedSize > LARGEST) throw new Error('The file is too large');
    const file = archives.get(archive) ?? files.openSync(archive, 'r');
    archives.set(archive, file);
    const head = read(file, 30, offset);
    const packed = read(file, packedSize, offset + 30 + head.readUInt16LE(26) + head.readUInt16LE(28));
    const content = isDeflated ? inflateRawSync(packed, { maxOutputLength: Math.max(1, size) }) : packed;
    if (content.length !== size || crc32(content) !== sum) throw new Error('The file is damaged');
    write(task.to, content, task);
  };
  const attempt = <Result>(work: () => Result): Result | undefined => {
    try {
      return work();
    } catch {
      return undefined;
    }
  };
  const sha1 = (content: Uint8Array) => createHash('sha1').update(content);
  const gzip = (path: string, contents: Uint8Array[]): GzippedFile => {
    const file = files.openSync(path, 'r');
    try {
      const { size } = files.fstatSync(file);
      if (size > LARGEST) throw new Error('The file is too large');
      const content = read(file, size, 0);
      const packed = gzipSync(content, { level: 9 });
      contents.push(packed);
      return {
        size,
        content: sha1(content).digest('base64url'),
        packedSize: packed.length,
        packedSha1: sha1(packed).digest('hex'),
      };
    } finally {
      files.closeSync(file);
    }
  };
  const gunzip = (packed: Uint8Array, to: string): string => {
    const content = gunzipSync(packed, {
      maxOutputLength: Math.min(LARGEST, MAX_GROWTH * packed.length),
    });
    write(to, content, { usualMode: 0o666 });
    return sha1(content).digest('base64url');
  };
  const run = (task: FileTask): FileResult<FileTask> => {
    if (task.kind === 'gzip') {
      const contents: Uint8Array[] = [];
      const packed = task.from.map((path) => attempt(() => gzip(path, contents)));
      write(task.to, Buffer.concat(contents), {});
      return packed;
    }
    if (task.kind === 'gunzip') {
      let end = 0;
      return task.files.map(({ size, to }) => {
        end += size;
        const packed = task.packed.subarray(end - size, end);
        return attempt(() => gunzip(packed, to));
      });
    }
    if (task.kind === 'remove') files.unlinkSync(task.path);
    else if (task.kind === 'move') files.renameSync(task.from, task.to);
    else if (task.kind === 'copy') copy(task.from, task.to, task.isWritable);
    else unpack(task);
    return true;
  };
  parentPort?.on('message', (batch: readonly FileTask[]) => {
    parentPort.postMessage(batch.map((task) => attempt(() => run(task))));
  });
}

type Results = readonly (FileResult<FileTask> | undefined)[];

let running = 0;

/** A thread that waits for a silent drive runs on after its end was requested. */
export const hasFileThreads = (): boolean => running > 0;

/**
 * Works on many small files in a thread of its own. Synchronous system calls there are faster than the thread pool
 * that all files share, and block no other work.
 */
export class FileThread {
  readonly #worker = new Worker(`(${serve})()`, { eval: true, execArgv: [] });
  readonly #waiting: ((results: Results) => void)[] = [];
  #hasEnded = false;

  constructor() {
    running += 1;
    this.#worker.on('message', (results: Results) => this.#waiting.shift()?.(results));
    this.#worker.on('error', (error) => console.warn('[Files] The thread for small files has ended:', error));
    this.#worker.on('exit', () => {
      running -= 1;
      this.#hasEnded = true;
      for (const answer of this.#waiting.splice(0)) answer([]);
    });
  }

  /** Returns the result of each task. The caller has to do those without a result. */
  async run<Task extends FileTask>(
    batch: readonly Task[],
  ): Promise<readonly (FileResult<Task> | undefined)[]> {
    const results = await new Promise<Results>((resolve) => {
      if (this.#hasEnded) return resolve([]);
      this.#waiting.push(resolve);
      this.#worker.postMessage(batch);
    });
    return results as readonly (FileResult<Task> | undefined)[];
  }

  async end(): Promise<void> {
    await this.#worker.terminate();
  }
}
