/*
 * Shows rows as a table or, below a pixel width chosen by the caller, as a list drawn by the
 * caller's own function. A layout effect measures the frame around both forms and stores only
 * whether it is narrow, so a resize renders again only when the threshold is crossed. Column
 * definitions drive the header and the cells, and a row's note becomes a second table row in the
 * same `tbody`.
 */
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { cx } from '../../lib/cx';

export interface Column<Row> {
  /**
   * React key of the column's cells and the name that `note.from` refers to, so it must be unique
   * within the table.
   */
  readonly id: string;
  /** Omitted for a column of buttons. */
  readonly header?: string;
  readonly cell: (row: Row) => ReactNode;
  /** Numbers use "end", so that their digits line up. */
  readonly align?: 'start' | 'center' | 'end';
  /** A width class; the other columns share the remaining width. */
  readonly width?: string;
}

interface Props<Row> {
  /** The accessible name. */
  readonly label: string;
  readonly columns: readonly Column<Row>[];
  readonly rows: readonly Row[];
  /**
   * Must be unique and stable, as it keys the row in both forms.
   */
  readonly rowKey: (row: Row) => string;
  /** A note below a row's cells, starting at the named column. Most rows have none. */
  readonly note?: { readonly from: string; readonly text: (row: Row) => ReactNode };
  /** Renders the rows with this function when the table is narrower than `below` pixels. */
  readonly narrow?: { readonly below: number; readonly row: (row: Row) => ReactNode };
  readonly className?: string;
}

const ALIGN = { start: undefined, center: 'text-center', end: 'text-right' } as const;

const ROW = 'group border-b transition-colors last:border-b-0 hover:bg-raised/50';

export function Table<Row>({ label, columns, rows, rowKey, note, narrow, className }: Props<Row>) {
  const frame = useRef<HTMLDivElement>(null);
  const [isNarrow, setIsNarrow] = useState(false);
  const below = narrow?.below ?? 0;
  // A layout effect measures before the browser paints, so a narrow place never flashes the wide
  // table. With `below` at 600, a width of 599 gives the list and 600 the table.
  useLayoutEffect(() => {
    const element = frame.current;
    if (!element || !below) return;
    const measure = () => setIsNarrow(element.offsetWidth < below);
    measure();
    const observer = new ResizeObserver(measure);
    observer.observe(element);
    return () => observer.disconnect();
  }, [below]);

  // -1 without a note or for an unknown id; the note then spans all columns. With five columns and
  // a note from index 2, an empty cell spans 2 and the note spans 3.
  const noteColumn = columns.findIndex(({ id }) => id === note?.from);
  return (
    <div ref={frame} className={cx('min-w-0', className)}>
      {narrow && isNarrow ? (
        <ul aria-label={label}>
          {rows.map((row) => (
            <li key={rowKey(row)} className={cx(ROW, 'px-3 py-2')}>
              {narrow.row(row)}
            </li>
          ))}
        </ul>
      ) : (
        <table aria-label={label} className="w-full table-fixed border-collapse text-left">
          <thead>
            <tr className="border-b text-xs text-muted">
              {columns.map(({ id, header, align = 'start', width }) => (
                <th
                  key={id}
                  scope="col"
                  className={cx('h-8 px-3 py-1.5 align-bottom font-medium', ALIGN[align], width)}
                >
                  {header}
                </th>
              ))}
            </tr>
          </thead>
          {/* One tbody for each row and its note. */}
          {rows.map((row) => {
            // An empty result adds no second row.
            const text = note?.text(row);
            return (
              <tbody key={rowKey(row)} className={ROW}>
                <tr>
                  {columns.map(({ id, cell, align = 'start' }) => (
                    <td
                      key={id}
                      className={cx('h-10 truncate px-3', ALIGN[align], align === 'end' && 'tabular-nums')}
                    >
                      {cell(row)}
                    </td>
                  ))}
                </tr>
                {text && (
                  <tr>
                    {noteColumn > 0 && <td colSpan={noteColumn} />}
                    <td colSpan={columns.length - Math.max(0, noteColumn)} className="px-3 pb-2.5">
                      {text}
                    </td>
                  </tr>
                )}
              </tbody>
            );
          })}
        </table>
      )}
    </div>
  );
}
