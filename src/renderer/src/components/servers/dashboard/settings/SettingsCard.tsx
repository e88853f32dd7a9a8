/*
 * Draws the frame shared by the settings cards: an icon, a heading and a description above
 * whatever rows the caller passes as children. The section takes the link target `id` and can
 * receive focus from a script or link, but `tabIndex={-1}` keeps it out of the Tab order.
 */
import type { LucideIcon } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import { cx } from '../../../../lib/cx';
import { Card } from '../../../ui/Card';

interface Props {
  readonly title: string;
  readonly description: string;
  readonly icon: LucideIcon;
  /** The target of links to this card. */
  readonly id?: string;
  /** The card's position when all cards are in one column. */
  readonly className?: string;
  readonly children: ReactNode;
}

/** A group of related settings. */
export function SettingsCard({ title, description, icon: Icon, id, className, children }: Props) {
  // `useId` gives each card its own id, so several cards on one page can each name their section
  // by their own heading.
  const headingId = useId();
  return (
    <Card className={cx('scroll-mt-3 pb-2', className)}>
      <section id={id} aria-labelledby={headingId} tabIndex={-1} className="outline-none">
        <header className="flex items-center gap-3 px-4 pt-3.5 pb-2">
          <span aria-hidden className="grid size-8 shrink-0 place-items-center rounded-lg bg-raised">
            <Icon className="size-4 text-muted" />
          </span>
          <div className="min-w-0">
            <h3 id={headingId} className="truncate font-semibold">
              {title}
            </h3>
            <p className="text-xs text-muted">{description}</p>
          </div>
        </header>
        {children}
      </section>
    </Card>
  );
}
