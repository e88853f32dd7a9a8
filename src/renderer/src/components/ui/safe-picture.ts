import { isPixelPicture } from '#shared/rules/pictures';

/** A few bytes can stand for a picture of a gigabyte. */
const LONGEST_SIDE = 2048;

/** The longer side of a PNG or JPEG picture, whose bytes are given as letters; endless for anything else. */
function longerSide(bytes: string): number {
  const byte = (at: number) => bytes.charCodeAt(at) || 0;
  const number = (at: number) => byte(at) * 256 + byte(at + 1);
  if (bytes.startsWith('\x89PNG')) {
    return Math.max(number(16) * 65_536 + number(18), number(20) * 65_536 + number(22));
  }
  if (!bytes.startsWith('\xff\xd8')) return Number.POSITIVE_INFINITY;
  for (let at = 2; byte(at) === 0xff; at += 2 + number(at + 2)) {
    const kind = byte(at + 1);
    const namesSize = kind >= 0xc0 && kind <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(kind);
    if (namesSize) return Math.max(number(at + 5), number(at + 7));
  }
  return Number.POSITIVE_INFINITY;
}

/** Whether a stranger's picture, given as a data URL, can be shown. */
export function isSafePicture(address: string): boolean {
  const [, head = '', content = ''] = /^([^,]*;base64),(.*)$/is.exec(address) ?? [];
  if (!isPixelPicture(head)) return false;
  try {
    return longerSide(atob(content)) <= LONGEST_SIDE;
  } catch {
    return false;
  }
}
