/*
 * Times the copying, restoring and deleting of a server with many small files against cp, unzip
 * and rm. One backup is made first through the service; then each round copies the server twice,
 * unpacks the backup, deletes what it has copied and unpacked, and restores. The order matters,
 * because the deletions clear the targets that the next round writes to again. Medians of the
 * rounds become the figures, together with the longest event loop delay during the application's
 * own deletion.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { copyTree } from '#node/folders/copy';
import { removeFolder } from '#node/folders/journal';
import { runProgram } from '#node/processes';
import { startService } from './backup';
import { type Figure, median, seconds } from './figure';

const FILES = 20_000;
const RUNS = 3;

/** Creates the many small files of a large server: statistics, advancements and claims. */
function makeServer(folder: string): void {
  for (let number = 0; number < FILES; number++) {
    const place = join(folder, 'world', `data-${number % 40}`);
    // The first 40 numbers create the 40 folders, and each ends up with 500 files: number 41 goes
    // to data-1, which exists by then.
    if (number < 40) mkdirSync(place, { recursive: true });
    const stats = Array.from({ length: 60 }, (_, item) => [`item_${item}`, (number * 7919 * item) % 1000]);
    writeFileSync(join(place, `${number}.json`), JSON.stringify(Object.fromEntries(stats)));
  }
}

async function run(program: string, ...args: readonly string[]): Promise<void> {
  // A failed program must stop the benchmark, or its short time would pass for a good result.
  const { code, stderr } = await runProgram(program, args);
  if (code !== 0) throw new Error(`${program} failed: ${stderr}`);
}

/** Copies, restores and deletes a server with many small files, and compares each with a system program. */
export async function benchSmallFiles(): Promise<readonly Figure[]> {
  const home = mkdtempSync(join(tmpdir(), 'vezorivarive-bench-'));
  const place = (name: string) => join(home, name);
  const times = { copy: [], cp: [], restore: [], unzip: [], remove: [], rm: [] } as Record<string, number[]>;
  // The name must be a key of the record above: for another one the optional call skips its
  // arguments too, and the work would not run.
  const measure = async (name: string, work: () => Promise<unknown>) =>
    times[name]?.push(await seconds(work));
  let pause = 0;
  try {
    makeServer(place('server'));
    const { service, ask } = await startService(place('server'));
    await ask('POST', '/backups', { backupsRoot: place('backups') });
    const backupPath = join(place('backups'), readdirSync(place('backups'))[0] ?? '');
    const restore = { backupPath, backupsRoot: place('backups') };
    for (let count = 0; count < RUNS; count++) {
      await measure('cp', () => run('cp', '-a', place('server'), place('theirs')));
      await measure('copy', () => copyTree(place('server'), place('ours')));
      await measure('unzip', () => run('unzip', '-q', backupPath, '-d', place('unpacked')));
      await run('rm', '-rf', place('unpacked'));
      await run('sync'); // files that are not on the disk yet are deleted much faster
      await measure('rm', () => run('rm', '-rf', place('theirs')));
      // A new monitor for each round, switched on for the deletion alone, which runs in this
      // process. Its maximum is in nanoseconds, so 12,000,000 become 12 ms.
      const host = monitorEventLoopDelay({ resolution: 5 });
      host.enable();
      await measure('remove', () => removeFolder(place('ours')));
      host.disable();
      pause = Math.max(pause, host.max / 1e6);
      await measure('restore', () => ask('POST', '/backups/restore', restore));
    }
    service.kill();
    await once(service, 'exit');
    const figure = (name: string, ours: string, yardstick: string, ...theirs: readonly string[]): Figure => {
      // Adds up the medians when several programs do the work of one: 2 s for unzip and 0.5 s for
      // rm make 2.5 s, and a limit of 7.5 s.
      const yardstickValue = theirs.reduce((sum, other) => sum + median(times[other] ?? []), 0);
      const value = median(times[ours] ?? []);
      return { name, value, unit: 's', yardstick, yardstickValue, limit: 3 * yardstickValue };
    };
    return [
      figure(`Copy of a server with ${FILES} small files`, 'copy', 'cp -a', 'cp'),
      // The restore also deletes the world that it replaces.
      figure('Restore of the same server from a backup', 'restore', 'unzip and rm -r', 'unzip', 'rm'),
      figure('Deletion of the same server', 'remove', 'rm -r', 'rm'),
      { name: 'Longest pause of the host meanwhile', value: pause, unit: 'ms', limit: 50 },
    ];
  } finally {
    rmSync(home, { recursive: true, force: true });
  }
}
