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
  /** Scrolls to a card and focuses its first button. */
  readonly focus: (index: number) => void;
  /** The index of the focused card, or -1. */
  readonly focusedIndex: () => number;
}

export interface GridItem {
  readonly id: string;
  readonly card: ReactNode;
  /** The server is gone, and the card only keeps its place. */
  readonly isGone?: boolean;
  /** Props for the element around the card. */
  readonly place?: HTMLAttributes<HTMLElement>;
}

/** More cards than fit in a window. */
const VISIBLE_COUNT = 30;
const NONE: readonly GridItem[] = [];

/**
 * Renders the visible cards at once. All others keep their previous content, or an empty placeholder, until
 * the browser has time to render them.
 */
function useDrawnCards(items: readonly GridItem[], screen: string): readonly GridItem[] {
  const [firstInSight] = useState(() => items.findIndex(({ id }) => id === firstPartInSight(screen)));
  const begin = Math.max(0, firstInSight);
  const drawn = useDeferredValue(items, NONE);
  return useMemo(() => {
    if (drawn === items) return items;
    const before = new Map(drawn.map(({ id, card }) => [id, card]));
    return items.map((item, index) =>
      index >= begin && index < begin + VISIBLE_COUNT ? item : { ...item, card: before.get(item.id) },
    );
  }, [items, drawn, begin]);
}

interface Props {
  /** The screen that contains the grid. Its scroll position is remembered under this name. */
  readonly screen: string;
  readonly items: readonly GridItem[];
  /** Called when the user points at a card or moves through the cards with the keyboard. */
  readonly onUse: () => void;
  readonly onLeave: () => void;
  readonly ref?: Ref<GridHandle>;
}

/**
 * Cards in as many columns as fit. A row grows only for a long warning. The browser skips the rendering of cards
 * far out of view.
 */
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
  const onPointerAway = () => {
    if (!list.current?.querySelector(':focus-visible')) onLeave();
  };

  return (
    <ScrollArea viewportRef={viewport} className="min-h-0 flex-1">
      <ul
        ref={list}
        onPointerEnter={onUse}
        onPointerLeave={onPointerAway}
        onFocus={focused}
        onBlur={blurred}
        className="grid auto-rows-[minmax(184px,auto)] grid-cols-[repeat(auto-fill,minmax(340px,1fr))] gap-3 px-5 pb-5"
      >
        {drawn.map(({ id, card, isGone, place }) => (
          // The margin leaves space for the shadow and the focus ring.
          <li
            key={id}
            data-part={id}
            className="[contain-intrinsic-size:auto_184px] [content-visibility:auto] [overflow-clip-margin:1.25rem]"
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
