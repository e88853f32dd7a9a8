/*
 * Opens a dropdown of entries from the caller's button. The entries are drawn by the same
 * `renderEntries` as in the context menu, which receives the Radix namespace to build them from.
 */
import { DropdownMenu as Radix } from 'radix-ui';
import type { ReactElement } from 'react';
import { cx } from '../../lib/cx';
import { useLayer } from './layer-context';
import { MENU_SURFACE, type MenuEntry, renderEntries } from './menu-entries';

interface Props {
  readonly entries: readonly MenuEntry[];
  readonly align?: 'start' | 'center' | 'end';
  /** The preferred side. The menu opens elsewhere when there is no space. */
  readonly side?: 'top' | 'right' | 'bottom' | 'left';
  /** The button that opens the menu. */
  readonly children: ReactElement;
}

export function Menu({ entries, align = 'end', side, children }: Props) {
  // Inside a dialog, the menu is mounted in the dialog's element, because a modal dialog blocks
  // interaction with content outside it. Without a layer, the container is undefined and Radix
  // uses the document body.
  const around = useLayer();
  return (
    <Radix.Root modal={false}>
      <Radix.Trigger asChild>{children}</Radix.Trigger>
      <Radix.Portal container={around?.element}>
        <Radix.Content
          align={align}
          side={side}
          sideOffset={4}
          collisionPadding={8}
          className={cx(
            MENU_SURFACE,
            'max-h-[min(20rem,var(--radix-dropdown-menu-content-available-height))] overflow-y-auto [scrollbar-color:var(--line-strong)_transparent] [scrollbar-width:thin]',
          )}
        >
          {renderEntries(Radix, entries)}
        </Radix.Content>
      </Radix.Portal>
    </Radix.Root>
  );
}
