/*
 * Tests the removal of servers through the two request channels, by id and by folder path. Before
 * each test, the setup creates servers `a` and `b` with a folder and a backup folder each. The
 * tests then compare the answer, the stored list, the folders on disk and the recorded requests to
 * stop a game or its service. Many cases check what must survive: folders of others, the home
 * folder and drives that are not connected.
 */
import { existsSync, readdirSync } from 'node:fs';
import { symlink } from 'node:fs/promises';
import { sep } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderIsOwn } from './folders';
import { ask, makeFiles, server, setUpChannels } from './testing/setup';

type Setup = Awaited<ReturnType<typeof setUpChannels>>;
let setup: Setup;
let place: Setup['place'];
let timePassing: NodeJS.Timeout;

beforeEach(async () => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Only these two functions are faked, so the interval below runs in real time. It advances the
  // faked clock by 300 ms every 10 ms, which ends a pause of 1500 ms after five ticks, or about 50
  // ms.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  // Shortens the pauses, but leaves the disk some time before a limit.
  timePassing = setInterval(() => vi.advanceTimersByTime(300), 10);
  setup = await setUpChannels();
  place = setup.place;
  await setup.addServer('a');
  await setup.addServer('b');
});
afterEach(() => {
  // The interval must end first, because it advances faked timers that no longer exist after the
  // next line.
  clearInterval(timePassing);
  vi.useRealTimers();
});

/**
 * Sorted, because the order of directory entries is not guaranteed.
 */
const left = () => readdirSync(place('servers')).sort();
const listed = async () => (await setup.stored()).map(({ id }) => id);
const remove = (id: string) => ask('REMOVE_SERVER', id);
const deletePath = (path: unknown) => ask('delete-server-by-path', path);

it('removes a server with its folder and its backups', async () => {
  expect(await remove('a')).toEqual({ success: true });
  expect(await listed()).toEqual(['b']);
  expect(left()).toEqual(['b', 'b-backups']);
  expect(await remove('a')).toEqual({
    success: false,
    error: 'Server with ID a not found.',
    failure: { code: 'serverNotFound', values: { serverId: 'a' } },
  });
});

it.each([
  ['stop', ['stop a'], true],
  ['end of its service', ['stop a', 'stop a', 'end the service of a'], true],
  ['nothing', ['stop a', 'stop a', 'end the service of a'], false],
] as const)('deletes nothing under a running game: %s ends it', async (by, asked, success) => {
  // Sets what ends the game. Two stops are tried before the service is ended, so the list of
  // requests shows how far the removal had to go. If nothing helps, the server and its world stay.
  setup.running.set('a', by);
  expect(await remove('a')).toMatchObject({ success });
  expect(setup.asked).toEqual(asked);
  expect(await listed()).toEqual(success ? ['b'] : ['a', 'b']);
  expect(existsSync(place('servers', 'a', 'world', 'level.dat'))).toBe(!success);
});

// The fields are functions because this table is built before `beforeEach` has set `place`.
it.each<[string, () => Partial<StoredServer>]>([
  ['the folder of another server', () => ({ serverPath: place('servers', 'b') })],
  ['a folder that holds other servers', () => ({ serverPath: place('servers') })],
  ['the home folder, by another name', () => ({ serverPath: place('me') })],
  ['a relative path', () => ({ serverPath: 'servers' })],
  ['backups among those of others', () => ({ backupPath: place('servers', 'b-backups') })],
])('does not delete %s, and reports that', async (_case, fields) => {
  // The link gives the home folder a second name, so a comparison of plain path texts would not
  // recognise it.
  await symlink(place('home'), place('me'));
  await setup.list.upsert(server('c', fields()));
  const before = left();
  const { serverPath, backupPath } = fields();
  const answer = await remove('c');
  // The relative path is the one case that is not reported as left.
  const isThere = serverPath !== 'servers';
  expect(answer).toEqual(
    isThere ? { success: true, leftFolders: [serverPath ?? backupPath] } : { success: true },
  );
  // The server leaves the list even though its folder is kept.
  expect(await listed()).toEqual(['a', 'b']);
  expect(left()).toEqual(before);
  expect(existsSync(setup.userData)).toBe(true);
});

it('refuses to delete the root folder of a disk', async () => {
  await setup.list.change(() => [server('c', { serverPath: sep })]);
  // Asks the check directly instead of removing the server, so the test never attempts to delete a
  // root folder.
  await expect(checkFolderIsOwn(sep, setup.list, 'c')).rejects.toThrow('not the folder of this server alone');
});

it('removes a server by any spelling of its folder, and keeps the backups', async () => {
  setup.running.set('a', 'stop');
  // The trailing separator makes the path differ from the stored one, yet the same server must be
  // found.
  expect(await deletePath(`${place('servers', 'a')}${sep}`)).toEqual({ success: true });
  expect(setup.asked).toEqual(['stop a', 'end the service of a']);
  expect(await listed()).toEqual(['b']);
  expect(left()).toEqual(['a-backups', 'b', 'b-backups']);
});

it('names the folders that stay on a disconnected drive', async () => {
  const [serverPath, backupPath] = [place('drive', 'games', 'c'), place('drive', 'backups', 'c')];
  const earlier = place('other drive', 'backups', 'c');
  await setup.list.upsert(server('c', { serverPath, backupPath, leftBackupPaths: [earlier] }));
  // Folders that cannot be reached count as left, not as deleted: first the server folder, then
  // the current backups, then the earlier ones.
  expect(await remove('c')).toEqual({ success: true, leftFolders: [serverPath, backupPath, earlier] });
  expect(await listed()).toEqual(['a', 'b']);
});

it('deletes the folder of an unfinished server', async () => {
  await makeFiles(place('servers', 'unfinished', 'server.jar'));
  expect(await deletePath(place('servers', 'unfinished'))).toEqual({ success: true });
  // No server is listed for this folder, so only the service is ended and no stop is requested.
  expect(setup.asked).toEqual(['end the service of unfinished']);
  expect(left()).toEqual(['a', 'a-backups', 'b', 'b-backups']);
  // A folder that does not exist is a success, since nothing is left to delete.
  expect(await deletePath(place('missing'))).toEqual({ success: true });
});

it.each<[string, () => unknown]>([
  ['no path', () => undefined],
  ['a relative path', () => 'servers'],
  ['the home folder', () => place('home')],
  ['a folder around the home folder', () => place()],
  ['the folder of all settings', () => setup.userData],
  ['the folder of several servers', () => place('servers')],
  ['a folder within a server', () => place('servers', 'a', 'world')],
  ['the backups of a server', () => place('servers', 'a-backups')],
])('refuses to delete %s', async (_case, path) => {
  expect(await deletePath(path())).toMatchObject({ success: false });
  expect(existsSync(place('servers', 'a', 'world', 'level.dat'))).toBe(true);
  expect(await listed()).toEqual(['a', 'b']);
  // The refusal must come before a game or service is stopped, so a rejected path has no side
  // effects.
  expect(setup.asked).toEqual([]);
});
