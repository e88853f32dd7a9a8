/*
 * A multi-line text control that takes its label and error attributes from the surrounding field.
 */
import type { ComponentProps } from 'react';
import { cx } from '../../lib/cx';
import { useField } from './field-context';
import { TEXT_CONTROL } from './text-control';

interface Props extends ComponentProps<'textarea'> {
  /** For files and commands. */
  readonly mono?: boolean;
}

/**
 * Later properties win: the caller's replace the field's, but `className` is merged.
 */
export function Textarea({ mono, className, ...rest }: Props) {
  return (
    <textarea
      rows={4}
      spellCheck={false}
      {...useField()}
      {...rest}
      className={cx(TEXT_CONTROL, 'resize-none px-2.5 py-1.5', mono && 'font-mono text-xs/5', className)}
    />
  );
}
