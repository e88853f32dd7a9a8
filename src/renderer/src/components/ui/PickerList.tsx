import { useVirtualizer } from '@tanstack/react-virtual';
import { Search } from 'lucide-react';
import { type KeyboardEvent, type ReactNode, useId, useRef, useState } from 'react';
import { cx } from '../../lib/cx';
import { Input } from './Input';
import { indexAfterKey } from './picker-rules';
import { ScrollArea } from './ScrollArea';

interface RowState {
  readonly isChosen: boolean;
  /** The keyboard or the pointer is on this entry. */
  readonly isActive: boolean;
}

interface Props<Entry> {
  /** The entries that match the search. */
  readonly entries: readonly Entry[];
  readonly keyOf: (entry: Entry) => string;
  /** The key of the chosen entry. */
  readonly value: string | undefined;
  readonly isDisabled?: (entry: Entry) => boolean | undefined;
  readonly onChoose: (entry: Entry) => void;
  readonly search: string;
  readonly onSearchChange: (search: string) => void;
  /** The placeholder of the search field. */
  readonly searchLabel: string;
  /** The accessible name of the list, if it differs from the search field's. */
  readonly listLabel?: string;
  readonly isLoading?: boolean;
  readonly rowHeight: number;
  /** The maximum number of visible rows. */
  readonly rows: number;
  readonly height: number;
  /** Adds a margin around the rows, and fades the last ones while there are more. */
  readonly hasMargin?: boolean;
  readonly rowClass: (entry: Entry, state: RowState) => string;
  readonly children: (entry: Entry, state: RowState) => ReactNode;
  /** Shown beside the search field. */
  readonly beside?: ReactNode;
  /** Shown between the search field and the rows. */
  readonly heading?: ReactNode;
  /** Replaces the rows while the list is empty or loading. */
  readonly instead?: ReactNode;
}

const EDGE = 4;
const FADE = 36;

/**
 * A searchable list of many entries. The focus stays in the search field, and only the visible rows are
 * rendered.
 */
export function PickerList<Entry>(props: Props<Entry>) {
  const { entries, keyOf, value, isDisabled, onChoose, search, onSearchChange, searchLabel, rows } = props;
  const { rowHeight, hasMargin, children } = props;
  const [active, setActive] = useState(() =>
    Math.max(
      0,
      entries.findIndex((entry) => keyOf(entry) === value),
    ),
  );
  const position = Math.min(active, entries.length - 1);
  const listId = useId();
  const viewport = useRef<HTMLDivElement>(null);
  const edge = hasMargin ? EDGE : 0;
  const virtualizer = useVirtualizer({
    count: entries.length,
    getScrollElement: () => viewport.current,
    estimateSize: () => rowHeight,
    initialOffset: Math.max(0, position - 1) * rowHeight,
    initialRect: { width: 0, height: rows * rowHeight },
    paddingStart: edge,
    paddingEnd: edge,
    scrollPaddingStart: edge,
    scrollPaddingEnd: hasMargin ? edge + FADE : 0,
    overscan: 4,
  });

  const choose = (entry: Entry | undefined) => {
    if (entry !== undefined && !isDisabled?.(entry)) onChoose(entry);
  };
  const press = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing) return;
    const next = indexAfterKey(event, position, entries.length, rows - 1);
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
      <div className={cx('flex shrink-0 items-center gap-3', hasMargin ? 'border-b p-1.5' : 'p-2')}>
        <Input
          role="combobox"
          aria-label={searchLabel}
          aria-expanded
          aria-autocomplete="list"
          aria-controls={listId}
          aria-activedescendant={entries[position] && `${listId}-${position}`}
          icon={<Search aria-hidden />}
          className="min-w-0" // lets the field shrink beside other controls
          placeholder={searchLabel}
          value={search}
          onChange={(event) => searchFor(event.target.value)}
          onKeyDown={press}
        />
        {props.beside}
      </div>
      {props.heading}
      <div className={cx('flex flex-col', hasMargin && 'min-h-9')} style={{ height: props.height }}>
        <ScrollArea fade={hasMargin} viewportRef={viewport} className="min-h-0 flex-1">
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
                // biome-ignore lint/a11y/useKeyWithClickEvents: the search field handles the keys.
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
                    hasMargin ? 'inset-x-1' : 'inset-x-0',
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
