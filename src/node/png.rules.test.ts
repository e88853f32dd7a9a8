/*
 * Compares decoded PNG files with pictures computed from formulas, so that each colour type and
 * depth in the table has a known result. The last test sends a computed picture through
 * `encodePng` and back, then checks that a shortened file and a file of another format throw.
 */
import { expect, test } from 'vitest';
import { decodePng, encodePng, type Picture } from './png';

type Colour = readonly [red: number, green: number, blue: number, alpha: number];

/**
 * Lists the pixels row by row: with a width of 5, position 7 is x = 2, y = 1. `Uint8Array` keeps
 * values modulo 256, so formulas may exceed 255.
 */
function draw(width: number, height: number, colour: (x: number, y: number) => Colour): Picture {
  const pixels = Array.from({ length: width * height }, (_, at) =>
    colour(at % width, Math.floor(at / width)),
  );
  return { width, height, rgba: Uint8Array.from(pixels.flat()) };
}

/**
 * Neighbouring pixels differ in all four channels. In the picture 7 pixels wide, red reaches 306
 * at x = 6 and is stored as 50.
 */
const slope = (x: number, y: number): Colour => [51 * x, 85 * y, 13 * x * y, 255 - 10 * x];
/**
 * Only the top left pixel is black, so it alone matches the file's transparent colour.
 */
const opaque = (x: number, y: number): Colour => [51 * x, 85 * y, 13 * x * y, x + y === 0 ? 0 : 255];
/**
 * Two bits give four levels, 0 to 3, which spread over 0 to 255 in steps of 85.
 */
const grey = (x: number): Colour => [85 * x, 85 * x, 85 * x, 255];

test.each([
  [
    'with an alpha channel, every row filtered in another way',
    'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAECAYAAABGM/VAAAAAQklEQVR42k3KIRKAMBAEwQFi41DrUCdOwlf2P3k15kSoikK06w2YN7x/OwbcwQIH+OFgMJRnKVXKq5RRbU06ICCWD9UODxlWJsDvAAAAAElFTkSuQmCC',
    draw(5, 4, slope),
  ],
  [
    'with 16 bits a sample',
    'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAEEAYAAAAWoykDAAAAVUlEQVR42mNmAIP//42NQXRZma8viC4sTEsD0Tk5DQ0gOj2dhYEhNJQBCnh5cdPMDAwgPQ0NUlLa2iIiv3+DaCkpCK2oCKHV1X//xmqilBSEVldH0AAvVBffDt7YbgAAAABJRU5ErkJggg==',
    draw(5, 4, slope),
  ],
  [
    'with one transparent colour',
    'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAECAIAAADJUWIXAAAABnRSTlMAAAAAAABupgeRAAAANElEQVR42k3CqREAIBAEweGxONQ6FOIkpLJJEiWOoqsrsL4Fo2iKrpBiJA4LvRmDGxaeeF+zQwalxxdkwgAAAABJRU5ErkJggg==',
    draw(5, 4, opaque),
  ],
  [
    'with a palette',
    'iVBORw0KGgoAAAANSUhEUgAAAAUAAAAECAMAAABx7QVyAAAAM1BMVEUAAAAzAABmAACZAADMAAAzVQBmVQCZVQDMVQAzqgBmqgCZqgDMqgAz/wBm/wCZ/wDM/wBGigoyAAAAAXRSTlMAQObYZgAAACBJREFUCNdjYGBkYmZhYGBlY+dgYODk4uZhYODl4xcAAARAAIm8uPxCAAAAAElFTkSuQmCC',
    draw(5, 4, (x, y) => (x === 0 ? [0, 0, 0, 0] : [51 * x, 85 * y, 0, 255])),
  ],
  [
    'in grey with 2 bits a pixel',
    'iVBORw0KGgoAAAANSUhEUgAAAAQAAAACAgAAAAAQczoeAAAADElEQVQI12OQZpAGAABwADdZyGHGAAAAAElFTkSuQmCC',
    draw(4, 2, grey),
  ],
])('reads a picture %s', (_, file, picture) => {
  expect(decodePng(Buffer.from(file, 'base64'))).toEqual(picture);
});

test('reads its own output, and detects damage', () => {
  const picture = draw(7, 3, slope);
  const file = encodePng(picture);
  expect(decodePng(file)).toEqual(picture);
  // The signature and header chunk fill 33 bytes, so the cut at 60 falls into the compressed
  // pixels.
  expect(() => decodePng(file.subarray(0, 60))).toThrow();
  expect(() => decodePng(Buffer.from('GIF89a'))).toThrow('Not a PNG');
});
