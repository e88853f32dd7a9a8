import { expect, it } from 'vitest';
import { actionsFor } from './player-actions';

const JAVA = { isBedrock: false, hasWhitelist: false, isHostedElsewhere: false };
const GUEST = { id: '1', name: 'Mara', isOp: false, isWhitelisted: false, isBanned: false, isOnline: true };

it.each([
  ['somebody who plays', GUEST, JAVA, 'kick op ban banip delete'],
  ['the same with a whitelist', GUEST, { ...JAVA, hasWhitelist: true }, 'kick whitelist op ban banip delete'],
  ['somebody on Bedrock', GUEST, { ...JAVA, isBedrock: true }, 'kick op delete'],
  ['somebody without a known id', { ...GUEST, id: '' }, JAVA, 'kick op ban banip'],
  [
    'somebody on every list who is away',
    { ...GUEST, isOp: true, isWhitelisted: true, isBanned: true, isOnline: false },
    { ...JAVA, hasWhitelist: true },
    'unban deop unwhitelist delete',
  ],
  [
    'somebody on a world that another member hosts',
    { ...GUEST, isBanned: true },
    { ...JAVA, hasWhitelist: true, isHostedElsewhere: true },
    'whitelist op',
  ],
])('offers for %s what makes sense', (_, player, place, expected) => {
  expect(
    actionsFor(player, place)
      .map(({ id }) => id)
      .join(' '),
  ).toBe(expected);
});
