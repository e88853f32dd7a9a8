import { useVirtualizer } from '@tanstack/react-virtual';
import { Search } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react';
import { cx } from '../../lib/cx';
import { Input } from './Input';
import { moveInList } from './picker-rules';
import { ScrollArea } from './ScrollArea';

interface RowState {
  readonly isChosen: boolean;
  /** The keyboard or the pointer is there. */
  readonly isActive: boolean;
}

interface Props<Entry> {
  /** Those that match the search. */
  readonly entries: readonly Entry[];
  readonly keyOf: (entry: Entry) => string;
  /** The key of the chosen one. */
  readonly value: string | undefined;
  readonly isDisabled?: (entry: Entry) => boolean | undefined;
  readonly onChoose: (entry: Entry) => void;
  readonly search: string;
  readonly onSearchChange: (search: string) => void;
  /** The placeholder of the search. */
  readonly searchLabel: string;
  /** Names the list where the search does not. */
  readonly listLabel?: string;
  readonly isLoading?: boolean;
  readonly rowHeight: number;
  /** How many rows are in sight at most. */
  readonly rows: number;
  readonly height: number;
  /** The rows are set off from the edges, and fade where they go on. */
  readonly isSetOff?: boolean;
  readonly rowClass: (entry: Entry, state: RowState) => string;
  readonly children: (entry: Entry, state: RowState) => ReactNode;
  /** Stands beside the search. */
  readonly beside?: ReactNode;
  /** Stands between the search and the rows. */
  readonly heading?: ReactNode;
  /** Stands in the place of the rows: that there are none, or that they are on their way. */
  readonly instead?: ReactNode;
}

const EDGE = 4;
const FADE = 36;

/**
 * Many entries, of which one is found by typing. The focus stays in the search; only the rows in sight are on the page.
 */
export function PickerList<Entry>(props: Props<Entry>) {
  const { entries, keyOf, value, isDisabled, onChoose, search, onSearchChange, searchLabel, rows } = props;
  const { rowHeight, isSetOff, children } = props;
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      entries.findIndex((entry) => keyOf(entry) === value),
    ),
  );
  const position = Math.min(active, entries.length - 1);
  const listId = useId();
  const viewport = useRef<HTMLDivElement>(null);
  const edge = isSetOff ? EDGE : 0;
  const virtualizer = useVirtualizer({
    count: entries.length,
    getScrollElement: () => viewport.current,
    estimateSize: () => rowHeight,
    initialOffset: Math.max(0, position - 1) * rowHeight,
    initialRect: { width: 0, height: rows * rowHeight },
    paddingStart: edge,
    paddingEnd: edge,
    scrollPaddingStart: edge,
    scrollPaddingEnd: isSetOff ? edge + FADE : 0,
    overscan: 4,
  });

  const choose = (entry: Entry | undefined) => {
    if (entry !== undefined && !isDisabled?.(entry)) onChoose(entry);
  };
  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = moveInList(event, position, entries.length, rows - 1);
    if (next !== undefined && entries.length > 0) {
      setActive(next);
      virtualizer.scrollToIndex(next);
    } else if (event.key === 'Enter') choose(entries[position]);
    else return;
    event.preventDefault();
  };
  const searchFor = (text: string) => {
    onSearchChange(text);
    setActive(0);
    virtualizer.scrollToOffset(0);
  };

  return (
    <>
      <div className={cx('flex shrink-0 items-center gap-3', isSetOff ? 'border-b p-1.5' : 'p-2')}>
        <Input
          role="combobox"
          aria-label={searchLabel}
          aria-expanded
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={entries[position] && `${listId}-${position}`}
          icon={<Search aria-hidden />}
          className="min-w-0" // makes room for what stands beside it
          placeholder={searchLabel}
          value={search}
          onChange={(event) => searchFor(event.target.value)}
          onKeyDown={press}
        />
        {props.beside}
      </div>
      {props.heading}
      <div className={cx('flex flex-col', isSetOff && 'min-h-9')} style={{ height: props.height }}>
        <ScrollArea fade={isSetOff} viewportRef={viewport} className="min-h-0 flex-1">
          <div
            id={listId}
            role="listbox"
            aria-label={props.listLabel ?? searchLabel}
            aria-busy={props.isLoading}
            className="relative"
            style={{ height: entries.length ? virtualizer.getTotalSize() : undefined }}
          >
            {virtualizer.getVirtualItems().map(({ index, start }) => {
              const entry = entries[index];
              if (entry === undefined) return null;
              const state = { isChosen: keyOf(entry) === value, isActive: index === position };
              return (
                // biome-ignore lint/a11y/useKeyWithClickEvents: the keys are pressed in the search field.
                // biome-ignore lint/a11y/useFocusableInteractive: the focus stays in the search field.
                <div
                  key={keyOf(entry)}
                  id={`${listId}-${index}`}
                  role="option"
                  aria-selected={state.isChosen}
                  aria-disabled={isDisabled?.(entry)}
                  aria-setsize={entries.length}
                  aria-posinset={index + 1}
                  onPointerMove={() => setActive(index)}
                  onClick={() => choose(entry)}
                  style={{ transform: `translateY(${start}px)`, height: rowHeight }}
                  className={cx(
                    'absolute items-center',
                    isSetOff ? 'inset-x-1' : 'inset-x-0',
                    !isDisabled?.(entry) && 'cursor-pointer',
                    props.rowClass(entry, state),
                  )}
                >
                  {children(entry, state)}
                </div>
              );
            })}
          </div>
          {props.instead}
        </ScrollArea>
      </div>
    </>
  );
}
