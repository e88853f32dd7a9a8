import { ContextMenu as Radix } from 'radix-ui';
import type { ReactElement } from 'react';
import { MENU_SURFACE, type MenuEntry, renderEntries } from './menu-entries';

interface Props {
  readonly entries: readonly MenuEntry[];
  /** One element; the menu opens where it is clicked with the other mouse button, or with the menu key. */
  readonly children: ReactElement;
}

/** Whatever stands in here must also be reachable in another way: nobody sees that it is there. */
export function ContextMenu({ entries, children }: Props) {
  return (
    <Radix.Root modal={false}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal>
        <Radix.Content collisionPadding={8} className={MENU_SURFACE}>
          {renderEntries(Radix, entries)}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
