/*
 * Tests the listing and reading of server logs through the window's channels, with real files on
 * disk. The setup writes the files once with fixed ages and registers two servers, one with these
 * files and one whose folder does not exist. The tests only read, so they can share this state and
 * run in any order. The ages decide the expected order of the list.
 */
import { mkdir, symlink, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, it } from 'vitest';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';

const MB = 1024 * 1024;
let host: Awaited<ReturnType<typeof setUpHost>>;
let folder: string;
let page: WatchingWindow;

/** Files with their ages in minutes; most contain their own names. */
const FILES: Readonly<Record<string, readonly [age: number, content?: string | Buffer]>> = {
  'logs/latest.log': [90, 'one\ntwo\r\nthree'],
  'logs/2026-12-21-1.log.gz': [
    20,
    gzipSync(Buffer.concat([Buffer.from('gestern früh\n', 'latin1'), Buffer.from('und spät\n')])),
  ],
  'logs/2026-12-20-1.log.gz': [30, gzipSync('x'.repeat(1000)).subarray(0, 15)],
  'logs/large.log': [40, `early\n${'x'.repeat(12 * MB)}\nlate\n`],
  'logs/large.log.gz': [41, gzipSync(`early\n${'x'.repeat(12 * MB)}\nlate\n`, { level: 1 })],
  'logs/notes.txt': [1],
  'crash-reports/crash-2026-12-21_10.00.00-server.txt': [10],
  'crash-reports/only-here.log': [50],
  'hs_err_pid12.log': [5],
  'server.properties': [1, 'rcon.password=secret'],
  'logs-of-others/other.log': [1],
};

beforeAll(async () => {
  host = await setUpHost();
  ({ folder, page } = host);
  // Dynamic imports load these modules only after setUpHost has finished; static ones would load
  // them before it.
  const { upsertServerInList } = await import('../list');
  const { registerServerLogsHandlers } = await import('.');
  registerServerLogsHandlers();
  // A file without content gets its own path as text, so a read test can tell from the answer
  // which file was opened.
  for (const [name, [age, content = name]] of Object.entries(FILES)) {
    const path = join(folder, 'server', name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, content);
    // utimes takes seconds, so an age of 90 minutes becomes a time 5,400 seconds ago.
    const time = Date.now() / 1000 - age * 60;
    await utimes(path, time, time);
  }
  // This folder and the link to a missing target below have names like logs, but the list must
  // leave both out.
  await mkdir(join(folder, 'server', 'logs', 'folder.log'));
  await symlink(join(folder, 'gone'), join(folder, 'server', 'logs', 'gone.log'));
  await upsertServerInList({ id: 'full', name: 'full', serverPath: join(folder, 'server') });
  await upsertServerInList({ id: 'new', name: 'new', serverPath: join(folder, 'new') });
});
afterAll(() => host.leave());

interface Listed {
  readonly files: readonly {
    readonly name: string;
    readonly category: string;
    readonly isCompressed: boolean;
  }[];
}

it('lists the logs and crash reports, the current log first', async () => {
  const { files } = (await page.ask('list-server-log-files', 'full')) as Listed;
  // latest.log is the oldest at 90 minutes and still comes first; the others follow from 5 to 50
  // minutes, with logs and crash reports mixed. notes.txt is missing although it is only one
  // minute old.
  expect(files.map(({ name, category }) => `${name} ${category}`)).toEqual([
    'latest.log log',
    'hs_err_pid12.log crash-report',
    'crash-2026-12-21_10.00.00-server.txt crash-report',
    '2026-12-21-1.log.gz log',
    '2026-12-20-1.log.gz log',
    'large.log log',
    'large.log.gz log',
    'only-here.log crash-report',
  ]);
  // The size counts line breaks as stored: 3 + 1 + 3 + 2 + 5 = 14 bytes.
  expect(files[0]).toMatchObject({ isCurrent: true, isCompressed: false, sizeBytes: 14 });
  expect(files[3]).toMatchObject({ isCurrent: false, isCompressed: true });
});

// A known server without a folder is a success with no files, while an empty or unknown id is an
// error. The answer holds an empty files array in each case.
it.each([
  ['new', { success: true, files: [] }],
  ['', { success: false, error: 'Server ID is required', files: [] }],
  ['nobody', { success: false, error: 'Server path not found', files: [] }],
])('returns an empty list for the server "%s"', async (id, answer) => {
  expect(await page.ask('list-server-log-files', id)).toEqual(answer);
});

// The name can outweigh the category: a crash report is found although "log" is asked for. The
// first gzip file has a Latin-1 line and a UTF-8 line, so a single decoding for the whole file
// would spoil one of them. "logs-of-others" begins with the name of the log folder, so comparing
// paths by their first characters alone would let it pass.
it.each([
  ['latest.log', 'log', 'one\ntwo\r\nthree'],
  ['2026-12-21-1.log.gz', undefined, 'gestern früh\nund spät\n'],
  ['crash-2026-12-21_10.00.00-server.txt', 'log', 'crash-reports/crash-2026-12-21_10.00.00-server.txt'],
  ['only-here.log', 'log', 'crash-reports/only-here.log'],
  ['hs_err_pid12.log', 'crash-report', 'hs_err_pid12.log'],
  ['2026-12-20-1.log.gz', 'log', 'unexpected end of file'],
  ['nothing.log', 'log', 'File not found'],
  ['folder.log', 'log', 'File not found'],
  ['', 'log', 'Server ID and file name are required'],
  ['../server.properties', 'log', 'Invalid log file path'],
  ['..\\server.properties', 'log', 'Invalid log file path'],
  ['../logs-of-others/other.log', 'log', 'Invalid log file path'],
  ['..', 'crash-report', 'Invalid crash report file path'],
  ['crash-/../../server.properties', 'log', 'Invalid crash report file path'],
  ['hs_err_/../server.properties', 'log', 'Invalid fatal error file path'],
])('reads "%s" as %s', async (name, category, expected) => {
  const answer = await page.ask('read-server-log-file', 'full', name, category);
  const { success, content, error } = answer as { success: boolean; content?: string; error?: string };
  expect(success ? content : error).toBe(expected);
});

// The files hold "early", 12 MB of "x" and "late". The last 10 MB start inside the long line, so
// two lines remain and "early" is gone.
it.each(['large.log', 'large.log.gz'])('reads only the end of %s', async (name) => {
  const answer = await page.ask('read-server-log-file', 'full', name, 'log');
  const { content, ...rest } = answer as { content: string };
  expect(rest).toEqual({ success: true, truncated: true, lineCount: 2 });
  expect(content).toHaveLength(10 * MB);
  expect(content.endsWith('x\nlate\n')).toBe(true);
});

// lineCount stays at the three lines of the file even if only two are returned, and asking for
// nine is not an error. The mixed line breaks must survive the cut.
it.each([
  [2, 'two\r\nthree'],
  [3, 'one\ntwo\r\nthree'],
  [9, 'one\ntwo\r\nthree'],
])('returns only the last %i lines', async (wanted, content) => {
  expect(await page.ask('read-server-log-file', 'full', 'latest.log', 'log', wanted)).toEqual({
    success: true,
    truncated: false,
    lineCount: 3,
    content,
  });
});
