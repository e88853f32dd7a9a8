/*
 * States what is expected of console text on its way to a list of players: the plain message
 * without time stamps and colours, the names that remain after a series of lines, and which names
 * may be put into a command.
 */
import { expect, test } from 'vitest';
import { isAcceptablePlayerName, normalizeConsoleLine, OnlinePlayers } from './players';

// Of several lines the last one with text is expected. A bracket without a time, as in `[Team]
// Hi`, belongs to the message and stays.
test.each([
  ['[12:34:56] [Server thread/INFO]: Mara joined the game', 'Mara joined the game'],
  ['[12:34:56 INFO]: Mara joined the game', 'Mara joined the game'],
  ['[21Dec2026 12:34:56.789] [Server thread/INFO] [net.minecraft.server.MinecraftServer/]: Hi', 'Hi'],
  ['[2026-12-21 12:34:56:789 INFO] Server started.', 'Server started.'],
  ['\x1b[32m[12:34:56 INFO]: \x1b[0mHi\x1b[m', 'Hi'],
  ['first\r\n[12:34:56 WARN]: last\n\n', 'last'],
  ['[Team] Hi', '[Team] Hi'],
])('%j reads %j', (text, line) => {
  expect(normalizeConsoleLine(text)).toBe(line);
});

const PREFIX = '[12:34:56] [Server thread/INFO]: ';

// Lines that start with a name in angle brackets are chat, so a player cannot add or remove others
// by typing such a message.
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
  for (const line of lines) players.track(PREFIX + line);
  expect(players.names).toEqual(expected);
});

test('names fit for a command', () => {
  const names = ['Mara_1', ' .Bo W-2 ', '', ' ', 'a\nstop', '@a', 'x'.repeat(33)];
  expect(names.map(isAcceptablePlayerName)).toEqual([true, true, false, false, false, false, false]);
});
