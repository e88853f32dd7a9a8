/*
 * Divides the source into one block of pixels for each target pixel and averages that block. A
 * picture that is not square is stretched, and one that already fits is returned as the same
 * object.
 */
import type { Picture } from '#node/png';

/** Scales a picture. Each new pixel is the average of the pixels below it, weighted by their opacity. */
export function scale(picture: Picture, size: number): Picture {
  const { width, height } = picture;
  if (width === size && height === size) return picture;
  const rgba = new Uint8Array(size * size * 4);
  for (let y = 0; y < size; y++) {
    const top = Math.floor((y * height) / size);
    // Keeps at least one row when enlarging: from height 2 to size 4, y = 0 would otherwise end at
    // row 0.
    const bottom = Math.max(top + 1, Math.floor(((y + 1) * height) / size));
    for (let x = 0; x < size; x++) {
      const left = Math.floor((x * width) / size);
      const right = Math.max(left + 1, Math.floor(((x + 1) * width) / size));
      let [red, green, blue, alpha] = [0, 0, 0, 0];
      for (let row = top; row < bottom; row++) {
        for (let from = (row * width + left) * 4; from < (row * width + right) * 4; from += 4) {
          const weight = picture.rgba[from + 3] ?? 0;
          red += (picture.rgba[from] ?? 0) * weight;
          green += (picture.rgba[from + 1] ?? 0) * weight;
          blue += (picture.rgba[from + 2] ?? 0) * weight;
          alpha += weight;
        }
      }
      // The new array is already transparent here, and the division would give NaN.
      if (alpha === 0) continue;
      // Opaque red beside a transparent pixel stays 255 red, with alpha 127.5 rounded to 128.
      const pixels = (bottom - top) * (right - left);
      rgba.set(
        [red / alpha, green / alpha, blue / alpha, alpha / pixels].map(Math.round),
        (y * size + x) * 4,
      );
    }
  }
  return { width: size, height: size, rgba };
}
