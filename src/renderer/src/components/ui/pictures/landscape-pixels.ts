const COLOURS = ['glow', 'cloth', 'foam', 'water', 'deep', 'leaf', 'grass', 'earth', 'wood'] as const;
type Colour = (typeof COLOURS)[number];

/** The number of pixels along each side. */
export const LANDSCAPE_SIZE = 11;

type Block = readonly [colour: Colour, x: number, y: number, width: number, height: number];

/** The colours of the sky, the sun or moon, the distant hills, the ground and its surface. */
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

/** Objects in the landscape. Their lower left corner is at 0/0. */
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

/** The random number generator Mulberry32. Its seed is the FNV-1a hash of the text. */
function seededRandom(text: string): (limit: number) => number {
  let state = 0x811c9dc5;
  for (const char of text) state = Math.imul(state ^ (char.codePointAt(0) ?? 0), 0x01000193);
  return (limit) => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) % limit;
  };
}

/** The pixels of a generated landscape, row by row. The same seed always gives the same picture. */
function draw(seed: string): readonly Colour[] {
  const roll = seededRandom(seed);
  const pick = <Item>(items: readonly Item[]): Item => items[roll(items.length)] as Item;
  const [sky, light, hills, ground, top] = pick(PLACES);
  const pixels = Array<Colour>(LANDSCAPE_SIZE ** 2).fill(sky);
  const paint = ([colour, left, upper, width, height]: Block) => {
    for (let y = upper; y < upper + height; y++) {
      for (let x = left; x < left + width; x++) {
        if (x >= 0 && x < LANDSCAPE_SIZE) pixels[y * LANDSCAPE_SIZE + x] = colour;
      }
    }
  };

  paint([light, 1 + roll(8), 1 + roll(2), 2, 2]);
  const ridge = roll(7);
  paint([hills, ridge, 5, 5, 1]);
  paint([hills, ridge - 2, 6, 9, 5]);

  const heights: number[] = [];
  for (let height = 3 + roll(2); heights.length < LANDSCAPE_SIZE; ) {
    heights.push(...Array<number>(2 + roll(3)).fill(height));
    height = Math.min(5, Math.max(2, height + pick([-1, 1])));
  }
  const place = 1 + roll(7);
  const foot = LANDSCAPE_SIZE - Math.min(...heights.slice(place, place + 3));
  for (const [colour, x, y, width, height] of pick(THINGS)) {
    paint([colour, place + x, foot + y, width, height]);
  }
  for (let x = 0; x < LANDSCAPE_SIZE; x++) {
    const height = heights[x] ?? 0;
    paint([ground, x, LANDSCAPE_SIZE - height, 1, height]);
    paint([top, x, LANDSCAPE_SIZE - height, 1, 1]);
  }
  return pixels;
}

interface Layer {
  readonly colour: Colour;
  /** The SVG path of all pixels with this colour. */
  readonly path: string;
}

/** The generated icon of a server without its own. */
export function landscape(seed: string): readonly Layer[] {
  const pixels = draw(seed);
  return COLOURS.flatMap((colour) => {
    let path = '';
    for (let start = 0, end = 0; start < pixels.length; start = end) {
      const rowEnd = start - (start % LANDSCAPE_SIZE) + LANDSCAPE_SIZE;
      for (end = start + 1; end < rowEnd && pixels[end] === pixels[start]; ) end++;
      if (pixels[start] !== colour) continue;
      const [x, y] = [start % LANDSCAPE_SIZE, Math.floor(start / LANDSCAPE_SIZE)];
      path += `M${x} ${y}h${end - start}v1h${start - end}z`;
    }
    return path ? { colour, path } : [];
  });
}
