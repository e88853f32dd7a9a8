import type { ReactNode } from 'react';

interface Props {
  /** Shown above the frame, for groups whose rows need a common title. */
  readonly title?: string;
  readonly children: ReactNode;
}

/** Related settings in one frame. */
export function SettingsGroup({ title, children }: Props) {
  return (
    <div className="flex flex-col gap-2">
      {title && <h3 className="text-xs font-medium text-muted">{title}</h3>}
      <div className="rounded-xl border border-line-strong">{children}</div>
    </div>
  );
}

/** The texts end with a colon for use in forms, which does not fit a row with a switch. */
export const withoutColon = (text: string): string => text.replace(/:$/, '');
