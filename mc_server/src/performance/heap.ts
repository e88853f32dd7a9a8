import { closeSync, constants, existsSync, fstatSync, openSync, readFileSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { delimiter, join } from 'node:path';

/*
 * What `jstat -gc` tells of a running Java, read from where it reads it: the file in which each Java keeps its own
 * counters. The program itself would be a second Java beside the game, with its memory and processor time.
 */

const SPACES_IN_USE = /^sun\.gc\.generation\.(?:0\.space\.[012]|1\.space\.0)\.used$/;

/** The bytes in use of all spaces of the heap. Undefined while nothing was counted yet. */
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

/** Only where the JDK's tools are on the search path; elsewhere the memory of the whole process is what counts. */
function hasJstat(): boolean {
  const name = process.platform === 'win32' ? 'jstat.exe' : 'jstat';
  return (process.env.PATH ?? '').split(delimiter).some((folder) => existsSync(join(folder, name)));
}

let folder: string | undefined;

const { O_RDONLY, O_NONBLOCK = 0, O_NOFOLLOW = 0 } = constants;

/** The folder is open to everybody on this computer, who could place a pipe or a link there, or figures of their own. */
export function readOwnFile(path: string): Buffer | undefined {
  const file = openSync(path, O_RDONLY | O_NONBLOCK | O_NOFOLLOW);
  try {
    const found = fstatSync(file);
    const isOwn = process.getuid === undefined || found.uid === process.getuid();
    return found.isFile() && isOwn ? readFileSync(file) : undefined; // small, and it lies in memory
  } finally {
    closeSync(file);
  }
}

/** Undefined for whatever is no Java, and for one that does not tell. */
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
