import type { Block } from './BlockPicture';
import { sea } from './sea';

interface Scene {
  readonly width: number;
  readonly height: number;
  readonly blocks: readonly Block[];
}

/** For the empty home screen: an island with one tree. */
export const LONELY_ISLAND: Scene = {
  width: 80,
  height: 32,
  blocks: [
    ['glow', 60, 4, 6, 6],
    ['leaf', 34, 2, 10, 6],
    ['wood', 38, 8, 2, 6],
    ['grass', 32, 14, 16, 4],
    ['earth', 30, 18, 20, 6],
    ...sea(80, 32, 22),
  ],
};

/** For an empty list: a bare sandbank. */
export const SANDBANK: Scene = {
  width: 48,
  height: 22,
  blocks: [
    ['glow', 36, 3, 4, 4],
    ['leaf', 19, 3, 6, 4],
    ['wood', 21, 7, 2, 3],
    ['grass', 17, 10, 12, 2],
    ['earth', 15, 12, 16, 4],
    ...sea(48, 22, 14),
  ],
};

/** For loading: a boat under sail. */
export const BOAT: Scene = {
  width: 48,
  height: 22,
  blocks: [
    ['glow', 6, 3, 4, 4],
    ['wood', 23, 2, 1, 10],
    ['cloth', 24, 3, 3, 6],
    ['cloth', 27, 5, 3, 4],
    ['cloth', 19, 4, 4, 5],
    ['wood', 16, 11, 16, 2],
    ['earth', 18, 13, 12, 3],
    ...sea(48, 22, 14),
  ],
};

/** For a failure: the boat on a rock, without its sail. */
export const WRECK: Scene = {
  width: 48,
  height: 22,
  blocks: [
    ['foam', 34, 4, 8, 2],
    ['foam', 37, 3, 4, 1],
    ['wood', 19, 2, 1, 3],
    ['wood', 20, 5, 1, 6],
    ['cloth', 20, 2, 4, 2],
    ['wood', 12, 7, 4, 2],
    ['wood', 13, 9, 9, 2],
    ['wood', 16, 11, 12, 2],
    ['wood', 21, 13, 11, 2],
    ['earth', 13, 11, 5, 5],
    ['earth', 9, 13, 10, 3],
    ...sea(48, 22, 14),
  ],
};

/** For no connection: a dark lighthouse. */
export const DARK_LIGHTHOUSE: Scene = {
  width: 48,
  height: 22,
  blocks: [
    ['foam', 6, 4, 8, 2],
    ['foam', 9, 3, 4, 1],
    ['foam', 34, 6, 8, 2],
    ['wood', 21, 1, 6, 1],
    ['deep', 22, 2, 4, 2],
    ['wood', 21, 4, 6, 1],
    ['cloth', 22, 5, 4, 2],
    ['earth', 22, 7, 4, 2],
    ['cloth', 22, 9, 4, 2],
    ['earth', 17, 11, 14, 5],
    ...sea(48, 22, 14),
  ],
};
