import { readdir, readFile, readlink, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from './errors';
import { runProgram } from './processes';

/**
 * Whether a program holds the lock on a file, as the game does with the lock file of a world for as long as it plays
 * there. That the file exists says nothing. Only looks: taking the lock, even for a moment, would keep the game out.
 */
export async function isHeld(path: string): Promise<boolean> {
  try {
    if (process.platform === 'linux') return await isLockedOnLinux(path);
    if (process.platform === 'darwin') return await isOpenOnMac(path);
    await readFile(path);
    return false;
  } catch (error) {
    return codeOf(error) === 'EBUSY'; // Windows keeps everybody out
  }
}

/** The system's list names files by their numbers, which only together with a drive mean one file. */
async function isLockedOnLinux(path: string): Promise<boolean> {
  const [{ ino }, place, locks] = await Promise.all([
    stat(path, { bigint: true }),
    realpath(path),
    readFile('/proc/locks', 'utf8'),
  ]);
  for (const [, pid = '', inode] of locks.matchAll(/ (\d+) [\da-f]+:[\da-f]+:(\d+) /gi)) {
    if (inode === String(ino) && (await filesOf(pid)).includes(place)) return true;
  }
  return false;
}

async function filesOf(pid: string): Promise<readonly (string | undefined)[]> {
  const folder = join('/proc', pid, 'fd');
  const handles = await readdir(folder).catch(() => []);
  return Promise.all(handles.map((handle) => readlink(join(folder, handle)).catch(() => undefined)));
}

/** A Mac lists no locks, but nobody opens such a file for anything else. */
async function isOpenOnMac(path: string): Promise<boolean> {
  const { stdout } = await runProgram('/usr/sbin/lsof', ['-t', '--', path]);
  return stdout.trim() !== '';
}
