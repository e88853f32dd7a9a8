import { readdir, readFile, readlink, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf } from './errors';
import { runProgram } from './processes';

/**
 * Whether a program holds a lock on a file, as the game does with a world's lock file. The existence of the file says
 * nothing. Does not lock the file itself, which would prevent a game from starting.
 */
export async function isFileLocked(path: string): Promise<boolean> {
  try {
    if (process.platform === 'linux') return await isLockedOnLinux(path);
    if (process.platform === 'darwin') return await isOpenOnMac(path);
    await readFile(path);
    return false;
  } catch (error) {
    return codeOf(error) === 'EBUSY'; // Windows refuses access to a locked file
  }
}

/** The system's list of locks contains only file numbers, which are not unique across drives. */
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

/** macOS has no list of locks, but only a game opens such a file. */
async function isOpenOnMac(path: string): Promise<boolean> {
  const { stdout } = await runProgram('/usr/sbin/lsof', ['-t', '--', path]);
  return stdout.trim() !== '';
}
