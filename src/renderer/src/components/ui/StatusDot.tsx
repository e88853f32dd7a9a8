/*
 * Shows a state as a small dot followed by its word, both in the same colour.
 */
import { cx } from '../../lib/cx';

/**
 * The class colours the text of the outer span and the dot follows through bg-current. The keys
 * also define the accepted states.
 */
const STATES = {
  online: 'text-online',
  starting: 'text-starting',
  stopping: 'text-stopping',
  failed: 'text-danger',
  offline: 'text-muted',
} as const;

interface Props {
  readonly state: keyof typeof STATES;
  /** The state in a word, since colour alone is not accessible. */
  readonly children: string;
  readonly className?: string;
}

export function StatusDot({ state, children, className }: Props) {
  return (
    <span
      className={cx(
        'inline-flex shrink-0 items-center gap-1.5 text-xs font-medium whitespace-nowrap',
        STATES[state],
        className,
      )}
    >
      <span aria-hidden className="size-1.5 shrink-0 rounded-full bg-current" />
      {children}
    </span>
  );
}
