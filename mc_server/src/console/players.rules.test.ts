import { expect, test } from 'vitest';
import { readPlayerEvent } from '#shared/rules/player-lines';
import { OnlinePlayers } from './players';

const PREFIX = '[12:34:56] [Server thread/INFO]: ';

test.each<readonly [string, readonly string[], readonly string[]]>([
  ['who joins and leaves', ['Bo joined the game', 'Mara joined the game', 'Bo left the game'], ['Mara']],
  [
    'Bedrock players',
    ['Player connected: Mara W, xuid: 25', 'Player connected: Bo, xuid: 26'],
    ['Mara W', 'Bo'],
  ],
  ['a Bedrock player who leaves', ['Player connected: Bo, xuid: 2', 'Player disconnected: Bo, xuid: 2'], []],
  ['Floodgate players', ['[floodgate] Floodgate player logged in as .Bo joined (UUID: 0-9)'], ['.Bo']],
  ['a label before the name', ['Chat message: Mara joined the game'], ['Mara']],
  ['what players say', ['<Bo> Mara joined the game', '<Bo> he left the game'], []],
  ['a name that is too long', [`${'x'.repeat(33)} joined the game`], []],
])('%s', (_name, lines, expected) => {
  const players = new OnlinePlayers();
  for (const line of lines) {
    const event = readPlayerEvent(PREFIX + line);
    if (event) players.apply(event);
  }
  expect(players.names).toEqual(expected);
});
