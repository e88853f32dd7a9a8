import { type PointerEvent, useEffect, useState } from 'react';

/** How long a removed row keeps its place under a pointer that stays there. */
const KEPT_MS = 3000;

export interface ShownRow<Row> {
  readonly key: string;
  readonly row: Row;
  /** The row is removed and only keeps other rows from moving under the pointer. */
  readonly isGone: boolean;
}

interface PressedRow<Row> {
  readonly key: string;
  readonly row: Row;
  readonly index: number;
}

/** The rows, with the pressed row still in its place if it was removed. */
export function withRemovedRow<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  pressed: PressedRow<Row> | undefined,
): readonly ShownRow<Row>[] {
  const shown = rows.map((row) => ({ key: keyOf(row), row, isGone: false }));
  if (!pressed || shown.some(({ key }) => key === pressed.key)) return shown;
  return shown.toSpliced(pressed.index, 0, { key: pressed.key, row: pressed.row, isGone: true });
}

/**
 * For lists whose rows have buttons that remove them. A pressed row keeps its place until the pointer has
 * left it: otherwise a second press would hit the next row. `list` tells several lists in the same place
 * apart.
 */
export function useKeepRemovedRows<Row>(rows: readonly Row[], keyOf: (row: Row) => string, list = '') {
  const [pressed, setPressed] = useState<PressedRow<Row> & { readonly list: string }>();
  const shown = withRemovedRow(rows, keyOf, pressed?.list === list ? pressed : undefined);
  const isHeld = shown.some(({ isGone }) => isGone);
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => setPressed(undefined), KEPT_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);

  /**
   * Props for the element that holds the row's place. It must not be inert itself, because inert elements receive no
   * pointer events.
   */
  const placeOf = ({ key, row, isGone }: ShownRow<Row>) => ({
    onPointerDown({ currentTarget, target }: PointerEvent) {
      if (isGone) return;
      // The event comes from a dialog of the row, so the pointer has left the row.
      if (!currentTarget.contains(target as Node)) return setPressed(undefined);
      setPressed({ key, row, index: shown.findIndex((one) => one.key === key), list });
    },
    onPointerLeave: () => setPressed((now) => (now?.key === key ? undefined : now)),
  });
  return { shown, placeOf };
}
