import { type FileHandle, open } from 'node:fs/promises';
import { promisify } from 'node:util';
import { constants, crc32, deflateRaw, deflateRawSync } from 'node:zlib';
import { flush } from '#node/durable';

interface ZipEntryInfo {
  /** With forward slashes. */
  readonly name: string;
  readonly modifiedAt: Date;
  /** Unix permissions. */
  readonly mode: number;
  /** An upper limit for the size of the content. */
  readonly maxSize: number;
}

/** A block of an entry's content, ready to be written. */
interface CompressedBlock {
  readonly content: Buffer;
  readonly packed: Buffer;
}

const deflate = promisify(deflateRaw);
/** Below this size, compressing is faster than a hand-over to another thread. */
const SMALL = 16 * 1024;

/** Compresses a block independently, so that several can be compressed at a time. */
export async function compressBlock(content: Buffer): Promise<CompressedBlock> {
  const options = {
    level: 9,
    chunkSize: Math.max(1024, content.length + 512), // large enough for the result in one piece
    finishFlush: constants.Z_SYNC_FLUSH,
  };
  const packed = content.length < SMALL ? deflateRawSync(content, options) : await deflate(content, options);
  return { content, packed: Buffer.from(packed) }; // copied, because a slice would keep the whole buffer in memory
}

/** Ends compressed content after any number of blocks. */
const LAST_BLOCK = Buffer.from([3, 0]);

const MAX_16 = 0xffff;
const MAX_32 = 0xffff_ffff;
/** Leaves room for content that grows when it is compressed. */
const SURELY_32 = MAX_32 - 0x200_0000;
const WRITE_SIZE = 1024 * 1024;
/** Small enough for a slow drive to store it within seconds. */
const MAX_UNSTORED = 16 * WRITE_SIZE;

interface Entry {
  readonly info: ZipEntryInfo;
  readonly name: Buffer;
  readonly offset: number;
  /** Whether the sizes need 64 bits. */
  readonly isBig: boolean;
  size: number;
  packedSize: number;
  crc: number;
}

/**
 * Writes a ZIP archive of any size and any number of entries. yazl compresses on one thread and searches all entries
 * for each new one; here the blocks arrive compressed, and every entry costs the same.
 */
export class ZipWriter {
  readonly #directory: Buffer[] = [];
  #newRecords: Buffer[] = [];
  #entries = 0;
  #entry: Entry | undefined;
  #waiting: Buffer[] = [];
  #waitingSize = 0;
  #written: number;
  #stored: number;
  #sum = 0;

  /**
   * `start` is above 0 when the file has other content before the archive. `onAccess` is called before each access to
   * the file.
   */
  constructor(
    private readonly file: FileHandle,
    private readonly start = 0,
    private readonly onAccess = () => {},
  ) {
    this.#written = start;
    this.#stored = start;
  }

  /** Creates a file that only the user may read. Throws when the file exists. The caller closes it. */
  static async create(path: string, onAccess?: () => void): Promise<ZipWriter> {
    return new ZipWriter(await open(path, 'wx+', 0o600), 0, onAccess);
  }

  get entries(): number {
    return this.#entries;
  }

  begin(info: ZipEntryInfo): void {
    const name = Buffer.from(info.name);
    if (name.length > MAX_16)
      throw new Error(`${info.name.slice(0, 100)}… is too long a name for an archive`);
    const offset = this.#written + this.#waitingSize;
    const isBig = info.maxSize > SURELY_32;
    this.#entry = { info, name, offset, isBig, size: 0, packedSize: 0, crc: 0 };
    this.#append(localHeader(this.#entry));
  }

  async write({ content, packed }: CompressedBlock): Promise<void> {
    const entry = this.#underWay();
    entry.size += content.length;
    entry.packedSize += packed.length;
    entry.crc = crc32(content, entry.crc);
    this.#append(packed);
    await this.#flushWhenMuch();
  }

  finish(): void {
    const entry = this.#underWay();
    this.#entry = undefined;
    entry.packedSize += LAST_BLOCK.length;
    this.#append(LAST_BLOCK);
    this.#append(sizesAfterContent(entry));
    this.#newRecords.push(directoryRecord(entry));
    this.#entries++;
    if (this.#newRecords.length === 500) this.#gatherRecords();
  }

  /** Small buffers would keep the shared memory block around them alive. */
  #gatherRecords(): void {
    this.#directory.push(Buffer.concat(this.#newRecords));
    this.#newRecords = [];
  }

  /** Completes the archive. Resolves when the archive is on the disk. */
  async end(): Promise<void> {
    this.#gatherRecords();
    const start = this.#written + this.#waitingSize;
    for (const record of this.#directory) {
      this.#append(record);
      await this.#flushWhenMuch();
    }
    const size = this.#written + this.#waitingSize - start;
    this.#append(endOfDirectory(this.#entries, size, start));
    await this.#flush();
    await this.#store();
    await this.#readBack();
  }

  close(): Promise<void> {
    return this.file.close();
  }

  #underWay(): Entry {
    if (!this.#entry) throw new Error('No entry was begun');
    return this.#entry;
  }

  #append(bytes: Buffer): void {
    this.#waiting.push(bytes);
    this.#waitingSize += bytes.length;
  }

  async #flushWhenMuch(): Promise<void> {
    if (this.#waitingSize >= WRITE_SIZE) await this.#flush();
  }

  async #flush(): Promise<void> {
    const bytes = Buffer.concat(this.#waiting);
    this.#waiting = [];
    this.#waitingSize = 0;
    this.#written += bytes.length;
    this.#sum = crc32(bytes, this.#sum);
    this.onAccess();
    await this.file.appendFile(bytes);
    if (this.#written - this.#stored >= MAX_UNSTORED) await this.#store();
  }

  async #store(): Promise<void> {
    this.onAccess();
    await flush(this.file);
    this.#stored = this.#written;
  }

  async #readBack(): Promise<void> {
    const buffer = Buffer.allocUnsafe(WRITE_SIZE);
    let sum = 0;
    for (let at = this.start; ; ) {
      this.onAccess();
      const { bytesRead } = await this.file.read(buffer, 0, buffer.length, at);
      if (bytesRead === 0) break;
      sum = crc32(buffer.subarray(0, bytesRead), sum);
      at += bytesRead;
    }
    if (sum !== this.#sum) throw new Error('The written archive reads back differently');
  }
}

type Field = readonly [bytes: 2 | 4 | 8, value: number];

function record(...fields: readonly Field[]): Buffer {
  const bytes = Buffer.allocUnsafe(fields.reduce((length, [size]) => length + size, 0));
  let at = 0;
  for (const [size, value] of fields) {
    if (size === 2) bytes.writeUInt16LE(value, at);
    else if (size === 4) bytes.writeUInt32LE(value, at);
    else bytes.writeBigUInt64LE(BigInt(value), at);
    at += size;
  }
  return bytes;
}

const MADE_BY_UNIX = 0x033f;
const REGULAR_FILE = 0o100000;
const SIZES_FOLLOW = 0x0008;
const UTF8_NAME = 0x0800;
const DEFLATED = 8;

/** The fields that the header and the directory share. Numbers above 32 bits are in the extra fields. */
function commonFields(
  { info, name, isBig }: Entry,
  sizes: readonly [crc: number, packed: number, size: number],
  extra: Buffer,
): Field[] {
  const [time, date] = dosTime(info.modifiedAt);
  const [crc, packedSize, size] = sizes;
  return [
    [2, isBig ? 45 : 20], // the format version that a reader needs
    [2, UTF8_NAME | SIZES_FOLLOW],
    [2, DEFLATED],
    [2, time],
    [2, date],
    [4, crc],
    [4, isBig ? MAX_32 : packedSize],
    [4, isBig ? MAX_32 : size],
    [2, name.length],
    [2, extra.length],
  ];
}

/** The DOS time and date of ZIP: local time since 1980 in steps of two seconds. */
function dosTime(at: Date): readonly [time: number, date: number] {
  const year = at.getFullYear() - 1980;
  if (year < 0 || year > 127) return [0, (1 << 5) | 1];
  const time = (at.getHours() << 11) | (at.getMinutes() << 5) | (at.getSeconds() >> 1);
  return [time, (year << 9) | ((at.getMonth() + 1) << 5) | at.getDate()];
}

/** The extra field with the time in UTC seconds, which does not depend on the reader's time zone. */
function exactTime({ modifiedAt }: ZipEntryInfo): Buffer {
  const seconds = Math.min(0x7fff_ffff, Math.max(0, Math.floor(modifiedAt.getTime() / 1000)));
  return Buffer.concat([record([2, 0x5455], [2, 5]), Buffer.from([1]), record([4, seconds])]);
}

/** The extra field for numbers above 32 bits. */
const bigNumbers = (values: readonly number[]) =>
  values.length === 0
    ? Buffer.alloc(0)
    : record([2, 1], [2, 8 * values.length], ...values.map((value): Field => [8, value]));

function localHeader(entry: Entry): Buffer {
  const extra = Buffer.concat([bigNumbers(entry.isBig ? [0, 0] : []), exactTime(entry.info)]);
  return Buffer.concat([
    record([4, 0x04034b50], ...commonFields(entry, [0, 0, 0], extra)),
    entry.name,
    extra,
  ]);
}

function sizesAfterContent({ isBig, crc, packedSize, size }: Entry): Buffer {
  const bytes = isBig ? 8 : 4;
  return record([4, 0x08074b50], [4, crc], [bytes, packedSize], [bytes, size]);
}

function directoryRecord(entry: Entry): Buffer {
  const { crc, packedSize, size, offset, isBig } = entry;
  const isFar = offset >= MAX_32;
  const big = bigNumbers([...(isBig ? [size, packedSize] : []), ...(isFar ? [offset] : [])]);
  const extra = Buffer.concat([big, exactTime(entry.info)]);
  const fields = record(
    [4, 0x02014b50],
    [2, MADE_BY_UNIX],
    ...commonFields(entry, [crc, packedSize, size], extra),
    [2, 0], // no comment
    [2, 0], // number of the disk
    [2, 0], // internal attributes
    [4, (REGULAR_FILE | (entry.info.mode & 0o777)) * 0x10000],
    [4, isFar ? MAX_32 : offset],
  );
  return Buffer.concat([fields, entry.name, extra]);
}

function endOfDirectory(entries: number, size: number, start: number): Buffer {
  const end = record(
    [4, 0x06054b50],
    [4, 0], // number of the disk
    [2, Math.min(entries, MAX_16)],
    [2, Math.min(entries, MAX_16)],
    [4, Math.min(size, MAX_32)],
    [4, Math.min(start, MAX_32)],
    [2, 0], // no comment
  );
  if (entries < MAX_16 && size < MAX_32 && start < MAX_32) return end;
  const zip64Record = record(
    [4, 0x06064b50],
    [8, 44], // length of the remaining record
    [2, MADE_BY_UNIX],
    [2, 45],
    [8, 0], // number of the disk
    [8, entries],
    [8, entries],
    [8, size],
    [8, start],
  );
  const zip64Locator = record([4, 0x07064b50], [4, 0], [8, start + size], [4, 1]);
  return Buffer.concat([zip64Record, zip64Locator, end]);
}
