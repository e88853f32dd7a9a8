/*
 * Holds the pictures of the quick setup buttons as plain data, each an area of eight by eight with
 * a list of named blocks, which `QuickSetup` spreads into `BlockPicture`.
 */
import type { Block } from '../../../ui/pictures/BlockPicture';

interface Picture {
  readonly width: number;
  readonly height: number;
  readonly blocks: readonly Block[];
}

export const GEYSER: Picture = {
  width: 8,
  height: 8,
  blocks: [
    ['earth', 0, 6, 8, 2],
    ['wood', 2, 5, 4, 2],
    ['foam', 3, 1, 2, 5],
    ['glow', 2, 0, 4, 2],
    ['glow', 1, 2, 1, 1],
    ['glow', 6, 2, 1, 1],
  ],
};

/** A microphone. */
export const VOICE_CHAT: Picture = {
  width: 8,
  height: 8,
  blocks: [
    ['cloth', 3, 0, 2, 4],
    ['foam', 1, 2, 1, 3],
    ['foam', 6, 2, 1, 3],
    ['foam', 2, 5, 4, 1],
    ['foam', 3, 6, 2, 2],
  ],
};
