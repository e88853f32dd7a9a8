import { type FileHandle, open } from 'node:fs/promises';
import { text } from 'node:stream/consumers';
import { type Entry, fromRandomAccessReaderPromise, RandomAccessReader } from 'yauzl';
import { BACKUP_MANIFEST_PATH } from './manifest';

const READ_SIZE = 256 * 1024;
/** For some million files. */
const LONGEST_MANIFEST = 500_000_000;

/** yauzl asks for a directory entry by entry, and each would be a read of its own. */
class BufferedFile extends RandomAccessReader {
  #buffer = Buffer.alloc(0);
  #start = 0;

  constructor(private readonly file: FileHandle) {
    super();
  }

  override read(
    target: Buffer,
    offset: number,
    length: number,
    position: number,
    done: (error: Error | null, bytesRead?: number) => void,
  ): void {
    this.#fill(position, length).then(() => {
      const from = position - this.#start;
      done(null, this.#buffer.copy(target, offset, from, from + length));
    }, done);
  }

  async #fill(position: number, length: number): Promise<void> {
    const from = position - this.#start;
    if (from >= 0 && from + length <= this.#buffer.length) return;
    const buffer = Buffer.alloc(Math.max(length, READ_SIZE));
    const { bytesRead } = await this.file.read(buffer, 0, buffer.length, position);
    this.#buffer = buffer.subarray(0, bytesRead);
    this.#start = position;
  }

  override _readStreamForRange(start: number, end: number) {
    return this.file.createReadStream({ start, end: end - 1, autoClose: false });
  }
}

/** What an archive tells of its files. */
export interface BackupDirectory {
  readonly entries: number;
  /** By the name of the entry, as Unix counts them. 0 when the archive was made elsewhere. */
  readonly rights: ReadonlyMap<string, number>;
  /** As text: that of a large world takes a moment to parse. */
  readonly manifest?: string;
}

export async function readBackupDirectory(path: string): Promise<BackupDirectory> {
  const file = await open(path);
  try {
    const zip = await fromRandomAccessReaderPromise(new BufferedFile(file), (await file.stat()).size, {
      autoClose: false,
    });
    const rights = new Map<string, number>();
    let manifest: Entry | undefined;
    for await (const entry of zip.eachEntry()) {
      rights.set(entry.fileName, (entry.externalFileAttributes >>> 16) & 0o777);
      if (entry.fileName === BACKUP_MANIFEST_PATH) manifest = entry;
    }
    if (!manifest || manifest.uncompressedSize > LONGEST_MANIFEST) return { entries: zip.entryCount, rights };
    const content = await text(await zip.openReadStreamPromise(manifest));
    return { entries: zip.entryCount, rights, manifest: content };
  } finally {
    await file.close();
  }
}
