/*
 * Checks that withPressed puts a missing pressed row back at its old index.
 */
import { expect, it } from 'vitest';
import { withPressed } from './useHeldRows';

it.each([
  ['is there', ['a', 'b', 'c'], 'a b c'],
  ['has gone', ['a', 'c'], 'a (b) c'],
  ['was the last one', [], '(b)'],
  ['has moved', ['b', 'a'], 'b a'],
])('a pressed row that %s leaves its place to no other', (_case, rows, expected) => {
  // For the empty list, toSpliced clamps index 1 to 0.
  const shown = withPressed(rows, (row) => row, { key: 'b', row: 'b', index: 1 });
  expect(shown.map(({ row, isGone }) => (isGone ? `(${row})` : row)).join(' ')).toBe(expected);
});
