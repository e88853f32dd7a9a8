import { isPng } from '#shared/rules/pictures';

/** A few bytes can stand for a picture of a gigabyte, and a drawing (SVG) of a few letters for endless work. */
const LONGEST_SIDE = 2048;
/** Letters of Base64 for the 24 bytes that end with width and height. */
const HEAD = 32;

/** Whether a picture of another user, given as a data URL, can be shown: a PNG of moderate size. */
export function isSafePicture(address: string): boolean {
  if (!isPng(address)) return false;
  const from = address.indexOf(',') + 1;
  try {
    const head = atob(address.slice(from, from + HEAD));
    const number = (at: number) =>
      [0, 1, 2, 3].reduce((sum, next) => sum * 256 + head.charCodeAt(at + next), 0);
    const isRead = head.startsWith('\x89PNG\r\n\x1a\n') && head.slice(12, 16) === 'IHDR';
    return isRead && Math.max(number(16), number(20)) <= LONGEST_SIDE;
  } catch {
    return false;
  }
}
