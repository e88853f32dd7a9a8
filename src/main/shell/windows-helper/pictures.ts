import { readFileSync } from 'node:fs';
import koffi from 'koffi';
import { decodePng } from '#node/png';
import { scale } from '../scale-picture';
import { objectFrom } from './com';
import { createDibSection, createIcon, getSystemMetrics } from './functions';

/** A PNG file, or its content. */
export type PictureSource = { readonly file: string } | { readonly data: string };

const SMALL_ICON_WIDTH = 49;
const LARGE_ICON_WIDTH = 11;
export const smallIconSize = () => getSystemMetrics(SMALL_ICON_WIDTH);
export const largeIconSize = () => getSystemMetrics(LARGE_ICON_WIDTH);
/** The size of menu pictures on a screen without magnification. */
const MENU_SIZE = 16;

const read = (source: PictureSource) =>
  decodePng('file' in source ? readFileSync(source.file) : Buffer.from(source.data, 'base64'));

/** The description of a picture with 4 bytes per pixel. Rows go upwards unless the height is negative. */
function headerOf(width: number, height: number): Buffer {
  const header = Buffer.alloc(40);
  header.writeUInt32LE(header.length, 0);
  header.writeInt32LE(width, 4);
  header.writeInt32LE(height, 8);
  header.writeUInt16LE(1, 12);
  header.writeUInt16LE(32, 14);
  return header;
}

/** Blue, green, red, alpha. */
const toWindowsOrder = (rgba: Uint8Array): Buffer => {
  const pixels = Buffer.from(rgba);
  for (let at = 0; at < pixels.length; at += 4) pixels.subarray(at, at + 3).reverse();
  return pixels;
};

/** The caller destroys the icon. */
export function iconOf(source: PictureSource, size: number): number {
  const pixels = toWindowsOrder(scale(read(source), size).rgba);
  const rows = Array.from({ length: size }, (_, y) => pixels.subarray(y * size * 4, (y + 1) * size * 4));
  // The pixels are followed by a mask with 1 bit per pixel, which the alpha values make superfluous.
  const mask = Buffer.alloc(Math.ceil(size / 32) * 4 * size);
  const icon = Buffer.concat([headerOf(size, 2 * size), ...rows.reverse(), mask]);
  return createIcon(icon, icon.length, 1, 0x00030000, size, size, 0);
}

/** A picture for a menu: at most 16 by 16, and larger where the screen magnifies. The caller deletes it. */
export function menuPictureOf(source: PictureSource): number {
  const picture = read(source);
  const size = Math.round((Math.min(picture.width, MENU_SIZE) * smallIconSize()) / MENU_SIZE);
  const pixels = toWindowsOrder(scale(picture, size).rgba);
  for (let at = 0; at < pixels.length; at += 4) {
    const alpha = pixels[at + 3] ?? 0;
    for (let part = at; part < at + 3; part++) pixels[part] = Math.round(((pixels[part] ?? 0) * alpha) / 255);
  }
  let handle = 0;
  const memory = objectFrom((result) => {
    handle = createDibSection(0, headerOf(size, -size), 0, result, 0, 0);
    return 0;
  });
  koffi.encode(memory, 'uint8', pixels, pixels.length);
  return handle;
}
