import { cx } from '../../lib/cx';

/** A turning ring in the colour of the text around it. What is being done stands beside it in words. */
export function Spinner({ className }: { readonly className?: string }) {
  return (
    <span
      aria-hidden
      className={cx(
        'block size-4 shrink-0 animate-spin rounded-full border-2 border-current/25 border-t-current',
        className,
      )}
    />
  );
}
