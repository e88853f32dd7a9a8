/*
 * Runs the pure functions of the mirror on small hand-made rows, with no backend or shared state.
 * The fixtures describe a signed-in user `mara` who has one friend, one notification and one known
 * profile. Most cases pass a change to `applyChanges` and compare the resulting table, the user or
 * the reported changes. The last table goes through `changesOfRead`, which turns a read's answer
 * into changes and has to respect what happened while the read was under way.
 */
import { expect, it } from 'vitest';
import type { CacheUser } from '#shared/types/backend-rows';
import type { BackendFilter, BackendRow } from '#shared/types/contract/online/data';
import { applyChanges, changesOfRead, EMPTY_MIRROR, type Mirror, type RowChange } from './changes';

const user: CacheUser = {
  id: 'mara',
  username: 'Mara',
  email: null,
  profile_icon: null,
  equipped_variants: null,
  mojang_uuid: null,
  mojang_xuid: null,
  pinned_servers: ['cove'],
};
/**
 * `_server_name` stands for a name that was looked up separately. Changes to the notification come
 * without it, so a merge must carry it over.
 */
const mirror: Mirror = {
  ...EMPTY_MIRROR,
  user,
  friends: [{ id: 'f1', requester_user: 'mara', receiver_user: 'tom' }],
  notifications: [{ id: 'n1', receiver_id: 'mara', type: 'friends', _server_name: 'Cove' }],
  users: [{ id: 'tom', username: 'Tom', profile_icon: 'data:image/png;x', status: 'online' }],
};

const put = (row: BackendRow): RowChange => ({ eventType: 'UPDATE', new: row });
const end = (row: BackendRow): RowChange => ({ eventType: 'DELETE', old: row });
const [tom] = mirror.users;

// Each row applies one change to `mirror` and gives the whole table expected afterwards. The first
// case replaces `f1` by `f2`, since both join the same two users. An update with `deleted_at`
// counts as a deletion and leaves a nameless entry, and an empty row is skipped before anything is
// compared.
it.each<[what: string, table: keyof Mirror, change: RowChange, rows: readonly BackendRow[]]>([
  [
    'one friendship, regardless of the sender',
    'friends',
    put({ id: 'f2', requester_user: 'tom', receiver_user: 'mara' }),
    [{ id: 'f2', requester_user: 'tom', receiver_user: 'mara' }],
  ],
  ['no friendship that was deleted by its id', 'friends', end({ id: 'f1' }), []],
  [
    'the name that was looked up',
    'notifications',
    put({ id: 'n1', receiver_id: 'mara', type: 'friends' }),
    [{ id: 'n1', receiver_id: 'mara', type: 'friends', _server_name: 'Cove' }],
  ],
  [
    'no notification for another user',
    'notifications',
    put({ id: 'n2', receiver_id: 'tom' }),
    mirror.notifications,
  ],
  [
    'columns that are missing in a change',
    'users',
    put({ id: 'tom', status: 'offline' }),
    [{ ...tom, status: 'offline' }],
  ],
  [
    'columns that a change empties',
    'users',
    put({ id: 'tom', profile_icon: null }),
    [{ ...tom, profile_icon: null }],
  ],
  [
    'an entry without a name for a deleted account',
    'users',
    put({ id: 'tom', username: 'Tom', deleted_at: '2026-01-01' }),
    [{ id: 'tom', username: null, profile_icon: null, status: 'offline' }],
  ],
  [
    'a name whose picture is not loaded yet',
    'users',
    put({ id: 'eve', username: 'Eve' }),
    [tom ?? {}, { id: 'eve', username: 'Eve', status: 'offline' }],
  ],
  [
    'only the used columns of members',
    'multihost_server_users',
    put({ server_id: 's', user_id: 'u', at: 1 }),
    [{ server_id: 's', user_id: 'u', role: null, is_owner: false }],
  ],
  ['no row that is not visible', 'servers', put({}), []],
])('keeps %s', (_what, table, change, rows) => {
  expect(applyChanges(mirror, table, [change]).mirror[table]).toEqual(rows);
});

it('still knows that a user has no picture when a change contains only the status', () => {
  // A null picture means that the user has none, while an undefined one means that it is not
  // loaded and makes `findPeople` look the profile up again. A status change must therefore not
  // turn null into undefined.
  const users = [{ ...tom, profile_icon: null }];
  const changed = applyChanges({ ...mirror, users }, 'users', [put({ id: 'tom', status: 'offline' })]);
  expect(changed.mirror.users).toEqual([{ ...users[0], status: 'offline' }]);
});

it("updates the signed-in user only from the user's own rows", () => {
  const after = (table: string, row: BackendRow) => applyChanges(mirror, table, [put(row)]).mirror.user;
  // `updated_at` is delivered too, but only the account columns of the table are copied to the
  // user.
  expect(after('users', { id: 'mara', mojang_uuid: 'm', updated_at: '1' })).toEqual({
    ...user,
    mojang_uuid: 'm',
  });
  // `toBe` demands the same object: a row with another id must not even produce an equal copy.
  expect(after('users', { id: 'tom', mojang_uuid: 'm' })).toBe(user);
  // Null is a delivered value and empties the column; only undefined columns are left out.
  expect(after('users_private', { id: 'mara', pinned_servers: null })).toEqual({
    ...user,
    pinned_servers: null,
  });
  expect(after('users_private', { id: 'tom', pinned_servers: [] })).toBe(user);
});

it('reports every row that concerns the user, but keeps the mirror when nothing is new', () => {
  // The name equals the mirrored one, so no row is replaced and the same mirror object comes back.
  // The change is still reported, with the previous row as `old`.
  const known = applyChanges(mirror, 'users', [put({ id: 'tom', username: 'Tom' })]);
  expect(known.mirror).toBe(mirror);
  expect(known.applied).toEqual([{ eventType: 'UPDATE', new: { id: 'tom', username: 'Tom' }, old: tom }]);
  // The mirror has no table for these rows, so the change is passed on as it came, without `old`.
  const settings = put({ server_id: 's', property_key: 'ops.json' });
  expect(applyChanges(mirror, 'properties', [settings])).toEqual({ mirror, applied: [settings] });
});

it('accepts only public rows while no user is signed in', () => {
  // Without a user, tables that are not public are refused before any row is looked at, so a
  // change arriving after sign-out leaves nothing behind.
  const late = (table: string) => applyChanges(EMPTY_MIRROR, table, [put({ id: 'x', receiver_id: 'mara' })]);
  for (const table of ['notifications', 'friends', 'properties']) {
    expect(late(table)).toEqual({ mirror: EMPTY_MIRROR, applied: [] });
  }
  expect(late('servers').mirror.servers).toHaveLength(1);
});

const of = (value: unknown, operator: BackendFilter['operator'] = 'eq') => [{ column: 'a', operator, value }];
// `whole` is undefined when the answer may be incomplete, and an empty list when every row should
// be in it. `since` holds the changes that arrived during the read.
it.each<
  [what: string, whole: readonly BackendFilter[] | undefined, since: readonly RowChange[], changes: string[]]
>([
  ['only adds rows when it may be incomplete', undefined, [], ['UPSERT 2 x', 'UPSERT 3 x']],
  ['deletes rows that are missing in a complete answer', [], [], ['DELETE 1 x', 'UPSERT 2 x', 'UPSERT 3 x']],
  ['deletes only rows that match its filter', of('y'), [], ['UPSERT 2 x', 'UPSERT 3 x']],
  [
    'deletes only rows that match a list of values',
    of(['x'], 'in'),
    [],
    ['DELETE 1 x', 'UPSERT 2 x', 'UPSERT 3 x'],
  ],
  [
    'deletes nothing with a filter that only the backend can evaluate',
    of('a', 'gt'),
    [],
    ['UPSERT 2 x', 'UPSERT 3 x'],
  ],
  [
    'does not restore rows that were deleted meanwhile',
    [],
    [put({ id: '1' }), end({ id: '3' })],
    ['UPSERT 2 x'],
  ],
  [
    'adds columns that are missing in a newer change',
    undefined,
    [put({ id: '2', b: 'new' })],
    ['UPSERT 2 x new', 'UPSERT 3 x'],
  ],
  [
    'does not overwrite a newer value',
    undefined,
    [put({ id: '2', a: 'new' })],
    ['UPSERT 2 new', 'UPSERT 3 x'],
  ],
])('a read %s', (_what, whole, since, changes) => {
  const row = (id: string) => ({ id, a: 'x' });
  // The mirror began with rows 1 and 2 and the answer has 2 and 3, so only row 1 can be deleted
  // and row 3 is new. A change to row 1 in `since` proves it newer than the answer and keeps it.
  const begun = { rows: [row('1'), row('2')], changes: since };
  const found = changesOfRead('backups', begun, [row('2'), row('3')], whole);
  // Writes each change as its event and the row's values in column order, such as "UPSERT 2 x new"
  // for id 2, `a` from the answer and `b` from the newer change.
  expect(
    found.map((change) => [change.eventType, ...Object.values(change.new ?? change.old ?? {})].join(' ')),
  ).toEqual(changes);
});
