import { ChevronDown } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cx } from '../../lib/cx';
import { TEXT_CONTROL } from './text-control';

interface Props extends ComponentProps<'button'> {
  /** The filtered property. */
  readonly label: string;
  /** The active filter value, shown instead of the label in the accent colour. */
  readonly activeValue?: string;
}

/** The trigger of a Menu or Picker that filters a list. It looks like the search field beside it. */
export function FilterButton({ label, activeValue, className, ...rest }: Props) {
  return (
    <button
      type="button"
      {...rest}
      aria-label={activeValue ? `${label}: ${activeValue}` : label}
      className={cx(
        TEXT_CONTROL,
        'inline-flex h-8 w-fit! max-w-48 shrink-0 items-center gap-1.5 pr-2 pl-2.5 font-medium data-[state=open]:border-accent',
        activeValue && 'text-accent',
        className,
      )}
    >
      <span className="truncate">{activeValue ?? label}</span>
      <ChevronDown className="size-4 shrink-0 text-muted" aria-hidden />
    </button>
  );
}
