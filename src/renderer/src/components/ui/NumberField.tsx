/*
 * Shows a number that the parent owns, and keeps the typed text as a separate draft so that
 * unfinished input can stay on screen. Typing, committing, Escape and stepping all end in one
 * function, which tells the parent only about a number that differs from the current one. The
 * arrow keys and the held arrow buttons share the same step, and a timer repeats it while a button
 * is held. A ref refreshed after each render gives these timers the current value and limits.
 */
import { ChevronDown, ChevronUp } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import { cx } from '../../lib/cx';
import { useField } from './field-context';
import {
  clamp,
  MAX_INT32,
  type NumberBounds,
  parseTypedNumber,
  readWholeNumber,
  stepFrom,
} from './number-rules';
import { TEXT_CONTROL } from './text-control';

interface Props extends NumberBounds {
  readonly value: number;
  /** Receives only whole numbers within the limits. */
  readonly onValueChange: (value: number) => void;
  /** The maximum is only a recommendation: the arrows stop there, but the user can type more. */
  readonly allowsHigher?: boolean;
  /** Shown after the number: "MB". */
  readonly unit?: ReactNode;
  readonly disabled?: boolean;
  /** The accessible name, when no Field or SettingRow provides one. */
  readonly label?: string;
  readonly className?: string;
}

const REPEAT_AFTER_MS = 400;
const REPEAT_MS = 60;

/** A whole number that the user types or changes with the arrow keys and buttons. */
export function NumberField(props: Props) {
  const { value, onValueChange, allowsHigher, unit, disabled, label, className, ...bounds } = props;
  // Limits for typed numbers, while `bounds` stays as given for the arrows. With a maximum of 100,
  // typing is limited to 100, or to MAX_INT32 if `allowsHigher` is set or there is no maximum.
  const typedBounds = { ...bounds, max: (allowsHigher ? undefined : bounds.max) ?? MAX_INT32 };
  // Undefined means that the user is not editing, so the input shows `value`.
  const [draft, setDraft] = useState<string>();
  const repeat = useRef<ReturnType<typeof setTimeout>>(undefined);
  /** The value that Escape restores. */
  const before = useRef(value);
  // A held arrow keeps running the functions of the render in which it was pressed. Reading
  // `value` there directly would step from 5 to 6 again and again instead of going on to 7.
  const latest = useRef({ value, bounds, onValueChange });
  useEffect(() => {
    latest.current = { value, bounds, onValueChange };
  });
  // The repeat schedules itself again after each step, so it must be stopped when the field
  // disappears.
  useEffect(() => () => clearTimeout(repeat.current), []);

  const change = (next: number) => {
    if (next !== latest.current.value) latest.current.onValueChange(next);
  };
  const write = (text: string) => {
    const { shown, value: typed } = parseTypedNumber(text, typedBounds);
    setDraft(shown);
    if (typed !== undefined) change(typed);
  };
  // Runs on Enter and on blur. A draft that is not a whole number falls back to the current value.
  // The result also becomes the value for Escape, so Escape after Enter returns to the committed
  // number.
  const commit = () => {
    const written = draft === undefined ? undefined : readWholeNumber(draft);
    before.current = written === undefined ? latest.current.value : clamp(written, typedBounds);
    change(before.current);
    setDraft(undefined);
  };
  // Drops the draft and steps from the last known value, so unreadable text does not block the
  // arrows.
  const step = (direction: 1 | -1) => {
    setDraft(undefined);
    const { value: from, bounds: within } = latest.current;
    change(stepFrom(from, direction, within));
  };
  const press = (event: KeyboardEvent) => {
    if (event.key === 'Enter') commit();
    if (event.key === 'Escape') {
      setDraft(undefined);
      change(before.current);
    }
    if (event.key !== 'ArrowUp' && event.key !== 'ArrowDown') return;
    // Otherwise the browser would also move the text cursor.
    event.preventDefault();
    step(event.key === 'ArrowUp' ? 1 : -1);
  };
  // Steps at once, again after 400 ms, then every 60 ms: about 12 steps in the first second.
  const hold = (direction: 1 | -1) => {
    const again = () => {
      step(direction);
      repeat.current = setTimeout(again, REPEAT_MS);
    };
    step(direction);
    repeat.current = setTimeout(again, REPEAT_AFTER_MS);
  };
  const release = () => clearTimeout(repeat.current);

  const arrow = (direction: 1 | -1) => {
    const Icon = direction === 1 ? ChevronUp : ChevronDown;
    // Only dims the arrow. The value can lie above a recommended maximum, hence `>=`.
    const isAtEnd = direction === 1 ? value >= (bounds.max ?? Infinity) : value === bounds.min;
    return (
      <span
        onPointerDown={(event) => {
          // Keeps the focus in the field.
          event.preventDefault();
          if (!disabled && event.button === 0) hold(direction);
        }}
        onPointerUp={release}
        onPointerLeave={release}
        onPointerCancel={release}
        className={cx(
          'grid h-3.5 w-5 place-items-center rounded-sm text-muted',
          disabled || isAtEnd ? 'opacity-45' : 'hover:bg-raised-hover hover:text-text',
        )}
      >
        <Icon className="size-3" />
      </span>
    );
  };

  return (
    <label className={cx(TEXT_CONTROL, 'flex h-8 items-center gap-1.5 pr-1 pl-2.5', className)}>
      <input
        type="text"
        inputMode="numeric"
        autoComplete="off"
        {...useField()}
        role="spinbutton"
        aria-label={label}
        aria-valuenow={value}
        aria-valuemin={bounds.min}
        aria-valuemax={bounds.max}
        disabled={disabled}
        value={draft ?? String(value)}
        onChange={(event) => write(event.target.value)}
        onFocus={() => {
          before.current = value;
        }}
        onBlur={commit}
        onKeyDown={press}
        className="h-full w-8 min-w-0 flex-1 bg-transparent tabular-nums outline-none"
      />
      {unit && <span className="text-xs text-muted">{unit}</span>}
      {/* Keyboard users have the arrow keys. */}
      <span aria-hidden className="flex shrink-0 flex-col">
        {arrow(1)}
        {arrow(-1)}
      </span>
    </label>
  );
}
