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

/** The files of a process tell which file with this number it has locked: numbers are not unique across drives. */
async function isLockedOnLinux(path: string): Promise<boolean> {
  const [{ dev, ino }, place, locks] = await Promise.all([
    stat(path, { bigint: true }),
    realpath(path),
    readFile('/proc/locks', 'utf8'),
  ]);
  for (const [, pid = '', drive, inode] of locks.matchAll(/ (\d+) ([\da-f]+:[\da-f]+):(\d+) /gi)) {
    if (inode !== String(ino)) continue;
    const files = await filesOf(pid);
    if (files ? files.includes(place) : drive === driveNumber(dev)) return true;
  }
  return false;
}

/** The number of a drive as in the list of locks. On some file systems it differs there, so it is only a second choice. */
function driveNumber(dev: bigint): string {
  const major = ((dev >> 8n) & 0xfffn) | ((dev >> 32n) & ~0xfffn);
  const minor = (dev & 0xffn) | ((dev >> 12n) & 0xffffff00n);
  return [major, minor].map((number) => number.toString(16).padStart(2, '0')).join(':');
}

/** Undefined for a process of another user. */
async function filesOf(pid: string): Promise<readonly (string | undefined)[] | undefined> {
  const folder = join('/proc', pid, 'fd');
  try {
    const handles = await readdir(folder);
    return await Promise.all(handles.map((handle) => readlink(join(folder, handle)).catch(() => undefined)));
  } catch (error) {
    return codeOf(error) === 'EACCES' ? undefined : [];
  }
}

/** macOS has no list of locks, but only a game opens such a file. */
async function isOpenOnMac(path: string): Promise<boolean> {
  const { stdout } = await runProgram('/usr/sbin/lsof', ['-t', '--', path]);
  return stdout.trim() !== '';
}
