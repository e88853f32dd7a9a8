import { useRef, useState } from 'react';
import { cx } from '../../lib/cx';
import { enteredCode } from './code-rules';
import { useField } from './field-context';

interface Props {
  readonly value: string;
  /** Receives only digits, whatever the user pasted. */
  readonly onValueChange: (code: string) => void;
  readonly length?: number;
  readonly disabled?: boolean;
  /** The accessible name, when no Field provides one. */
  readonly label?: string;
}

/**
 * A code from an e-mail. It is one text field, so that pasting and autofill work, but looks like one box per
 * digit.
 */
export function CodeField({ value, onValueChange, length = 6, disabled, label }: Props) {
  const wiring = useField();
  const input = useRef<HTMLInputElement>(null);
  const [isAllSelected, setIsAllSelected] = useState(false);
  const isWrong = wiring['aria-invalid'];
  /** The boxes show no caret, so it stays at the end unless everything is selected. */
  const keepCaretAtEnd = () => {
    const { selectionStart, selectionEnd, value: text } = input.current ?? {};
    if (!text) return setIsAllSelected(false);
    const isAll = selectionStart === 0 && selectionEnd === text.length;
    setIsAllSelected(isAll);
    if (!isAll && selectionStart !== text.length) input.current?.setSelectionRange(text.length, text.length);
  };
  return (
    <div className={cx('group relative', disabled && 'opacity-45')}>
      <div aria-hidden className="flex gap-2">
        {Array.from({ length }, (_, index) => index).map((index) => (
          <span
            key={index}
            className={cx(
              'grid h-12 flex-1 place-items-center rounded-lg border bg-field text-xl font-semibold',
              isWrong ? 'border-danger' : 'border-line-strong',
              isAllSelected && 'group-focus-within:bg-accent-soft',
              index === Math.min(value.length, length - 1) &&
                !isAllSelected &&
                'group-focus-within:border-accent group-focus-within:outline-[3px] group-focus-within:outline-accent-soft',
            )}
          >
            {value[index]}
          </span>
        ))}
      </div>
      <input
        {...wiring}
        ref={input}
        aria-label={label}
        type="text"
        inputMode="numeric"
        autoComplete="one-time-code"
        spellCheck={false}
        disabled={disabled}
        value={value}
        onChange={(event) => onValueChange(enteredCode(event.target.value, { value, length, isWrong }))}
        onSelect={keepCaretAtEnd}
        className="absolute inset-0 size-full bg-transparent px-4 text-transparent caret-transparent outline-none selection:bg-transparent selection:text-transparent"
      />
    </div>
  );
}
