/*
 * Renders a controlled tab list, with its content either inside the same component or in a
 * `TabPanel` placed elsewhere. The caller owns the chosen value: a click goes through
 * `onValueChange`, and the new value comes back as a property. When the panel is elsewhere, both
 * sides build the same element ids from the panel's id and the tab's id, which ties them together
 * for screen readers.
 */
import { Tabs as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

interface Tab<Id extends string> {
  readonly id: Id;
  readonly label: string;
  readonly icon?: ReactNode;
  /** The number of items in the tab, shown beside the label. */
  readonly count?: ReactNode;
}

interface Props<Id extends string> {
  readonly tabs: readonly Tab<Id>[];
  readonly value: Id;
  readonly onValueChange: (id: Id) => void;
  /** The accessible name of the list. */
  readonly label: string;
  /** Tabs above the content, or a list to its left. */
  readonly orientation?: 'horizontal' | 'vertical';
  /** Saves space: the other tabs show only their icon, and their label on hover. */
  readonly onlyChosenLabel?: boolean;
  readonly className?: string;
}

interface PropsWithContent<Id extends string> extends Props<Id> {
  /** The content of the chosen tab. */
  readonly children: ReactNode;
  /**
   * `never` here and on `children` below makes the two forms exclude each other, yet lets `Tabs`
   * read both properties from the union.
   */
  readonly panelId?: never;
}

interface PropsWithPanel<Id extends string> extends Props<Id> {
  /** The id of the TabPanel that shows the content elsewhere. */
  readonly panelId: string;
  readonly children?: never;
}

const LIST = {
  horizontal: 'gap-0.5 self-start rounded-lg border bg-card p-0.5',
  vertical: 'w-44 shrink-0 flex-col gap-0.5',
} as const;

const TAB = {
  horizontal: 'h-7 gap-1.5 rounded-md px-3 data-[state=active]:bg-raised data-[state=active]:text-text',
  vertical:
    'h-8 gap-2.5 rounded-lg px-2.5 hover:bg-raised data-[state=active]:bg-accent-soft data-[state=active]:text-accent',
} as const;

/**
 * The vertical count reacts to the chosen state of its tab through the `group/tab` class on the
 * trigger, so the two names must match.
 */
const COUNT = {
  horizontal: 'font-normal text-muted',
  vertical:
    'ml-auto rounded-md bg-raised px-1.5 text-xs/5 text-muted group-data-[state=active]/tab:text-text',
} as const;

/**
 * Shared by the trigger and the panel: panel "main" and tab "files" give "main-files" on both
 * sides.
 */
const tabId = (panelId: string, id: string) => `${panelId}-${id}`;

export function Tabs<Id extends string>(props: PropsWithContent<Id> | PropsWithPanel<Id>) {
  const { tabs, value, onValueChange, label, orientation = 'horizontal', onlyChosenLabel } = props;
  const { className, panelId, children } = props;
  return (
    <Radix.Root
      value={value}
      onValueChange={(id) => {
        // The library reports a plain string. Looking it up returns the id with its narrow type,
        // and a value that matches no tab is ignored.
        const tab = tabs.find((candidate) => candidate.id === id);
        if (tab) onValueChange(tab.id);
      }}
      orientation={orientation}
      className={cx('flex gap-4', orientation === 'horizontal' && 'flex-col', className)}
    >
      <Radix.List aria-label={label} className={cx('flex', LIST[orientation])}>
        {tabs.map((tab) => {
          // A tab without an icon keeps its label, or nothing would be visible. A hidden label
          // stays in the page for screen readers, and `title` shows it on hover.
          const hidesLabel = onlyChosenLabel && tab.icon && tab.id !== value;
          return (
            <Radix.Trigger
              key={tab.id}
              value={tab.id}
              title={hidesLabel ? tab.label : undefined}
              {...(panelId && { id: tabId(panelId, tab.id), 'aria-controls': panelId })}
              className={cx(
                'group/tab inline-flex items-center font-medium whitespace-nowrap text-muted transition-colors hover:text-text [&>svg]:size-4 [&>svg]:shrink-0',
                TAB[orientation],
              )}
            >
              {tab.icon}
              <span className={hidesLabel ? 'sr-only' : 'truncate'}>{tab.label}</span>
              {tab.count !== undefined && (
                <span className={cx('tabular-nums', COUNT[orientation])}>{tab.count}</span>
              )}
            </Radix.Trigger>
          );
        })}
      </Radix.List>
      {children !== undefined && (
        <Radix.Content value={value} className="min-w-0 flex-1">
          {children}
        </Radix.Content>
      )}
    </Radix.Root>
  );
}

interface PanelProps {
  /** The `panelId` of its Tabs. */
  readonly id: string;
  /** The chosen tab. */
  readonly value: string;
  readonly className?: string;
  readonly children: ReactNode;
}

/** The content of Tabs that are rendered elsewhere. */
export function TabPanel({ id, value, className, children }: PanelProps) {
  // `value` must be the id of a tab in the list, otherwise the panel's label points to no element.
  return (
    <div id={id} role="tabpanel" aria-labelledby={tabId(id, value)} className={className}>
      {children}
    </div>
  );
}
