import { readFile } from 'node:fs/promises';
import { decodePng, encodePng } from '#node/png';
import { scale } from '../../scale-picture';
import type { PixelImage } from '../../types';

/** An icon in one size: width, height, and 4 bytes per pixel (alpha, red, green, blue). */
export type Pixmap = readonly [number, number, Buffer];

/** Panels choose the nearest size, for normal and high-resolution screens. */
const TRAY_SIZES = [22, 32, 48];
const MENU_SIZE = 16;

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
