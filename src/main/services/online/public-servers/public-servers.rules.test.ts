/*
 * Checks how a query becomes a page size and the conditions of its requests, with the found owners
 * passed in instead of read from the backend.
 */
import { expect, it } from 'vitest';
import { getConditionSets, pageSize } from './search-conditions';

// Zero and text fall back to 20, but -3 is truthy and is raised to 1.
it.each([
  [undefined, 20],
  [0, 20],
  ['many', 20],
  [-3, 1],
  [7.9, 7],
  [1000, 500],
])('a page with the limit %s has %i servers', (limit, size) => {
  expect(pageSize(limit)).toBe(size);
});

/**
 * At 100 ids per request, these need two requests.
 */
const many = Array.from({ length: 150 }, (_, index) => `id-${index}`);

it.each([
  ['everything', {}, [], [{}]],
  [
    'a name, and the servers of owners with that name',
    { search: 'a' },
    ['x'],
    [{ name: 'a' }, { owners: ['x'] }],
  ],
  [
    'a name among friends',
    { search: 'a', filters: ['friends'], friendIds: ['x', 'y'] },
    ['x', 'z'],
    [{ name: 'a', owners: ['x', 'y'] }, { owners: ['x'] }],
  ],
  ['nothing when all pinned ids are invalid', { filters: ['favorited'], pinnedIds: [7, 'a),or(b'] }, [], []],
  ['nothing for friends without friends', { filters: ['friends'] }, [], []],
  [
    'more pinned servers than fit into an address',
    { filters: ['favorited'], pinnedIds: many },
    [],
    [{ ids: many.slice(0, 100) }, { ids: many.slice(100) }],
  ],
])('searches for %s', (_what, query, owners, ways) => {
  // toEqual ignores undefined keys, so { owners: undefined, ids: undefined } equals {}.
  expect(getConditionSets(query as Parameters<typeof getConditionSets>[0], owners)).toEqual(ways);
});
