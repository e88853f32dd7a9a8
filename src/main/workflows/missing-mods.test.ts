import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { connectivity } from '../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { stageServers } from '../services/servers/running/testing/stage';

vi.setConfig({ testTimeout: 120_000 });

const [catalogue, probes] = [modrinth(), connectivity()];
let stage: Awaited<ReturnType<typeof stageServers>>;
beforeAll(async () => {
  stage = await stageServers(catalogue, probes);
});
afterAll(() => stage.leave());

it('loads a world only when all required mods are installed', async () => {
  const row = { type: 'mod', source: 'modrinth', id: 'Lantern1', name: 'Lantern Lights' };
  const required_mods = [{ ...row, versionId: 'LanternB', fileName: 'lantern.jar' }];
  const folder = await stage.addServer('modded', { required_mods });
  const { startExistingServer } = stage.runtime;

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
  await stage.addServer('plug', { serverType: 'paper', selectedPlugins });
  catalogue.behave({ refuse: 503 });
  expect(await stage.runtime.startExistingServer('plug')).toEqual({
    success: true,
    warnings: [{ code: 'pluginsMissing', values: { server: 'plug', plugins: 'Worlds' } }],
  });
});
