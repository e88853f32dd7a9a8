/*
 * Builds the pictures of the server type cards as lists of coloured rectangles. Each block is a
 * colour followed by x, y, width and height on a shared grid, with y growing downwards. Small
 * helpers produce the repeated shapes, and the scene table joins them with blocks placed by hand
 * and the same water. Order matters within a list: a detail comes after the block it lies on.
 * Everything is computed once when the module loads.
 */
import type { WizardServerType } from '#shared/types/wizard-config';
import type { Block } from '../../../ui/pictures/BlockPicture';
import { sea } from '../../../ui/pictures/sea';

/**
 * The card passes the same object to `BlockPicture`, so the coordinates here and the drawn area
 * cannot disagree. Another size means placing the scenes anew.
 */
export const SCENE_SIZE = { width: 73, height: 41 } as const;
const WATER = sea(SCENE_SIZE.width, SCENE_SIZE.height, 32);

/**
 * The grass is 2 units shorter than the earth on both sides. `island(20, 34)` gives grass from x =
 * 22 to 52 and earth from 20 to 54. The top is always at y = 25, so things standing on it end
 * there, like the vanilla tree trunk with 19 + 6. The earth ends at 28 + 4 = 32, the number passed
 * to `sea`.
 */
const island = (x: number, width: number): readonly Block[] => [
  ['grass', x + 2, 25, width - 4, 3],
  ['earth', x, 28, width, 4],
];

/**
 * A square with two planks, each one unit inside the edges. `crate('earth', 24, 22, 8)` puts them
 * at y = 23 and y = 28, 6 units wide from x = 25. The size must be above 2, or the planks have no
 * width.
 */
const crate = (colour: Block[0], x: number, y: number, size: number): readonly Block[] => [
  [colour, x, y, size, size],
  ['wood', x + 1, y + 1, size - 2, 1],
  ['wood', x + 1, y + size - 2, size - 2, 1],
];

/** For Paper: a paper boat with a sail. */
const paperBoat: readonly Block[] = [
  ...Array.from({ length: 9 }, (_, row): readonly Block[] => [
    ['cloth', 35 - row, 15 + row, row + 2, 1],
    ['foam', 37, 15 + row, row + 1, 1],
  ]).flat(),
  ['cloth', 18, 21, 4, 1],
  ['cloth', 19, 22, 6, 1],
  ['cloth', 20, 23, 8, 1],
  ['cloth', 51, 21, 4, 1],
  ['cloth', 48, 22, 6, 1],
  ['cloth', 45, 23, 8, 1],
  ...Array.from({ length: 8 }, (_, row): Block => ['cloth', 21 + row, 24 + row, 31 - 2 * row, 1]),
];

/** A patchwork sail. */
const patches: readonly Block[] = Array.from({ length: 12 }, (_, index): Block => {
  // Four columns and three rows, filled row by row: index 6 becomes column 2 in row 1.
  const [column, row] = [index % 4, Math.floor(index / 4)];
  // Each row starts three colours further on, so patches with a common edge differ. Index 6 gives
  // (2 + 3) % 4 = 1, 'leaf', and index 2 above it gives 'earth'. The remainder stays between 0 and
  // 3, so the fallback is never reached.
  const colour = (['cloth', 'leaf', 'earth', 'foam'] as const)[(column + row * 3) % 4] ?? 'cloth';
  // The step equals the patch size, so the sail has no gaps. It covers x from 28 to 48 and y from
  // 8 to 23.
  return [colour, 28 + column * 5, 8 + row * 5, 5, 5];
});

/** The pictures of the cards: a different scene for each kind of server. */
export const SCENES: Readonly<Record<WizardServerType, readonly Block[]>> = {
  paper: [['glow', 61, 12, 4, 4], ...paperBoat, ...WATER],
  vanilla: [
    ['glow', 11, 8, 4, 4],
    ['leaf', 39, 13, 10, 2],
    ['leaf', 37, 15, 14, 4],
    ['wood', 43, 19, 2, 6],
    ['cloth', 27, 20, 6, 3],
    ['cloth', 25, 19, 3, 3],
    ['wood', 25, 20, 1, 1],
    ['wood', 28, 23, 1, 2],
    ['wood', 31, 23, 1, 2],
    ...island(20, 34),
    ...WATER,
  ],
  modpack: [
    ['glow', 61, 12, 4, 4],
    ...crate('earth', 24, 22, 8),
    ...crate('leaf', 33, 22, 8),
    ...crate('foam', 29, 14, 8),
    ...crate('earth', 37, 16, 6),
    ...crate('water', 42, 24, 6),
    ['wood', 18, 30, 37, 2],
    ...WATER,
  ],
  fabric: [
    ['glow', 60, 9, 4, 4],
    ['wood', 23, 11, 1, 14],
    ['wood', 50, 11, 1, 14],
    ['wood', 23, 12, 28, 1],
    ['cloth', 26, 13, 6, 8],
    ['leaf', 34, 13, 6, 6],
    ['earth', 42, 13, 6, 9],
    ['cloth', 26, 21, 2, 1],
    ['cloth', 30, 21, 2, 1],
    ...island(17, 40),
    ...WATER,
  ],
  neoforge: [
    ['foam', 43, 5, 7, 2],
    ['foam', 47, 3, 6, 2],
    ['earth', 38, 8, 4, 5],
    ['earth', 30, 13, 14, 12],
    ['wood', 33, 17, 8, 8],
    ['glow', 34, 20, 6, 5],
    ['wood', 36, 18, 2, 2],
    ['leaf', 22, 19, 5, 4],
    ['wood', 24, 23, 1, 2],
    ...island(18, 36),
    ...WATER,
  ],
  forge: [
    ['glow', 12, 10, 4, 4],
    ['cloth', 27, 15, 3, 1],
    ['foam', 28, 16, 18, 3],
    ['foam', 46, 16, 3, 1],
    ['foam', 33, 19, 8, 2],
    ['foam', 30, 21, 14, 4],
    ['wood', 38, 9, 2, 7],
    ['cloth', 35, 8, 8, 3],
    ['glow', 46, 12, 1, 1],
    ['glow', 49, 10, 1, 1],
    ['glow', 48, 14, 1, 1],
    ...island(20, 34),
    ...WATER,
  ],
  quilt: [
    ['glow', 10, 10, 4, 4],
    ['wood', 37, 6, 1, 22],
    ...patches,
    ['wood', 22, 26, 32, 3],
    ['earth', 25, 29, 26, 3],
    ...WATER,
  ],
  bedrock: [
    ['glow', 60, 8, 4, 4],
    ['leaf', 34, 9, 8, 3],
    ['wood', 37, 12, 1, 4],
    ['foam', 29, 16, 18, 4],
    ['foam', 24, 20, 26, 6],
    ['foam', 19, 26, 37, 6],
    ['deep', 32, 18, 4, 2],
    ['deep', 42, 22, 5, 2],
    ['deep', 27, 23, 4, 2],
    ['deep', 34, 28, 6, 2],
    ['deep', 47, 29, 4, 2],
    ['deep', 22, 29, 4, 2],
    ...WATER,
  ],
};
