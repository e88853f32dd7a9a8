import { DropdownMenu as Radix } from 'radix-ui';
import type { ReactElement } from 'react';
import { MENU_SURFACE, type MenuEntry, renderEntries } from './menu-entries';

interface Props {
  readonly entries: readonly MenuEntry[];
  readonly align?: 'start' | 'center' | 'end';
  /** The button that opens the menu. */
  readonly children: ReactElement;
}

export function Menu({ entries, align = 'end', children }: Props) {
  return (
    <Radix.Root modal={false}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content align={align} sideOffset={4} collisionPadding={8} className={MENU_SURFACE}>
          {renderEntries(Radix, entries)}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
