/*
 * Feeds handwritten file headers to `isShowable` with its default limit of 40,000,000 pixels. The
 * rows need no real image data, because the decision rests on the sizes that the bytes state.
 */
import { expect, it } from 'vitest';
import { isShowable } from './picture-size';

/**
 * Spaces only group the fields; they must go, since `Buffer.from` stops at the first character
 * that is not hexadecimal.
 */
const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');
/** "RIFF", a length, "WEBP". */
const WEBP = '52494646 00000000 57454250';

// The photograph states 3000 by 4000, or 12,000,000 pixels, and passes. The JPEG with two sizes
// states 32 by 32 first and 23,000 by 23,000 later; only the larger one, 529,000,000 pixels, leads
// to refusal.
it.each([
  ['a PNG', '89504e47 0d0a1a0a 0000000d 49484452 00000040 00000040', true],
  ['a PNG of gigabytes', '89504e47 0d0a1a0a 0000000d 49484452 00010000 00010000', false],
  ['a PNG that ends early', '89504e47 0d0a1a0a 0000000d', false],
  ['a photograph', 'ffd8 ffe00004 0000 ffc00011 08 0bb8 0fa0 03 012200 021101 031101', true],
  [
    'a JPEG that hides its size behind a smaller one and a fill byte',
    'ffd8 fffe000f ffc0000b 08 0020 0020 01 011100 ffffc2000b 08 59d8 59d8 01 011100',
    false,
  ],
  ['a JPEG without a size', 'ffd8 ffd9 0000 0000 0000', false],
  [
    'a GIF',
    '474946383961 4000 4000 80 00 00 000000 ffffff 21f904 00000000 00 2c 0000 0000 4000 4000 00',
    true,
  ],
  ['a GIF with a frame of gigabytes', '474946383961 0100 0100 00 00 00 2c 0000 0000 ffff ffff 00', false],
  ['a WebP', `${WEBP} 56503820 00000000 000000 9d012a 4000 4000`, true],
  ['a lossless WebP of a gigabyte', `${WEBP} 5650384c 00000000 2f ffffff0f 00000000`, false],
  ['an extended WebP of gigabytes', `${WEBP} 56503858 0a000000 00000000 ffff00 ffff00`, false],
  ['an SVG file', Buffer.from('<svg xmlns="http://www.w3.org/2000/svg"/>').toString('hex'), false],
])('decides whether %s can be shown', (_what, hex, isShown) => {
  expect(isShowable(bytes(hex))).toBe(isShown);
});
