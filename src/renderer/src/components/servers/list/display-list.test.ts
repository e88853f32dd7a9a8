/*
 * Runs `displayList` on five fixed servers, once for each view in a table, and compares the
 * resulting names with their order. A row overrides just the parts of a neutral view that it is
 * about. The servers and their activities are shared by all rows, so changing one of them can
 * affect many expectations.
 */
import { expect, it } from 'vitest';
import type { ServerRecord, ServerStatus } from '#shared/types/server-record';
import { displayList, type ListView, type ServerActivity } from './display-list';

/**
 * The activity times are multiples of this since 1970, so more days mean a later activity: 9 is
 * the latest here.
 */
const DAY = 86_400_000;

/**
 * The name is also the id, so activities and pins refer to servers by name.
 */
const server = (name: string, fields: Partial<ServerRecord> = {}): ServerRecord => ({
  id: name,
  name,
  vezorivariveContentEnabled: false,
  isModpack: false,
  hasCustomStartScript: false,
  ...fields,
});

/**
 * The odd values have a purpose: 1.20 and 1.20.0 are equal versions, the blanks around 1.21 must
 * be trimmed, and 'Ánimo' has no version. The date of 'Zeta' cannot be parsed, so its own
 * `lastActive` counts, which places it in February, between 'Server 10' and 'server 2'.
 */
const SERVERS = [
  server('Server 10', { version: '1.20', createdAt: '2026-03-01' }),
  server('server 2', { version: '1.20.0', createdAt: '2026-01-01' }),
  server('Zeta', { version: ' 1.21 ', createdAt: 'some day', lastActive: Date.parse('2026-02-01') }),
  server('Ánimo', { createdAt: '2026-04-01' }),
  server('animo', { version: '1.8.9', createdAt: '2025-01-01' }),
];
const at = (status: ServerStatus, lastActive: number): ServerActivity => ({ status, lastActive });
/**
 * 'Ánimo' has no entry and therefore counts as offline with an activity of 0, which puts it behind
 * 'animo' and 'Server 10' in the order by status.
 */
const ACTIVITIES = new Map([
  ['Server 10', at('offline', 5 * DAY)],
  ['server 2', at('stopping', 1 * DAY)],
  ['Zeta', at('online', 2 * DAY)],
  ['animo', at('offline', 9 * DAY)],
]);
/**
 * Filters nothing and keeps the given order, so rows that only filter expect the order of
 * `SERVERS`.
 */
const VIEW: ListView = {
  searchQuery: '',
  statusFilters: [],
  versionRange: {},
  sortBy: 'default',
  pinnedServerIds: [],
};

// Two rows are less obvious. A start of 1.22 is newer than every version, so both ends fall on
// 1.21 and 'Zeta' is shown. The pinned id 'gone' belongs to no server and changes nothing.
it.each<[what: string, view: Partial<ListView>, shown: readonly string[]]>([
  ['the order of the host', {}, ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo']],
  [
    'running servers first, then the last active ones',
    { sortBy: 'status' },
    ['Zeta', 'server 2', 'animo', 'Server 10', 'Ánimo'],
  ],
  [
    'names in alphabetical order, whatever their letter case and accents',
    { sortBy: 'name-asc' },
    ['Ánimo', 'animo', 'server 2', 'Server 10', 'Zeta'],
  ],
  [
    'names in reverse order, equal ones as the host sent them',
    { sortBy: 'name-desc' },
    ['Zeta', 'Server 10', 'server 2', 'Ánimo', 'animo'],
  ],
  ['the last active first', { sortBy: 'last-active' }, ['animo', 'Server 10', 'Zeta', 'server 2', 'Ánimo']],
  ['the least active first', { sortBy: 'least-active' }, ['Ánimo', 'server 2', 'Zeta', 'Server 10', 'animo']],
  [
    'the newest first, by last activity if the creation date is invalid',
    { sortBy: 'newest-first' },
    ['Ánimo', 'Server 10', 'Zeta', 'server 2', 'animo'],
  ],
  [
    'pinned servers before all others, in the chosen order',
    { sortBy: 'name-asc', pinnedServerIds: ['Zeta', 'Server 10', 'gone'] },
    ['Server 10', 'Zeta', 'Ánimo', 'animo', 'server 2'],
  ],
  [
    'pinned servers by status, the others in the order of the host',
    { pinnedServerIds: ['animo', 'Server 10', 'Zeta'] },
    ['Zeta', 'animo', 'Server 10', 'server 2', 'Ánimo'],
  ],
  ['servers whose names contain the search', { searchQuery: 'SERVER' }, ['Server 10', 'server 2']],
  ['no server for a search with a blank that no name has', { searchQuery: 'zeta ' }, []],
  ['a stopping server when only starting ones are selected', { statusFilters: ['starting'] }, ['server 2']],
  [
    'all servers when every status is selected',
    { statusFilters: ['offline', 'starting', 'online'] },
    ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo'],
  ],
  [
    'servers in the version range, "1.20.0" being equal to "1.20"',
    { versionRange: { from: '1.20', to: '1.20.4' } },
    ['Server 10', 'server 2'],
  ],
  ['the newest version when all newer ones are gone', { versionRange: { from: '1.22' } }, ['Zeta']],
  [
    'every newer version too when the range has no end',
    { versionRange: { from: '1.19' } },
    ['Server 10', 'server 2', 'Zeta'],
  ],
  [
    'servers without a version too when the range covers all versions',
    { versionRange: { from: '1.7', to: '1.22' } },
    ['Server 10', 'server 2', 'Zeta', 'Ánimo', 'animo'],
  ],
])('shows %s', (_what, view, shown) => {
  expect(displayList(SERVERS, ACTIVITIES, { ...VIEW, ...view }).map(({ name }) => name)).toEqual(shown);
});
