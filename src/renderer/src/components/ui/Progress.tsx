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
        className={cx('h-full rounded-full bg-accent', percent === null && 'w-full animate-wait opacity-60')}
        style={percent === null ? undefined : { width: `${percent}%` }}
      />
    </Radix.Root>
  );
}
