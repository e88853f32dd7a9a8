/*
 * Turns a list of plain entry descriptions into menu components, so that dropdown and context
 * menus can share one description and one look. The caller passes in the parts of its menu package
 * together with the entries. `renderEntries` hands each entry to `renderEntry`, which chooses the
 * markup by `kind` and calls `renderEntries` again for a submenu, so menus can nest.
 */
import { Check, ChevronRight } from 'lucide-react';
import type { DropdownMenu } from 'radix-ui';
import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';
import { KeyboardHint } from './KeyboardHint';

/** One entry of a menu. `id` is unique within its menu. */
export type MenuEntry =
  | {
      readonly kind: 'action';
      readonly id: string;
      readonly label: string;
      readonly icon?: ReactNode;
      /** Keys as for KeyboardHint. The menu only displays them. */
      readonly shortcut?: string;
      readonly danger?: boolean;
      readonly disabled?: boolean;
      readonly onSelect: () => void;
    }
  | {
      readonly kind: 'check';
      readonly id: string;
      readonly label: string;
      /** With an icon, the check mark moves to the end. */
      readonly icon?: ReactNode;
      /**
       * The caller holds this state: choosing the entry only calls `onCheckedChange` with the
       * opposite value, and the mark changes once the entry is rendered with it.
       */
      readonly checked: boolean;
      readonly disabled?: boolean;
      readonly onCheckedChange: (checked: boolean) => void;
    }
  | {
      readonly kind: 'submenu';
      readonly id: string;
      readonly label: string;
      readonly icon?: ReactNode;
      readonly entries: readonly MenuEntry[];
    }
  | { readonly kind: 'heading'; readonly id: string; readonly label: string }
  | { readonly kind: 'separator'; readonly id: string };

/** Dropdown and context menus render the same components, each from its own package. */
type MenuParts = Pick<
  typeof DropdownMenu,
  | 'CheckboxItem'
  | 'Item'
  | 'ItemIndicator'
  | 'Label'
  | 'Portal'
  | 'Separator'
  | 'Sub'
  | 'SubContent'
  | 'SubTrigger'
>;

export const MENU_SURFACE =
  'z-50 min-w-44 animate-appear rounded-lg border border-line-strong bg-card p-1 shadow-card data-[state=closed]:animate-vanish';

/**
 * The open state keeps a submenu's trigger highlighted while the pointer is inside the submenu.
 */
const ENTRY =
  'flex h-8 cursor-pointer items-center gap-2.5 rounded-md px-2 outline-none data-disabled:pointer-events-none data-disabled:opacity-45 data-highlighted:bg-raised data-[state=open]:bg-raised [&>svg]:size-4';

/**
 * Left out for dangerous actions, so that their icon takes the red of the text.
 */
const ICON = '[&>svg]:text-muted';

export const renderEntries = (parts: MenuParts, entries: readonly MenuEntry[]): ReactNode =>
  entries.map((entry) => renderEntry(parts, entry));

/**
 * There is no default case: a new kind needs its own, or the function returns undefined and
 * nothing appears for it.
 */
function renderEntry(parts: MenuParts, entry: MenuEntry): ReactNode {
  switch (entry.kind) {
    case 'separator':
      return <parts.Separator key={entry.id} className="-mx-1 my-1 h-px bg-line" />;
    case 'heading':
      return (
        <parts.Label key={entry.id} className="px-2 py-1 text-xs text-muted">
          {entry.label}
        </parts.Label>
      );
    case 'action':
      return (
        <parts.Item
          key={entry.id}
          disabled={entry.disabled}
          onSelect={entry.onSelect}
          className={cx(ENTRY, entry.danger ? 'text-danger' : ICON)}
        >
          {entry.icon}
          {entry.label}
          {entry.shortcut && <KeyboardHint keys={entry.shortcut} className="ml-auto pl-6" />}
        </parts.Item>
      );
    // The indicator renders its content only while checked. The fixed-size box around it keeps the
    // space, so labels stay aligned when the mark comes and goes.
    case 'check':
      return (
        <parts.CheckboxItem
          key={entry.id}
          checked={entry.checked}
          disabled={entry.disabled}
          onCheckedChange={entry.onCheckedChange}
          className={cx(ENTRY, ICON)}
        >
          {entry.icon}
          <span className={cx('grid size-4 place-items-center', Boolean(entry.icon) && 'order-last ml-auto')}>
            <parts.ItemIndicator className="text-accent">
              <Check className="size-4" aria-hidden />
            </parts.ItemIndicator>
          </span>
          {entry.label}
        </parts.CheckboxItem>
      );
    // The same `parts` go down to the nested entries, because the components of one menu package
    // find their menu through that package's own context.
    case 'submenu':
      return (
        <parts.Sub key={entry.id}>
          <parts.SubTrigger className={cx(ENTRY, ICON)}>
            {entry.icon}
            {entry.label}
            <ChevronRight className="ml-auto" aria-hidden />
          </parts.SubTrigger>
          <parts.Portal>
            <parts.SubContent sideOffset={6} collisionPadding={8} className={MENU_SURFACE}>
              {renderEntries(parts, entry.entries)}
            </parts.SubContent>
          </parts.Portal>
        </parts.Sub>
      );
  }
}
