/*
 * Draws an on-off switch on the Radix one, optionally with its state as a word in front. The
 * caller owns the checked value, so the handle moves only after the caller has passed the new
 * value back in.
 */
import { Switch as Radix } from 'radix-ui';
import { cx } from '../../lib/cx';
import { useField } from './field-context';

interface Props {
  readonly checked: boolean;
  readonly onCheckedChange: (checked: boolean) => void;
  readonly disabled?: boolean;
  /** A less prominent look for lists of many switches. */
  readonly soft?: boolean;
  /** The state in a word, shown before the switch. */
  readonly stateText?: string;
  /** The accessible name, when no Field or SettingRow provides one. */
  readonly label?: string;
}

/**
 * The rest holds the value, its callback and the disabled flag. It is spread after the field's
 * props, so it wins where both set the same one.
 */
export function Switch({ label, soft, stateText, ...rest }: Props) {
  const control = (
    <Radix.Root
      {...useField()}
      {...rest}
      aria-label={label}
      className={cx(
        'group flex h-5 w-9 shrink-0 items-center rounded-full border border-line-strong bg-raised px-0.5 transition-colors disabled:opacity-45 data-[state=checked]:justify-end',
        soft
          ? 'data-[state=checked]:border-accent/40 data-[state=checked]:bg-accent-soft'
          : 'data-[state=checked]:border-transparent data-[state=checked]:bg-accent',
      )}
    >
      <Radix.Thumb
        className={cx(
          'size-3.5 rounded-full bg-muted transition-colors',
          soft ? 'data-[state=checked]:bg-accent' : 'data-[state=checked]:bg-on-accent',
        )}
      />
    </Radix.Root>
  );
  // The word is hidden from screen readers, since the switch announces its own state.
  if (!stateText) return control;
  return (
    <span className="flex shrink-0 items-center gap-2.5 text-xs">
      <span aria-hidden className={rest.checked ? undefined : 'text-muted'}>
        {stateText}
      </span>
      {control}
    </span>
  );
}
