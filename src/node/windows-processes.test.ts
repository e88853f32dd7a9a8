/*
 * Feeds recorded process lists to the parser and the search for the game, then runs both through
 * stubbed system tools. The lists cover the formats of the two tools: padded columns with or
 * without a date, and lines that start with a tick count.
 */
import { expect, test } from 'vitest';
import { installWindowsTools, POWERSHELL } from './testing/windows-tools';
import { findGameOnWindows, findGameStartedBy, parseProcessList } from './windows-processes';

/**
 * The parent id comes before the process id. Lines end with two carriage returns, which the parser
 * must accept as trailing space.
 */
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

test('the game is the last process in the chain that the launched program starts', () => {
  const processes = parseProcessList(WMIC);
  // The heading and the empty last line do not end in two numbers, so nine of the eleven lines
  // remain.
  expect(processes).toHaveLength(9);
  expect(processes[0]).toEqual({ name: 'System Idle Process', parent: 0, pid: 0 });
  // The search goes down level by level: 7300 starts 7304 and 7320, and 7320 starts 7400. Both
  // 7320 and 7400 are Java, and the deeper one wins. The `javaw.exe` with id 9000 belongs to
  // another branch.
  expect(findGameStartedBy(processes, 7300)).toBe(7400);
  expect(findGameStartedBy(processes, 7304)).toBeUndefined();
  expect(findGameStartedBy(processes, 0)).toBeUndefined(); // process 0 is its own parent
});

test('a process is no child of a newer one that has the id of its ended parent', () => {
  const listing = [
    'CreationDate               Name         ParentProcessId  ProcessId  ',
    '                           System       0                4          ',
    '20270102083000.100000+060  javaw.exe    7300             5000       ',
    '20270102083739.123456+060  cmd.exe      7000             7300       ',
    '20270102083739.123456+060  java.exe     7300             7320       ',
  ].join('\r\r\n');
  // Process 5000 started at 08:30:00, before the 7300 that it names as parent, so its parent
  // becomes 0. Process 7320 started at the same instant as 7300 and keeps it. A missing date or an
  // unlisted parent changes nothing.
  expect(parseProcessList(listing).map(({ parent }) => parent)).toEqual([0, 0, 7000, 7300]);
  const ticks = '639029000000000000 javaw.exe 7300 5000\n639029000000100000 cmd.exe 7000 7300\n';
  expect(parseProcessList(ticks).map(({ parent }) => parent)).toEqual([0, 7000]);
});

// Each case installs one tool only. In the second, WMIC.exe does not exist, so the list has to
// come from PowerShell.
test.each([
  ['System32/wbem/WMIC.exe', 'echo "Name ParentProcessId ProcessId"; echo "java.exe 100 200"'],
  [POWERSHELL, 'echo "java.exe 100 200"'],
])('%s finds the game that a script has started', async (tool, script) => {
  installWindowsTools({ [tool]: script });
  expect(await findGameOnWindows(100)).toBe(200);
});
