import { isPng } from '#shared/rules/pictures';

/** A small file can decode to a gigabyte of pixels, and a small SVG can take forever to draw. */
const MAX_SIDE = 2048;
/** The Base64 length of the first 24 bytes, which end with the width and height. */
const HEAD = 32;

/** Whether it is safe to show another user's picture, given as a data URL: a PNG of moderate size. */
export function isSafePicture(address: string): boolean {
  if (!isPng(address)) return false;
  const from = address.indexOf(',') + 1;
  try {
    const head = atob(address.slice(from, from + HEAD));
    const number = (at: number) =>
      [0, 1, 2, 3].reduce((sum, next) => sum * 256 + head.charCodeAt(at + next), 0);
    const isRead = head.startsWith('\x89PNG\r\n\x1a\n') && head.slice(12, 16) === 'IHDR';
    return isRead && Math.max(number(16), number(20)) <= MAX_SIDE;
  } catch {
    return false;
  }
}
