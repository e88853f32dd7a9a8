import { isUtf8 } from 'node:buffer';
import { type FileHandle, open } from 'node:fs/promises';
import { pipeline } from 'node:stream';
import { crc32, createInflateRaw } from 'node:zlib';
import { type Entry, fromRandomAccessReaderPromise, getFileNameLowLevel, type ZipFile } from 'yauzl';
import { BufferedFile } from './buffered-file';
import type { ZippedFile } from './folders/file-thread';

interface ZipEntry {
  /** The path in the archive with forward slashes and without a trailing one. */
  readonly path: string;
  readonly isFolder: boolean;
  /** The uncompressed size. */
  readonly size: number;
  readonly isExecutable: boolean;
}

const FILE_TYPE = 0o170000;
const REGULAR = 0o100000;
const STORED = 0;
const DEFLATED = 8;
/** The system of the program that made an archive. */
const UNIX = 3;
const UTF8_FLAG = 0x800;

/** The name of an entry. Programs on macOS and Linux often write UTF-8 without the flag for it. */
export function nameOfRecord(record: Entry): string {
  const { fileName, fileNameRaw, generalPurposeBitFlag: flags, extraFields, versionMadeBy } = record;
  if (flags & UTF8_FLAG || versionMadeBy >>> 8 !== UNIX || !isUtf8(fileNameRaw)) return fileName;
  return getFileNameLowLevel(flags | UTF8_FLAG, fileNameRaw, extraFields, false);
}

/** A ZIP archive that is open for reading. Links and special files are not listed. */
export class ZipReader {
  private constructor(
    private readonly file: FileHandle,
    private readonly zip: ZipFile,
    private readonly records: ReadonlyMap<ZipEntry, Entry>,
  ) {}

  /** Reads the list of entries. The caller must close the archive. */
  static async open(path: string): Promise<ZipReader> {
    const file = await open(path);
    try {
      const { size } = await file.stat();
      const zip = await fromRandomAccessReaderPromise(new BufferedFile(file, size), size, {
        autoClose: false,
      });
      const records = new Map<ZipEntry, Entry>();
      for await (const record of zip.eachEntry()) {
        const mode = record.externalFileAttributes >>> 16; // 0 for archives from other systems than Unix
        const name = nameOfRecord(record);
        const isFolder = name.endsWith('/');
        if (!isFolder && (mode & FILE_TYPE) !== 0 && (mode & FILE_TYPE) !== REGULAR) continue;
        const entry = {
          path: isFolder ? name.slice(0, -1) : name,
          isFolder,
          size: record.uncompressedSize,
          isExecutable: !isFolder && (mode & 0o111) !== 0,
        };
        records.set(entry, record);
      }
      return new ZipReader(file, zip, records);
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  /** In the archive's order. */
  get entries(): readonly ZipEntry[] {
    return [...this.records.keys()];
  }

  /** The position of a file's content, or undefined for an empty file or an unsupported compression. */
  packed(entry: ZipEntry): ZippedFile | undefined {
    const record = this.records.get(entry);
    if (
      !record ||
      entry.isFolder ||
      record.isEncrypted() ||
      ![STORED, DEFLATED].includes(record.compressionMethod)
    )
      return undefined;
    return {
      offset: record.relativeOffsetOfLocalHeader,
      packedSize: record.compressedSize,
      size: record.uncompressedSize,
      isDeflated: record.compressionMethod === DEFLATED,
      sum: record.crc32,
    };
  }

  /** The decompressed content of an entry in pieces. Throws when it is damaged. */
  async *content(entry: ZipEntry): AsyncIterable<Buffer> {
    const record = this.records.get(entry);
    if (!record) throw new Error(`${entry.path} is not an entry of this archive`);
    if (record.isEncrypted() || ![STORED, DEFLATED].includes(record.compressionMethod)) {
      throw new Error(`${entry.path} is packed in a way that cannot be read`);
    }
    let size = 0;
    let sum = 0;
    if (record.compressedSize > 0) {
      const { fileDataStart: start } = await this.zip.readLocalFileHeaderPromise(record, { minimal: true });
      const end = start + record.compressedSize;
      const packed = this.#packed(start, end);
      const isDeflated = record.compressionMethod === DEFLATED;
      for await (const chunk of isDeflated ? pipeline(packed, createInflateRaw(), () => {}) : packed) {
        size += chunk.length;
        if (size > entry.size) break; // a manipulated entry could be endless
        sum = crc32(chunk, sum);
        yield chunk;
      }
    }
    if (size !== entry.size || sum !== record.crc32) {
      throw new Error(`${entry.path} is damaged in the archive`);
    }
  }

  /** The streams of the library end the process when one of several is closed while it waits. */
  async *#packed(start: number, end: number): AsyncIterable<Buffer> {
    for (let at = start; at < end; ) {
      const chunk = Buffer.allocUnsafe(Math.min(end - at, 256 * 1024));
      const { bytesRead } = await this.file.read(chunk, 0, chunk.length, at);
      if (bytesRead === 0) return;
      yield chunk.subarray(0, bytesRead);
      at += bytesRead;
    }
  }

  /** The whole content of a small entry. */
  async read(entry: ZipEntry, maxBytes = 64 * 1024 * 1024): Promise<Buffer> {
    if (entry.size > maxBytes) throw new Error(`${entry.path} is larger than ${maxBytes} bytes`);
    const chunks: Buffer[] = [];
    for await (const chunk of this.content(entry)) chunks.push(chunk);
    return Buffer.concat(chunks);
  }

  async close(): Promise<void> {
    await this.file.close();
  }
}
