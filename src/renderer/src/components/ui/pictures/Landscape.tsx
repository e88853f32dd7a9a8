import { useMemo } from 'react';
import { cx } from '../../../lib/cx';
import { LANDSCAPE_SIZE, landscape } from './landscape-pixels';

interface Props {
  readonly seed: string;
  /** The text for screen readers; omitted when the text beside the picture says the same. */
  readonly label?: string;
  readonly className?: string;
}

/** A generated landscape in the colours of the theme, including the seasonal ones. */
export function Landscape({ seed, label, className }: Props) {
  const layers = useMemo(() => landscape(seed), [seed]);
  return (
    <svg
      viewBox={`0 0 ${LANDSCAPE_SIZE} ${LANDSCAPE_SIZE}`}
      shapeRendering="crispEdges"
      role={label ? 'img' : undefined}
      aria-label={label}
      aria-hidden={label ? undefined : true}
      className={cx('block shrink-0', className)}
    >
      {layers.map(({ colour, path }) => (
        <path key={colour} d={path} fill={`var(--art-${colour})`} />
      ))}
    </svg>
  );
}
