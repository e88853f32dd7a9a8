import { readlink, realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { isAlive, runProgram } from './processes';

/*
 * Games that outlive whoever started them. The control service looks for one before it touches its folder, and the
 * host after a service has died; both ask here whether a process that was noted is still that game.
 */

/** A process that was noted as the game of a server, or as the script above it. */
export interface NotedGame {
  readonly pid: number;
  /** The server's folder, in which its game works. */
  readonly folder: string;
  /** A moment at which it certainly ran, in milliseconds since 1970. */
  readonly notedAt: number;
}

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

/** The Java that was started last of a program that was launched as `pid`, which may be a shell above it. */
export async function findJava(pid: number): Promise<number | undefined> {
  return (await membersOf(pid)).findLast(({ name }) => /(?:^|\/)java$/.test(name))?.pid;
}

async function folderOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined);
  return /^n(.*)$/m.exec(await ask('lsof', '-a', '-d', 'cwd', '-p', String(pid), '-Fn'))?.[1];
}

/** Windows tells no working folder. There, a game that was started before it was noted is still the one noted. */
export function isNotedGame(said: string, notedAt: number): boolean {
  const [, name = '', startedAt] = /^(\S+) (\d+)\s*$/.exec(said) ?? [];
  return /^(?:javaw?|bedrock_server|cmd|bash)$/i.test(name) && Number(startedAt) <= notedAt;
}

async function isNotedOnWindows({ pid, notedAt }: NotedGame): Promise<boolean> {
  if (!isAlive(pid)) return false;
  const program = join(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  );
  const script = `$p = Get-Process -Id ${Number(pid)}; "$($p.Name) $(([DateTimeOffset]$p.StartTime).ToUnixTimeMilliseconds())"`;
  return isNotedGame(await ask(program, '-NoProfile', '-NonInteractive', '-Command', script), notedAt);
}

/**
 * Whether the game still runs, or anything that it was started with: its number may belong to somebody else by now,
 * and the script above it may be gone.
 */
export async function isStillTheGame(game: NotedGame): Promise<boolean> {
  if (process.platform === 'win32') return isNotedOnWindows(game);
  const wanted = await realpath(game.folder);
  for (const { pid } of await membersOf(game.pid)) {
    if ((await folderOf(pid)) === wanted) return true;
  }
  return false;
}
