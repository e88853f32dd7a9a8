import {
  type FocusEvent,
  type ReactNode,
  type Ref,
  useDeferredValue,
  useImperativeHandle,
  useRef,
} from 'react';
import { ScrollArea } from '../../ui/ScrollArea';

export interface GridHandle {
  /** Scrolls to a card and gives its first button the focus. */
  readonly focus: (index: number) => void;
  /** Where the focus is; -1 when it is in no card. */
  readonly focusedIndex: () => number;
}

export interface GridItem {
  readonly id: string;
  readonly card: ReactNode;
}

/** More than a window shows. */
const AT_ONCE = 30;
const NONE: readonly GridItem[] = [];

/** The first items at once; the others as they were before, until there is time to draw them. */
function useDrawn(items: readonly GridItem[]): readonly GridItem[] {
  const drawn = useDeferredValue(items, NONE);
  if (drawn === items) return items;
  const first = items.slice(0, AT_ONCE);
  const ids = new Set(first.map(({ id }) => id));
  return [...first, ...drawn.filter(({ id }) => !ids.has(id))];
}

interface Props {
  readonly items: readonly GridItem[];
  /** The user points at a card, or goes through them with the keyboard. */
  readonly onUse: () => void;
  readonly onLeave: () => void;
  readonly ref?: Ref<GridHandle>;
}

/** Cards of one size in as many columns as fit. The browser leaves those out that are far from being visible. */
export function CardGrid({ items, onUse, onLeave, ref }: Props) {
  const list = useRef<HTMLUListElement>(null);
  const drawn = useDrawn(items);
  useImperativeHandle(
    ref,
    () => ({
      focus: (index) => list.current?.children[index]?.querySelector('button')?.focus(),
      focusedIndex: () =>
        Array.from(list.current?.children ?? []).findIndex((item) => item.contains(document.activeElement)),
    }),
    [],
  );

  const focused = ({ target }: FocusEvent) => {
    if (target.matches(':focus-visible')) onUse();
  };
  const blurred = ({ currentTarget, relatedTarget }: FocusEvent) => {
    if (!currentTarget.contains(relatedTarget) && !currentTarget.matches(':hover')) onLeave();
  };
  const unpointed = () => {
    if (!list.current?.querySelector(':focus-visible')) onLeave();
  };

  return (
    <ScrollArea className="min-h-0 flex-1">
      <ul
        ref={list}
        onPointerEnter={onUse}
        onPointerLeave={unpointed}
        onFocus={focused}
        onBlur={blurred}
        className="grid auto-rows-[178px] grid-cols-[repeat(auto-fill,minmax(340px,1fr))] gap-3 px-5 pb-5"
      >
        {drawn.map(({ id, card }) => (
          // The margin leaves room for the shadow and the focus ring.
          <li key={id} className="[content-visibility:auto] [overflow-clip-margin:1.25rem]">
            {card}
          </li>
        ))}
      </ul>
    </ScrollArea>
  );
}
