import { type ComponentProps, type FocusEvent, type MouseEvent, useState } from 'react';
import { cx } from '../../lib/cx';
import { Spinner } from './Spinner';

const VARIANTS = {
  /** The main action of a region; one for each region. */
  main: 'bg-accent text-on-accent hover:bg-accent-hover',
  /** The main action of each card in a list. */
  soft: 'bg-accent-soft text-accent hover:bg-accent/22',
  /** Any other action. */
  plain: 'bg-raised hover:bg-raised-hover',
  /** Unobtrusive until the user points at it. */
  quiet: 'text-muted hover:bg-raised hover:text-text',
  /** An action that cannot be undone. */
  danger: 'bg-danger/10 text-danger hover:bg-danger/20',
  /** The same beside a more important button. */
  quietDanger: 'text-danger hover:bg-danger/10',
} as const;

const SIZES = {
  small: { height: 'h-7 text-xs', width: 'px-2.5', square: 'w-7' },
  normal: { height: 'h-8', width: 'px-3', square: 'w-8' },
  large: { height: 'h-10 text-base', width: 'px-4', square: 'w-10' },
} as const;

export interface ButtonProps extends ComponentProps<'button'> {
  readonly variant?: keyof typeof VARIANTS;
  readonly size?: keyof typeof SIZES;
  /** The action is running: the button keeps its text, width and focus, but ignores clicks. */
  readonly loading?: boolean;
  /** For a button with only an icon. Use IconButton, which adds the accessible name. */
  readonly square?: boolean;
}

export function Button({
  variant = 'plain',
  size = 'normal',
  loading = false,
  square = false,
  disabled = false,
  className,
  children,
  onClick,
  onFocus,
  onBlur,
  ...rest
}: ButtonProps) {
  // Browsers blur disabled elements, so a focused button is only marked as disabled.
  const [hasFocus, setHasFocus] = useState(false);
  const isAriaDisabled = rest['aria-disabled'] === true;
  const isOff = disabled || isAriaDisabled;
  const click = (event: MouseEvent<HTMLButtonElement>) => {
    // Also prevents a form from being submitted twice.
    if (loading || isOff) event.preventDefault();
    else onClick?.(event);
  };
  const { height, width, square: squareWidth } = SIZES[size];
  return (
    <button
      type="button"
      {...rest}
      // A disabled button must not open its menu.
      {...(isOff && { onKeyDown: undefined, onPointerDown: undefined })}
      onClick={click}
      onFocus={(event: FocusEvent<HTMLButtonElement>) => {
        setHasFocus(true);
        onFocus?.(event);
      }}
      onBlur={(event: FocusEvent<HTMLButtonElement>) => {
        setHasFocus(false);
        onBlur?.(event);
      }}
      disabled={disabled && !hasFocus}
      aria-busy={loading || undefined}
      aria-disabled={loading || isOff || undefined}
      className={cx(
        'relative inline-flex shrink-0 items-center justify-center rounded-lg font-medium whitespace-nowrap transition-colors forced-colors:border',
        isOff && 'opacity-45',
        disabled && 'pointer-events-none',
        height,
        square ? squareWidth : width,
        VARIANTS[variant],
        className,
      )}
    >
      <span
        className={cx(
          'inline-flex min-w-0 items-center gap-2 [&>svg]:size-4',
          loading && '[&>svg]:hidden',
          // Without an icon to replace, the spinner takes its space from the padding.
          loading && !square && 'not-has-[>svg]:-mx-2 not-has-[>svg]:gap-1 not-has-[>svg]:*:first:size-3',
        )}
      >
        {loading && <Spinner />}
        {children}
      </span>
    </button>
  );
}
