import { Check, Minus } from 'lucide-react';
import { Checkbox as Radix } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from '../../lib/cx';

interface BoxProps {
  /** "indeterminate" when only some of the represented items are checked. */
  readonly checked: boolean | 'indeterminate';
  readonly onCheckedChange: (checked: boolean) => void;
  readonly disabled?: boolean;
}

type Props = BoxProps &
  (
    | { readonly children: ReactNode; readonly label?: never }
    /** The accessible name, where the row or column shows the label. */
    | { readonly label: string; readonly children?: never }
  );

/** A checkbox with a visible label beside it, or with only an accessible name. */
export function Checkbox({ checked, onCheckedChange, disabled, children, label }: Props) {
  const id = useId();
  const box = (
    <Radix.Root
      id={id}
      aria-label={label}
      checked={checked}
      onCheckedChange={(next) => onCheckedChange(next === true)}
      disabled={disabled}
      className={cx(
        'relative grid size-4 shrink-0 place-items-center rounded-sm border border-line-strong bg-raised transition-colors data-[state=checked]:border-accent data-[state=checked]:bg-accent data-[state=indeterminate]:border-accent data-[state=indeterminate]:bg-accent',
        // A checkbox without a label is a small target, so its clickable area is four pixels larger on each
        // side.
        label ? 'after:absolute after:-inset-1 disabled:opacity-45' : 'mt-0.5',
      )}
    >
      <Radix.Indicator className="text-on-accent [&>svg]:size-3 [&>svg]:stroke-3">
        {checked === 'indeterminate' ? <Minus aria-hidden /> : <Check aria-hidden />}
      </Radix.Indicator>
    </Radix.Root>
  );
  if (label) return box;
  return (
    <span className={cx('inline-flex items-start gap-2.5', disabled && 'opacity-45')}>
      {box}
      <label htmlFor={id}>{children}</label>
    </span>
  );
}
