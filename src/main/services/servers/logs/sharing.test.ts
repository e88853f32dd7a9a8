/*
 * Tests the sharing of server and application logs from the window's request to what a simulated
 * report service receives. The service keeps the reports, and the tests compare the newest one
 * with the expected names, texts and metadata. Servers, files and console lines are set up once
 * and shared, so some tests depend on what earlier ones left behind. The behaviour of the service
 * is set anew before each test, so a refusal does not reach the next one.
 */
import { mkdirSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { logReports } from '../../../../../sandbox/stand-ins/log-reports';
import { putFiles } from '../../../../../sandbox/worlds';
import { setUpHost } from '../../../testing/host';
import type { WatchingWindow } from '../running/testing/window';

const service = logReports();
let host: Awaited<ReturnType<typeof setUpHost>>;
let folder: string;
let page: WatchingWindow;

beforeAll(async () => {
  host = await setUpHost(service);
  ({ folder, page } = host);
  const { upsertServerInList } = await import('../list');
  const { registerServerLogsHandlers } = await import('.');
  registerServerLogsHandlers();
  // The empty file can be found and read but has nothing to share, which is a different error from
  // a missing file.
  const files = { 'logs/latest.log': 'Steve[/203.0.113.9:51234] logged in\n', 'logs/empty.log': '' };
  const serverPath = putFiles(join(folder, 'cove'), files);
  await upsertServerInList({ id: 'cove', name: 'Cove', serverPath, serverType: 'paper' });
  const fullPath = putFiles(join(folder, 'full'), { 'logs/latest.log': 'Done\n' });
  await upsertServerInList({ id: 'full', name: 'Full', serverPath: fullPath });
  // The folder exists but has no logs, so this server can only offer its console.
  mkdirSync(join(folder, 'new'));
  await upsertServerInList({ id: 'new', name: 'New', serverPath: join(folder, 'new') });
});
afterAll(() => host.leave());
beforeEach(() => service.behave());

const share = (...args: readonly unknown[]) => page.ask('share-server-log', ...args);
/**
 * A map keeps the order of insertion, so the last value is the newest report.
 */
const latest = () => [...service.reports.values()].at(-1);

it('uploads a server log without IP addresses', async () => {
  // The blank text and the number must be dropped without an error. The slash in the first name
  // also tests the encoding in the upload address.
  const extraLogs = { 'wizard/installation': 'token=abc', blank: ' ', odd: 7 };
  const answer = await share('cove', 'latest.log', undefined, { extraLogs, customMeta: { category: 'own' } });
  expect(answer).toEqual({ success: true, reportId: '1', viewUrl: `${service.url}/1` });
  // The category is "own" and not the default "log", because the caller's metadata is applied
  // last. There is no "console" log, since this server has no console lines.
  expect(latest()?.meta).toEqual({
    logs: ['minecraft', 'wizard/installation'],
    app_version: expect.any(String),
    os: process.platform,
    custom_meta: { server_name: 'Cove', server_type: 'paper', file_name: 'latest.log', category: 'own' },
    expires_after_days: 30,
  });
  expect(Object.fromEntries(latest()?.logs ?? [])).toEqual({
    minecraft: 'Steve[/[address]:51234] logged in\n',
    'wizard/installation': 'token=[REDACTED]',
  });
});

// The server "x" does not exist: custom content is used without looking up a server, so these rows
// reach the checks of the texts themselves.
it.each([
  ['cove', '', {}, 'Server ID and file name are required'],
  ['gone', 'latest.log', {}, 'Server not found'],
  ['cove', 'gone.log', {}, 'File not found'],
  ['cove', '../server.properties', {}, 'Invalid log file path'],
  ['cove', 'empty.log', {}, 'Failed to read log file'],
  ['x', 'x.log', { customContent: ' ' }, 'All log contents are empty'],
  [
    'x',
    'x.log',
    { customContent: 'a', extraLogs: { big: 'x'.repeat(25 * 1024 * 1024 + 1) } },
    "Log 'big' size (25.0 MB) exceeds the 25 MB limit",
  ],
])(
  'uploads nothing if the log of %s in "%s" is missing, empty or too large',
  async (id, name, options, error) => {
    // An unchanged count of requests proves that the checks come before the report is opened, so
    // no empty report stays at the service.
    const before = service.requests.length;
    expect(await share(id, name, 'log', options)).toMatchObject({ success: false, error });
    expect(service.requests.length).toBe(before);
  },
);

// The 413 is tied to the upload route, so the report is opened first and the refusal comes with
// the log itself. The other two rows name no route.
it.each([
  [{ refuse: 429 }, 'Rate limit reached. Please wait a few minutes before sharing again.'],
  [
    { refuse: 413, route: 'PUT /api/reports/:id/upload/:key' },
    'Log file exceeds maximum allowed size of 25 MB.',
  ],
  [{ refuse: 500 }, /^Upload failed: /],
])('returns the reason when the service refuses a log: %j', async (behaviour, error) => {
  service.behave(behaviour);
  expect(await share('cove', 'latest.log')).toMatchObject({
    success: false,
    error: expect.stringMatching(error),
  });
});

it('uploads the logs of the application with a server log', async () => {
  expect(await page.ask('upload-app-logs')).toMatchObject({ success: true });
  // Without options, the report has exactly the application's three logs, in display order.
  expect([...(latest()?.logs ?? [])]).toEqual([
    ['diagnostics', expect.stringMatching(/^## VezorIvarive System Diagnostics Report\n/)],
    ['application', 'No console output recorded.'],
    ['playit', '[Playit] No Playit agent log found on disk or Playit has not been started.'],
  ]);

  const tunnelLog = join(folder, 'user-data', 'playit.log');
  writeFileSync(tunnelLog, '');
  // Extends the empty file to 26 MB of zero bytes. A log of this size would be refused as a whole,
  // so the upload succeeds only if just the end is read, where the next line puts the key.
  truncateSync(tunnelLog, 26 * 1024 * 1024);
  writeFileSync(tunnelLog, 'secret_key = abc', { flag: 'a' });
  await page.ask('upload-app-logs', { serverId: 'new', includeServerLog: true });
  const { logs, meta } = latest() ?? {};
  // Text takes the place of the missing log, so the report is still sent and shows that a server
  // log was asked for.
  expect(logs?.get('minecraft')).toBe('[Server Log] No latest.log found for server New.');
  expect(logs?.get('playit')).toMatch(/secret_key=\[REDACTED\]$/);
  expect(meta?.custom_meta).toEqual({
    type: 'app-support-diagnostics',
    has_server_log: true,
    attached_server_name: 'New',
  });
});

it('uploads the console, which contains what a game did not write to its log', async () => {
  const { addLogLineToCache } = await import('../live');
  // Must come after the test above: with a console line, the server "New" would share that line
  // instead of the text about a missing log.
  addLogLineToCache('new', 'Error: Could not find or load main class');
  addLogLineToCache('full', 'killed');
  expect(await share('new', 'latest.log')).toMatchObject({ success: true });
  // Without a log file, the console takes the name of the server log.
  expect([...(latest()?.logs ?? [])]).toEqual([['minecraft', 'Error: Could not find or load main class']]);
  await page.ask('upload-app-logs', { serverId: 'full', includeServerLog: true });
  // The server's logs follow the application's three, and the console is separate because a log
  // file exists.
  expect([...(latest()?.logs ?? [])].slice(-2)).toEqual([
    ['minecraft', 'Done\n'],
    ['console', 'killed'],
  ]);
});
