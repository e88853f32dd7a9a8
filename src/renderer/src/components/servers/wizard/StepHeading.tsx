import { type ReactNode, useEffect, useRef } from 'react';
import { focusElement } from '../../../lib/keep-focus';

interface Props {
  readonly title: string;
  readonly subtitle: string;
  /** Shown at the right end, or below the title when there is no space. */
  readonly end?: ReactNode;
}

/** The title of a wizard step. It gets the focus, so that keyboard and screen reader users start here. */
export function StepHeading({ title, subtitle, end }: Props) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    if (heading.current) focusElement(heading.current);
  }, []);
  return (
    <div className="flex flex-wrap items-end justify-between gap-x-6 gap-y-3">
      <div className="min-w-0">
        <h1 ref={heading} className="text-xl font-semibold">
          {title}
        </h1>
        <p className="text-muted">{subtitle}</p>
      </div>
      {end}
    </div>
  );
}
