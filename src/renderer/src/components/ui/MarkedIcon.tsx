import { Check, TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

interface Props {
  /** A check mark for chosen or added items, a triangle for items with a problem. */
  readonly mark?: 'chosen' | 'trouble';
  readonly className?: string;
  /** A picture that fills the icon. */
  readonly children: ReactNode;
}

/** The icon of a project, a world or a server, with its state in the corner. */
export function MarkedIcon({ mark, className, children }: Props) {
  return (
    <span className={cx('relative block shrink-0 self-start', className)}>
      <span className="grid size-full place-items-center overflow-hidden rounded-lg bg-raised text-muted *:size-full [&>svg.lucide]:size-5">
        {children}
      </span>
      {mark && (
        <span
          aria-hidden
          className={cx(
            'absolute -right-1 -bottom-1 grid size-4 place-items-center rounded-full',
            mark === 'chosen' ? 'bg-accent text-on-accent' : 'bg-surface text-starting',
          )}
        >
          {mark === 'chosen' ? <Check className="size-3 stroke-3" /> : <TriangleAlert className="size-3" />}
        </span>
      )}
    </span>
  );
}
