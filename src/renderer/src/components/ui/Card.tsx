import type { ComponentProps } from 'react';
import { cx } from '../../lib/cx';

/** A Notice at the end of a card colours the card's whole border. */
const EDGE =
  'has-[>[data-notice=warning]]:border-starting/40 has-[>[data-notice=error]]:border-danger/40 has-[>[data-notice=success]]:border-online/40';

export function Card({ className, ...rest }: ComponentProps<'div'>) {
  return <div {...rest} className={cx('rounded-xl border bg-card shadow-card', EDGE, className)} />;
}
