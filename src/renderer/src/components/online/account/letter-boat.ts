import type { Block } from '../../ui/pictures/BlockPicture';
import { sea } from '../../ui/pictures/sea';

/** The picture of the login dialog: a letter on a boat. */
export const LETTER_BOAT: {
  readonly width: number;
  readonly height: number;
  readonly blocks: readonly Block[];
} = {
  width: 64,
  height: 20,
  blocks: [
    ['foam', 9, 4, 5, 1],
    ['foam', 6, 5, 9, 2],
    ['glow', 49, 3, 4, 4],
    ['cloth', 24, 3, 17, 9],
    // The flap
    ['earth', 24, 3, 2, 1],
    ['earth', 26, 4, 2, 1],
    ['earth', 28, 5, 1, 1],
    ['earth', 29, 6, 2, 1],
    ['earth', 31, 7, 3, 1],
    ['earth', 34, 6, 2, 1],
    ['earth', 36, 5, 1, 1],
    ['earth', 37, 4, 2, 1],
    ['earth', 39, 3, 2, 1],
    // The boat
    ['wood', 19, 12, 27, 1],
    ['earth', 20, 13, 25, 1],
    ...sea(64, 20, 14),
  ],
};
