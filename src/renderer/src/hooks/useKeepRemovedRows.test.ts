/*
 * Checks where a pressed row is shown after its list changes; brackets mark a row that is gone.
 */
import { expect, it } from 'vitest';
import { withRemovedRow } from './useKeepRemovedRows';

it.each([
  ['is still there', ['a', 'b', 'c'], 'a b c'],
  ['was removed', ['a', 'c'], 'a (b) c'],
  ['was removed with all others', [], '(b)'],
  ['has moved', ['b', 'a'], 'b a'],
])('shows the rows when the pressed row %s', (_case, rows, expected) => {
  // Index 1 puts b back between a and c; for the empty list, toSpliced clamps it to 0.
  const shown = withRemovedRow(rows, (row) => row, { key: 'b', row: 'b', index: 1 });
  expect(shown.map(({ row, isGone }) => (isGone ? `(${row})` : row)).join(' ')).toBe(expected);
});
