/*
 * Checks that a path which never answers costs one pending request and delays only its own
 * callers. The first test blocks a real thread with a named pipe; the others replace `stat` in the
 * `fs` module and hold its answer back. The tested module keeps its pending requests beyond a
 * single test, so each test ends by letting the held ones finish.
 */
import { execFileSync } from 'node:child_process';
import { promises as files } from 'node:fs';
import { mkdtemp, open, rm, stat, writeFile } from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { readTextWithTimeout, withFolderTimeout } from './folder-timeout';

it.runIf(process.platform !== 'win32')('a file that does not respond blocks only one thread', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'vezorivarive-answering-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const [silent, well] = [join(folder, 'silent'), join(folder, 'well')];
  execFileSync('mkfifo', [silent]); // opening it blocks until another process writes
  await writeFile(well, 'well');

  // The first round starts the read that hangs; later rounds find it pending and start none. With
  // a new read per round, the default pool of four threads would fill up and the `stat` below
  // would hang too.
  for (let count = 0; count < 20; count++) {
    await expect(readTextWithTimeout(silent, 100)).rejects.toMatchObject({
      cause: { failure: { code: 'folderSilent' } },
    });
  }
  expect((await stat(folder)).isDirectory()).toBe(true);
  expect(await readTextWithTimeout(well)).toBe('well');

  // A writer releases the blocked open, and closing it ends the read, which removes the pending
  // entry for this path.
  const pipe = await open(silent, 'w');
  await pipe.close();
  await rm(silent);
  await writeFile(silent, 'back');
  await vi.waitFor(async () => expect(await readTextWithTimeout(silent)).toBe('back'));
});

/** Paths that contain "away" do not respond until the returned function is called. */
function disconnectDrive(): () => void {
  const { stat: original } = files;
  let answer = () => {};
  const away = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const slowStat = async (path: string) => {
    if (path.includes('away')) await away;
    return original(path);
  };
  // The tested module imports `stat` by name, and that binding changes only with the sync call.
  Object.assign(files, { stat: slowStat });
  syncBuiltinESMExports();
  onTestFinished(() => {
    Object.assign(files, { stat: original });
    syncBuiltinESMExports();
  });
  return answer;
}

const ask = (folder: string, limitMs = 5000) => withFolderTimeout(folder, async () => 'well', limitMs);

it('a short limit of one caller does not decide for a caller who can wait for a sleeping disk', async () => {
  const answer = disconnectDrive();
  await expect(ask('/mnt/away/servers', 20)).rejects.toMatchObject({ name: 'TimeoutError' });
  // Joins the request for `/mnt/away` that the first call left pending after its 20 ms.
  const patient = ask('/mnt/away/servers');
  await expect(ask('/mnt/away/servers', 20)).rejects.toMatchObject({ name: 'TimeoutError' });
  answer();
  expect(await patient).toBe('well');
});

it('a disconnected drive does not affect other folders', async () => {
  const answer = disconnectDrive();
  for (let round = 0; round < 30; round++) {
    const [silent, ...others] = await Promise.allSettled([
      ask('/mnt/away/servers', 20),
      ...Array.from({ length: 8 }, async (_, index) => {
        // Starts from 0 to 21 ms fall on both sides of the silent folder's 20 ms limit.
        await new Promise((resolve) => setTimeout(resolve, index * 3));
        return ask(tmpdir());
      }),
    ]);
    expect(silent.status).toBe('rejected');
    for (const other of others) expect(other).toEqual({ status: 'fulfilled', value: 'well' });
  }
  answer();
  await vi.waitFor(async () => expect(await ask('/mnt/away/servers')).toBe('well'));
});
