/*
 * Exercises whole-file replacement and renaming on real files, and compares file contents and
 * folder listings to catch lost data and forgotten copies. Every test gets its own temporary
 * folder. The second group also mounts a 1 MB disk there and runs only where mounting is possible;
 * its hook needs the folder that the outer hook creates. A file counts as busy once it is
 * bind-mounted onto itself, which drives the retries and the fallback to copying.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, copyFile, mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { renameWhenFree, renameWithRetry, replaceFile, replaceFileWith } from './safe-file';

let folder = '';
let file = '';
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'vezorivarive-files-'));
  file = join(folder, 'list.json');
  return () => rm(folder, { recursive: true });
});

describe('replaceFile', () => {
  it('creates the folder, and keeps the permissions of a replaced file', async () => {
    const nested = join(folder, 'a', 'b', 'list.json');
    await replaceFile(nested, 'secret', { mode: 0o600 });
    // Without a `mode`, the permissions come from the existing file, so 0o600 must survive instead
    // of the default 0o644.
    await replaceFile(nested, 'changed');
    expect(await readFile(nested, 'utf8')).toBe('changed');
    expect(await readdir(join(folder, 'a', 'b'))).toEqual(['list.json']);
    if (process.platform === 'win32') return;
    expect((await stat(nested)).mode & 0o777).toBe(0o600);
    await chmod(nested, 0o755);
    await replaceFile(nested, 'again');
    expect((await stat(nested)).mode & 0o777).toBe(0o755);
  });

  it('changes nothing when writing or replacing fails', async () => {
    await writeFile(file, 'old');
    // 'half' reaches only the temporary file, because the error comes before the rename.
    const failing = replaceFileWith(file, async (handle) => {
      await handle.writeFile('half');
      throw new Error('lost');
    });
    await expect(failing).rejects.toThrow('lost');
    // A file cannot be renamed onto a folder, so this replacement fails only at its last step,
    // with the temporary file already written.
    await mkdir(join(folder, 'taken', 'inside'), { recursive: true });
    await expect(replaceFile(join(folder, 'taken'), 'new')).rejects.toThrow();
    expect(await readFile(file, 'utf8')).toBe('old');
    expect((await readdir(folder)).sort()).toEqual(['list.json', 'taken']);
  });

  it('always leaves a complete file, even when the process is killed', async () => {
    const program = join(folder, 'writer.mjs');
    // Each turn repeats a single digit, such as '2' in turn 12, so a cut or mixed file is
    // recognizable.
    const contents = `
      import { replaceFile } from './safe-file';
      for (let turn = 0; ; turn++) await replaceFile(process.argv[2], String(turn % 10).repeat(3_000_000));`;
    const stdin = { contents, resolveDir: import.meta.dirname };
    await build({ stdin, bundle: true, platform: 'node', format: 'esm', outfile: program });
    let leftovers = 0;
    for (const pause of [0, 3, 7, 12, 18, 25]) {
      const writer = spawn(process.execPath, [program, file]);
      // Waits until the first replacement is complete, since `stat` rejects before that.
      await vi.waitFor(() => stat(file), 10_000);
      await new Promise((resolve) => setTimeout(resolve, pause));
      // SIGKILL cannot be caught, so the writer has no chance to delete its temporary file.
      writer.kill('SIGKILL');
      // The process must be gone before the next replacement, which deletes only temporary files
      // whose process has ended.
      await once(writer, 'exit');
      const text = await readFile(file, 'utf8');
      expect(text.length).toBe(3_000_000);
      expect(text === text.slice(0, 1).repeat(3_000_000)).toBe(true);
      // Two entries belong here, the file and the program, so a third one counts as 1 leftover.
      leftovers += (await readdir(folder)).length - 2;
      await replaceFile(file, 'new');
      expect((await readdir(folder)).sort()).toEqual(['list.json', 'writer.mjs']);
      // Otherwise the next round would find this file and not wait for its own writer.
      await rm(file);
    }
    // Proves that at least one kill hit an unfinished replacement; without that, the cleanup would
    // be untested.
    expect(leftovers).toBeGreaterThan(0);
  });
});

describe.runIf(canMount)('on a small disk', () => {
  // Linux refuses with EBUSY to rename onto a mount point, while writing to the file still works.
  const busy = (path: string) => execFileSync('mount', ['--bind', path, path]);
  const free = (path: string) => execFileSync('umount', [path]);
  const kilobytes = (count: number, letter: string) => letter.repeat(count * 1024);

  beforeEach(() => {
    const disk = smallDisk(folder, '1m');
    return () => disk[Symbol.dispose]();
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  it('keeps the old file when there is no space for the new one', async () => {
    await replaceFile(file, 'old');
    await expect(replaceFile(file, kilobytes(2000, 'n'))).rejects.toMatchObject({ code: 'ENOSPC' });
    expect(await readFile(file, 'utf8')).toBe('old');
    expect(await readdir(folder)).toEqual(['list.json']);
  });

  it('waits for a busy file', async () => {
    await writeFile(file, 'old');
    await writeFile(join(folder, 'new'), 'new');
    busy(file);
    // The attempts come after about 0, 20, 70 and 170 ms, so the fourth one finds the file free.
    setTimeout(() => free(file), 150);
    await renameWhenFree(join(folder, 'new'), file);
    expect(await readFile(file, 'utf8')).toBe('new');
  });

  // Beside the old 100 KB and the source, a backup of 100 KB is needed. With 600 KB that makes 800
  // KB, and the destination would grow by 500 KB more, beyond the 1024 KB of the disk. The backup
  // is then copied back.
  it.each([
    { room: 'enough', size: 100, content: 'n' },
    { room: 'too little', size: 600, content: 'o' },
  ])('copies over a file that stays busy, with $room space', async ({ size, content }) => {
    // Skips the pauses of 7850 ms in total, while file operations still run in real time.
    vi.useFakeTimers({ toFake: ['setTimeout'] }).setTimerTickMode('nextTimerAsync');
    const source = join(folder, 'new');
    await writeFile(file, kilobytes(100, 'o'));
    await writeFile(source, kilobytes(size, 'n'));
    busy(file);
    const move = renameWithRetry(source, file);
    if (content === 'n') await move;
    else await expect(move).rejects.toMatchObject({ code: 'EBUSY' });
    expect(await readFile(file, 'utf8')).toBe(kilobytes(100, content));
    expect((await readdir(folder)).sort()).toEqual(content === 'n' ? ['list.json'] : ['list.json', 'new']);
  });

  it('leaves no copy of a file that cannot be overwritten', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout'] }).setTimerTickMode('nextTimerAsync');
    await copyFile('/bin/sleep', file);
    // A running program cannot be opened for writing, so the copying stops before it makes a
    // backup.
    const running = spawn(file, ['60']);
    await once(running, 'spawn');
    // Still needed, because Linux allows a rename onto a running program.
    busy(file);
    try {
      await writeFile(join(folder, 'new'), 'new');
      await expect(renameWithRetry(join(folder, 'new'), file)).rejects.toMatchObject({ code: 'EBUSY' });
      expect((await readdir(folder)).sort()).toEqual(['list.json', 'new']);
    } finally {
      running.kill();
      await once(running, 'exit');
    }
  });

  it('does not wait for a file that is missing', async () => {
    // ENOENT is not among the busy errors, so the first attempt already throws.
    await expect(renameWithRetry(join(folder, 'missing'), file)).rejects.toMatchObject({ code: 'ENOENT' });
  });
});
