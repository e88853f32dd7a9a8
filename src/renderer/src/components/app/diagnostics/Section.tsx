/*
 * Draws the bordered card that the diagnostics panels share: a heading line with an icon, a title
 * that is cut when too long and optional content at its end, then the children stacked in a column
 * below.
 */
import type { LucideIcon } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../../../lib/cx';

interface Props {
  readonly icon: LucideIcon;
  readonly title: string;
  /** Shown at the other end of the title's line. */
  readonly end?: ReactNode;
  /**
   * Changes only the colour of the icon.
   */
  readonly isWarning?: boolean;
  readonly className?: string;
  readonly children?: ReactNode;
}

/** A titled group of facts. */
export const Section = ({ icon: Icon, title, end, isWarning, className, children }: Props) => (
  <section className={cx('flex min-w-0 flex-col rounded-xl border bg-background/60 p-1.5', className)}>
    <div className="flex min-h-7 items-center gap-2 px-1.5 pb-0.5">
      <Icon aria-hidden className={cx('size-4 shrink-0', isWarning ? 'text-starting' : 'text-muted')} />
      <h3 className="min-w-0 flex-1 truncate font-semibold">{title}</h3>
      {end}
    </div>
    {children}
  </section>
);
