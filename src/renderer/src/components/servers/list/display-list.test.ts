import { expect, it } from 'vitest';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { displayList, type ListView, type ServerActivity } from './display-list';

const DAY = 86_400_000;

const server = (name: string, fields: Partial<ServerRecord> = {}): ServerRecord => ({
  id: name,
  name,
  vezorivariveContentEnabled: false,
  isModpack: false,
  hasCustomStartScript: false,
  ...fields,
});

const SERVERS = [
  server('Server 10', { version: '1.20', createdAt: '2026-03-01' }),
  server('server 2', { version: '1.20.0', createdAt: '2026-01-01' }),
  server('Zeta', { version: ' 1.21 ', createdAt: 'some day', lastActive: Date.parse('2026-02-01') }),
  server('Ánimo', { createdAt: '2026-04-01' }),
  server('animo', { version: '1.8.9', createdAt: '2025-01-01' }),
];
const at = (status: ServerStatus, lastActive: number): ServerActivity => ({ status, lastActive });
const STANDINGS = new Map([
  ['Server 10', at('offline', 5 * DAY)],
  ['server 2', at('stopping', 1 * DAY)],
  ['Zeta', at('online', 2 * DAY)],
  ['animo', at('offline', 9 * DAY)],
]);
const VIEW: ListView = {
  searchQuery: '',
  statusFilters: [],
  versionRange: null,
  sortBy: 'default',
  pinnedServerIds: [],
};

it.each<[what: string, view: Partial<ListView>, shown: readonly string[]]>([
  ['the order of the host', {}, ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo']],
  ['who runs, then who ran last', { sortBy: 'status' }, ['Zeta', 'server 2', 'animo', 'Server 10', 'Ánimo']],
  ['names as people sort them', { sortBy: 'name-asc' }, ['Ánimo', 'animo', 'server 2', 'Server 10', 'Zeta']],
  [
    'names the other way, equal ones as before',
    { sortBy: 'name-desc' },
    ['Zeta', 'Server 10', 'server 2', 'Ánimo', 'animo'],
  ],
  ['the last active first', { sortBy: 'last-active' }, ['animo', 'Server 10', 'Zeta', 'server 2', 'Ánimo']],
  ['the last active last', { sortBy: 'least-active' }, ['Ánimo', 'server 2', 'Zeta', 'Server 10', 'animo']],
  [
    'the newest first, by activity where the date is none',
    { sortBy: 'newest-first' },
    ['Ánimo', 'Server 10', 'Zeta', 'server 2', 'animo'],
  ],
  [
    'pinned ones before all others, in the chosen order',
    { sortBy: 'name-asc', pinnedServerIds: ['Zeta', 'Server 10', 'gone'] },
    ['Server 10', 'Zeta', 'Ánimo', 'animo', 'server 2'],
  ],
  [
    'pinned ones by status where the others keep their order',
    { pinnedServerIds: ['animo', 'Server 10', 'Zeta'] },
    ['Zeta', 'animo', 'Server 10', 'server 2', 'Ánimo'],
  ],
  ['a part of the name', { searchQuery: 'SERVER' }, ['Server 10', 'server 2']],
  ['a blank that no name ends with', { searchQuery: 'zeta ' }, []],
  ['one that stops among those that start', { statusFilters: ['starting'] }, ['server 2']],
  [
    'everything for all chips',
    { statusFilters: ['offline', 'starting', 'online'] },
    ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo'],
  ],
  [
    'versions between the bounds, equal ones written otherwise too',
    { versionRange: [1, 1] },
    ['Server 10', 'server 2'],
  ],
  ['a range that was chosen when there were more versions', { versionRange: [3, 9] }, ['Zeta']],
  [
    'servers without a version while the range spans everything',
    { versionRange: [0, 9] },
    ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo'],
  ],
])('shows %s', (_what, view, shown) => {
  expect(displayList(SERVERS, STANDINGS, { ...VIEW, ...view }).map(({ name }) => name)).toEqual(shown);
});
