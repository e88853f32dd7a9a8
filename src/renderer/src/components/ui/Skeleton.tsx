import { cx } from '../../lib/cx';

/** A placeholder for loading content; `className` sets the size of that content. */
export function Skeleton({ className }: { readonly className?: string }) {
  return <span aria-hidden className={cx('block animate-wait rounded-md bg-raised', className)} />;
}
