import { expect, it } from 'vitest';
import { withRemovedRow } from './useKeepRemovedRows';

it.each([
  ['is there', ['a', 'b', 'c'], 'a b c'],
  ['has gone', ['a', 'c'], 'a (b) c'],
  ['was the last one', [], '(b)'],
  ['has moved', ['b', 'a'], 'b a'],
])('a clicked row that %s keeps its place', (_case, rows, expected) => {
  const shown = withRemovedRow(rows, (row) => row, { key: 'b', row: 'b', index: 1 });
  expect(shown.map(({ row, isGone }) => (isGone ? `(${row})` : row)).join(' ')).toBe(expected);
});
