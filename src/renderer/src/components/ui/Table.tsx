import type { ReactNode } from 'react';
import { cx } from '../../lib/cx';

export interface Column<Row> {
  readonly id: string;
  /** Left out for a column of buttons. */
  readonly header?: string;
  readonly cell: (row: Row) => ReactNode;
  /** Figures stand at the end, so that their digits line up. */
  readonly align?: 'start' | 'end';
  /** A width class; the other columns share the rest. */
  readonly width?: string;
}

interface Props<Row> {
  /** The accessible name. */
  readonly label: string;
  readonly columns: readonly Column<Row>[];
  readonly rows: readonly Row[];
  readonly rowKey: (row: Row) => string;
  readonly className?: string;
}

export function Table<Row>({ label, columns, rows, rowKey, className }: Props<Row>) {
  return (
    <table aria-label={label} className={cx('w-full table-fixed border-collapse text-left', className)}>
      <thead>
        <tr className="border-b text-xs text-muted">
          {columns.map((column) => (
            <th
              key={column.id}
              scope="col"
              className={cx('h-8 px-3 font-medium', column.align === 'end' && 'text-right', column.width)}
            >
              {column.header}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        {rows.map((row) => (
          <tr
            key={rowKey(row)}
            className="group border-b transition-colors last:border-b-0 hover:bg-raised/50"
          >
            {columns.map((column) => (
              <td
                key={column.id}
                className={cx('h-10 truncate px-3', column.align === 'end' && 'text-right')}
              >
                {column.cell(row)}
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    </table>
  );
}
