import type { ReactNode } from 'react';

interface Props {
  /** Stands above the frame, for groups whose rows do not say what they are about. */
  readonly title?: string;
  readonly children: ReactNode;
}

/** Settings that belong together, in one frame. */
export function SettingsGroup({ title, children }: Props) {
  return (
    <div className="flex flex-col gap-2">
      {title && <h3 className="text-xs font-medium text-muted">{title}</h3>}
      <div className="rounded-xl border border-line-strong">{children}</div>
    </div>
  );
}

/** The texts are written for a form, where a colon leads to the field; before a switch it leads nowhere. */
export const asRowLabel = (text: string): string => text.replace(/:$/, '');
