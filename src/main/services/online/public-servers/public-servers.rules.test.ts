import { expect, it } from 'vitest';
import { pageSize, waysTo } from './ways';

it.each([
  [undefined, 20],
  [0, 20],
  ['many', 20],
  [-3, 1],
  [7.9, 7],
  [1000, 500],
])('a page of %s holds %i servers', (limit, size) => {
  expect(pageSize(limit)).toBe(size);
});

const many = Array.from({ length: 150 }, (_, index) => `id-${index}`);

it.each([
  ['everything', {}, [], [{}]],
  ['a name, and what its owners have', { search: 'a' }, ['x'], [{ name: 'a' }, { owners: ['x'] }]],
  [
    'a name among friends',
    { search: 'a', filters: ['friends'], friendIds: ['x', 'y'] },
    ['x', 'z'],
    [{ name: 'a', owners: ['x', 'y'] }, { owners: ['x'] }],
  ],
  ['pinned ones, none of which is left', { filters: ['favorited'], pinnedIds: [7, 'a),or(b'] }, [], []],
  ['friends without friends', { filters: ['friends'] }, [], []],
  [
    'more pinned ones than fit into an address',
    { filters: ['favorited'], pinnedIds: many },
    [],
    [{ ids: many.slice(0, 100) }, { ids: many.slice(100) }],
  ],
])('finds %s', (_what, query, owners, ways) => {
  expect(waysTo(query as Parameters<typeof waysTo>[0], owners)).toEqual(ways);
});
