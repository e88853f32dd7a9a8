import { Tabs as Radix } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

export interface Tab<Id extends string> {
  readonly id: Id;
  readonly label: string;
  readonly icon?: ReactNode;
  /** A figure beside the label: how many things the tab holds. */
  readonly count?: ReactNode;
}

interface Props<Id extends string> {
  readonly tabs: readonly Tab<Id>[];
  readonly value: Id;
  readonly onValueChange: (id: Id) => void;
  /** The accessible name of the list. */
  readonly label: string;
  /** Side by side over the content, or a list to its left. */
  readonly orientation?: 'horizontal' | 'vertical';
  readonly className?: string;
  /** What the chosen tab shows. */
  readonly children: ReactNode;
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

const COUNT = {
  horizontal: 'font-normal text-faint',
  vertical: 'ml-auto rounded-md bg-raised px-1.5 text-xs/5 text-muted',
} as const;

export function Tabs<Id extends string>(props: Props<Id>) {
  const { tabs, value, onValueChange, label, orientation = 'horizontal', className, children } = props;
  return (
    <Radix.Root
      value={value}
      onValueChange={(id) => {
        const tab = tabs.find((candidate) => candidate.id === id);
        if (tab) onValueChange(tab.id);
      }}
      orientation={orientation}
      className={cx('flex gap-4', orientation === 'horizontal' && 'flex-col', className)}
    >
      <Radix.List aria-label={label} className={cx('flex', LIST[orientation])}>
        {tabs.map((tab) => (
          <Radix.Trigger
            key={tab.id}
            value={tab.id}
            className={cx(
              'inline-flex items-center font-medium text-muted transition-colors hover:text-text [&>svg]:size-4',
              TAB[orientation],
            )}
          >
            {tab.icon}
            {tab.label}
            {tab.count !== undefined && <span className={COUNT[orientation]}>{tab.count}</span>}
          </Radix.Trigger>
        ))}
      </Radix.List>
      <Radix.Content value={value} className="min-w-0 flex-1">
        {children}
      </Radix.Content>
    </Radix.Root>
  );
}
