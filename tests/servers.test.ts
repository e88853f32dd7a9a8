import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { isAlive } from '#node/processes';
import type { StoredServer } from '#shared/types/server-record';
import { type InstalledGame, installGame } from '../sandbox/game';
import { TestUser } from './application';

let user: TestUser;
beforeEach(() => {
  user = new TestUser();
});
afterEach(() => user.leave());

const folderOf = (id: string) => join(user.home, 'servers', id);
const isSaved = (id: string) => existsSync(join(folderOf(id), 'world', 'level.dat'));
const log = (id: string) => readFileSync(join(folderOf(id), 'logs', 'latest.log'), 'utf8');
const list = () => join(user.userData, 'servers.json');
const record = (id: string) =>
  (JSON.parse(readFileSync(list(), 'utf8')) as StoredServer[]).find((server) => server.id === id);

async function writeServers(
  servers: Readonly<Record<string, Partial<StoredServer> & { readonly game?: InstalledGame }>>,
): Promise<void> {
  mkdirSync(user.userData, { recursive: true });
  const records: object[] = [];
  for (const [id, { game, ...fields }] of Object.entries(servers)) {
    await installGame(folderOf(id), game);
    records.push({ id, name: id, serverPath: folderOf(id), serverType: 'vanilla', ram: 256, ...fields });
  }
  writeFileSync(list(), JSON.stringify(records));
}

it('starts the servers that are marked for it, once, and lets them save when it ends', async () => {
  await writeServers({ marked: { startOnAppLaunch: true, game: { saveMs: 500 } }, other: {} });
  const { application, page } = await user.open();
  await application.until(() => expect(record('marked')?.lastStartedAt).toBeTruthy());
  const before = record('marked');
  await page.reload();
  const list = await page.evaluate(() => {
    const answer = new Promise((resolve) => window.hostBridge.ipc.on('server-list-updated', resolve));
    window.hostBridge.ipc.send('GLOBAL_LISTENERS_READY'); // as every page does that has loaded
    return answer;
  });
  expect(list).toMatchObject([{ id: 'marked', pid: before?.pid }, { id: 'other' }]);
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  expect(record('marked')).toMatchObject({ lastStartedAt: before?.lastStartedAt });
  expect(record('marked')).not.toHaveProperty('pid');
  expect(isSaved('marked')).toBe(true);
  expect(log('marked').match(/Starting minecraft server/g)).toHaveLength(1);
});

it('ends what a killed application has left running, and nothing else', async () => {
  const bystander = spawn('sleep', ['600']);
  await writeServers({
    left: { startOnAppLaunch: true, game: { saveMs: 500 } },
    stale: { pid: bystander.pid, lastActive: Date.now() },
  });
  const first = user.start();
  await first.until(() => expect(record('left')?.lastStartedAt).toBeTruthy());
  const pid = Number(record('left')?.pid);
  await first.kill();
  expect(isAlive(pid)).toBe(true);

  const second = user.start();
  await second.until(() => expect(record('left')?.pid ?? pid).not.toBe(pid));
  expect(isAlive(pid)).toBe(false);
  expect(isSaved('left')).toBe(true);
  expect(record('stale')).not.toHaveProperty('pid');
  expect(bystander.exitCode ?? bystander.signalCode).toBeNull();
  bystander.kill();
  second.process.kill('SIGTERM');
  await second.exited;
});

it('ends a server that is just starting', async () => {
  await writeServers({ slow: { startOnAppLaunch: true, game: { startMs: 1000 } } });
  const application = user.start();
  await application.until(() => expect(log('slow')).toContain('Preparing level'));
  application.process.kill('SIGTERM');
  expect(await application.exited).toBe(0);
  expect(isSaved('slow')).toBe(true);
});
