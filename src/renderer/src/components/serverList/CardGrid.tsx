import {
  type FocusEvent,
  type ReactNode,
  type Ref,
  useCallback,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { flushSync } from 'react-dom';
import { ScrollArea } from '../ui/ScrollArea';

const CARD_HEIGHT = 178;
const MIN_CARD_WIDTH = 340;
const GAP = 12;
const ROW = CARD_HEIGHT + GAP;
/** Rows above and below the visible ones, so that a quick turn of the wheel finds them drawn. */
const SPARE_ROWS = 3;

interface Shown {
  readonly columns: number;
  readonly firstRow: number;
  /** The first one that is not drawn. */
  readonly endRow: number;
}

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

interface Props {
  readonly items: readonly GridItem[];
  /** The user points at a card, or goes through them with the keyboard. */
  readonly onUse: () => void;
  readonly onLeave: () => void;
  readonly ref?: Ref<GridHandle>;
}

/** Cards of one size in as many columns as fit. Of a long list, only those near the visible ones are drawn. */
export function CardGrid({ items, onUse, onLeave, ref }: Props) {
  const viewport = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const [shown, setShown] = useState<Shown>({ columns: 1, firstRow: 0, endRow: 1 });

  const look = useCallback(() => {
    if (!viewport.current || !list.current) return;
    const columns = Math.max(1, Math.floor((list.current.clientWidth + GAP) / (MIN_CARD_WIDTH + GAP)));
    const { scrollTop, clientHeight } = viewport.current;
    const firstRow = Math.max(0, Math.floor(scrollTop / ROW) - SPARE_ROWS);
    const endRow = Math.ceil((scrollTop + clientHeight) / ROW) + SPARE_ROWS;
    setShown((before) =>
      before.columns === columns && before.firstRow === firstRow && before.endRow === endRow
        ? before
        : { columns, firstRow, endRow },
    );
  }, []);

  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element) return;
    look();
    const resized = new ResizeObserver(look);
    resized.observe(element);
    // Drawn before the frame that shows the new place.
    const scrolled = () => flushSync(look);
    element.addEventListener('scroll', scrolled, { passive: true });
    return () => {
      resized.disconnect();
      element.removeEventListener('scroll', scrolled);
    };
  }, [look]);

  const { columns, firstRow, endRow } = shown;
  useImperativeHandle(
    ref,
    () => ({
      focus(index) {
        const element = viewport.current;
        if (!element) return;
        const top = Math.floor(index / columns) * ROW;
        const lowest = top + ROW - element.clientHeight;
        element.scrollTop = Math.min(top, Math.max(element.scrollTop, lowest));
        flushSync(look);
        list.current
          ?.querySelector<HTMLElement>(`[aria-posinset="${index + 1}"] button`)
          ?.focus({ preventScroll: true });
      },
      focusedIndex: () =>
        Number(document.activeElement?.closest('[aria-posinset]')?.getAttribute('aria-posinset') ?? 0) - 1,
    }),
    [columns, look],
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

  const rows = Math.ceil(items.length / columns);
  const first = Math.min(firstRow, Math.max(0, rows - 1));
  const drawn = items.slice(first * columns, endRow * columns);
  return (
    <ScrollArea viewportRef={viewport} className="min-h-0 flex-1">
      <ul
        ref={list}
        onPointerEnter={onUse}
        onPointerLeave={unpointed}
        onFocus={focused}
        onBlur={blurred}
        className="mx-5 mb-5 grid content-start"
        style={{
          gap: GAP,
          height: rows * ROW - GAP,
          paddingTop: first * ROW,
          gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))`,
          gridAutoRows: CARD_HEIGHT,
        }}
      >
        {drawn.map(({ id, card }, place) => (
          <li key={id} aria-setsize={items.length} aria-posinset={first * columns + place + 1}>
            {card}
          </li>
        ))}
      </ul>
    </ScrollArea>
  );
}
