/*
 * Checks how the texts of the player files become rows. Each test writes its lists as objects, and
 * rowsOf sends them through the parser and the row builder, then shortens each row to one string.
 */
import { expect, it } from 'vitest';
import { PLAYER_LISTS, playerRows, readPlayerNames } from './player-rows';

const rowsOf = (isBedrock: boolean, files: Readonly<Record<string, object[]>>) => {
  // Lists that a test leaves out are read as "[]".
  const read = PLAYER_LISTS.map((list) => [
    list,
    readPlayerNames(list, isBedrock, JSON.stringify(files[list] ?? [])),
  ]);
  return playerRows(Object.fromEntries(read), isBedrock).map(({ id, uuid, name, ...flags }) => {
    expect(uuid).toBe(id);
    // Only set flags are named, so a player on no list is just "4 Old Tag".
    return [id, name, ...Object.entries(flags).flatMap(([flag, isSet]) => (isSet ? [flag] : []))].join(' ');
  });
};

it('lists players who have joined a Java server, then those who are only on a list', () => {
  const rows = rowsOf(false, {
    usercache: [{ uuid: '1', name: 'Steve' }, { uuid: '2', name: 'Alex' }, { uuid: '3' }],
    ops: [
      { uuid: '4', name: 'Mara', level: 4 },
      { uuid: '2', name: 'Alex' },
    ],
    banned: [
      { uuid: '1', name: 'Steve', expires: '2999-01-05 12:34:56 +0000' },
      { uuid: '2', name: 'Alex', expires: '2020-01-05 12:34:56 +0000' },
    ],
    whitelist: [{ uuid: '2', name: 'Alex' }],
  });
  // The entry without a name gets no row, and Alex's ban has expired, so it sets no flag.
  expect(rows).toEqual(['1 Steve isBanned', '2 Alex isOp isWhitelisted', '4 Mara isOp']);
});

it('matches the players of a Bedrock server by name if a list has no ids', () => {
  const rows = rowsOf(true, {
    usercache: [
      { xuid: '1', name: 'Some Player' },
      { xuid: '3', name: 'New Tag' },
      { xuid: '4', name: 'Old Tag' },
    ],
    ops: [
      { xuid: '1', permission: 'member' },
      { xuid: '2', permission: 'operator' },
    ],
    whitelist: [
      { name: 'Some Player', ignoresPlayerLimit: false },
      { name: 'Bo' },
      { xuid: '3', name: 'Old Tag' },
    ],
  });
  // An id beats a name: the entry with xuid 3 flags "New Tag" despite its old name, and "4 Old
  // Tag" stays without a flag. Where id or name is missing, the other fills in, as in "2 2" and
  // "Bo Bo".
  expect(rows).toEqual([
    '1 Some Player isWhitelisted',
    '3 New Tag isWhitelisted',
    '4 Old Tag',
    '2 2 isOp',
    'Bo Bo isWhitelisted',
  ]);
});
