import { decodePng, encodePng, type Picture } from '#node/png';

/** The only size that the game accepts. */
const SIDE = 64;
/** Decoding a larger picture would block the host for too long. */
const MAX_SIDE = 2048;

/** The source position of each row or column of the icon. A longer side is cropped to its middle. */
const partsOf = (length: number, shorter: number): readonly number[] =>
  Array.from({ length: SIDE + 1 }, (_, index) =>
    Math.floor((length - shorter) / 2 + (index * shorter) / SIDE),
  );

/** Crops and scales a picture to the icon size. Transparent pixels do not affect the colours. */
export function toIconSize({ width, height, rgba }: Picture): Picture {
  const shorter = Math.min(width, height);
  const columns = partsOf(width, shorter);
  const rows = partsOf(height, shorter);
  const icon = new Uint8Array(SIDE * SIDE * 4);
  for (let to = 0; to < icon.length; to += 4) {
    const [row, column] = [Math.floor(to / 4 / SIDE), (to / 4) % SIDE];
    const [top, left] = [rows[row] as number, columns[column] as number];
    // In a small picture, several icon pixels use the same source pixel.
    const bottom = Math.max(top + 1, rows[row + 1] as number);
    const right = Math.max(left + 1, columns[column + 1] as number);
    let [red, green, blue, alpha] = [0, 0, 0, 0];
    for (let y = top; y < bottom; y++) {
      for (let from = (y * width + left) * 4; from < (y * width + right) * 4; from += 4) {
        const opacity = rgba[from + 3] as number;
        red += opacity * (rgba[from] as number);
        green += opacity * (rgba[from + 1] as number);
        blue += opacity * (rgba[from + 2] as number);
        alpha += opacity;
      }
    }
    if (alpha === 0) continue;
    icon[to] = Math.round(red / alpha);
    icon[to + 1] = Math.round(green / alpha);
    icon[to + 2] = Math.round(blue / alpha);
    icon[to + 3] = Math.round(alpha / ((bottom - top) * (right - left)));
  }
  return { width: SIDE, height: SIDE, rgba: icon };
}

/** Converts a PNG picture to an icon. */
export function toIconFile(png: Buffer): Buffer {
  // Reads width and height from the file header, before decoding.
  if (png.length >= 24 && Math.max(png.readUInt32BE(16), png.readUInt32BE(20)) > MAX_SIDE) {
    throw new Error(`The picture is larger than ${MAX_SIDE} × ${MAX_SIDE} pixels`);
  }
  return encodePng(toIconSize(decodePng(png)));
}
