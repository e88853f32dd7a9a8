import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import type { BackupInfo } from '#shared/types/control/backups';
import { stageServers } from '../running/testing/stage';

vi.setConfig({ testTimeout: 120_000 });

const HOUR = 3_600_000;
let stage: Awaited<ReturnType<typeof stageServers>>;
let backups: typeof import('.');
beforeAll(async () => {
  stage = await stageServers();
  backups = await import('.');
  backups.registerBackupHandlers();
  backups.followBackupSchedules();
});
afterAll(() => stage.leave());

const ask = (channel: string, ...args: readonly unknown[]) => stage.page.ask(channel, ...args);
const told = (id: string) =>
  stage.page
    .heard<{ serverId: string; backups: readonly BackupInfo[] }>('backups-updated')
    .findLast(({ serverId }) => serverId === id)?.backups;
const put = (folder: string, name: string, text: string) => {
  mkdirSync(join(folder, 'world'), { recursive: true });
  writeFileSync(join(folder, 'world', name), text);
};

it('does not take a folder that cannot be read for an empty one', async () => {
  const folder = await stage.addServer('unplugged');
  writeFileSync(join(folder, 'backups'), 'no folder');
  expect(await ask('subscribe-backups', 'unplugged')).toMatchObject({ success: false });
  expect(told('unplugged')).toBeUndefined();
});

it('backs up, lists, restores and deletes around a running server', async () => {
  const folder = await stage.addServer('played', { maxBackupsToKeep: 20 });
  put(folder, 'house.txt', 'built');
  mkdirSync(join(folder, 'backups'));
  writeFileSync(join(folder, 'backups', 'temp-backup-1-manual.zip'), 'cut off');
  await ask('subscribe-backups', 'played');
  expect([told('played'), readdirSync(join(folder, 'backups'))]).toEqual([[], []]);
  await stage.runtime.startExistingServer('played');

  const answers = await Promise.all([ask('create-backup', 'played'), ask('create-backup', 'played')]);
  const [made, second] = answers
    .map((answer) => JSON.parse(String(answer)))
    .sort((a) => (a.skipped ? 1 : -1));
  expect(made).toEqual({ path: expect.stringMatching(/-manual\.zip$/), size: expect.any(String) });
  expect(second).toEqual({ skipped: true, reason: 'Backup already running for server played' });
  await stage.page.until(() => told('played')?.length === 1);
  expect(await ask('list-backups', 'played')).toEqual(told('played'));

  put(folder, 'house.txt', 'burnt down');
  const elsewhere = join(stage.folder, 'other.zip');
  writeFileSync(elsewhere, '');
  expect(await ask('restore-backup', elsewhere, 'played')).toMatch(
    /^refused: Backup restoration failed: .* \(ID: /,
  );
  expect(stage.page.statuses('played').at(-1)).toBe('online');
  expect(await ask('restore-backup', made.path, 'played')).toEqual({
    success: true,
    message: 'Backup restored successfully.',
  });
  expect(readFileSync(join(folder, 'world', 'house.txt'), 'utf8')).toBe('built');
  await stage.page.until(() => stage.page.statuses('played').join().endsWith('offline,starting,online'));

  expect(await ask('delete-backup', made.path, 'played')).toMatch(
    /^Successfully deleted backup \([\d.]+ K?B\)$/,
  );
  await stage.page.until(() => told('played')?.length === 0);
  expect(await ask('delete-backup', made.path, 'played')).toMatch(
    /^refused: Failed to delete backup: ENOENT/,
  );
});

it('nobody moves or removes a folder that is being backed up, and its server can stop meanwhile', async () => {
  const folder = await stage.addServer('large');
  for (let part = 0; part < 40; part++)
    put(folder, `${part}.dat`, Math.random().toString(36).repeat(100_000));
  await stage.runtime.startExistingServer('large');
  const backup = ask('create-backup', 'large');
  await vi.waitFor(() => expect(stage.list.isBackupUnderWay('large')).toBe(true));
  expect(await stage.list.removeServerByIdMain('large')).toMatchObject({
    success: false,
    error: 'large is being backed up. Wait until that is finished.',
  });
  await stage.runtime.stopExistingServer('large', { waitForFullState: true });
  expect(JSON.parse(String(await backup))).toHaveProperty('path');
});

it('says why nothing else happens to a server that is being restored', async () => {
  put(await stage.addServer('restored'), 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', 'restored')));
  const restoring = ask('restore-backup', path, 'restored');
  await vi.waitFor(() => expect(stage.list.isServerFolderHeld('restored')).toBe(true), { interval: 1 });
  const [backup, start] = await Promise.all([
    ask('create-backup', 'restored'),
    stage.runtime.startExistingServer('restored'),
  ]);
  const failure = { code: 'serverBeingRestored' };
  expect(JSON.parse(String(backup))).toMatchObject({ skipped: true, failure });
  expect(start).toMatchObject({ success: false, failure });
  expect(await restoring).toMatchObject({ success: true });
});

it('cancels a restore, and the server keeps its content', async () => {
  const folder = await stage.addServer('regretted');
  put(folder, 'house.txt', 'built');
  const { path } = JSON.parse(String(await ask('create-backup', 'regretted')));
  put(folder, 'house.txt', 'extended');
  const restoring = ask('restore-backup', path, 'regretted');
  expect(await ask('cancel-restore', 'regretted')).toEqual({ success: true });
  expect(await restoring).toMatch(/^refused: The server is as it was/);
  expect(readFileSync(join(folder, 'world', 'house.txt'), 'utf8')).toBe('extended');
  expect(await ask('restore-backup', path, 'regretted')).toMatchObject({ success: true });
});

it('tells until when the backups of a crashed server wait', async () => {
  await stage.addServer('crashed', { autoBackupEnabled: true });
  const record = async () => {
    const found = await stage.list.getServerRecord('crashed');
    if (!found) throw new Error('The server is not on the list');
    return found;
  };
  const end = new AbortController();
  const run = async (reason: 'crash' | 'by hand') =>
    backups.keepBackingUp({ serverId: 'crashed', record: await record(), reason, signal: end.signal });
  const waiting = run('crash');
  await vi.waitFor(async () => {
    const until = Date.parse((await record()).autoBackupWaitsUntil ?? '');
    expect(until - Date.now()).toBeGreaterThan(9 * 60_000);
  });
  await run('by hand');
  await vi.waitFor(async () => expect((await record()).autoBackupWaitsUntil).toBeNull());
  end.abort();
  await waiting;
});

it('makes up for a missed backup when the server starts, once', async () => {
  const before = new Date(Date.now() - 100 * HOUR).toISOString();
  const schedule = { autoBackupEnabled: true, backupFrequency: 'hourly', nextAutoBackup: before } as const;
  const folder = await stage.addServer('missed', { ...schedule, maxBackupsToKeep: 2 });
  const next = async () => Date.parse((await stage.list.getServerRecord('missed'))?.nextAutoBackup ?? '');
  const made = () => (existsSync(join(folder, 'backups')) ? readdirSync(join(folder, 'backups')) : []);
  expect(made()).toEqual([]);

  for (let start = 0; start < 2; start++) {
    await stage.runtime.startExistingServer('missed');
    await vi.waitFor(async () => expect(await next()).toBeGreaterThan(Date.now()), 20_000);
    await stage.runtime.stopExistingServer('missed', { waitForFullState: true });
  }
  expect(made()).toEqual([expect.stringMatching(/-automatic\.zip$/)]);

  const off = { serverId: 'missed', updates: { autoBackupEnabled: false } };
  expect(await ask('auto-backups-update', off)).toEqual({ success: true, next: null });
});

it('plans the first backup of a server that comes onto the list', async () => {
  await stage.addServer('new', { autoBackupEnabled: true, backupFrequency: 'every6hours' });
  await vi.waitFor(async () => {
    const { nextAutoBackup } = (await stage.list.getServerRecord('new')) ?? {};
    expect(Date.parse(nextAutoBackup ?? '') - Date.now()).toBeGreaterThan(5.9 * HOUR);
  });
});
