/*
 * Asks for a full report through the page's channel, on a test host with prepared preferences,
 * servers and a failure, then checks path redaction and runtime merging on their own. The services
 * are imported inside the test, because they must load after beforeAll has set up the host.
 */
import { promises as files } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import type { SystemDiagnosticsReport } from '#shared/types/contract/app/diagnostics';
import { setUpHost } from '../../../testing/host';
import { withoutUser } from './redaction';
import { mergeRuntimes } from './runtimes';

let host: Awaited<ReturnType<typeof setUpHost>>;

beforeAll(async () => {
  host = await setUpHost();
});
afterAll(() => host.leave());

it('reports diagnostics without identifying the user', async () => {
  const { folder, page } = host;
  const { errorRingBufferService } = await import('../failures');
  const { upsertServerInList } = await import('../../servers/list');
  const { setCachedServerStatus } = await import('../../servers/live');
  const { registerDiagnosticsHandlers } = await import('.');
  // None of these folders exists, so the disk space lookup climbs from yet to there, not and the
  // home folder. That is four attempts, within its limit of five.
  const unborn = join(homedir(), 'not', 'there', 'yet');
  const preferences = { defaultServerDirectory: unborn, updateChannel: 'beta' };
  await mkdir(join(folder, 'user-data'), { recursive: true });
  await writeFile(join(folder, 'user-data', 'user-preferences.json'), JSON.stringify(preferences));
  for (const id of ['a', 'b']) {
    await mkdir(join(folder, id));
    await upsertServerInList({
      id,
      name: '',
      serverPath: join(folder, id),
      serverType: 'paper',
      paperBuild: 12,
    });
  }
  // This folder is never created, and the replaced stat never settles for it, like a drive that
  // does not respond. The report must still count the server.
  const away = join(folder, 'away');
  await upsertServerInList({ id: 'c', name: 'On a disconnected drive', serverPath: away });
  const { stat } = files;
  const slowStat = async (path: string) => (path === away ? new Promise(() => {}) : stat(path));
  Object.assign(files, { stat: slowStat });
  // Named imports of a built-in module keep the old function until the exports are synchronised,
  // so both the replacement and its removal need this call.
  syncBuiltinESMExports();
  onTestFinished(() => {
    Object.assign(files, { stat });
    syncBuiltinESMExports();
  });
  // Only the cached status makes b count as running, and its single player gives a playerCount of
  // 1.
  setCachedServerStatus({ serverId: 'b', status: 'online', onlinePlayers: ['Ana'] });
  // The message holds the home folder and a token, so that one failure tests both kinds of
  // redaction.
  errorRingBufferService.recordFailure({
    category: 'SERVER',
    code: 'X',
    correlationId: 'c',
    error: new Error(`${homedir()}/x refuses token=abc`),
  });

  registerDiagnosticsHandlers();
  const report = (await page.ask('get-system-diagnostics')) as SystemDiagnosticsReport;

  expect(report).toMatchObject({
    app: { buildChannel: 'beta', runtimeVersion: process.versions.node, shellVersion: 'Unknown' },
    storage: {
      defaultServerDirectory: join('~/not/there/yet'),
      freeBytes: expect.any(Number),
      totalBytes: expect.any(Number),
    },
    playit: { isRunning: false, tunnelCount: 0 },
    servers: {
      totalConfigured: 3,
      runningCount: 1,
      runningServers: [
        { id: 'b', name: 'Unnamed Server', engineName: 'Paper', engineVersion: 'Build #12', playerCount: 1 },
      ],
    },
    recentErrors: [{ message: '~/x refuses token=[REDACTED]' }],
  });
  // Searches the whole report, so a home path that leaks through a field not listed above also
  // fails the test.
  expect(JSON.stringify(report)).not.toContain(homedir());
});

// The name is matched in any letter case, but only as a whole path segment: Ana is replaced, while
// banana stays.
it.each([
  ['/home/ana/servers', '~/servers'],
  ['/mnt/disk/Ana/servers', '/mnt/disk/[user]/servers'],
  ['D:\\ana', 'D:\\[user]'],
  ['/opt/banana/java', '/opt/banana/java'],
])('replaces %s with %s in a report', (path, redacted) => {
  expect(withoutUser(path, 'ana', '/home/ana')).toBe(redacted);
});

it('lists a runtime once, with the details of its first source', () => {
  const cached = {
    path: '/b',
    version: '1.8.0_392',
    majorVersion: 8,
    updatedAt: '',
    isQuorlJava: true,
  } as const;
  // /a is both the default and cached, and the default wins, so isQuorlJava is false there. /b
  // keeps the cached details over the managed ones, and 21-ea still yields major version 21.
  const merged = mergeRuntimes(
    { path: '/a', version: '1.8.0_1' },
    [{ ...cached, path: '/a' }, cached],
    [
      { path: '/b', version: '8' },
      { path: '/c', version: '21-ea' },
    ],
  );
  expect(
    merged.map(({ path, majorVersion, isDefault, isQuorlJava }) => [
      path,
      majorVersion,
      isDefault,
      isQuorlJava,
    ]),
  ).toEqual([
    ['/a', 8, true, false],
    ['/b', 8, false, true],
    ['/c', 21, false, true],
  ]);
});
