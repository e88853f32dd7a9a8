/*
 * Builds a drop-down field on the Radix select, with the label and badges of the chosen option
 * repeated in the closed field. The caller owns the value: a choice goes out through the callback,
 * and the field shows it once the caller passes it back in. The trigger takes its wiring to a
 * surrounding label from the field context.
 */
import { Check, ChevronDown } from 'lucide-react';
import { Select as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { useField } from './field-context';
import { OPTION_LIST, TEXT_CONTROL } from './text-control';

/**
 * Values must be unique within a list, because they are the React keys and the way back from a
 * chosen string to its option. They must not be empty either: Radix reserves the empty string for
 * no choice and throws on such an item.
 */
interface SelectOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  /**
   * Stands outside the item text, so it shows in the open list but is not copied into the closed
   * field.
   */
  readonly icon?: ReactNode;
  /** Badges at the end of the option, also in the closed field. They shrink before the label does. */
  readonly end?: ReactNode;
  readonly disabled?: boolean;
  /** Why the option is disabled, shown beside it in the list. */
  readonly reason?: string;
}

interface Props<Value extends string> {
  readonly options: readonly SelectOption<Value>[];
  /** Undefined while nothing is chosen. */
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  readonly placeholder?: string;
  readonly disabled?: boolean;
  /** The accessible name, when no Field or SettingRow provides one. */
  readonly label?: string;
  readonly className?: string;
}

export function Select<Value extends string>(props: Props<Value>) {
  const { options, value, onValueChange, placeholder, disabled, label, className } = props;
  // Undefined when nothing is chosen, when the value matches no option, or when the option has no
  // badges. The label then grows to fill the field; otherwise it keeps its own width and the
  // badges take what is left.
  const end = options.find((option) => option.value === value)?.end;
  return (
    <Radix.Root
      // The library takes an empty string for "nothing chosen".
      value={value ?? ''}
      onValueChange={(chosen) => {
        // Radix reports a plain string. The lookup gives it back as the narrower Value type
        // without a cast, and a string that matches no option is dropped.
        const option = options.find((candidate) => candidate.value === chosen);
        if (option) onValueChange(option.value);
      }}
      disabled={disabled}
    >
      <Radix.Trigger
        {...useField()}
        aria-label={label}
        className={cx(
          TEXT_CONTROL,
          'flex h-8 items-center gap-2 pr-2 pl-2.5 text-left data-placeholder:text-muted',
          className,
        )}
      >
        <span className={cx('truncate', end ? 'max-w-full shrink-0' : 'min-w-0 flex-1')}>
          <Radix.Value placeholder={placeholder} />
        </span>
        {end && <span className="flex min-w-0 flex-1 items-center justify-end gap-1">{end}</span>}
        <ChevronDown className="size-4 text-muted" aria-hidden />
      </Radix.Trigger>
      <Radix.Portal>
        <Radix.Content position="popper" sideOffset={4} collisionPadding={8} className={OPTION_LIST}>
          <Radix.Viewport>
            {options.map((option) => (
              <Radix.Item
                key={option.value}
                value={option.value}
                disabled={option.disabled}
                className="flex h-8 cursor-pointer items-center gap-2 rounded-md pr-2 pl-2 outline-none data-disabled:pointer-events-none data-disabled:text-faint data-highlighted:bg-raised [&_svg]:size-4"
              >
                {option.icon}
                <Radix.ItemText>{option.label}</Radix.ItemText>
                {option.end && (
                  <span className="ml-auto flex min-w-0 items-center gap-1 pl-4">{option.end}</span>
                )}
                {option.disabled && option.reason && (
                  <span className="ml-auto pl-4 text-xs text-muted">{option.reason}</span>
                )}
                <Radix.ItemIndicator className={cx('text-accent', !option.end && 'ml-auto pl-4')}>
                  <Check aria-hidden />
                </Radix.ItemIndicator>
              </Radix.Item>
            ))}
          </Radix.Viewport>
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
