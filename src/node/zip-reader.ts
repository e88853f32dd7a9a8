import { isUtf8 } from 'node:buffer';
import { open } from 'node:fs/promises';
import { pipeline } from 'node:stream';
import { crc32, createInflateRaw } from 'node:zlib';
import {
  type Entry,
  fromBufferPromise,
  fromRandomAccessReaderPromise,
  getFileNameLowLevel,
  validateFileName,
  type ZipFile,
} from 'yauzl';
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
export function nameOfRecord({
  fileNameRaw,
  generalPurposeBitFlag: flags,
  extraFields,
  versionMadeBy,
}: Entry): string {
  const isUtf8Name = versionMadeBy >>> 8 === UNIX && isUtf8(fileNameRaw);
  return getFileNameLowLevel(isUtf8Name ? flags | UTF8_FLAG : flags, fileNameRaw, extraFields, false);
}

/** Fills the buffer from a position on, unless the file ends before. */
type ReadAt = (target: Buffer, position: number) => Promise<{ readonly bytesRead: number }>;

const END_RECORD = Buffer.from('PK\x05\x06');
const END_RECORD_SIZE = 22;
const LONGEST_COMMENT = 0xffff;
/** Stands for an offset of 4 GB or more. */
const IN_ZIP64_RECORD = 0xffffffff;
const DIRECTORY_RECORD = Buffer.from('PK\x01\x02');

/** Finds the archive in a file with other bytes before or after it, such as a script that starts a jar. */
async function findArchive(
  readAt: ReadAt,
  size: number,
): Promise<{ readonly start: number; readonly end: number }> {
  const isDirectory = async (position: number) => {
    const signature = Buffer.alloc(DIRECTORY_RECORD.length);
    if (position >= 0) await readAt(signature, position);
    return signature.equals(DIRECTORY_RECORD);
  };
  const tail = Buffer.alloc(Math.min(size, END_RECORD_SIZE + LONGEST_COMMENT));
  const tailStart = size - tail.length;
  await readAt(tail, tailStart);
  for (let from = tail.length - END_RECORD_SIZE; from >= 0; from -= 1) {
    from = tail.lastIndexOf(END_RECORD, from);
    if (from < 0) break;
    const end = tailStart + from + END_RECORD_SIZE + tail.readUInt16LE(from + 20);
    const directory = tailStart + from - tail.readUInt32LE(from + 12);
    if (end > size || (end < size && !(await isDirectory(directory)))) continue;
    const offset = tail.readUInt32LE(from + 16);
    // Some programs correct the offsets after they have put a script in front.
    const isMoved = offset < directory && offset !== IN_ZIP64_RECORD && !(await isDirectory(offset));
    return { start: isMoved ? directory - offset : 0, end };
  }
  return { start: 0, end: size };
}

/** Parsing a larger text would block the reader for seconds. */
export const LONGEST_DESCRIPTION = 4 * 1024 * 1024;

interface OpenOptions {
  /** Skips entries whose names lead out of a folder. Without it, an archive with such names is refused. */
  readonly skipsUnsafeNames?: boolean;
  /** Lists such entries too. The caller must not use their names as paths. */
  readonly listsUnsafeNames?: boolean;
}

/** A ZIP archive that is open for reading. Links and special files are not listed. */
export class ZipReader {
  private constructor(
    private readonly zip: ZipFile,
    private readonly records: ReadonlyMap<ZipEntry, Entry>,
    private readonly readAt: ReadAt,
    readonly close: () => Promise<void>,
    /** The position of the archive in its file. */
    private readonly start = 0,
  ) {}

  /** Reads the list of entries. The caller must close the archive. */
  static async open(path: string, options: OpenOptions = {}): Promise<ZipReader> {
    const file = await open(path);
    try {
      const { size } = await file.stat();
      const readAt: ReadAt = (target, position) => file.read(target, 0, target.length, position);
      const { start, end } = await findArchive(readAt, size);
      const length = end - start;
      const zip = await fromRandomAccessReaderPromise(new BufferedFile(file, length, start), length, {
        autoClose: false,
        decodeStrings: false,
      });
      const readInArchive: ReadAt = (target, position) => readAt(target, start + position);
      const records = await readRecords(zip, options);
      return new ZipReader(zip, records, readInArchive, () => file.close(), start);
    } catch (error) {
      await file.close();
      throw error;
    }
  }

  /** Opens an archive that was itself in an archive. */
  static async of(bytes: Buffer, options: OpenOptions = {}): Promise<ZipReader> {
    const zip = await fromBufferPromise(bytes, { decodeStrings: false });
    const readAt: ReadAt = async (target, position) => ({ bytesRead: bytes.copy(target, 0, position) });
    return new ZipReader(zip, await readRecords(zip, options), readAt, async () => {});
  }

  /** In the archive's order. */
  get entries(): readonly ZipEntry[] {
    return [...this.records.keys()];
  }

  /** Where a file's entry begins. Undefined for a folder, an encrypted file or an unsupported compression. */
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
      offset: this.start + record.relativeOffsetOfLocalHeader,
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
      const { bytesRead } = await this.readAt(chunk, at);
      if (bytesRead === 0) return;
      yield chunk.subarray(0, bytesRead);
      at += bytesRead;
    }
  }

  /** The whole content of a small entry, such as the description of a pack. */
  async read(entry: ZipEntry, maxBytes = LONGEST_DESCRIPTION): Promise<Buffer> {
    if (entry.size > maxBytes) throw new Error(`${entry.path} is larger than ${maxBytes} bytes`);
    const chunks: Buffer[] = [];
    for await (const chunk of this.content(entry)) chunks.push(chunk);
    return Buffer.concat(chunks);
  }
}

async function readRecords(
  zip: ZipFile,
  { skipsUnsafeNames, listsUnsafeNames }: OpenOptions,
): Promise<Map<ZipEntry, Entry>> {
  const records = new Map<ZipEntry, Entry>();
  for await (const record of zip.eachEntry()) {
    const mode = record.externalFileAttributes >>> 16; // 0 for archives from other systems than Unix
    const name = nameOfRecord(record);
    const problem = listsUnsafeNames ? null : validateFileName(name);
    if (problem && skipsUnsafeNames) continue;
    if (problem) throw new Error(problem);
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
  return records;
}
