import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { setUpServers } from '../services/servers/running/testing/setup';

vi.setConfig({ testTimeout: 120_000 });

const [catalogue, probes] = [modrinth(), connectivity()];
let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers(catalogue, probes);
});
afterAll(() => setup.leave());

it('loads a world only when all required mods are installed', async () => {
  const row = { type: 'mod', source: 'modrinth', id: 'Lantern1', name: 'Lantern Lights' };
  const required_mods = [{ ...row, versionId: 'LanternB', fileName: 'lantern.jar' }];
  const folder = await setup.addServer('modded', { required_mods });
  const { startExistingServer } = setup.runtime;

  for (const status of [503, 404]) {
    catalogue.behave({ refuse: status });
    expect(await startExistingServer('modded')).toMatchObject({
      success: false,
      failure: { code: 'requiredModsMissing', values: { server: 'modded', mods: 'Lantern Lights' } },
    });
    expect(existsSync(join(folder, 'world'))).toBe(false);
  }

  catalogue.behave();
  expect(await startExistingServer('modded')).toEqual({ success: true });
  expect(existsSync(join(folder, 'mods/lantern.jar'))).toBe(true);
});

it('starts a server without a missing plugin, and names the plugin', async () => {
  const row = { pluginSource: 'modrinth', projectId: 'Lantern1', slug: 'worlds', name: 'Worlds' } as const;
  const selectedPlugins = [{ ...row, versionId: 'LanternB', fileName: 'worlds.jar' }];
  await setup.addServer('plug', { serverType: 'paper', selectedPlugins });
  catalogue.behave({ refuse: 503 });
  expect(await setup.runtime.startExistingServer('plug')).toEqual({
    success: true,
    warnings: [{ code: 'pluginsMissing', values: { server: 'plug', plugins: 'Worlds' } }],
  });
});
