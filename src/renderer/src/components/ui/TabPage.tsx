import { type ReactNode, useId } from 'react';
import { ScrollArea } from './ScrollArea';

interface Props {
  readonly title: ReactNode;
  readonly description?: ReactNode;
  /** Buttons on the right, the tab's main one last. */
  readonly actions?: ReactNode;
  /** A fixed row below the title, such as filters or links to the sections of a long page. */
  readonly toolbar?: ReactNode;
  /** Buttons that stay visible at the bottom. */
  readonly footer?: ReactNode;
  /** For content that fills the tab and scrolls itself. */
  readonly fills?: boolean;
  readonly children: ReactNode;
}

/** A tab of a dashboard: its title stays in place while the content scrolls. */
export function TabPage({ title, description, actions, toolbar, footer, fills, children }: Props) {
  const id = useId();
  return (
    <section aria-labelledby={id} className="flex h-full min-h-0 flex-col">
      {/* The buttons move below the title when it would become unreadable. */}
      <header className="flex min-h-14 shrink-0 flex-wrap items-center gap-x-3 gap-y-2 border-b px-4 py-2">
        <div className="min-w-0 flex-1 basis-24">
          <h2 id={id} className="truncate text-base font-semibold">
            {title}
          </h2>
          {description && <p className="truncate text-xs text-muted">{description}</p>}
        </div>
        {actions && <div className="ml-auto flex shrink-0 items-center gap-2">{actions}</div>}
      </header>
      {toolbar && <div className="shrink-0 border-b">{toolbar}</div>}
      {fills ? (
        <div className="min-h-0 flex-1">{children}</div>
      ) : (
        <ScrollArea fade className="min-h-0 flex-1">
          <div className="p-4">{children}</div>
        </ScrollArea>
      )}
      {footer && <footer className="flex shrink-0 justify-end gap-2 border-t px-4 py-3">{footer}</footer>}
    </section>
  );
}
