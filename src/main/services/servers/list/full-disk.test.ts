/*
 * Removes and moves servers while the disk that holds the server list has no free block left.
 * `fullDisk` mounts a small disk, puts the list and the journal on it and hands out `fill`, which
 * each test calls after its files and records are in place. The tests then compare the result of
 * the operation with the stored list and the remaining folders. What differs between them is
 * whether deleting the server's files gives back room for saving the list.
 */
import { existsSync, readdirSync, statfsSync, writeFileSync } from 'node:fs';
import { mkdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { FolderJournal } from '#node/folders/journal';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { ServerRelocation } from './relocation';
import { ServerRemoval } from './removal';
import type { ServerRuntime } from './runtime';
import { ServerList } from './server-list';
import { makeServersFolder, server } from './testing/setup';

/**
 * No server is active and each step succeeds at once, so that a failure in these tests comes from
 * the disk and not from a running server.
 */
const runtime: ServerRuntime = {
  isServerActive: () => false,
  stopExistingServer: async () => ({ success: true }),
  endServiceOfFolder: async () => {},
  finishInterruptedRestore: async () => {},
  startWatchers: async () => {},
  stopWatchersAsync: async () => {},
  syncSettings: async () => {},
};

async function fullDisk() {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  const disk = join(await makeServersFolder(), 'disk');
  const mounted = smallDisk(disk, '1m');
  // The disk has to stay mounted after this function returns, so it is released at the end of the
  // test and not by `using`.
  onTestFinished(() => mounted[Symbol.dispose]());
  const userData = join(disk, 'user-data');
  const list = new ServerList(userData);
  const journal = new FolderJournal(join(userData, 'unfinished.json'));
  const removal = new ServerRemoval(list, runtime, journal);
  const relocation = new ServerRelocation(list, runtime, journal);
  // Takes up exactly the free space: 100 free blocks of 4096 bytes give a file of 409,600 bytes.
  // The space is measured before the file is written, so an earlier "filling" must be deleted
  // before a second call, or a smaller file would replace it.
  const fill = () => {
    const { bavail, bsize } = statfsSync(disk);
    writeFileSync(join(disk, 'filling'), Buffer.alloc(bavail * bsize));
    expect(statfsSync(disk).bavail).toBe(0);
  };
  // Reads the file itself, to see what has reached the disk and not what the list may hold in
  // memory.
  const stored = async () => JSON.parse(await readFile(join(userData, 'servers.json'), 'utf8'));
  return { disk, list, removal, relocation, fill, stored };
}

it.runIf(canMount)('removes a server from a full disk', async () => {
  const { disk, list, removal, fill, stored } = await fullDisk();
  const serverPath = join(disk, 'servers', 'a');
  await mkdir(join(serverPath, 'world'), { recursive: true });
  // These bytes matter: deleting them makes the room in which the shortened list can be saved.
  await writeFile(join(serverPath, 'world', 'level.dat'), Buffer.alloc(50_000));
  await writeFile(join(serverPath, 'server.jar'), Buffer.alloc(50_000));
  await list.change(() => [server('a', { serverPath }), server('b')]);
  fill();
  expect(await removal.removeServer('a')).toEqual({ success: true });
  expect(await stored()).toMatchObject([{ id: 'b' }]);
  expect(readdirSync(join(disk, 'servers'))).toEqual([]);
});

it.runIf(canMount)('moves a server away from a full disk, and refuses to move it back', async () => {
  const { disk, list, relocation, fill, stored } = await fullDisk();
  // "away" lies beside the mount point and therefore on another disk, so the move has to copy the
  // files and cannot just rename the folder.
  const [away, serverPath] = [join(disk, '..', 'away'), join(disk, 'servers', 'a')];
  for (const name of ['world', 'logs']) await mkdir(join(serverPath, name), { recursive: true });
  await writeFile(join(serverPath, 'world', 'level.dat'), Buffer.alloc(50_000));
  await writeFile(join(serverPath, 'logs', 'latest.log'), Buffer.alloc(20_000));
  await list.change(() => [server('a', { serverPath })]);
  fill();
  await relocation.moveServer('a', away);
  expect(await stored()).toMatchObject([{ serverPath: join(away, 'a') }]);
  expect(readdirSync(join(away, 'a')).sort()).toEqual(['logs', 'world']);
  expect(readdirSync(join(away, 'a', 'logs'))).toEqual(['latest.log']);
  expect(readdirSync(join(disk, 'servers'))).toEqual([]);

  // The move has freed the space of the server's files, so the disk must be filled anew before the
  // way back can fail.
  await rm(join(disk, 'filling'));
  fill();
  await expect(relocation.moveServer('a', join(disk, 'servers'))).rejects.toMatchObject({
    failure: { code: 'driveFull', values: { folder: serverPath } },
  });
  // After the refusal, the record still points to the folder outside, its contents are complete,
  // and no partial copy remains at the target.
  expect(await stored()).toMatchObject([{ serverPath: join(away, 'a') }]);
  expect(readdirSync(join(away, 'a')).sort()).toEqual(['logs', 'world']);
  expect(readdirSync(join(disk, 'servers'))).toEqual([]);
});

it.runIf(canMount)('deletes nothing on another disk than the full one with the server list', async () => {
  const { disk, list, removal, fill, stored } = await fullDisk();
  // Deleting this folder would free nothing on the disk with the list, so the removal has to fail
  // before it touches the server's files.
  const serverPath = join(disk, '..', 'elsewhere');
  await mkdir(serverPath);
  await writeFile(join(serverPath, 'server.jar'), 'jar');
  await list.change(() => [server('a', { serverPath }), server('b')]);
  fill();
  expect(await removal.removeServer('a')).toMatchObject({ success: false });
  expect(await stored()).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  expect(existsSync(join(serverPath, 'server.jar'))).toBe(true);
});

it.runIf(canMount)('reports a half-removed server if the disk is still full', async () => {
  const { disk, list, removal, fill, stored } = await fullDisk();
  const serverPath = join(disk, 'a');
  const [linked, linkedTo] = [join(disk, 'linked'), join(disk, 'of-others')];
  await mkdir(serverPath);
  await mkdir(linkedTo);
  // An empty file gives back no data when deleted, so the list still cannot be saved after the
  // server's folder is gone.
  await writeFile(join(serverPath, 'empty'), '');
  await writeFile(join(linkedTo, 'kept'), Buffer.alloc(50_000));
  // The backup folder is a link to a folder with 50,000 bytes of other data. Following it while
  // deleting would destroy that data, and would also free enough room to hide the failure.
  await symlink(linkedTo, linked);
  await list.change(() => [server('a', { serverPath, backupPath: linked }), server('b')]);
  fill();
  expect(await removal.removeServer('a')).toMatchObject({
    success: false,
    failure: { code: 'serverHalfRemoved', values: { server: 'a' } },
  });
  // The server stays listed after the failure, so that its removal can be repeated.
  expect(await stored()).toMatchObject([{ id: 'a' }, { id: 'b' }]);
  expect(existsSync(join(linkedTo, 'kept'))).toBe(true);
  await rm(join(disk, 'filling'));
  // The second attempt has to cope with whatever the first one has already deleted.
  expect(await removal.removeServer('a')).toEqual({ success: true });
  expect(await stored()).toMatchObject([{ id: 'b' }]);
});
