import { closeSync, constants, existsSync, fstatSync, openSync, readFileSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { delimiter, join } from 'node:path';

/*
 * Reads the same values as `jstat -gc`, from the file in which each Java process keeps its counters. Running `jstat`
 * itself would need the memory and processor time of a second Java process.
 */

const SPACES_IN_USE = /^sun\.gc\.generation\.(?:0\.space\.[012]|1\.space\.0)\.used$/;

/** The used bytes of all heap spaces. Undefined before the first count. */
function heapInUse(counters: Buffer): number | undefined {
  const isLittleEndian = counters[4] === 1;
  if (counters.length < 32 || counters.readUInt32BE(0) !== 0xcafec0c0 || !isLittleEndian) return undefined;
  let sum = 0;
  let entry = counters.readInt32LE(24);
  for (let left = counters.readInt32LE(28); left > 0; left -= 1) {
    const name = entry + counters.readInt32LE(entry + 4);
    if (SPACES_IN_USE.test(counters.toString('latin1', name, counters.indexOf(0, name)))) {
      sum += Number(counters.readBigInt64LE(entry + counters.readInt32LE(entry + 16)));
    }
    entry += counters.readInt32LE(entry);
  }
  return sum || undefined;
}

/** The heap is read only where the JDK tools are installed; elsewhere the memory of the whole process counts. */
function hasJstat(): boolean {
  const name = process.platform === 'win32' ? 'jstat.exe' : 'jstat';
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)));
}

let folder: string | undefined;

const { O_RDONLY, O_NONBLOCK = 0, O_NOFOLLOW = 0 } = constants;

/** Any user of this computer can write to this folder, so links, pipes and other users' files are ignored. */
export function readOwnFile(path: string): Buffer | undefined {
  const file = openSync(path, O_RDONLY | O_NONBLOCK | O_NOFOLLOW);
  try {
    const stats = fstatSync(file);
    const isOwn = process.getuid === undefined || stats.uid === process.getuid();
    return stats.isFile() && isOwn ? readFileSync(file) : undefined; // fast, because the file is small and in memory
  } finally {
    closeSync(file);
  }
}

/** Undefined when the process is not Java or publishes no counters. */
export function readHeapInUse(pid: number): number | undefined {
  const temporary = process.platform === 'linux' ? '/tmp' : tmpdir();
  folder ??= hasJstat() ? join(temporary, `hsperfdata_${userInfo().username}`) : '';
  if (!folder) return undefined;
  try {
    const counters = readOwnFile(join(folder, String(pid)));
    return counters && heapInUse(counters);
  } catch {
    return undefined;
  }
}
