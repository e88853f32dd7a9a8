import type { Block } from '../../ui/pictures/BlockPicture';
import { sea } from '../../ui/pictures/sea';

const WIDTH = 58;
const HEIGHT = 22;

const ISLANDS: readonly Block[] = [
  ['glow', 36, 2, 3, 3],
  ['leaf', 5, 5, 6, 4],
  ['wood', 7, 9, 2, 3],
  ['grass', 0, 12, 16, 2],
  ['earth', 0, 14, 13, 2],
  ['wood', 46, 7, 8, 1],
  ['cloth', 47, 8, 6, 4],
  ['earth', 49, 9, 2, 3],
  ['grass', 42, 12, 16, 2],
  ['earth', 45, 14, 13, 2],
];

const BOAT: readonly Block[] = [
  ['wood', 29, 4, 1, 9],
  ['cloth', 25, 6, 4, 5],
  ['cloth', 30, 6, 4, 5],
  ['wood', 23, 13, 13, 1],
  ['earth', 25, 14, 9, 2],
];

/** Lit while the boat is at their island. */
const LIGHTS = {
  left: [
    ['wood', 13, 9, 1, 3],
    ['glow', 12, 7, 3, 2],
  ],
  right: [['glow', 49, 9, 2, 3]],
} as const;

const moved = (blocks: readonly Block[], x: number, y = 0): readonly Block[] =>
  blocks.map(([colour, left, top, width, height]) => [colour, left + x, top + y, width, height]);

/** The boat moves from the middle to one island, to the other and back, with a stop at both. */
const boatAt = (turn: number): number => Math.round(5 * Math.max(-1, Math.min(1, 1.6 * Math.sin(turn))));

/** The waves move from side to side, each layer a little later than the one above. */
const seaAt = (turn: number): readonly Block[] =>
  sea(WIDTH, HEIGHT, 15).map((block) => {
    const [colour, x, y, width] = block;
    return width < WIDTH ? [colour, x + Math.round(2 * Math.sin(3 * turn - y + 14)), y, width, 1] : block;
  });

/**
 * A boat between two islands. `share` is the position in the animation, from 0 to 1; 0 is the still picture.
 * scripts/draw-clips.mjs records the animation as a video for each theme.
 */
export function twoIslands(share = 0) {
  const turn = 2 * Math.PI * share;
  const x = boatAt(turn);
  const lights: readonly Block[] = x === 5 ? LIGHTS.right : x === -5 ? LIGHTS.left : [];
  const boat = moved(BOAT, x, Math.sin(8 * turn) > 0.5 ? -1 : 0);
  const waves = share === 0 ? sea(WIDTH, HEIGHT, 15) : seaAt(turn);
  return { width: WIDTH, height: HEIGHT, blocks: [...ISLANDS, ...lights, ...boat, ...waves] };
}
