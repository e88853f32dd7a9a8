/*
 * Runs console lines through `readPlayerEvent` and applies the events to `OnlinePlayers`, then
 * compares the names that remain. Many cases mix two sources: connection reports, which carry the
 * real name, and chat messages, in which teams and plugins may alter it. Once a connection was
 * reported, messages are ignored.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { readPlayerEvent } from '#shared/rules/player-lines';
import { OnlinePlayers } from './players';

const PREFIX = '[12:34:56] [Server thread/INFO]: ';
const LOGIN = '[/127.0.0.1:50000] logged in with entity id 4 at (0.5, 64.0, 0.5)';

// For a nickname before the login, the message adds Nicky, then the first connection clears the
// list and adds Bo. In the kick during the login, Bo leaves without being online, so the login
// reported within the next second is ignored.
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
  // Teams and plugins change the names in messages.
  ['a prefix of a team', [`Bo${LOGIN}`, 'VIP-Bo joined the game'], ['Bo']],
  [
    'a prefix that changes',
    [`Bo${LOGIN}`, 'VIP-Bo joined the game', 'Bo lost connection: Disconnected', 'MVP-Bo left the game'],
    [],
  ],
  ['a nickname after the login', [`Bo${LOGIN}`, 'Nicky joined the game', `Mara${LOGIN}`], ['Bo', 'Mara']],
  ['a nickname before the login', ['Nicky joined the game', `Bo${LOGIN}`], ['Bo']],
  [
    'a player who seems to leave and to return',
    [`Bo${LOGIN}`, 'Bo left the game', 'Bo joined the game'],
    ['Bo'],
  ],
  ['a kick during the login', ['Bo lost connection: Full', 'Bo left the game', `Bo${LOGIN}`], []],
  [
    'a Floodgate player with a space in the name',
    [
      '[floodgate] Floodgate player logged in as .Mara W joined (UUID: 0-9)',
      `.Mara W${LOGIN}`,
      `Bo${LOGIN}`,
      'Bo lost connection: Disconnected',
    ],
    ['.Mara W'],
  ],
])('%s', (_name, lines, expected) => {
  const players = new OnlinePlayers();
  for (const line of lines) {
    const event = readPlayerEvent(PREFIX + line);
    // Lines that report no player, such as chat, yield no event.
    if (event) players.apply(event);
  }
  expect(players.names).toEqual(expected);
});

test('the answer to "list" corrects the players, but not their names', () => {
  const players = new OnlinePlayers();
  // Without `isMessage` these events count as connections, which makes the names known here the
  // trusted ones.
  for (const name of ['Bo', 'Mara']) players.apply({ kind: 'joined', name });
  // Two names meet two known players, so the list is ignored. The single name below differs in
  // number and replaces them.
  players.replace(['VIP-Mara', 'VIP-Bo']);
  expect(players.names).toEqual(['Bo', 'Mara']);
  players.replace(['Mara']);
  expect(players.names).toEqual(['Mara']);
});

test('a player who was refused can join a moment later', () => {
  // The fake clock also drives `Date.now()`, which the refusal is measured with.
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const players = new OnlinePlayers();
  // Bo is not online, so this is remembered as a refusal. It blocks a join for 1000 ms, and 2000
  // ms pass before the next one.
  players.apply({ kind: 'left', name: 'Bo' });
  vi.advanceTimersByTime(2000);
  players.apply({ kind: 'joined', name: 'Bo' });
  expect(players.names).toEqual(['Bo']);
});
