import type { ReactNode } from 'react';

interface Props {
  readonly title: string;
  readonly subtitle: string;
  /** Stands at the right end; below the title where there is no room. */
  readonly end?: ReactNode;
}

/** What a step of the wizard is about. */
export const StepHeading = ({ title, subtitle, end }: Props) => (
  <div className="flex flex-wrap items-end justify-between gap-x-6 gap-y-3">
    <div className="min-w-0">
      <h1 className="text-xl font-semibold">{title}</h1>
      <p className="text-muted">{subtitle}</p>
    </div>
    {end}
  </div>
);
