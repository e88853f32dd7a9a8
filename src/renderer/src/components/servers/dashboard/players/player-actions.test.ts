/*
 * Checks which actions a player is offered and which players can be added to a list. The table
 * varies one base player and one base server and compares the ids that actionsFor returns; the
 * last test runs findCandidates on the same base player.
 */
import { expect, it } from 'vitest';
import { actionsFor } from './player-actions';
import { findCandidates } from './player-lists';

const JAVA = { isBedrock: false, hasWhitelist: false, isHostedElsewhere: false };
const GUEST = { id: '1', name: 'Mara', isOp: false, isWhitelisted: false, isBanned: false, isOnline: true };

// In the last row the player is online, yet kick, banip and delete are missing: they are marked
// isForHost, and isHostedElsewhere filters those out before isOffered is asked.
it.each([
  ['an online player', GUEST, JAVA, 'kick op ban banip delete'],
  [
    'an online player of a server with a whitelist',
    GUEST,
    { ...JAVA, hasWhitelist: true },
    'kick whitelist op ban banip delete',
  ],
  ['a Bedrock player', GUEST, { ...JAVA, isBedrock: true }, 'kick op delete'],
  ['a player without a known id', { ...GUEST, id: '' }, JAVA, 'kick op ban banip'],
  [
    'an offline player on every list',
    { ...GUEST, isOp: true, isWhitelisted: true, isBanned: true, isOnline: false },
    { ...JAVA, hasWhitelist: true },
    'unban deop unwhitelist delete',
  ],
  [
    'a player in a world that another member hosts',
    { ...GUEST, isBanned: true },
    { ...JAVA, hasWhitelist: true, isHostedElsewhere: true },
    'whitelist op unban',
  ],
])('offers the possible actions for %s', (_, player, place, expected) => {
  // Joining the ids into one text checks their order as well as their presence.
  expect(
    actionsFor(player, place)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected);
});

it('offers only those Bedrock players for a list who have joined the server', () => {
  const players = [
    { ...GUEST, uuid: '1' },
    { ...GUEST, id: 'Bo', uuid: 'Bo', name: 'Bo' },
  ];
  // The query ' ' is trimmed to an empty text, which every name contains, so only the list and the
  // Bedrock rule decide. Bo drops out for Bedrock because his id equals his name.
  const namesFor = (isBedrock: boolean) =>
    findCandidates(players, 'operators', ' ', isBedrock).map(({ name }) => name);
  expect(namesFor(true)).toEqual(['Mara']);
  expect(namesFor(false)).toEqual(['Mara', 'Bo']);
});
