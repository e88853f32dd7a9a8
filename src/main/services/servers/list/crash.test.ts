/*
 * Runs the server list against real interruptions: a process killed while it writes, and a small
 * mounted disk that runs out of room. The first test bundles an endless writer, kills it again and
 * again on the same data folder, and compares the files left behind with what the writer had
 * reported. The second provokes a failed write and then a lost list, and expects the backups to
 * fill in. Both work in the folder that `beforeEach` creates.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { build } from 'esbuild';
import { beforeEach, expect, it, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { ServerList } from './server-list';
import { makeServersFolder, server } from './testing/setup';

let folder: string;
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await makeServersFolder();
});

it('keeps every saved server when the application is killed at any moment', {
  timeout: 120_000,
}, async () => {
  const program = join(folder, 'writer.mjs');
  // The dot is printed only after `upsert` has resolved, so the dots count confirmed saves.
  // Counting on from the stored length gives new ids after a restart, so an entry is added instead
  // of replaced. The long `motd` makes each write larger.
  const contents = `
    import { ServerList } from './server-list';
    const list = new ServerList(process.argv[2]);
    const motd = 'x'.repeat(50_000);
    for (let count = (await list.read()).length; ; count++) {
      await list.upsert({ id: 'server-' + count, name: 'S' + count, motd });
      process.stdout.write('.');
    }`;
  const stdin = { contents, resolveDir: import.meta.dirname };
  await build({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: program, logLevel: 'error' });
  const userData = join(folder, 'user-data');
  const countIn = async (name: string) =>
    JSON.parse(await readFile(join(userData, name), 'utf8')).length as number;

  let stored = 0;
  for (let turn = 0; turn < 12; turn++) {
    const writer = spawn(process.execPath, [program, userData], { stdio: ['ignore', 'pipe', 'inherit'] });
    let saidToBeStored = 0;
    writer.stdout.on('data', (dots: Buffer) => (saidToBeStored += dots.length));
    await vi.waitFor(() => expect(saidToBeStored).toBeGreaterThan(1), 20_000);
    // The delay grows from 0 to 33 ms over the turns, so that the kill hits different moments of a
    // save.
    await new Promise((resolve) => setTimeout(resolve, turn * 3));
    writer.kill('SIGKILL');
    // Unlike `exit`, `close` waits for the end of the output, so no dot is still on its way when
    // the counts are compared.
    await once(writer, 'close');
    const count = await countIn('servers.json');
    expect(count).toBeGreaterThanOrEqual(stored + saidToBeStored);
    // One more is valid, because the kill can fall between a save and its dot: with 5 stored and 3
    // dots, the file holds 8 or 9.
    expect(count).toBeLessThanOrEqual(stored + saidToBeStored + 1);
    // One backup copy may be missing if the process was killed while replacing it.
    expect(
      await countIn('servers_backup.json').catch(() => countIn('servers_backup_2.json')),
    ).toBeGreaterThan(0);
    stored = count;
  }
  expect((await new ServerList(userData).read()).length).toBe(stored);
});

it.runIf(canMount)('keeps the list and its copies on a full disk', async () => {
  const disk = join(folder, 'disk');
  using _mounted = smallDisk(disk, '400k');
  const names = ['servers.json', 'servers_backup.json', 'servers_backup_2.json'];
  const onDisk = () => Promise.all(names.map((name) => readFile(join(disk, name), 'utf8')));
  const motd = 'x'.repeat(30_000);

  const list = new ServerList(disk);
  await list.upsert(server('a', { motd }));
  await list.upsert(server('b', { motd }));
  const before = await onDisk();
  const tooLarge = list.upsert(server('c', { motd: 'x'.repeat(300_000) }));
  await expect(tooLarge).rejects.toMatchObject({ code: 'ENOSPC' });
  expect(await onDisk()).toEqual(before);
  expect((await list.read()).map(({ id }) => id)).toEqual(['a', 'b']);
  // A failed write must not leave a partial temporary file behind either.
  expect((await readdir(disk)).sort()).toEqual([...names].sort());

  // Also loses the list on a full disk, so that the recovered one cannot be saved.
  await rm(join(disk, 'servers.json'));
  // This write is expected to fail halfway, which leaves the disk full.
  await writeFile(join(disk, 'world.dat'), 'x'.repeat(400_000)).catch(() => {});
  expect((await new ServerList(disk).read()).map(({ id }) => id)).toEqual(['a', 'b']);
  await rm(join(disk, 'world.dat'));
  expect((await new ServerList(disk).read()).map(({ id }) => id)).toEqual(['a', 'b']);
});
