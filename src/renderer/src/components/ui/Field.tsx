import { type ReactNode, useId } from 'react';
import { cx } from '../../lib/cx';
import { FieldContext } from './field-context';

interface Props {
  readonly label: string;
  /** Keeps the label for screen readers only. */
  readonly hideLabel?: boolean;
  readonly hint?: ReactNode;
  /** A short note beside the label. */
  readonly aside?: string;
  /** Replaces the hint and marks the control as invalid. */
  readonly error?: string;
  readonly className?: string;
  /** One control. */
  readonly children: ReactNode;
}

/** A control with its label above, and its hint or error below. */
export function Field({ label, hideLabel, hint, aside, error, className, children }: Props) {
  const id = useId();
  const note = error ?? hint;
  const wiring = {
    id,
    'aria-labelledby': `${id}-label`,
    'aria-describedby': note ? `${id}-note` : undefined,
    'aria-invalid': error ? (true as const) : undefined,
  };
  return (
    <div className={cx('flex flex-col gap-1.5', className)}>
      <div className={cx('flex max-w-full items-baseline gap-1.5 self-start', hideLabel && 'sr-only')}>
        <label id={`${id}-label`} htmlFor={id} className="shrink-0 font-medium">
          {label}
        </label>
        {aside && <span className="text-xs text-muted">{aside}</span>}
      </div>
      <FieldContext value={wiring}>{children}</FieldContext>
      {note && (
        <p
          id={`${id}-note`}
          role={error ? 'alert' : undefined}
          className={cx('text-xs', error ? 'text-danger' : 'text-muted')}
        >
          {note}
        </p>
      )}
    </div>
  );
}
