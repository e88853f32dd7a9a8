/*
 * Draws one button per option and reports the clicked value. The parent holds the selection, so a
 * click changes nothing here until a new `value` comes back. A click on the selected option is
 * reported too, so `onValueChange` has to cope with the present value.
 */
import { cx } from '../../../lib/cx';

interface Props<Value extends string> {
  readonly options: readonly { readonly value: Value; readonly label: string }[];
  readonly value: Value;
  readonly onValueChange: (value: Value) => void;
}

/** A few options side by side, one of which is selected. */
export function SegmentedButtons<Value extends string>({ options, value, onValueChange }: Props<Value>) {
  return (
    <div className="flex gap-0.5 rounded-lg border bg-card p-0.5">
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          aria-pressed={option.value === value}
          onClick={() => onValueChange(option.value)}
          className={cx(
            'h-7 rounded-md px-2.5 font-medium whitespace-nowrap transition-colors',
            option.value === value ? 'bg-raised' : 'text-muted hover:text-text',
          )}
        >
          {option.label}
        </button>
      ))}
    </div>
  );
}
