/*
 * Feeds `cleanRow` rows as another user could have written them and compares the result, table by
 * table. Valid values must come back unchanged, and invalid ones become null, are shortened or are
 * dropped from their list.
 */
import { expect, it } from 'vitest';
import { cleanRow } from './clean-rows';

const sodium = { type: 'mod', source: 'modrinth', id: 'a', name: 'Sodium', fileName: 'sodium.jar' };

/**
 * Accepted as it is, but with "%41" appended it fails the pattern for picture data, before its
 * size is considered.
 */
const SMALL_PICTURE = 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAEAAAABA';

// Each case has a table, the given row and the expected one. In the third, null, 7 and {} yield no
// mod, while the last entry loses its object name and takes "sodium.jar" from `fileName`. The
// table "constructor" shows that names inherited from Object are not taken for readers.
it.each<[string, object, object]>([
  [
    'servers',
    { required_mods: [sodium, { ...sodium, enabled: false, ownField: {} }], server_url: null },
    { required_mods: [sodium, { ...sodium, enabled: false, ownField: {} }], server_url: null },
  ],
  ['servers', { required_mods: JSON.stringify([sodium]) }, { required_mods: [sodium] }],
  [
    'servers',
    { required_mods: [null, 7, {}, { ...sodium, name: { a: 1 }, supportedMcVersions: 'all', fileID: 12 }] },
    { required_mods: [{ ...sodium, name: 'sodium.jar', fileID: '12' }] },
  ],
  [
    'servers',
    { required_mods: [{ ...sodium, icon_url: 'data:image/svg+xml,<svg/>' }] },
    { required_mods: [sodium] },
  ],
  [
    'servers',
    { status: 'odd', online_player_count: -3, max_players: 1e300, last_online: 'infinity', version: {} },
    { status: null, online_player_count: null, max_players: null, last_online: null, version: null },
  ],
  ['servers', { server_name: 'x'.repeat(1e6) }, { server_name: 'x'.repeat(300) }],
  [
    'policy_updates',
    {
      items: JSON.stringify([null, { id: 'a', label: 'Terms' }, { label: 'Rules' }, { id: 'b', label: {} }]),
    },
    {
      items: [
        { id: 'a', label: 'Terms' },
        { id: 'Rules', label: 'Rules' },
      ],
    },
  ],
  ['policy_updates', { items: 'no list' }, { items: null }],
  [
    'notifications',
    { meta_data: { server_id: ['a'], minecraft_username: 'Ada' } },
    { meta_data: { minecraft_username: 'Ada' } },
  ],
  ['users', { equipped_variants: 'none', username: 5 }, { equipped_variants: null, username: null }],
  ['users', { profile_icon: SMALL_PICTURE }, { profile_icon: SMALL_PICTURE }],
  [
    'users', // 16,000 × 16,000 pixels
    { profile_icon: 'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAPoAAAD6A' },
    { profile_icon: null },
  ],
  ['users', { profile_icon: `${SMALL_PICTURE}%41` }, { profile_icon: null }],
  ['constructor', { anything: [1] }, { anything: [1] }],
])('in the table %s, reads %j as %j', (table, row, clean) => {
  // `toEqual` tells null from a missing key: an invalid column stays as null, whereas an invalid
  // field inside `meta_data` or a mod disappears.
  expect(cleanRow(table, row)).toEqual(clean);
});
