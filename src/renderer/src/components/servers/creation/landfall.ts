import type { BOAT } from '../../ui/pictures/scenes';
import { sea } from '../../ui/pictures/sea';

/** For a finished creation: the boat at an island with a house. */
export const LANDFALL: typeof BOAT = {
  width: 48,
  height: 22,
  blocks: [
    ['glow', 39, 2, 4, 4],
    ['wood', 7, 5, 1, 8],
    ['cloth', 8, 6, 3, 4],
    ['wood', 3, 12, 10, 1],
    ['earth', 4, 13, 8, 2],
    ['leaf', 18, 2, 6, 4],
    ['wood', 20, 6, 2, 4],
    ['cloth', 28, 6, 7, 4],
    ['wood', 27, 4, 9, 2],
    ['wood', 31, 7, 2, 3],
    ['grass', 17, 10, 22, 2],
    ['earth', 15, 12, 26, 4],
    ...sea(48, 22, 14),
  ],
};
