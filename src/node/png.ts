/*
 * Converts between PNG files and plain RGBA pixels. For reading, `decodePng` collects the chunks,
 * checks the header, inflates the data, lets `unfilter` restore the rows, and expands the samples
 * to four bytes per pixel. Writing produces a single form, 8-bit RGBA with unfiltered rows, which
 * `decodePng` can return without expanding. The functions share only constants, and unusable input
 * ends in an exception.
 */
import { crc32, deflateSync, inflateSync } from 'node:zlib';

/** A picture with 4 bytes per pixel: red, green, blue, alpha. */
export interface Picture {
  readonly width: number;
  readonly height: number;
  readonly rgba: Uint8Array;
}

const SIGNATURE = Buffer.from('\x89PNG\r\n\x1a\n', 'latin1');
/** Far above the size of any icon; a larger value is a sign of a damaged file. */
const MAX_SIDE = 8192;
/** Samples per pixel by the file's colour type. */
const CHANNELS: Readonly<Record<number, number>> = { 0: 1, 2: 3, 3: 1, 4: 2, 6: 4 };

interface Chunks {
  /**
   * Holds the width at byte 0, height at 4, depth at 8, colour type at 9 and interlacing at 12.
   */
  readonly header: Buffer;
  /**
   * Three bytes per colour; empty if the file has no such chunk.
   */
  readonly palette: Buffer;
  /**
   * One alpha byte per palette entry, or the 16-bit samples of a single transparent colour,
   * depending on the colour type.
   */
  readonly transparency: Buffer;
  readonly data: Buffer;
}

function readChunks(file: Buffer): Chunks {
  if (!file.subarray(0, 8).equals(SIGNATURE)) throw new Error('Not a PNG picture');
  const chunks = new Map<string, Buffer>();
  const data: Buffer[] = [];
  // Besides its content, a chunk takes 12 bytes: length, type and checksum, 4 each.
  for (let at = 8; at + 12 <= file.length; ) {
    const length = file.readUInt32BE(at);
    const type = file.toString('latin1', at + 4, at + 8);
    const content = file.subarray(at + 8, at + 8 + length);
    // One compressed stream may be split over several IDAT chunks, so the pieces are kept in file
    // order and joined before inflating.
    if (type === 'IDAT') data.push(content);
    else chunks.set(type, content);
    if (type === 'IEND') break;
    at += 12 + length;
  }
  const header = chunks.get('IHDR');
  if (header?.length !== 13) throw new Error('A PNG picture without a header');
  const none = Buffer.alloc(0);
  return {
    header,
    palette: chunks.get('PLTE') ?? none,
    transparency: chunks.get('tRNS') ?? none,
    data: Buffer.concat(data),
  };
}

/** The Paeth predictor of PNG: the neighbour closest to left + above - upper left. */
function paethPredictor(left: number, up: number, corner: number): number {
  // The estimate is left + up - corner, so its distance to left shortens to |up - corner|. With
  // left 10, up 20 and corner 15, the distances are 5, 5 and 0, and corner wins. Ties must go to
  // left, then up, as the format prescribes, or the restored bytes differ.
  const toLeft = Math.abs(up - corner);
  const toUp = Math.abs(left - corner);
  const toCorner = Math.abs(left + up - 2 * corner);
  if (toLeft <= toUp && toLeft <= toCorner) return left;
  return toUp <= toCorner ? up : corner;
}

/** PNG stores bytes as differences from their neighbours, with a rule for each row. Returns the original bytes. */
function unfilter(raw: Buffer, rowBytes: number, pixelBytes: number, height: number): Uint8Array {
  const rows = new Uint8Array(rowBytes * height);
  // The first row has no row above it and counts zeros instead.
  let above = new Uint8Array(rowBytes);
  for (let y = 0; y < height; y++) {
    const start = y * (rowBytes + 1);
    const rule = raw[start];
    // A view into `rows`: restored bytes land in the result, and later pixels of the row read them
    // as their left neighbours.
    const row = rows.subarray(y * rowBytes, (y + 1) * rowBytes);
    row.set(raw.subarray(start + 1, start + 1 + rowBytes));
    // Rule 0 means unfiltered, so the loop is skipped and the copied bytes stand.
    for (let x = 0; rule && x < rowBytes; x++) {
      const left = x < pixelBytes ? 0 : (row[x - pixelBytes] as number);
      const up = above[x] as number;
      // Sums wrap modulo 256 on storing, as the format requires: 200 + 100 becomes 44.
      if (rule === 1) row[x] = (row[x] as number) + left;
      else if (rule === 2) row[x] = (row[x] as number) + up;
      else if (rule === 3) row[x] = (row[x] as number) + ((left + up) >> 1);
      else
        row[x] =
          (row[x] as number) +
          paethPredictor(left, up, x < pixelBytes ? 0 : (above[x - pixelBytes] as number));
    }
    above = row;
  }
  return rows;
}

/** Reads a PNG picture of any colour type and depth. Interlaced pictures are refused, since icons do not use them. */
export function decodePng(file: Uint8Array): Picture {
  const { header, palette, transparency, data } = readChunks(Buffer.from(file));
  const width = header.readUInt32BE(0);
  const height = header.readUInt32BE(4);
  const depth = header[8] ?? 0;
  const colourType = header[9] ?? 0;
  const channels = CHANNELS[colourType];
  if (!channels || ![1, 2, 4, 8, 16].includes(depth)) throw new Error('A PNG picture of an unknown kind');
  // Limiting the sides before anything is allocated keeps the RGBA result at 8192 * 8192 * 4 bytes
  // or less.
  if (!width || !height || width > MAX_SIDE || height > MAX_SIDE) throw new Error('A PNG picture of no size');
  if (header[12] !== 0) throw new Error('Interlaced PNG pictures are not supported');

  // Rows start on whole bytes: 5 grey pixels of 2 bits take 10 bits, hence 2 bytes. The rule byte
  // comes on top in `size`.
  const rowBytes = Math.ceil((width * channels * depth) / 8);
  const size = (rowBytes + 1) * height;
  // The limit makes inflating throw once the data exceeds what the header promises, so a small
  // file cannot fill the memory. The next check catches too little data.
  const raw = inflateSync(data, { maxOutputLength: size });
  if (raw.length !== size) throw new Error('A PNG picture that ends too early');
  // Below 8 bits per pixel, filters refer to the previous byte, hence the minimum of 1.
  const rows = unfilter(raw, rowBytes, Math.max(1, (channels * depth) / 8), height);
  // These rows already have the layout of `rgba`.
  if (colourType === 6 && depth === 8) return { width, height, rgba: rows };

  /** One sample as stored in the file. */
  const sample = (y: number, index: number): number => {
    if (depth === 8) return rows[y * rowBytes + index] ?? 0;
    if (depth === 16) {
      const at = y * rowBytes + index * 2;
      return ((rows[at] ?? 0) << 8) | (rows[at + 1] ?? 0);
    }
    // Small samples are packed from the highest bit down. At depth 2, index 1 starts at bit 2, so
    // the byte moves right by 4 and the mask 3 keeps two bits.
    const bit = index * depth;
    const byte = rows[y * rowBytes + (bit >> 3)] ?? 0;
    return (byte >> (8 - depth - (bit & 7))) & ((1 << depth) - 1);
  };
  // Maps the largest sample to 255 at any depth: at 2 bits, 2 becomes 170.
  const toByte = (value: number): number => Math.round((value * 255) / ((1 << depth) - 1));
  /** Without an alpha channel, the file may define one transparent colour. */
  const clear = [0, 2, 4].map((at) => (at + 2 <= transparency.length ? transparency.readUInt16BE(at) : -1));

  const rgba = new Uint8Array(width * height * 4);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const first = sample(y, x * channels);
      const second = channels > 1 ? sample(y, x * channels + 1) : first;
      const to = (y * width + x) * 4;
      if (colourType === 3) {
        rgba.set(palette.subarray(first * 3, first * 3 + 3), to);
        // Palette entries beyond the end of the transparency list are opaque.
        rgba[to + 3] = transparency[first] ?? 255;
      } else if (channels < 3) {
        rgba.fill(toByte(first), to, to + 3);
        // The transparent colour is compared with the stored sample, before scaling, because the
        // file gives it at the picture's own depth. An absent one is -1, which no sample equals.
        rgba[to + 3] = channels === 2 ? toByte(second) : first === clear[0] ? 0 : 255;
      } else {
        const third = sample(y, x * channels + 2);
        const isClear = first === clear[0] && second === clear[1] && third === clear[2];
        rgba[to] = toByte(first);
        rgba[to + 1] = toByte(second);
        rgba[to + 2] = toByte(third);
        rgba[to + 3] = channels === 4 ? toByte(sample(y, x * channels + 3)) : isClear ? 0 : 255;
      }
    }
  }
  return { width, height, rgba };
}

function chunk(type: string, content: Uint8Array): Buffer {
  const body = Buffer.concat([Buffer.from(type, 'latin1'), content]);
  const whole = Buffer.alloc(body.length + 8);
  whole.writeUInt32BE(content.length, 0);
  body.copy(whole, 4);
  // The checksum covers type and content, but not the length in front.
  whole.writeUInt32BE(crc32(body), body.length + 4);
  return whole;
}

export function encodePng({ width, height, rgba }: Picture): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  header.set([8, 6], 8); // 8 bits per sample; red, green, blue and alpha
  // `alloc` fills with zeros, so the byte before each row already names rule 0, and the loop
  // copies only pixels behind it.
  const rows = Buffer.alloc((width * 4 + 1) * height);
  for (let y = 0; y < height; y++) {
    rows.set(rgba.subarray(y * width * 4, (y + 1) * width * 4), y * (width * 4 + 1) + 1);
  }
  return Buffer.concat([
    SIGNATURE,
    chunk('IHDR', header),
    chunk('IDAT', deflateSync(rows)),
    chunk('IEND', Buffer.alloc(0)),
  ]);
}
