import type { Block } from './BlockPicture';

/** The wave crests of each layer: start and width, repeated every 46 pixels. */
const CRESTS = {
  foam: [
    [10, 8],
    [32, 10],
  ],
  water: [
    [4, 8],
    [28, 8],
  ],
  deep: [
    [0, 8],
    [22, 12],
  ],
} as const;
const PERIOD = 46;

/** Three layers of water from the line `top` to the bottom of a picture. */
export function sea(width: number, height: number, top: number): readonly Block[] {
  const layer = (colour: keyof typeof CRESTS, y: number): readonly Block[] => {
    const crests: Block[] = [];
    for (let from = 0; from < width; from += PERIOD) {
      for (const [start, length] of CRESTS[colour]) crests.push([colour, from + start, y - 1, length, 1]);
    }
    return [[colour, 0, y, width, height - y], ...crests];
  };
  return [...layer('foam', top), ...layer('water', top + 3), ...layer('deep', top + 6)];
}
