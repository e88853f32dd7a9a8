/*
 * Checks that the application starts servers and ends properly when its surroundings fail: a list
 * that is unreadable at first, a terminal that goes away, and drives that never answer. Each test
 * prepares the server list on disk before opening the window, then watches the same file for
 * lastStartedAt to learn that the automatic start has happened. Only then does it send a signal,
 * and the saved world in the server folder proves that the game could finish saving.
 */
import { execFileSync } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { installGame } from '../sandbox/game';
import { TestUser } from './application';

vi.setConfig({ testTimeout: 120_000 });

it('starts servers once their list can be read, and lets them save when the terminal closes', async () => {
  const user = new TestUser();
  onTestFinished(() => user.leave());
  const serverPath = join(user.home, 'servers', 'late');
  await installGame(serverPath, { saveMs: 500 });
  const server = { id: 'late', name: 'late', serverPath, serverType: 'vanilla', ram: 256 };
  const list = join(user.userData, 'servers.json');
  // A directory takes the place of the file, reached through a link, so reading the list fails
  // although its path exists.
  mkdirSync(`${list}.away`, { recursive: true });
  symlinkSync(`${list}.away`, list); // the list cannot be read for now
  writeFileSync(`${list}.later`, JSON.stringify([{ ...server, startOnAppLaunch: true }]));

  const { application, page } = await user.open();
  await page.getByRole('heading').first().waitFor();
  // Renaming replaces the link itself in one step, so the application sees either the unreadable
  // list or the complete one, never half a file.
  renameSync(`${list}.later`, list);
  const record = () => (JSON.parse(readFileSync(list, 'utf8')) as StoredServer[])[0];
  await application.until(() => expect(record()?.lastStartedAt).toBeTruthy());

  // With the reading ends gone, anything the application prints while it shuts down can fail, and
  // it must still exit with 0.
  application.process.stdout?.destroy(); // the terminal is closed
  application.process.stderr?.destroy();
  application.process.kill('SIGHUP');
  expect(await application.exited).toBe(0);
  expect(existsSync(join(serverPath, 'world', 'level.dat'))).toBe(true);
});

it.runIf(process.platform !== 'win32')(
  'works and ends while five servers are on drives that do not respond',
  async () => {
    const user = new TestUser();
    onTestFinished(() => user.leave());
    const record = (id: string) => ({
      id,
      name: id,
      serverPath: join(user.home, 'servers', id),
      serverType: 'vanilla',
      ram: 256,
    });
    // Node runs file work on four threads by default, so five reads that block are enough to hold
    // up all other file access in a process.
    const silent = ['s1', 's2', 's3', 's4', 's5'].map(record);
    for (const { serverPath } of silent) {
      mkdirSync(serverPath, { recursive: true });
      execFileSync('mkfifo', [join(serverPath, 'server.properties')]); // reading this file never ends
    }
    const well = record('well');
    await installGame(well.serverPath, { saveMs: 500 });
    const list = join(user.userData, 'servers.json');
    mkdirSync(user.userData, { recursive: true });
    writeFileSync(list, JSON.stringify([...silent, { ...well, startOnAppLaunch: true }]));

    const { application, page } = await user.open();
    await page.getByRole('heading').first().waitFor();
    const stored = () => JSON.parse(readFileSync(list, 'utf8')) as StoredServer[];
    // The healthy server was written last, so at(-1) finds it behind the five silent ones.
    await application.until(() => expect(stored().at(-1)?.lastStartedAt).toBeTruthy());

    const asked = performance.now();
    application.process.kill('SIGTERM');
    await application.exited;
    expect(performance.now() - asked).toBeLessThan(30_000);
    expect(existsSync(join(well.serverPath, 'world', 'level.dat'))).toBe(true);
    // Five silent servers and the healthy one make six: no record may be dropped because its drive
    // did not answer.
    expect(stored()).toHaveLength(6);
  },
);
