import { cx } from '../../../lib/cx';

const FILLS = {
  sky: 'fill-art-sky',
  glow: 'fill-art-glow',
  leaf: 'fill-art-leaf',
  grass: 'fill-art-grass',
  wood: 'fill-art-wood',
  earth: 'fill-art-earth',
  cloth: 'fill-art-cloth',
  foam: 'fill-art-foam',
  water: 'fill-art-water',
  deep: 'fill-art-deep',
} as const;

/** A rectangle, measured in the picture's square pixels. Later ones cover earlier ones. */
export type Block = readonly [
  colour: keyof typeof FILLS,
  x: number,
  y: number,
  width: number,
  height: number,
];

interface Props {
  readonly width: number;
  readonly height: number;
  readonly blocks: readonly Block[];
  /** The text for screen readers; omitted when the text beside the picture says the same. */
  readonly label?: string;
  readonly className?: string;
}

/** A picture made of square pixels in the muted colours of the theme. */
export function BlockPicture({ width, height, blocks, label, className }: Props) {
  return (
    <svg
      viewBox={`0 0 ${width} ${height}`}
      shapeRendering="crispEdges"
      role={label ? 'img' : undefined}
      aria-label={label}
      aria-hidden={label ? undefined : true}
      className={cx('block shrink-0 bg-art-sky', className)}
    >
      {blocks.map(([colour, x, y, blockWidth, blockHeight]) => (
        <rect
          key={`${colour} ${x} ${y}`}
          x={x}
          y={y}
          width={blockWidth}
          height={blockHeight}
          className={FILLS[colour]}
        />
      ))}
    </svg>
  );
}
