import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

const TONES = {
  plain: 'bg-raised text-muted',
  accent: 'bg-accent-soft text-accent',
  online: 'bg-online/10 text-online',
  starting: 'bg-starting/10 text-starting',
  danger: 'bg-danger/10 text-danger',
} as const;

interface Props {
  readonly tone?: keyof typeof TONES;
  readonly children: ReactNode;
  readonly className?: string;
}

/** A word or a number that belongs to what stands beside it. */
export function Badge({ tone = 'plain', children, className }: Props) {
  return (
    <span
      className={cx(
        'inline-flex h-5 items-center gap-1 rounded-md px-1.5 text-xs font-medium whitespace-nowrap [&>svg]:size-3',
        TONES[tone],
        className,
      )}
    >
      {children}
    </span>
  );
}
