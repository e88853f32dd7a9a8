import { Progress as Radix } from 'radix-ui';
import { cx } from '../../lib/cx';

interface Props {
  /** The name of the running work, for screen readers. */
  readonly label: string;
  /** From 0 to 100; undefined while the duration is unknown. */
  readonly value?: number;
  readonly className?: string;
}

export function Progress({ label, value, className }: Props) {
  const hasValue = value !== undefined && Number.isFinite(value);
  const percent = hasValue ? Math.min(100, Math.max(0, value)) : null;
  return (
    <Radix.Root
      aria-label={label}
      value={percent}
      className={cx('h-1.5 w-full overflow-hidden rounded-full bg-raised', className)}
    >
      <Radix.Indicator
        // Without a value the whole bar pulses, faintly enough not to look complete.
        className={cx(
          'h-full rounded-full',
          percent === null ? 'w-full animate-wait bg-accent/25' : 'bg-accent',
        )}
        style={percent === null ? undefined : { width: `${percent}%` }}
      />
    </Radix.Root>
  );
}
