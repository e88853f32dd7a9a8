/*
 * Covers reading a message into styled segments, measuring and centring it, and inserting codes.
 * `shown` flattens segments to short strings, so a whole message compares as one string per line.
 */
import { expect, it } from 'vitest';
import type { ServerType } from '#shared/types/server-record';
import {
  centered,
  hexToMinecraftColorCode,
  parseMotdToLines,
  shadowOf,
  supportsCustomColours,
  widthOf,
  withCode,
} from './motd-text';

/** "#55FF55:Hi+bold" for each segment: its colour, text and styles. */
const shown = (motd: string, isPaper = false) =>
  parseMotdToLines(motd, isPaper).map((line) =>
    line
      .map(({ text, color, ...styles }) => [`${color}:${text}`, ...Object.keys(styles)].join('+'))
      .join(' | '),
  );

// A space before a code stays in the earlier segment, hence "Bold +bold". A lone "§" at the end is
// hidden like an unknown code.
it.each([
  ['an empty message', '', ['']],
  ['codes alone', '§a', ['']],
  ['a colour, which ends earlier styles', '§lBold §aGreen', ['#AAAAAA:Bold +bold | #55FF55:Green']],
  ['a style, which continues in the next line', '§a§lHi\nthere', ['#55FF55:Hi+bold', '#55FF55:there+bold']],
  [
    'codes with &, which only plugins support',
    '&aJoin Tom&Emma &#00459b',
    ['#AAAAAA:&aJoin Tom&Emma &#00459b'],
  ],
  ['unknown codes', '§zHi§', ['#AAAAAA:Hi']],
  ['backslashes', '¯\\_(ツ)_/¯ C:\\new', ['#AAAAAA:¯\\_(ツ)_/¯ C:\\new']],
  ['a line break at the end', 'a\n', ['#AAAAAA:a', '']],
])('reads %s', (_, motd, expected) => {
  expect(shown(motd)).toEqual(expected);
});

it('shows custom colours only if the server supports them', () => {
  // Read as one code, the digits give #ff000a. Read singly, each "§" pair is its own colour and
  // the last, "§a", wins.
  const motd = '§X§f§f§0§0§0§aHi';
  expect([shown(motd, true), shown(motd)]).toEqual([['#ff000a:Hi'], ['#55FF55:Hi']]);
  const servers = ['paper 1.21.11', 'paper 1.16', 'paper 1.12.2', 'fabric 1.21.11'].map((server) => {
    const [serverType, version] = server.split(' ') as [ServerType, string];
    return supportsCustomColours({ serverType, version });
  });
  expect(servers).toEqual([true, true, false, false]);
});

it('measures and centres text like the game', () => {
  // Bold adds one pixel for each of the five letters.
  expect(['Hello', '§lHello'].map((line) => widthOf(parseMotdToLines(line)[0]))).toEqual([24, 29]);
  const lines = centered('Hello\n§lHello\n  §a  Hi  \n  ');
  // For "Hello", (260 - 24) / 2 / 4 = 29.5, rounded to 30 spaces; the bold line has 231 free,
  // which gives 29.
  expect(lines).toBe(`${' '.repeat(30)}Hello\n${' '.repeat(29)}§lHello\n${' '.repeat(32)}§aHi\n`);
  // Old leading spaces are trimmed first, so centring twice adds none.
  expect(centered(lines)).toBe(lines);
  // FF is 255, and a quarter rounded down is 63, or 3f.
  expect(shadowOf('#FFAA00')).toBe('#3f2a00');
  expect(['#00459B', '#00459', 'red'].map(hexToMinecraftColorCode)).toEqual([
    '§x§0§0§4§5§9§b',
    undefined,
    undefined,
  ]);
});

it('inserts a code around the selection, or at the cursor', () => {
  // Both ends move by the code's length, so "abc" stays selected.
  expect(withCode({ text: 'xabcx', start: 1, end: 4 }, '§l')).toEqual({
    text: 'x§labc§rx',
    start: 3,
    end: 6,
  });
  expect(withCode({ text: 'Hi', start: 2, end: 2 }, '§l')).toEqual({ text: 'Hi§l', start: 4, end: 4 });
});
