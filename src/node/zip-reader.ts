import { crc32 } from 'node:zlib';
import { type Entry, openPromise, type ZipFile } from 'yauzl';

export interface ZipEntry {
  /** As the archive names it, with forward slashes and none at the end. */
  readonly path: string;
  readonly isFolder: boolean;
  /** Unpacked. */
  readonly size: number;
  readonly isExecutable: boolean;
}

const FILE_TYPE = 0o170000;
const REGULAR = 0o100000;

/** A ZIP archive opened for reading. Links and special files are not among its entries. */
export class ZipReader {
  private constructor(
    private readonly file: ZipFile,
    private readonly records: ReadonlyMap<ZipEntry, Entry>,
  ) {}

  /** Reads the list of entries. Whoever opens an archive closes it. */
  static async open(path: string): Promise<ZipReader> {
    const file = await openPromise(path, { autoClose: false });
    const records = new Map<ZipEntry, Entry>();
    try {
      for await (const record of file.eachEntry()) {
        const mode = record.externalFileAttributes >>> 16; // 0 when no Unix system wrote it
        const isFolder = record.fileName.endsWith('/');
        if (!isFolder && (mode & FILE_TYPE) !== 0 && (mode & FILE_TYPE) !== REGULAR) continue;
        const entry = {
          path: isFolder ? record.fileName.slice(0, -1) : record.fileName,
          isFolder,
          size: record.uncompressedSize,
          isExecutable: !isFolder && (mode & 0o111) !== 0,
        };
        records.set(entry, record);
      }
    } catch (error) {
      file.close();
      throw error;
    }
    return new ZipReader(file, records);
  }

  /** In the order of the archive. */
  get entries(): readonly ZipEntry[] {
    return [...this.records.keys()];
  }

  /** The unpacked content of one of the entries, piece by piece. Fails at the end when it was damaged. */
  async *content(entry: ZipEntry): AsyncIterable<Buffer> {
    const record = this.records.get(entry);
    if (!record) throw new Error(`${entry.path} is not an entry of this archive`);
    let sum = 0;
    for await (const chunk of await this.file.openReadStreamPromise(record)) {
      sum = crc32(chunk, sum);
      yield chunk;
    }
    if (sum !== record.crc32) throw new Error(`${entry.path} is damaged in the archive`);
  }

  /** The whole content of a small entry. */
  async read(entry: ZipEntry, maxBytes = 64 * 1024 * 1024): Promise<Buffer> {
    if (entry.size > maxBytes) throw new Error(`${entry.path} is larger than ${maxBytes} bytes`);
    const chunks: Buffer[] = [];
    for await (const chunk of this.content(entry)) chunks.push(chunk);
    return Buffer.concat(chunks);
  }

  close(): void {
    this.file.close();
  }
}
