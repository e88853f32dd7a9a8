import { cx } from '../../lib/cx';

/** The number and colour of the lit bars below each latency in milliseconds. */
const QUALITIES = [
  { below: 50, lit: 5, colour: 'text-online' },
  { below: 100, lit: 4, colour: 'text-online' },
  { below: 160, lit: 3, colour: 'text-starting' },
  { below: 250, lit: 2, colour: 'text-stopping' },
  { below: Number.POSITIVE_INFINITY, lit: 1, colour: 'text-danger' },
] as const;

const HEIGHTS = ['h-1', 'h-1.5', 'h-2', 'h-2.5', 'h-3'] as const;

interface Props {
  /** Milliseconds, or the state of the measurement; undefined for an unused connection. */
  readonly latency: number | 'testing' | 'failed' | undefined;
  readonly className?: string;
}

/** The quality of a connection. The latency is shown as text beside it. */
export function SignalBars({ latency, className }: Props) {
  const quality = typeof latency === 'number' ? QUALITIES.find(({ below }) => latency < below) : undefined;
  const hasFailed = latency === 'failed';
  return (
    <span
      aria-hidden
      className={cx(
        'inline-flex h-3 shrink-0 items-end gap-px',
        latency === 'testing' && 'animate-wait',
        hasFailed ? 'text-danger/60' : quality?.colour,
        className,
      )}
    >
      {HEIGHTS.map((height, index) => (
        <span
          key={height}
          className={cx(
            'w-0.75 rounded-[1px]',
            height,
            hasFailed || index < (quality?.lit ?? 0) ? 'bg-current' : 'bg-line-strong',
          )}
        />
      ))}
    </span>
  );
}
