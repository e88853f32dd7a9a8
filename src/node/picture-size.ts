/** Decoding a larger picture blocks the window. */
const MAX_PIXELS = 40_000_000;
/** Many icons are shown together. */
const MAX_ICON_PIXELS = 2048 * 2048;

/** The largest size in the file, because a decoder may find the size at any position. */
function pixelsOfJpeg(bytes: Buffer): number {
  let most = 0;
  for (
    let at = bytes.indexOf(0xff, 2);
    at >= 0 && at + 10 <= bytes.length;
    at = bytes.indexOf(0xff, at + 1)
  ) {
    const kind = bytes.readUInt8(at + 1);
    const namesSize = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (!namesSize || bytes.readUInt16BE(at + 2) !== 8 + 3 * bytes.readUInt8(at + 9)) continue;
    most = Math.max(most, bytes.readUInt16BE(at + 5) * bytes.readUInt16BE(at + 7));
  }
  return most || Number.POSITIVE_INFINITY;
}

/** The first frame can be larger than the size in the header. */
function pixelsOfGif(bytes: Buffer): number {
  const colours = bytes.readUInt8(10);
  let at = 13 + (colours & 0x80 ? 3 * 2 ** ((colours & 7) + 1) : 0);
  while (bytes.readUInt8(at) === 0x21) {
    at += 2;
    while (bytes.readUInt8(at) > 0) at += bytes.readUInt8(at) + 1;
    at += 1;
  }
  const end = (from: number) => bytes.readUInt16LE(at + from) + bytes.readUInt16LE(at + from + 4);
  return Math.max(bytes.readUInt16LE(6), end(1)) * Math.max(bytes.readUInt16LE(8), end(3));
}

function pixelsOfWebp(bytes: Buffer): number {
  const kind = bytes.toString('latin1', 12, 16);
  if (kind === 'VP8X') return (bytes.readUIntLE(24, 3) + 1) * (bytes.readUIntLE(27, 3) + 1);
  if (kind === 'VP8 ') return (bytes.readUInt16LE(26) & 0x3fff) * (bytes.readUInt16LE(28) & 0x3fff);
  const sides = bytes.readUInt32LE(21);
  return ((sides & 0x3fff) + 1) * (((sides >>> 14) & 0x3fff) + 1);
}

function pixelsOf(bytes: Buffer): number {
  const head = bytes.toString('latin1', 0, 12);
  if (head.startsWith('\x89PNG')) return bytes.readUInt32BE(16) * bytes.readUInt32BE(20);
  if (head.startsWith('\xff\xd8')) return pixelsOfJpeg(bytes);
  if (head.startsWith('GIF8')) return pixelsOfGif(bytes);
  if (/^RIFF.{4}WEBP$/s.test(head)) return pixelsOfWebp(bytes);
  return Number.POSITIVE_INFINITY;
}

/**
 * Whether a picture from others can be decoded quickly. SVG is refused, because a small file can take
 * forever to draw.
 */
export function isShowable(bytes: Buffer, maxPixels = MAX_PIXELS): boolean {
  try {
    return pixelsOf(bytes) <= maxPixels;
  } catch {
    return false; // the file is incomplete
  }
}

export const isShowableIcon = (bytes: Buffer): boolean => isShowable(bytes, MAX_ICON_PIXELS);
