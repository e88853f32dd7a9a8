import { useVirtualizer } from '@tanstack/react-virtual';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { ScrollArea } from '../../../ui/ScrollArea';

const GAP = 8;

interface Props<Item> {
  /** The accessible name. */
  readonly label: string;
  readonly items: readonly Item[];
  readonly keyOf: (item: Item) => string;
  readonly draw: (item: Item) => ReactNode;
  /** The height of each item in pixels. */
  readonly height: number;
  /** The minimum width of a column in pixels; without it there is a single column. */
  readonly minWidth?: number;
  readonly className?: string;
}

/** A list or grid of equally high items that renders only those near the visible part. */
export function VirtualGrid<Item>(props: Props<Item>) {
  const { label, items, keyOf, draw, height, minWidth, className } = props;
  const viewport = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLUListElement>(null);
  const [columns, setColumns] = useState(1);
  const gap = minWidth ? GAP : 0;
  const virtualizer = useVirtualizer({
    count: Math.ceil(items.length / columns),
    getScrollElement: () => viewport.current,
    estimateSize: () => height,
    gap,
    overscan: 4,
  });

  useLayoutEffect(() => {
    const element = list.current;
    if (!element || !minWidth) return;
    const measure = () => setColumns(Math.max(1, Math.floor((element.clientWidth + GAP) / (minWidth + GAP))));
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [minWidth]);

  const width = `(100% + ${gap}px) / ${columns}`;
  return (
    <ScrollArea fade viewportRef={viewport} className={className}>
      <div className={minWidth ? 'px-4 pb-4' : undefined}>
        <ul ref={list} aria-label={label} className="relative" style={{ height: virtualizer.getTotalSize() }}>
          {virtualizer.getVirtualItems().flatMap(({ index: row, start }) =>
            items.slice(row * columns, (row + 1) * columns).map((item, column) => (
              <li
                key={keyOf(item)}
                aria-setsize={items.length}
                aria-posinset={row * columns + column + 1}
                // Containment lets the browser lay out only the new items.
                className="absolute contain-size contain-layout"
                style={{
                  top: start,
                  height,
                  left: `calc(${column} * ${width})`,
                  width: `calc(${width} - ${gap}px)`,
                }}
              >
                {draw(item)}
              </li>
            )),
          )}
        </ul>
      </div>
    </ScrollArea>
  );
}
