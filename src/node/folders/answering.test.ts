/*
 * Uses a named pipe as a file that never answers, to show that repeated reads of it leave the
 * other files usable, and that its path can be read again once the blocked read has ended.
 */
import { execFileSync } from 'node:child_process';
import { mkdtemp, open, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { readInTime } from './answering';

it.runIf(process.platform !== 'win32')(
  'a file that never answers costs one thread, until it does',
  async () => {
    const folder = await mkdtemp(join(tmpdir(), 'vezorivarive-answering-'));
    onTestFinished(() => rm(folder, { recursive: true }));
    const [silent, well] = [join(folder, 'silent'), join(folder, 'well')];
    execFileSync('mkfifo', [silent]); // opening it waits for somebody who writes
    await writeFile(well, 'well');

    // Only the first round waits its 100 ms and marks the path as silent. The later rounds are
    // refused before they open anything.
    for (let count = 0; count < 20; count++) {
      await expect(readInTime(silent, 100)).rejects.toMatchObject({
        cause: { failure: { code: 'folderSilent' } },
      });
    }
    expect((await stat(folder)).isDirectory()).toBe(true);
    expect(await readInTime(well)).toBe('well');

    // A writer releases the blocked open, and closing it ends that read, so the path stops
    // counting as silent.
    const pipe = await open(silent, 'w');
    await pipe.close();
    await rm(silent);
    await writeFile(silent, 'back');
    await vi.waitFor(async () => expect(await readInTime(silent)).toBe('back'));
  },
);
