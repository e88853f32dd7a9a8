/*
 * Runs the service with a sandbox game and feeds it Floodgate login lines through the console. One
 * login comes before the plugin jars exist and three after, and the test then compares the whole
 * usercache file with the expected rows.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { installGame } from '../../../sandbox/game';
import { TestService } from '../testing/service';

test('adds Bedrock players to the usercache of a Java server only if it has Geyser and Floodgate', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'usercache-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 }));
  await installGame(folder);
  const path = join(folder, 'usercache.json');
  const steve = { name: 'Steve', uuid: 'aaaaaaaa-0000-4000-8000-000000000001' };
  const madeUp = { name: '.Al', uuid: '3cfee21c-6869-57b9-a8dc-836984516da0' };
  const service = await TestService.startForTest(folder);
  await service.post('/start', { ramMB: 300 });
  const watch = await service.watch();
  await watch.until(/Done \(/);
  await writeFile(path, JSON.stringify([steve, madeUp]));
  // Hex keeps the spaces and the final line break of the log line inside one word of the command.
  const login = async (name: string, uuid: string) => {
    const line = `[floodgate] Floodgate player logged in as ${name} joined (UUID: ${uuid})\n`;
    await service.post('/command', { command: `write ${Buffer.from(line).toString('hex')}` });
  };
  const uuid = '00000000-0000-0000-0009-01f3a2b4c5d6';
  // This login precedes the jars, so .Bo must be absent from the final file.
  await login('.Bo', '00000000-0000-0000-0009-000000000001');
  await watch.until(/\.Bo joined/);
  await service.get('/players/online'); // by now, the service has looked for the plugins
  await mkdir(join(folder, 'plugins'), { recursive: true });
  for (const jar of ['Geyser', 'Floodgate']) {
    await writeFile(join(folder, 'plugins', `${jar}-Spigot.jar`), '');
  }
  // The three logins share one id: .Al must replace .Former, drop the madeUp row of the same name,
  // and appear once despite the repetition.
  for (const name of ['.Former', '.Al', '.Al']) await login(name, uuid);
  const expiresOn = expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d \+0000$/);
  // The file may change after the command is answered, hence the polling.
  await vi.waitFor(async () => {
    expect(JSON.parse(await readFile(path, 'utf8'))).toEqual([steve, { name: '.Al', uuid, expiresOn }]);
  }, 10_000);
});
