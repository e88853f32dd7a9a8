/*
 * Checks how the answer to "list" is read, first line by line with `ListAnswer`, then through the
 * console stream, where the answer also updates the online players.
 */
import { expect, test } from 'vitest';
import { ListAnswer, refreshOnlinePlayers } from './list-command';
import { addLine, connectGameInput, getOnlinePlayers } from './stream';

const found = (players: string[], count: number, max: number) => ({ success: true, players, count, max });

test.each<[string, string[], object | undefined]>([
  ['on one line', ['There are 2 of a max of 20 players online: Bo, .Al'], found(['Bo', '.Al'], 2, 20)],
  ['no players', ['There are 0 of a max of 20 players online:'], found([], 0, 20)],
  ['on the next line', ['There are 1/10 players online:', '<Al> hi!', 'Bo'], found(['Bo'], 1, 10)],
  ['chat', ['<Bo> There are 0 of a max of 20 players online:', 'Bo'], undefined],
  [
    'a refusal',
    ['There are 1/10 players online:', 'Unknown command: list.'],
    { success: false, error: 'Invalid command response' },
  ],
])('reads the answer to "list": %s', (_case, lines, expected) => {
  const list = new ListAnswer();
  // Each line goes to the same parser, because names may follow the count. The first answer
  // counts; chat such as `<Al> hi!` in between gives none and keeps the parser waiting.
  expect(lines.map((line) => list.take(`[12:34:56 INFO]: ${line}`)).find(Boolean)).toEqual(expected);
});

test('players who join or leave right after the answer to "list" are not forgotten', async () => {
  // The game replies with all three lines at once, so the list must be applied while its own line
  // is handled. Applied later, it would bring Bo back and drop Zoe.
  connectGameInput(() => {
    addLine('There are 2 of a max of 20 players online: Bo, Mara');
    addLine('Zoe joined the game');
    addLine('Bo left the game');
  });
  expect(await refreshOnlinePlayers(false)).toEqual(found(['Bo', 'Mara'], 2, 20));
  expect(getOnlinePlayers()).toEqual(['Mara', 'Zoe']);
});
