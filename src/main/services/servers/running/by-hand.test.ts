/*
 * Starts a game directly with Java, outside the application, and checks that the application
 * leaves its folder alone. While the world is open, removing, copying, moving, starting and
 * restoring must each be refused. Once the game has exited, removing the same server must succeed,
 * which shows that the open world was the reason.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { openWorldIn } from '#node/open-worlds';
import { stubTemporaryFolder } from '#node/testing/machine';
import { setUpServers } from './testing/setup';

vi.setConfig({ testTimeout: 60_000 });

let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
});
afterAll(async () => {
  await setup.leave();
  vi.unstubAllEnvs();
});

it.runIf(process.platform === 'linux')(
  'does not touch a server that the user started in a terminal, and says so',
  async () => {
    const folder = await setup.addServer('byhand');
    const { askService, spawnMcServerForDir } = setup.services;
    const service = await spawnMcServerForDir(folder, 'java');
    const backupsRoot = join(setup.folder, 'backups');
    // Taken before the game starts, so that the restore below has a real backup to refuse.
    const { backup } = await askService(service, 'POST /backups', { body: { backupsRoot } });
    mkdirSync(join(setup.folder, 'elsewhere'));
    stubTemporaryFolder(join(setup.folder, 'temporary')); // the real temporary folder is no allowed place for servers
    writeFileSync(join(folder, 'eula.txt'), 'eula=true');
    const game = spawn('java', ['-jar', 'server.jar', 'nogui'], { cwd: folder, detached: true });
    // Listening begins right after the spawn, so even an early exit is not missed.
    const ended = once(game, 'exit');
    try {
      // The refusals depend on an open world, and Java needs a while to get there.
      await expect.poll(() => openWorldIn(folder), { timeout: 20_000 }).toBe('world');
      // This file is newer than the backup, so a restore that replaced the world would lose it.
      writeFileSync(join(folder, 'world', 'mine'), '');
      const refused = /has the world world open/;
      const { page } = setup;
      expect(await page.ask('REMOVE_SERVER', 'byhand')).toMatchObject({
        error: expect.stringMatching(refused),
      });
      expect(await page.ask('copy-server', { serverId: 'byhand' })).toMatch(refused);
      const newPath = join(setup.folder, 'elsewhere');
      expect(await page.ask('update-server-path', { serverId: 'byhand', newPath })).toMatch(refused);
      expect(await setup.runtime.startExistingServer('byhand')).toMatchObject({
        failure: { code: 'worldPlayedElsewhere' },
      });
      const body = { backupPath: backup.path, backupsRoot };
      await expect(askService(service, 'POST /backups/restore', { body })).rejects.toThrow(refused);
      expect(existsSync(join(folder, 'world', 'mine'))).toBe(true);
    } finally {
      game.kill();
      // The removal below may only run when the process has really exited, not just been
      // signalled.
      await ended;
    }
    expect(await setup.page.ask('REMOVE_SERVER', 'byhand')).toEqual({ success: true });
  },
);
