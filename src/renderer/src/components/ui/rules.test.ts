/*
 * Checks the rules behind several controls by calling their functions directly with plain values,
 * so no component is rendered. The larger groups are tables in which each row ends with the
 * expected result, and `it.each` fills the leading values into the test name. Cases share only
 * constant inputs and small builders, so they do not depend on their order.
 */
import { describe, expect, it } from 'vitest';
import { enteredCode } from './code-rules';
import { clamp, MAX_INT32, parseTypedNumber, readWholeNumber, stepFrom } from './number-rules';
import { pagesAround } from './pager-rules';
import { findOptions, indexAfterKey } from './picker-rules';
import { isSafePicture } from './safe-picture';
import { placeBetween } from './slider-rules';
import { type Obstacle, quietestPlace, WEIGHTS } from './toast-place';

describe('a searchable list', () => {
  // Equally good matches keep this order, as "1.21.2", "1.20" and "1.2.5" do for "1.2", so
  // reordering the list changes the expected results.
  const versions = ['1.21.2', '1.20', '1.12.2', '1.2.5', '1.2', '24w14a Potato'].map((label) => ({ label }));

  // Words match in either order, whatever their case and spacing. "1.(" is an invalid regular
  // expression, but has to find nothing rather than throw.
  it.each([
    ['', ['1.21.2', '1.20', '1.12.2', '1.2.5', '1.2', '24w14a Potato']],
    // An exact match comes first.
    ['1.2', ['1.2', '1.21.2', '1.20', '1.2.5']],
    // Labels that start with the search come before labels that only contain it.
    ['2', ['24w14a Potato', '1.21.2', '1.20', '1.12.2', '1.2.5', '1.2']],
    [' potato  24W ', ['24w14a Potato']],
    ['1.(', []],
  ])('finds %j', (search, found) => {
    expect(findOptions(versions, search).map(({ label }) => label)).toEqual(found);
  });

  it.each([
    ['ArrowDown', false, 3, 4],
    ['ArrowDown', false, 9, 9],
    ['ArrowUp', false, 0, 0],
    ['PageDown', false, 7, 9],
    ['PageUp', false, 7, 3],
    ['End', true, 3, 9],
    ['Home', true, 3, 0],
    // These keys move the caret in the search field.
    ['Home', false, 3, undefined],
    ['ArrowLeft', false, 3, undefined],
  ])('%s (with Ctrl: %s) leads from %i to %s', (key, ctrlKey, from, to) => {
    // Ten options have the indexes 0 to 9, and a page is 4 options: PageDown from 7 would reach
    // 11, so it stops at 9.
    expect(indexAfterKey({ key, ctrlKey }, from, 10, 4)).toBe(to);
  });
});

describe('a number field', () => {
  it.each([
    ['7168', 7168],
    [' -5 ', -5],
    ['', undefined],
    ['1.5', undefined],
    ['1e3', undefined],
    ['12 MB', undefined],
    ['99999999999999999999', undefined],
  ])('reads %j as %s', (text, value) => {
    expect(readWholeNumber(text)).toBe(value);
  });

  // A number outside the bounds stays visible but yields no value, as "1" does below the minimum
  // of 2. The eleven-digit number is replaced by the maximum at once.
  it.each([
    ['500', MAX_INT32, { shown: '500', value: 500 }],
    ['99999999999', MAX_INT32, { shown: '2147483647', value: 2_147_483_647 }],
    ['99999999999', 50, { shown: '50', value: 50 }],
    // The user may type more digits or delete some.
    ['1', 50, { shown: '1' }],
    ['500', 50, { shown: '500' }],
    ['-', 50, { shown: '-' }],
  ])('typing %j with a maximum of %i results in %j', (text, max, taken) => {
    // `toEqual` ignores properties that are undefined, so a result with `value: undefined` would
    // also pass.
    expect(parseTypedNumber(text, { min: 2, max })).toEqual(taken);
  });

  it('steps to the next multiple and stays within its bounds', () => {
    const bounds = { min: 512, max: 4000, step: 512 };
    expect(stepFrom(1000, 1, bounds)).toBe(1024);
    // From a value between two multiples, a step leads to the nearest one below, not to 1000 - 512
    // = 488.
    expect(stepFrom(1000, -1, bounds)).toBe(512);
    expect(stepFrom(512, -1, bounds)).toBe(512);
    // 3584 is 7 * 512; the next multiple, 4096, exceeds the maximum, which is therefore the result
    // although it is no multiple.
    expect(stepFrom(3584, 1, bounds)).toBe(4000);
    expect(clamp(5, {})).toBe(5);
  });
});

// Near an end the range of five shifts instead of shrinking; with fewer than five pages, all are
// shown.
it('shows the same number of pages on the first page as on the last', () => {
  expect(pagesAround(1, 12)).toEqual([1, 2, 3, 4, 5]);
  expect(pagesAround(7, 12)).toEqual([5, 6, 7, 8, 9]);
  expect(pagesAround(12, 12)).toEqual([8, 9, 10, 11, 12]);
  expect(pagesAround(2, 3)).toEqual([1, 2, 3]);
});

it('centres a text below its value, without touching the texts at the ends', () => {
  const place = (centre: number) => placeBetween(centre, 100, 50, 450, 12);
  // Centred, the left edges would be -50, 200 and 450. The gap limits them to 50 + 12 = 62 and 450
  // - 12 - 100 = 338.
  expect([place(0), place(250), place(500)]).toEqual([62, 200, 338]);
});

// `value` is the code before the input and `text` the whole content of the field after it, so new
// digits follow the old ones.
it.each([
  ['typing goes on', '12', '12x3', false, '123'],
  ['a full code takes no more', '123456', '1234567', false, '123456'],
  ['typing replaces a refused code', '123456', '1234567', true, '7'],
  ['a pasted code replaces a refused code', '123456', '123456 987 654', true, '987654'],
  ['a pasted code replaces typed digits', '12', '12123456', false, '123456'],
  ['a refused code can be corrected', '123456', '12345', true, '12345'],
])('a code from an e-mail: %s', (_case, value, text, isWrong, code) => {
  expect(enteredCode(text, { value, length: 6, isWrong })).toBe(code);
});

describe('a picture of another user', () => {
  const png = (width: number, height: number) => {
    // These are the 24 bytes that the check reads, with width and height at 16 and 20. In UTF-8,
    // \x89 would take two bytes and shift both.
    const header = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\0\0\0\0\0', 'latin1');
    header.writeUInt32BE(width, 16);
    header.writeUInt32BE(height, 20);
    return header;
  };
  it.each([
    ['a small PNG', 'image/png', png(64, 64), true],
    ['a PNG of a gigabyte', 'image/png', png(64, 4_000_000), false],
    ['a PNG that ends early', 'image/png', png(1, 1).subarray(0, 20), false],
    ['a JPEG, whose size is not at a fixed position', 'image/jpeg', Buffer.from('ffd8ffff', 'hex'), false],
    ['a WebP declared as PNG', 'image/png', Buffer.from('RIFF....WEBPVP8L'), false],
    ['an SVG', 'image/svg+xml', Buffer.from('<svg/>'), false],
  ])('is shown only if it is a small PNG: %s', (_what, type, bytes, isShown) => {
    expect(isSafePicture(`data:${type};base64,${bytes.toString('base64')}`)).toBe(isShown);
  });
});

describe('a notice', () => {
  const notice = { width: 400, height: 80 };
  const window = { width: 1000, height: 600 };
  const at = (left: number, top: number, weight: number): Obstacle => ({
    ...{ left, top, weight },
    ...{ right: left + 100, bottom: top + 30 },
  });
  const atBottomRight = { right: 8, edge: 'bottom', distance: 8 };

  // Touching edges do not count as covering: with `right: 300` the notice ends at 700, where the
  // button begins. In the last case the bottom right covers six texts, which cost 6000, less than
  // a single control at 10,000.
  it.each([
    ['stands at the bottom right', [], atBottomRight],
    ['moves beside a button', [at(700, 560, WEIGHTS.control)], { ...atBottomRight, right: 300 }],
    [
      'moves above buttons along the whole edge',
      [0, 300, 600, 900].map((left) => at(left, 560, WEIGHTS.control)),
      { ...atBottomRight, distance: 40 },
    ],
    [
      'covers a text rather than a button, and a button rather than the focused one',
      [0, 300, 600, 900].flatMap((left) =>
        Array.from({ length: 20 }, (_, row) =>
          at(left, row * 30, left < 600 ? WEIGHTS.control : row < 15 ? WEIGHTS.focused : WEIGHTS.text),
        ),
      ),
      atBottomRight,
    ],
  ] as const)('%s', (_, obstacles, place) => {
    expect(quietestPlace(notice, window, obstacles)).toEqual(place);
  });
});
