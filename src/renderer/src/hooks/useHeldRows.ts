import { type PointerEvent, useEffect, useState } from 'react';

/** So long a row that has gone keeps its place under a pointer that stays there. */
const HELD_MS = 3000;

export interface ShownRow<Row> {
  readonly key: string;
  readonly row: Row;
  /** It is only there so that nothing else gets under the pointer. */
  readonly isGone: boolean;
}

interface PressedRow<Row> {
  readonly key: string;
  readonly row: Row;
  readonly index: number;
}

/** The rows, with the pressed one still in its place if it has gone. */
export function withPressed<Row>(
  rows: readonly Row[],
  keyOf: (row: Row) => string,
  pressed: PressedRow<Row> | undefined,
): readonly ShownRow<Row>[] {
  const shown = rows.map((row) => ({ key: keyOf(row), row, isGone: false }));
  if (!pressed || shown.some(({ key }) => key === pressed.key)) return shown;
  return shown.toSpliced(pressed.index, 0, { key: pressed.key, row: pressed.row, isGone: true });
}

/**
 * For lists whose rows have buttons that make them go. A row that was pressed keeps its place until the pointer has left
 * it: otherwise the next row would slide under the pointer, and a second press would be meant for the first one. `list`
 * names what is shown, where one place shows several lists.
 */
export function useHeldRows<Row>(rows: readonly Row[], keyOf: (row: Row) => string, list = '') {
  const [pressed, setPressed] = useState<PressedRow<Row> & { readonly list: string }>();
  const shown = withPressed(rows, keyOf, pressed?.list === list ? pressed : undefined);
  const isHeld = shown.some(({ isGone }) => isGone);
  useEffect(() => {
    if (!isHeld) return;
    const timer = setTimeout(() => setPressed(undefined), HELD_MS);
    return () => clearTimeout(timer);
  }, [isHeld]);

  /** For the element that is the place of a row. What is inert in it must lie further inside. */
  const placeOf = ({ key, row, isGone }: ShownRow<Row>) => ({
    onPointerDown({ currentTarget, target }: PointerEvent) {
      if (isGone) return;
      // In a dialog of the row, the user has done something else since.
      if (!currentTarget.contains(target as Node)) return setPressed(undefined);
      setPressed({ key, row, index: shown.findIndex((one) => one.key === key), list });
    },
    onPointerLeave: () => setPressed((now) => (now?.key === key ? undefined : now)),
  });
  return { shown, placeOf };
}
