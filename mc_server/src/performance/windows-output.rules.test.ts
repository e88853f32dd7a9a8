/*
 * Checks that output of `typeperf` in arbitrary pieces becomes readings of one process, and that
 * unusable rows give none.
 */
import { expect, test } from 'vitest';
import { parseTypeperfRow, TypeperfRows } from './windows-output';

/**
 * The second row is broken before its memory values. In the third, one process has ended and left
 * blanks. The last has only begun.
 */
const TYPEPERF = `
"(PDH-CSV 4.0)","\\\\PC\\Process(java)\\ID Process","\\\\PC\\Process(java#1)\\ID Process","\\\\PC\\Process(java)\\% Processor Time","\\\\PC\\Process(java#1)\\% Processor Time","\\\\PC\\Process(java)\\Working Set - Private","\\\\PC\\Process(java#1)\\Working Set - Private"
"11/23/2025 18:04:07.112","7320.000000","7400.000000","0.000000","152.341200","41943040.000000","2147483648.000000"
"11/23/2025 18:04:08.115","7320.000000","7400.000000","0.000000","1730.000000"
,"41943040.000000","2148532224.000000"
"11/23/2025 18:04:09.118","7400.000000"," ","96.000000"," ","2149580800.000000"," "
"11/23/2025 18:04:10.120","7400.000000"`.replaceAll('\n', '\r\n');

test('reads processor time and memory of one process from rows in any pieces', () => {
  const rows = new TypeperfRows();
  const pieces = TYPEPERF.match(/.{1,37}/gs) ?? [];
  // The final line break makes the last line readable, and its time completes the row before it.
  // The last row itself stays pending.
  const whole = [...pieces, '\r\n'].flatMap((piece) => rows.take(piece));
  // With 16 processors, 1730 percent would be 108 and is limited to 100, while 96 becomes 6.
  // Without the blanks, the third row has one id, one time and one memory value.
  expect(whole.map((row) => parseTypeperfRow(row, 7400, 16))).toEqual([
    { cpuUsage: 152.3412 / 16, memoryUsage: 2048 },
    { cpuUsage: 100, memoryUsage: 2049 },
    { cpuUsage: 6, memoryUsage: 2050 },
  ]);
});

test.each([
  ['of other processes', '"11/23/2025 18:04:07.112","7320.0","1.0","41943040.0"'],
  ['of a process that has just ended', '"11/23/2025 18:04:07.112","7400.0","0.0","0.0"'],
  ['with a value too many', '"11/23/2025 18:04:07.112","7400.0","1.0","41943040.0","1.0"'],
  ['without values', '"11/23/2025 18:04:07.112"'],
])('ignores a row %s', (_case, row) => {
  expect(parseTypeperfRow(row, 7400, 16)).toBeUndefined();
});
