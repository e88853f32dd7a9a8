import type { Block } from '../pictures/BlockPicture';

type Colour = Block[0];

/** Pixels along each side. */
export const LANDSCAPE_SIZE = 11;

/** Colours of the sky, of what shines in it, of the hills far away, of the ground and of what grows on it. */
const PLACES: readonly (readonly [sky: Colour, light: Colour, hills: Colour, ground: Colour, top: Colour])[] =
  [
    ['foam', 'glow', 'water', 'earth', 'grass'],
    ['glow', 'cloth', 'earth', 'wood', 'leaf'],
    ['deep', 'glow', 'water', 'leaf', 'grass'],
    ['glow', 'cloth', 'foam', 'deep', 'water'],
    ['water', 'glow', 'foam', 'earth', 'glow'],
    ['foam', 'glow', 'leaf', 'wood', 'earth'],
    ['deep', 'cloth', 'earth', 'wood', 'earth'],
    ['glow', 'cloth', 'leaf', 'earth', 'grass'],
  ];

/** What may stand there, with its left foot at 0/0. */
const THINGS: readonly (readonly Block[])[] = [
  [],
  [
    ['wood', 1, -2, 1, 2],
    ['leaf', 0, -4, 3, 2],
  ],
  [
    ['cloth', 0, -2, 3, 2],
    ['wood', 0, -3, 3, 1],
    ['wood', 1, -1, 1, 1],
  ],
  [
    ['wood', 0, -1, 1, 1],
    ['leaf', 0, -4, 1, 3],
    ['wood', 2, -1, 1, 1],
    ['leaf', 2, -3, 1, 2],
  ],
];

/** Numbers from 0 up to a limit that are always the same for the same text. */
function dice(text: string): (limit: number) => number {
  let state = 0x811c9dc5;
  for (const char of text) state = Math.imul(state ^ (char.codePointAt(0) ?? 0), 0x01000193);
  return (limit) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
  };
}

/** The icon of a server that has none: a piece of land of its own. */
export function landscape(seed: string): readonly Block[] {
  const roll = dice(seed);
  const pick = <Item>(items: readonly Item[]): Item => items[roll(items.length)] as Item;
  const [sky, light, hills, ground, top] = pick(PLACES);
  const blocks: Block[] = [
    [sky, 0, 0, LANDSCAPE_SIZE, LANDSCAPE_SIZE],
    [light, 1 + roll(8), 1 + roll(2), 2, 2],
  ];
  const ridge = roll(7);
  blocks.push([hills, ridge, 5, 5, 6], [hills, ridge - 2, 6, 9, 5]);

  const heights: number[] = [];
  for (let height = 3 + roll(2); heights.length < LANDSCAPE_SIZE; ) {
    const width = 2 + roll(3);
    heights.push(...Array<number>(width).fill(height));
    height = Math.min(5, Math.max(2, height + pick([-1, 1])));
  }
  const place = 1 + roll(7);
  const foot = LANDSCAPE_SIZE - Math.min(...heights.slice(place, place + 3));
  for (const [colour, x, y, width, height] of pick(THINGS)) {
    blocks.push([colour, place + x, foot + y, width, height]);
  }
  for (let x = 0, end = 0; x < LANDSCAPE_SIZE; x = end) {
    const height = heights[x] ?? 0;
    while (end < LANDSCAPE_SIZE && heights[end] === height) end++;
    const y = LANDSCAPE_SIZE - height;
    blocks.push([top, x, y, end - x, 1], [ground, x, y + 1, end - x, height - 1]);
  }
  // A picture tells its blocks apart by colour and corner.
  return [...new Map(blocks.map((block) => [block.slice(0, 3).join(), block])).values()];
}
