import {
  type FocusEvent,
  type HTMLAttributes,
  type ReactNode,
  type Ref,
  useDeferredValue,
  useImperativeHandle,
  useMemo,
  useRef,
  useState,
} from 'react';
import { firstPartInSight, useRememberedPlace } from '../../../hooks/useRememberedPlace';
import { cx } from '../../../lib/cx';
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
  /** It only keeps its place. */
  readonly isGone?: boolean;
  /** For the element around the card. */
  readonly place?: HTMLAttributes<HTMLElement>;
}

/** More than a window shows. */
const AT_ONCE = 30;
const NONE: readonly GridItem[] = [];

/**
 * The cards in sight as they are now; the others as they were before, or as empty places, until there is time to draw
 * them.
 */
function useDrawnCards(items: readonly GridItem[], screen: string): readonly GridItem[] {
  const [firstInSight] = useState(() => items.findIndex(({ id }) => id === firstPartInSight(screen)));
  const begin = Math.max(0, firstInSight);
  const drawn = useDeferredValue(items, NONE);
  return useMemo(() => {
    if (drawn === items) return items;
    const before = new Map(drawn.map(({ id, card }) => [id, card]));
    return items.map((item, index) =>
      index >= begin && index < begin + AT_ONCE ? item : { ...item, card: before.get(item.id) },
    );
  }, [items, drawn, begin]);
}

interface Props {
  /** The screen that the grid belongs to, which remembers how it was left. */
  readonly screen: string;
  readonly items: readonly GridItem[];
  /** The user points at a card, or goes through them with the keyboard. */
  readonly onUse: () => void;
  readonly onLeave: () => void;
  readonly ref?: Ref<GridHandle>;
}

/** Cards of one size in as many columns as fit. The browser leaves those out that are far from being visible. */
export function CardGrid({ screen, items, onUse, onLeave, ref }: Props) {
  const list = useRef<HTMLUListElement>(null);
  const viewport = useRef<HTMLDivElement>(null);
  const drawn = useDrawnCards(items, screen);
  useRememberedPlace(screen, viewport);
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
    <ScrollArea viewportRef={viewport} className="min-h-0 flex-1">
      <ul
        ref={list}
        onPointerEnter={onUse}
        onPointerLeave={unpointed}
        onFocus={focused}
        onBlur={blurred}
        className="grid auto-rows-[184px] grid-cols-[repeat(auto-fill,minmax(340px,1fr))] gap-3 px-5 pb-5"
      >
        {drawn.map(({ id, card, isGone, place }) => (
          // The margin leaves room for the shadow and the focus ring.
          <li
            key={id}
            data-part={id}
            className="[content-visibility:auto] [overflow-clip-margin:1.25rem]"
            {...place}
          >
            <div inert={isGone} className={cx('h-full transition-opacity', isGone && 'opacity-40')}>
              {card}
            </div>
          </li>
        ))}
      </ul>
    </ScrollArea>
  );
}
