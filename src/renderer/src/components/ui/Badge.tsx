import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

const TONES = {
  plain: 'bg-raised text-muted',
  accent: 'bg-accent-soft text-accent',
  /** Waits for an answer. */
  solid: 'bg-accent text-on-accent',
  online: 'bg-online/10 text-online',
  starting: 'bg-starting/10 text-starting',
  danger: 'bg-danger/10 text-danger',
} as const;

interface Props {
  readonly tone?: keyof typeof TONES;
  /** Gives way when the room is short, and shows its whole text on hover. */
  readonly shortens?: boolean;
  /** What it means, where the word alone does not say so. */
  readonly title?: string;
  readonly children: ReactNode;
  readonly className?: string;
}

/** A word or a number that belongs to what stands beside it. */
export function Badge({ tone = 'plain', shortens, title, children, className }: Props) {
  return (
    <span
      title={title ?? (shortens && typeof children === 'string' ? children : undefined)}
      className={cx(
        'h-5 items-center gap-1 rounded-md px-1.5 text-xs/5 font-medium whitespace-nowrap [&>svg]:size-3',
        // Only the text of a block can end in an ellipsis.
        shortens
          ? 'inline-block min-w-0 truncate [&>svg]:mr-1 [&>svg]:inline [&>svg]:align-[-2px]'
          : 'inline-flex shrink-0',
        TONES[tone],
        className,
      )}
    >
      {children}
    </span>
  );
}
