import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openWorldIn } from '#node/open-worlds';
import { stubTemporaryFolder } from '#node/testing/machine';
import { stageServers } from './testing/stage';

vi.setConfig({ testTimeout: 60_000 });

let stage: Awaited<ReturnType<typeof stageServers>>;
beforeAll(async () => {
  stage = await stageServers();
});
afterAll(async () => {
  await stage.leave();
  vi.unstubAllEnvs();
});

it.runIf(process.platform === 'linux')(
  'does not touch a server that the user started in a terminal, and says so',
  async () => {
    const folder = await stage.addServer('byhand');
    const { askService, spawnMcServerForDir } = stage.services;
    const service = await spawnMcServerForDir(folder, 'java');
    const backupsRoot = join(stage.folder, 'backups');
    const { backup } = await askService(service, 'POST /backups', { body: { backupsRoot } });
    mkdirSync(join(stage.folder, 'elsewhere'));
    stubTemporaryFolder(join(stage.folder, 'temporary')); // the real temporary folder is no allowed place for servers
    writeFileSync(join(folder, 'eula.txt'), 'eula=true');
    const game = spawn('java', ['-jar', 'server.jar', 'nogui'], { cwd: folder, detached: true });
    const ended = once(game, 'exit');
    try {
      await expect.poll(() => openWorldIn(folder), { timeout: 20_000 }).toBe('world');
      writeFileSync(join(folder, 'world', 'mine'), '');
      const refused = /has the world world open/;
      const { page } = stage;
      expect(await page.ask('REMOVE_SERVER', 'byhand')).toMatchObject({
        error: expect.stringMatching(refused),
      });
      expect(await page.ask('copy-server', { serverId: 'byhand' })).toMatch(refused);
      const newPath = join(stage.folder, 'elsewhere');
      expect(await page.ask('update-server-path', { serverId: 'byhand', newPath })).toMatch(refused);
      expect(await stage.runtime.startExistingServer('byhand')).toMatchObject({
        failure: { code: 'worldPlayedElsewhere' },
      });
      const body = { backupPath: backup.path, backupsRoot };
      await expect(askService(service, 'POST /backups/restore', { body })).rejects.toThrow(refused);
      expect(existsSync(join(folder, 'world', 'mine'))).toBe(true);
    } finally {
      game.kill();
      await ended;
    }
    expect(await stage.page.ask('REMOVE_SERVER', 'byhand')).toEqual({ success: true });
  },
);
