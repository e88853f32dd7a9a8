import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

const TONES = {
  plain: 'bg-raised text-muted',
  accent: 'bg-accent-soft text-accent',
  /** For requests that wait for an answer. */
  solid: 'bg-accent text-on-accent',
  online: 'bg-online/10 text-online',
  starting: 'bg-starting/10 text-starting',
  danger: 'bg-danger/10 text-danger',
} as const;

interface Props {
  readonly tone?: keyof typeof TONES;
  /** Truncates the text when space is short, and shows it in full on hover. */
  readonly truncates?: boolean;
  /** An explanation on hover, where the text is not clear on its own. */
  readonly title?: string;
  readonly children: ReactNode;
  readonly className?: string;
}

/** A short label or a number beside the element that it describes. */
export function Badge({ tone = 'plain', truncates, title, children, className }: Props) {
  return (
    <span
      title={title ?? (truncates && typeof children === 'string' ? children : undefined)}
      className={cx(
        'h-5 items-center gap-1 rounded-md px-1.5 text-xs/5 font-medium whitespace-nowrap [&>svg]:size-3',
        // Only block elements can end in an ellipsis.
        truncates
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
