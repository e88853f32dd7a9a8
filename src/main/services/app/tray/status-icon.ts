/*
 * Draws a round dot as raw pixels for a server status, grey when the status is missing or
 * unlisted.
 */
import type { PixelImage } from '../../../shell';

type Colour = readonly [red: number, green: number, blue: number];

const COLOURS: Readonly<Record<string, Colour>> = {
  online: [34, 197, 94],
  offline: [255, 0, 0],
  starting: [245, 158, 11],
  stopping: [249, 115, 22],
};
const UNKNOWN: Colour = [128, 128, 128];

/** A dot with soft edges, in the colour of a server's live status. */
export function createStatusIcon(status: string | undefined, size = 16): PixelImage {
  const [red, green, blue] = (status && COLOURS[status]) || UNKNOWN;
  const centre = size / 2;
  const radius = centre - 1;
  const pixels = new Uint8Array(size * size * 4);
  for (let y = 0; y < size; y++) {
    for (let x = 0; x < size; x++) {
      const distance = Math.hypot(x - centre, y - centre);
      if (distance > radius) continue;
      // The outermost pixel of the radius fades out. With size 16 the radius is 7, so distance
      // 6.32 gives alpha 172, while 6 stays at 255.
      const alpha = distance > radius - 1 ? Math.floor(255 * (radius - distance)) : 255;
      pixels.set([blue, green, red, alpha], (y * size + x) * 4);
    }
  }
  return { size, pixels };
}
