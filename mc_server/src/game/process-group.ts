import { readlink, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { runProgram } from '#node/processes';

interface GroupMember {
  readonly pid: number;
  /** The program's name, on some systems with its path. */
  readonly name: string;
}

/** Reads what `ps` lists: process, group and name. */
export function parseGroup(listing: string, group: number): GroupMember[] {
  return listing.split('\n').flatMap((line) => {
    const [, pid, of, name = ''] = /^\s*(\d+)\s+(\d+)\s+(.*\S)/.exec(line) ?? [];
    return Number(of) === group ? [{ pid: Number(pid), name }] : [];
  });
}

const ask = async (program: string, ...args: string[]) =>
  (await runProgram(program, args, { timeoutMs: 10_000 })).stdout;

const membersOf = async (group: number) => parseGroup(await ask('ps', '-A', '-o', 'pid=,pgid=,comm='), group);

async function folderOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined);
  return /^n(.*)$/m.exec(await ask('lsof', '-a', '-d', 'cwd', '-p', String(pid), '-Fn'))?.[1];
}

/** Whether something of the program that was launched as `pid` still works in this folder. */
export async function worksIn(pid: number, folder: string): Promise<boolean> {
  const wanted = await realpath(folder);
  for (const member of await membersOf(pid)) {
    if ((await folderOf(member.pid)) === wanted) return true;
  }
  return false;
}

/** The Java that was started last of a program that was launched as `pid`, which may be a shell above it. */
export async function findJava(pid: number): Promise<number | undefined> {
  return (await membersOf(pid)).findLast(({ name }) => /(?:^|\/)java$/.test(name))?.pid;
}

/**
 * Windows does not tell where a process works. There, one that was started before `notedAt` is still the one whose
 * number was noted then; a file that is younger than its own date came here with a copied folder and notes nothing.
 */
export async function hasRunSince(pid: number, notedAt: number, file: string, run = ask): Promise<boolean> {
  if ((await stat(file)).birthtimeMs > notedAt + 5000) return false;
  const program = join(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  );
  const script = `([DateTimeOffset](Get-Process -Id ${Number(pid)}).StartTime).ToUnixTimeMilliseconds()`;
  const startedAt = Number.parseInt(
    await run(program, '-NoProfile', '-NonInteractive', '-Command', script),
    10,
  );
  return startedAt <= notedAt;
}
