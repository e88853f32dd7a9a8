/*
 * Renders a single choice from a list on top of the Radix radio group, as cards or as compact
 * rows. Radix handles selection and the keyboard; each option adds an invisible radio button
 * stretched over its whole area, with the texts laid above it. The visible circle and the colours
 * take their state from that radio button through CSS, so no component here holds the selection
 * itself.
 */
import { RadioGroup } from 'radix-ui';
import { type ReactNode, useId } from 'react';
import { cx } from '../../lib/cx';
import { Explanation } from './Explanation';
import { useField } from './field-context';

export interface CardRadioOption<Value extends string> {
  readonly value: Value;
  readonly label: string;
  readonly description?: ReactNode;
  readonly icon?: ReactNode;
  /** Badges or numbers before the radio circle. */
  readonly end?: ReactNode;
  readonly disabled?: boolean;
  /** Why the option is disabled; replaces the description then. */
  readonly reason?: ReactNode;
  /** A longer explanation, behind a question mark beside the label. */
  readonly help?: string;
}

interface Props<Value extends string> {
  readonly options: readonly CardRadioOption<Value>[];
  readonly value: Value | undefined;
  readonly onValueChange: (value: Value) => void;
  readonly disabled?: boolean;
  /** Rows of 32 pixels instead of cards, for many options that need no explanation. */
  readonly rows?: boolean;
  /** The accessible name, when no Field provides one. */
  readonly label?: string;
  readonly className?: string;
}

/** A few options with a short explanation each: one clickable card per option. */
export function CardRadioGroup<Value extends string>(props: Props<Value>) {
  // An undefined value must not reach Radix as it is, because the group would then manage its own
  // selection instead of following the prop.
  const { options, value, onValueChange, disabled, rows, label, className } = props;
  return (
    <RadioGroup.Root
      {...useField()}
      aria-label={label}
      value={value ?? ''}
      onValueChange={(chosen) => {
        // Radix reports a plain string. Looking up the option gives back the narrower `Value` type
        // without a cast, and a string that matches no option is ignored.
        const option = options.find((candidate) => candidate.value === chosen);
        if (option) onValueChange(option.value);
      }}
      disabled={disabled}
      className={cx('flex flex-col', !rows && 'gap-2', className)}
    >
      {options.map((option) => {
        const Choice = rows ? RadioRow : RadioCard;
        // The value is also the key, so it must be unique in the list. An option is off if either
        // the group or the option itself is disabled.
        return <Choice key={option.value} option={option} disabled={disabled || option.disabled} />;
      })}
    </RadioGroup.Root>
  );
}

/**
 * `disabled` already includes the state of the group, while `option.disabled` concerns only this
 * option. The difference decides whether its reason is shown.
 */
interface ChoiceProps {
  readonly option: CardRadioOption<string>;
  readonly disabled?: boolean;
}

/**
 * Pure decoration, hidden from screen readers because the radio button already reports its state.
 * It must stand inside an element with the `group` class that also contains the radio button, or
 * it never appears checked.
 */
function Circle() {
  return (
    <span
      aria-hidden
      className="pointer-events-none relative grid size-4 shrink-0 place-items-center rounded-full border border-line-strong transition-colors group-has-data-[state=checked]:border-accent group-has-data-[state=checked]:bg-accent"
    >
      <span className="size-1.5 rounded-full bg-on-accent opacity-0 group-has-data-[state=checked]:opacity-100" />
    </span>
  );
}

function RadioCard({ option, disabled }: ChoiceProps) {
  // Keeps the ids for label and description apart when several groups on a page have the same
  // values.
  const id = useId();
  // The reason appears only if the option itself is disabled. If the whole group is disabled, or
  // no reason is given, the description stays.
  const note = (option.disabled && option.reason) || option.description;
  // The texts lie above the radio button but let clicks through to it. Only the question mark
  // takes pointer events back, so opening the help does not select the option.
  return (
    <div
      className={cx(
        'group relative flex items-start gap-3 rounded-xl border border-line-strong p-3.5 transition-colors has-data-[state=checked]:border-accent has-data-[state=checked]:bg-accent-soft',
        !disabled && 'hover:bg-raised/50',
      )}
    >
      {/* The radio button lies below the texts and fills the card, so that the whole card is clickable. */}
      <RadioGroup.Item
        value={option.value}
        disabled={disabled}
        aria-labelledby={`${id}-label`}
        aria-describedby={note ? `${id}-description` : undefined}
        className="absolute inset-0 rounded-[inherit]"
      />
      {option.icon && (
        <span
          className={cx(
            'pointer-events-none relative mt-0.5 text-muted transition-colors group-has-data-[state=checked]:text-accent [&>svg]:size-4',
            disabled && 'opacity-45',
          )}
        >
          {option.icon}
        </span>
      )}
      <div className="pointer-events-none relative min-w-0 flex-1">
        <div className="flex items-center gap-1.5">
          {/* Disabled options and their reasons must stay readable. */}
          <span id={`${id}-label`} className={cx('font-medium', disabled && 'text-muted')}>
            {option.label}
          </span>
          {option.help && (
            <Explanation about={option.label} className="pointer-events-auto">
              {option.help}
            </Explanation>
          )}
          {option.end && <span className="ml-auto flex gap-1">{option.end}</span>}
        </div>
        {note && (
          <p id={`${id}-description`} className="text-xs text-muted">
            {note}
          </p>
        )}
      </div>
      <span className={cx('mt-0.5', disabled && 'opacity-45')}>
        <Circle />
      </span>
    </div>
  );
}

/**
 * A row has space for the label and one text at its end; description, icon and help of the option
 * are not shown.
 */
function RadioRow({ option, disabled }: ChoiceProps) {
  const id = useId();
  // Holds the reason itself, which then takes the place of `end`. A disabled option without a
  // reason keeps its badges or numbers.
  const isOff = option.disabled && option.reason;
  // The end text also describes the radio button to screen readers, but it is referenced only if
  // there is something in it.
  return (
    <div
      className={cx(
        'group relative flex h-8 items-center gap-2.5 rounded-lg px-2.5 transition-colors has-data-[state=checked]:bg-accent-soft',
        disabled ? 'text-muted' : 'hover:bg-raised/50',
      )}
    >
      <RadioGroup.Item
        value={option.value}
        disabled={disabled}
        aria-labelledby={`${id}-label`}
        aria-describedby={option.end || isOff ? `${id}-end` : undefined}
        className="absolute inset-0 rounded-[inherit]"
      />
      <Circle />
      <span id={`${id}-label`} className="pointer-events-none relative min-w-0 flex-1 truncate">
        {option.label}
      </span>
      <span
        id={`${id}-end`}
        className="pointer-events-none relative flex shrink-0 items-center gap-3 text-xs text-muted tabular-nums"
      >
        {isOff ? option.reason : option.end}
      </span>
    </div>
  );
}
