import { type ReactNode, useEffect, useRef } from 'react';
import { putFocus } from '../../../lib/keep-focus';

interface Props {
  readonly title: string;
  readonly subtitle: string;
  /** Stands at the right end; below the title where there is no room. */
  readonly end?: ReactNode;
}

/** What a step of the wizard is about. The keyboard and the screen reader go on from here. */
export function StepHeading({ title, subtitle, end }: Props) {
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => {
    if (heading.current) putFocus(heading.current);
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
