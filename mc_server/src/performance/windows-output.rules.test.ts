import { expect, test } from 'vitest';
import { findJavaBelow, parseProcessList, parseTypeperfRow, TypeperfRows } from './windows-output';

const WMIC = [
  'Name                 ParentProcessId  ProcessId  ',
  'System Idle Process  0                0          ',
  'System               0                4          ',
  'explorer.exe         4012             4100       ',
  'mc server.exe        4100             7000       ',
  'cmd.exe              7000             7300       ',
  'conhost.exe          7300             7304       ',
  'java.exe             7300             7320       ',
  'java.exe             7320             7400       ',
  'javaw.exe            4100             9000       ',
  '',
].join('\r\r\n');

test('the game is the Java furthest below the start script', () => {
  const processes = parseProcessList(WMIC);
  expect(processes).toHaveLength(9);
  expect(processes[0]).toEqual({ name: 'System Idle Process', parent: 0, pid: 0 });
  expect(findJavaBelow(processes, 7300)).toBe(7400);
  expect(findJavaBelow(processes, 7304)).toBeUndefined();
  expect(findJavaBelow(processes, 0)).toBeUndefined(); // which is its own parent
});

const TYPEPERF = `
"(PDH-CSV 4.0)","\\\\PC\\Process(java)\\ID Process","\\\\PC\\Process(java#1)\\ID Process","\\\\PC\\Process(java)\\% Processor Time","\\\\PC\\Process(java#1)\\% Processor Time","\\\\PC\\Process(java)\\Working Set - Private","\\\\PC\\Process(java#1)\\Working Set - Private"
"11/23/2025 18:04:07.112","7320.000000","7400.000000","0.000000","152.341200","41943040.000000","2147483648.000000"
"11/23/2025 18:04:08.115","7320.000000","7400.000000","0.000000","1730.000000"
,"41943040.000000","2148532224.000000"
"11/23/2025 18:04:09.118","7400.000000"," ","96.000000"," ","2149580800.000000"," "
"11/23/2025 18:04:10.120","7400.000000"`.replaceAll('\n', '\r\n');

test('the counters give processor time and memory of one process, however the rows arrive', () => {
  const rows = new TypeperfRows();
  const pieces = TYPEPERF.match(/.{1,37}/gs) ?? [];
  const whole = [...pieces, '\r\n'].flatMap((piece) => rows.take(piece));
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
])('a row %s tells nothing', (_case, row) => {
  expect(parseTypeperfRow(row, 7400, 16)).toBeUndefined();
});
