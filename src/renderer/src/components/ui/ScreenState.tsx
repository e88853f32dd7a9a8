import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { BlockPicture } from './pictures/BlockPicture';
import type { SANDBANK } from './pictures/scenes';

export interface ScreenStateProps {
  readonly title: string;
  /** One sentence: the meaning, or the next step. */
  readonly description?: ReactNode;
  /** One button, two at most. */
  readonly action?: ReactNode;
  readonly className?: string;
}

interface Props extends ScreenStateProps {
  readonly picture: typeof SANDBANK;
  readonly role?: 'status' | 'alert';
}

/** The common layout of empty, loading, failed and offline screens. */
export function ScreenState({ picture, role, title, description, action, className }: Props) {
  return (
    <div
      role={role}
      className={cx(
        'flex flex-col items-center justify-center-safe overflow-y-auto px-5 py-8 text-center [@media(height<30rem)]:py-3',
        className,
      )}
    >
      <BlockPicture {...picture} className="mb-4 w-48 rounded-xl [@media(height<30rem)]:hidden" />
      <h2 className="text-base font-semibold">{title}</h2>
      {description && <p className="mt-1 max-w-sm text-balance text-muted">{description}</p>}
      {action && <div className="mt-4 flex gap-2">{action}</div>}
    </div>
  );
}
