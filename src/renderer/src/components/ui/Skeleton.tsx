import { cx } from '../../lib/cx';

/** Holds the place of something that is on its way; its class gives it the size that the thing will have. */
export function Skeleton({ className }: { readonly className?: string }) {
  return <span aria-hidden className={cx('block animate-wait rounded-md bg-raised', className)} />;
}
