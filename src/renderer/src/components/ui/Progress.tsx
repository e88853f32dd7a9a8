import { Progress as Radix } from 'radix-ui';
import { cx } from '../../lib/cx';

interface Props {
  /** What is under way, for those who cannot see the bar. */
  readonly label: string;
  /** From 0 to 100; left out while nobody knows how long it takes. */
  readonly value?: number;
  readonly className?: string;
}

export function Progress({ label, value, className }: Props) {
  const known = value !== undefined && Number.isFinite(value);
  const percent = known ? Math.min(100, Math.max(0, value)) : null;
  return (
    <Radix.Root
      aria-label={label}
      value={percent}
      className={cx('h-1.5 w-full overflow-hidden rounded-full bg-raised', className)}
    >
      <Radix.Indicator
        // While nobody knows, the whole bar glows, too faintly to be taken for a full one.
        className={cx(
          'h-full rounded-full',
          percent === null ? 'w-full animate-wait bg-accent/25' : 'bg-accent',
        )}
        style={percent === null ? undefined : { width: `${percent}%` }}
      />
    </Radix.Root>
  );
}
