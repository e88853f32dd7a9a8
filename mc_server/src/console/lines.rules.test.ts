/*
 * Feeds a stream piece by piece into `readLines` and compares the lines that come out, with cuts
 * at awkward places and with a line that never ends.
 */
import { PassThrough } from 'node:stream';
import { setImmediate as turn } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { readLines } from './lines';

/**
 * In UTF-8, "ë" is the two bytes C3 and AB, here split over two pieces.
 */
const CASES: readonly (readonly [string, readonly (string | Buffer)[], readonly string[]])[] = [
  ['several lines in one piece', ['one\ntwo\r\n\nfour\n'], ['one', 'two', '', 'four']],
  ['a line in several pieces', ['Mara joi', 'ned the', ' game\n'], ['Mara joined the game']],
  ['a character cut in two', [Buffer.from('Zo\xc3', 'latin1'), Buffer.from('\xab\n', 'latin1')], ['Zoë']],
  ['a line break cut in two', ['one\r', '\ntwo\n'], ['one', 'two']],
  ['an end without a line break', ['one\nlast words'], ['one', 'last words']],
];

test.each(CASES)('%s', async (_name, pieces, expected) => {
  const output = new PassThrough();
  const lines: string[] = [];
  readLines(output, (line) => lines.push(line));
  for (const piece of pieces) {
    output.write(piece);
    // Lets the stream deliver this piece before the next one is written.
    await turn();
  }
  output.end();
  await turn();
  expect(lines).toEqual(expected);
});

test('an endless line does not fill the memory', async () => {
  const output = new PassThrough();
  const lengths: number[] = [];
  readLines(output, (line) => lengths.push(line.length));
  for (let i = 0; i < 10; i++) {
    output.write('x'.repeat(20_000));
    await turn();
  }
  // Three pieces make 60,000 characters, below the limit of 65,536; the fourth makes 80,000 and
  // passes them on. The last 40,000 still wait, as the output has not ended.
  expect(lengths).toEqual([80_000, 80_000]);
});
