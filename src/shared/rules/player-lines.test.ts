/*
 * Checks what is read from raw console lines: players who join or leave, the player count, and the
 * names in a list. Much of the console text can be chosen by players, so many cases expect
 * undefined for lines that merely look like an event. A line passes a quick text test, is
 * normalized and is then compared with the forms in order; the name found must also be valid.
 */
import { expect, it } from 'vitest';
import { parsePlayerNamesFromList, readPlayerCount, readPlayerEvent } from './player-lines';

const joined = (name: string, bedrockId?: string) => ({ kind: 'joined', name, bedrockId });
const left = (name: string) => ({ kind: 'left', name });
/**
 * For these events a chat label such as "Chat: " is removed before the form is tried. The other
 * forms see the line with its label.
 */
const message = (event: object) => ({ ...event, isMessage: true });

// The first form that yields a name decides, and an invalid name ends the search with undefined.
// So "<Steve> Alex left the game" is rejected for its angle brackets, and 33 letters are rejected
// because 32 is the limit. A star may begin a name, but not with a space after it, which separates
// "*Some_Player" from the messages of "/me". "Steve was slain by chat:" is no label, since a label
// has at most three words.
it.each([
  ['[12:34:56] [Server thread/INFO]: Steve joined the game', message(joined('Steve'))],
  ['\x1b[m[12:34:56 INFO]: \x1b[33;1mSteve joined the game\x1b[m', message(joined('Steve'))],
  ['2013-07-01 12:34:56 [INFO] Steve joined the game', message(joined('Steve'))],
  [
    '[12:34:56] [Server thread/INFO] [minecraft/DedicatedServer]: Steve left the game',
    message(left('Steve')),
  ],
  [
    '[05Jan2024 12:34:56.789] [Server thread/INFO] [net.minecraft.Server/]: .Al joined the game',
    message(joined('.Al')),
  ],
  ['[12:34:56 INFO]: Chat: Alex joined the game', message(joined('Alex'))],
  [
    '[12:34:56] [Server thread/INFO]: Steve (formerly known as Alex) joined the game',
    message(joined('Steve')),
  ],
  ['[2024-01-05 12:34:56:789 INFO] Player connected: Some Player, xuid: 123', joined('Some Player', '123')],
  [
    '[2024-01-05 12:34:56:789 INFO] Player disconnected: Some Player, xuid: 123, pfid: 0',
    left('Some Player'),
  ],
  [
    '[12:34:56 INFO]: [floodgate] Floodgate player logged in as .Al joined (UUID: 00000000-0000-0000-0009-01f3a)',
    joined('.Al', '00000000-0000-0000-0009-01f3a'),
  ],
  [
    '[12:34:56 INFO]: Steve[/127.0.0.1:50000] logged in with entity id 42 at ([world]1.5, 64.0, 2.5)',
    joined('Steve'),
  ],
  [
    '[12:34:56 INFO]: Steve[/[0:0:0:0:0:0:0:1]:50000] logged in with entity id 42 at (1, 64, 2)',
    joined('Steve'),
  ],
  ['[12:34:56 INFO]: Steve joined the game.', message(joined('Steve'))],
  ['[12:34:56 INFO]: Steve left the game.', message(left('Steve'))],
  ['[12:34:56 INFO]: .Al lost connection: Disconnected', left('.Al')],
  ['[12:34:56 INFO]: /127.0.0.1:50000 lost connection: Disconnected', undefined],
  ['[12:34:56 INFO]: <Steve> Alex lost connection: hihi', undefined],
  ['[12:34:56 INFO]: <Steve> Alex[x] logged in with entity id 1', undefined],
  [
    '[07avr.2024 15:42:53.472] [Server thread/INFO] [minecraft/DedicatedServer]: Al joined the game',
    message(joined('Al')),
  ],
  ['[12:34:56] [Server thread/INFO]: <Steve> hello joined the game', undefined],
  ['[12:34:56] [Server thread/INFO]: <Steve> Alex left the game', undefined],
  ['[12:34:56] [Server thread/INFO]: [Server] Alex left the game', undefined],
  // An operator's name may be that of a log level.
  ['[12:34:56] [Server thread/INFO]: [Error] Alex left the game', undefined],
  ['[12:34:56 INFO]: [Info] Alex joined the game', undefined],
  ['2013-07-01 12:34:56 [INFO] [Warn] Alex joined the game', undefined],
  ['[12:34:56] [Server thread/INFO] (Minecraft) [Debug] Alex left the game', undefined],
  ['[12:34:56] [Server thread/INFO] (Minecraft) Alex left the game', message(left('Alex'))],
  [`[12:34:56 INFO]: ${'a'.repeat(33)} joined the game`, undefined],
  // Players choose the text after "/me" and the names of mobs.
  ['[12:34:56 INFO]: * Steve joined the game', undefined],
  ['[12:34:56 INFO]: * Steve left the game', undefined],
  ['[12:34:56 INFO]: Steve was slain by Alex joined the game', undefined],
  ['[12:34:56 INFO]: Steve was slain by Alex[x] logged in with entity id 1', undefined],
  ['[12:34:56 INFO]: Steve was slain by chat: Alex joined the game', undefined],
  ['[12:34:56 INFO]: Steve was slain by chat: Alex left the game', undefined],
  ['[12:34:56 INFO]: *Some_Player joined the game', message(joined('*Some_Player'))],
  // Floodgate can be set to keep the spaces.
  [
    '[12:34:56 INFO]: [floodgate] Floodgate player logged in as .Some Player joined (UUID: 0-9)',
    joined('.Some Player', '0-9'),
  ],
  ['[12:34:56 INFO]: .Some Player left the game', message(left('.Some Player'))],
])('%s', (line, event) => {
  // The result can have bedrockId set to undefined. Because toEqual treats this like a missing
  // field, the expected events can leave it out.
  expect(readPlayerEvent(line)).toEqual(event);
});

// The word "of" after "max" is optional, and a slash can stand for the whole phrase. The names are
// empty when nothing follows the colon. The text has to begin with "There are", so a chat message
// that quotes it is not counted.
it.each([
  ['[12:34:56 INFO]: There are 2 of a max of 20 players online: Steve, .Al', [2, 20, 'Steve, .Al']],
  ['[12:34:56 INFO]: There are 2 of a max 20 players online: Steve, Alex', [2, 20, 'Steve, Alex']],
  ['There are 1/10 players online:', [1, 10, '']],
  ['[12:34:56 INFO]: <Steve> There are 0 of a max of 20 players online:', undefined],
])('%s', (line, expected) => {
  const found = readPlayerCount(line);
  // When nothing was found, undefined is passed on and compared directly, instead of failing on
  // its fields.
  expect(found && [found.count, found.max, found.names]).toEqual(expected);
});

it('reads the names of a list without ranks and additions', () => {
  // Brackets and their content are removed first, then quotation marks around the name. "<script>"
  // fails the check for valid names, and so does the empty part after the last comma.
  const text = '[Admin] Steve, Alex (away), "Some Player", .Al, <script>, ';
  expect(parsePlayerNamesFromList(text)).toEqual(['Steve', 'Alex', 'Some Player', '.Al']);
});
