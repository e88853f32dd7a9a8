import type { ComponentProps, ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { useField } from './field-context';
import { TEXT_CONTROL } from './text-control';

interface Props extends ComponentProps<'input'> {
  /** Shown before the text. */
  readonly icon?: ReactNode;
  /** Shown at the end: a keyboard hint, a unit or a small button. */
  readonly end?: ReactNode;
  /** For addresses, paths and commands. */
  readonly mono?: boolean;
}

export function Input({ icon, end, mono, className, ...rest }: Props) {
  return (
    // A label element, so that a click on the icon focuses the input. Its name comes from elsewhere.
    <label className={cx(TEXT_CONTROL, 'flex h-8 items-center gap-2 px-2.5', className)}>
      {icon && <span className="text-muted [&>svg]:size-4">{icon}</span>}
      <input
        type="text"
        autoComplete="off"
        spellCheck={false}
        {...useField()}
        {...rest}
        className={cx(
          'h-full min-w-0 flex-1 bg-transparent text-ellipsis outline-none',
          mono && 'font-mono text-xs',
        )}
      />
      {end}
    </label>
  );
}
