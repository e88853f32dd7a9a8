import { expect, test } from 'vitest';
import { ListAnswer } from './list-command';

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
  expect(lines.map((line) => list.take(`[12:34:56 INFO]: ${line}`)).find(Boolean)).toEqual(expected);
});
