import { ContextMenu as Radix } from 'radix-ui';
import type { ReactElement } from 'react';
import { MENU_SURFACE, type MenuEntry, renderEntries } from './menu-entries';

interface Props {
  readonly entries: readonly MenuEntry[];
  /** One element. The menu opens on a right click or with the menu key. */
  readonly children: ReactElement;
}

/** Every entry must also be available elsewhere, since users may not discover a context menu. */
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
