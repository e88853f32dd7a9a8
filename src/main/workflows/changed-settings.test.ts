/*
 * Starts a real server twice on the same world folder, first with a readable level.dat and then
 * with a damaged one, and looks at the file on disk after each start.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { gunzipSync, gzipSync } from 'node:zlib';
import nbt from 'prismarine-nbt';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { javaLevel, putFiles } from '../../../sandbox/worlds';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
});
afterAll(() => setup.leave());

it('writes changed settings to a world before the game opens it, and leaves a damaged world unchanged', async () => {
  const { startExistingServer, stopExistingServer } = setup.runtime;
  const folder = await setup.addServer('settled');
  const level = join(folder, 'world', 'level.dat');
  putFiles(folder, { 'world/level.dat': gzipSync(javaLevel({ gameType: 1 })) });
  // Appended, so the other properties stay; the leading line break keeps this entry apart from an
  // unfinished last line.
  writeFileSync(join(folder, 'server.properties'), '\ndifficulty=hard', { flag: 'a' });
  expect(await startExistingServer('settled')).toEqual({ success: true });
  const { Data } = nbt.simplify(nbt.parseUncompressed(gunzipSync(readFileSync(level)), 'big'));
  // The one line difficulty=hard has to arrive in two forms, as the number 3 and as the text,
  // while GameType keeps the 1 written above.
  expect(Data).toMatchObject({ GameType: 1, Difficulty: 3, difficulty: 'hard' });
  await stopExistingServer('settled', { waitForFullState: true });

  // This is not gzip data, so the level cannot be read. The start must still succeed, with a
  // warning.
  writeFileSync(level, 'nothing of the game');
  expect(await startExistingServer('settled')).toMatchObject({
    success: true,
    warnings: [{ code: 'worldSettingsNotTaken', values: { server: 'settled', world: 'world' } }],
  });
  expect(readFileSync(level, 'utf8')).toBe('nothing of the game');
});
