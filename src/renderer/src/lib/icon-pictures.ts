/* Converts pictures to server icons. The game supports only PNG with 64 by 64 pixels. */

export const ICON_SIZE = 64;

/** Rejects for a file that is not a picture. */
export async function loadPicture(source: string): Promise<HTMLImageElement> {
  const picture = new Image();
  picture.src = source;
  await picture.decode();
  return picture;
}

export interface Area {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

/** Converts a part of a picture to an icon, as a data URI. */
export function toIcon(picture: HTMLImageElement, { x, y, width, height }: Area): string {
  const canvas = document.createElement('canvas');
  canvas.width = ICON_SIZE;
  canvas.height = ICON_SIZE;
  const context = canvas.getContext('2d');
  if (!context) throw new Error('The browser has no 2D canvas');
  context.imageSmoothingQuality = 'high';
  context.drawImage(picture, x, y, width, height, 0, 0, ICON_SIZE, ICON_SIZE);
  return canvas.toDataURL('image/png');
}

export const bytesOf = (dataUri: string): Uint8Array =>
  Uint8Array.from(atob(dataUri.slice(dataUri.indexOf(',') + 1)), (letter) => letter.charCodeAt(0));
