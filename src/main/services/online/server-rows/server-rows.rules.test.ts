/*
 * Checks the rules that turn a local server into its backend row, pick the columns and players to
 * write, and read the player files. The rows, texts and time of writing are passed in, so no
 * backend or file is needed. Rows built by rowWith serve as both the stored and the wanted state
 * when columns are compared.
 */
import { expect, it } from 'vitest';
import type { LiveStatus } from '#shared/types/contract/servers/live';
import type { StoredServer } from '#shared/types/server-record';
import { listChanges, playersIn } from './player-lists';
import { changedColumns, rowOf, withoutHosting } from './rows';

const server: StoredServer = { id: 'a', name: 'Cove', serverType: 'paper', version: '1.21.4' };
const online = { serverId: 'a', status: 'online', onlinePlayers: ['Ada'] } as LiveStatus;
/**
 * The default properties are empty rather than undefined, so the settings count as read and get
 * their defaults.
 */
const rowWith = (changes: Partial<Parameters<typeof rowOf>[0]>) =>
  rowOf({ server, shownName: 'Cove', installId: 'here', live: undefined, properties: {}, ...changes });

it('describes a server, and leaves out unknown columns', () => {
  expect(rowWith({ live: online })).toEqual({
    server_name: 'Cove',
    server_type: 'paper',
    version: '1.21.4',
    server_url: null,
    required_mods: [],
    install_id: 'here',
    status: 'online',
    online_player_count: 1,
    visibility: 'invite',
    vezorivarive_content_enabled: false,
    online_mode: true,
    whitelist_enabled: false,
    max_players: 20,
  });
  expect(rowWith({ live: { ...online, status: 'stopping' } })).toMatchObject({
    status: 'offline',
    online_player_count: 0,
  });
  expect(rowWith({ properties: undefined })).not.toHaveProperty('online_mode');
});

// Only an explicit false turns online mode off. An empty maximum is caught before Number, which
// would make it 0 instead of 20.
it.each([
  [{ 'online-mode': 'false', 'white-list': true, 'max-players': '7' }, [false, true, 7]],
  [{ 'allow-list': 'true', 'max-players': 'many' }, [true, true, 20]],
  [{ 'online-mode': '', 'max-players': '' }, [true, false, 20]],
])('reads the settings %o', (properties, expected) => {
  const { online_mode, whitelist_enabled, max_players } = rowWith({ properties });
  expect([online_mode, whitelist_enabled, max_players]).toEqual(expected);
});

it('writes only changed columns, and the last time online', () => {
  const now = new Date(0);
  const row = rowWith({});
  // The new empty array is another object, but columns are compared by content.
  expect(changedColumns(row, { ...row, required_mods: [] }, now)).toBeUndefined();
  expect(changedColumns(row, { server_name: 'Bay' }, now)).toEqual({ server_name: 'Bay' });
  const last_online = now.toISOString();
  const comesOnline = { status: 'online', online_player_count: 1, last_online };
  expect(changedColumns(row, rowWith({ live: online }), now)).toEqual(comesOnline);
  // Status and player count are the only differences here, and withoutHosting drops both.
  expect(changedColumns(rowWith({ live: online }), withoutHosting(row), now)).toBeUndefined();
});

it('reads player lists, and ignores texts that are not lists', () => {
  const text = (entries: unknown) => JSON.stringify(entries);
  // The first entry of a name wins, so Ada keeps u1. Entries without a name are skipped.
  const entries = [{ uuid: 'u1', name: 'Ada' }, { uuid: 'u2', name: 'Ada' }, { uuid: 'u3' }, null, 'Eve'];
  expect(playersIn(text(entries))).toEqual(new Map([['Ada', 'u1']]));
  expect(playersIn(text([{ xuid: '253', name: 'Bo' }, { name: 'Cy' }]))).toEqual(
    new Map([
      ['Bo', '253'],
      ['Cy', 'Cy'],
    ]),
  );
  const bans = [
    { uuid: 'u1', name: 'Eve', expires: '2024-01-05 12:34:56 +0000' },
    { uuid: 'u2', name: 'Bo', expires: 'forever' },
  ];
  expect(playersIn(text(bans))).toEqual(new Map([['Bo', 'u2']]));
  // Undefined must stay distinct from an empty map: ServerRows skips an undefined list, while an
  // empty one would remove every stored player.
  expect([undefined, '', '[{"name":', '{}'].map(playersIn)).toEqual([
    undefined,
    undefined,
    undefined,
    undefined,
  ]);
});

it('adds and removes only players that have changed', () => {
  const known = new Map(Object.entries({ Ada: '1', Bo: '2', Cy: '3' }));
  const wanted = new Map(Object.entries({ Ada: '1', Bo: '9', Di: '4' }));
  // Bo has a new id, so he is among the added but not the removed.
  expect(listChanges('s', known, wanted)).toEqual({
    added: [
      { server_id: 's', minecraft_username: 'Bo', minecraft_id: '9' },
      { server_id: 's', minecraft_username: 'Di', minecraft_id: '4' },
    ],
    removed: ['Cy'],
  });
});
