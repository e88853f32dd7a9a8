import { readFile } from 'node:fs/promises';
import { decodePng, encodePng, type Picture } from '#node/png';
import type { PixelImage } from '../../types';

/** An icon in one size: width, height, and 4 bytes per pixel (alpha, red, green, blue). */
export type Pixmap = readonly [number, number, Buffer];

/** Panels choose the nearest size, for normal and high-resolution screens. */
const TRAY_SIZES = [22, 32, 48];
const MENU_SIZE = 16;

/** Scales a picture. Each new pixel is the average of the pixels below it, weighted by their opacity. */
export function scale(picture: Picture, size: number): Picture {
  const { width, height } = picture;
  if (width === size && height === size) return picture;
  const rgba = new Uint8Array(size * size * 4);
  for (let y = 0; y < size; y++) {
    const top = Math.floor((y * height) / size);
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
      if (alpha === 0) continue;
      const pixels = (bottom - top) * (right - left);
      rgba.set(
        [red / alpha, green / alpha, blue / alpha, alpha / pixels].map(Math.round),
        (y * size + x) * 4,
      );
    }
  }
  return { width: size, height: size, rgba };
}

export async function trayPixmaps(pngPath: string): Promise<readonly Pixmap[]> {
  const picture = decodePng(await readFile(pngPath));
  return TRAY_SIZES.map((size) => {
    const { rgba } = scale(picture, size);
    const argb = Buffer.alloc(rgba.length);
    for (let at = 0; at < rgba.length; at += 4) {
      argb[at] = rgba[at + 3] ?? 0;
      argb.set(rgba.subarray(at, at + 3), at + 1);
    }
    return [size, size, argb];
  });
}

/** The icon of a menu entry, as PNG data. */
export async function menuIcon(icon: string | PixelImage): Promise<Buffer> {
  if (typeof icon === 'string') return encodePng(scale(decodePng(await readFile(icon)), MENU_SIZE));
  const rgba = Uint8Array.from(icon.pixels);
  for (let at = 0; at < rgba.length; at += 4) {
    rgba[at] = icon.pixels[at + 2] ?? 0;
    rgba[at + 2] = icon.pixels[at] ?? 0;
  }
  return encodePng({ width: icon.size, height: icon.size, rgba });
}
