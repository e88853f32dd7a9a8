import type { ChildProcess } from 'node:child_process';
import { readFile, readlink } from 'node:fs/promises';
import { join } from 'node:path';
import type { ServerStatus } from '#shared/types/server-record';
import { abortableSleep } from './cancellation';
import { withFolderTimeout } from './folders/folder-timeout';
import { askKeeper, findAbandonedScript, keeperPipe } from './game-keeper';
import { unicodeEnvironment } from './locale';
import { canonicalPath, isWithin } from './paths';
import { type EndOptions, endGroup, linuxProcesses, runProgram, runPs } from './processes';
import { findGameOnWindows, listProcesses } from './windows-processes';

/*
 * Finds the game that runs in a server folder. A control service records a game in the folder before its launch, and
 * every operation that starts, moves, copies, restores or removes a server checks this record.
 */

const onWindows = process.platform === 'win32';

/** The name of the record in a server folder. */
export const GAME_NOTE = '.mc_server_state.json';

export interface GameNote {
  readonly status: ServerStatus;
  /** The process id of the game or of the script above it, from just before its launch until its end. */
  readonly pid: number | null;
  /** The time of the record, in milliseconds since 1970. */
  readonly ts: number;
}

const STATUSES: readonly unknown[] = ['starting', 'online', 'stopping', 'offline'];
const pidOrNull = (value: unknown) =>
  Number.isSafeInteger(value) && Number(value) > 1 ? Number(value) : null;

/** Undefined when the record is missing or unreadable. */
export async function readGameNote(folder: string): Promise<GameNote | undefined> {
  try {
    const { status, pid, ts } = JSON.parse(await readFile(join(folder, GAME_NOTE), 'utf8'));
    if (!STATUSES.includes(status)) return undefined;
    return { status, pid: pidOrNull(pid), ts: Number(ts) };
  } catch {
    return undefined;
  }
}

interface RunningGame {
  /** The process id of the game or of the script above it. It leads the group of all processes of the game. */
  readonly pid: number;
  readonly folder: string;
}

/** A folder on a disconnected drive may never respond. */
const FOLDER_MS = 10_000;

/**
 * The game that runs or is being launched in a server folder, regardless of the program that has started it. Throws
 * when the folder does not respond.
 */
export const gameRunningIn = (folder: string): Promise<RunningGame | undefined> =>
  withFolderTimeout(folder, () => findGame(folder), FOLDER_MS);

async function findGame(folder: string): Promise<RunningGame | undefined> {
  if (onWindows) {
    const pipe = await keeperPipe(folder);
    const pid = (await askKeeper(pipe)) ?? (await findAbandonedScript(pipe));
    return pid ? { pid, folder } : undefined;
  }
  const pid = (await readGameNote(folder))?.pid;
  return pid && (await worksIn(pid, await canonicalPath(folder))) ? { pid, folder } : undefined;
}

/** How long a game may save after the signal that ends it. */
const SAVE_MS = 5 * 60_000;

/**
 * Ends a game that runs in a folder. The game saves first, unless `graceMs` is 0. Throws when the game does not end.
 * A caller with access to the folder's control service should ask the service instead, since it also has the console.
 */
export async function endGameIn(folder: string, options: EndOptions = {}): Promise<void> {
  const game = await gameRunningIn(folder);
  if (!game) return;
  const { graceMs = SAVE_MS } = options;
  if (!onWindows) return endGameGroup(game.pid, { ...options, graceMs });
  const wasRequested = graceMs > 0;
  const keeper = await askKeeper(await keeperPipe(folder), wasRequested ? 'stop' : undefined);
  if (keeper) await endGroup(keeper, { ...options, graceMs, wasRequested });
  await endAbandonedGame(folder, graceMs);
}

/** The lock of an ended game may take a moment to open. */
const UNLOCK_MS = 5000;

/**
 * On Windows, ends a game whose keeper was killed. Such a game can no longer read "stop", so it saves only if it has a
 * window that can be closed. Throws when the game does not end.
 */
export async function endAbandonedGame(folder: string, graceMs?: number): Promise<void> {
  const pipe = await keeperPipe(folder);
  let end = performance.now() + UNLOCK_MS;
  for (;;) {
    const script = await findAbandonedScript(pipe);
    if (!script) return;
    if (performance.now() > end) throw new Error(`The game that still runs in ${folder} cannot be ended`);
    for (const pid of await childrenOfEnded(script)) {
      await endGroup(pid, { graceMs });
      end = performance.now() + UNLOCK_MS;
    }
    await abortableSleep(50);
  }
}

/** None when another program has the process id by now, because the children may be that program's. */
async function childrenOfEnded(ended: number): Promise<readonly number[]> {
  const processes = await listProcesses();
  if (processes.some(({ pid }) => pid === ended)) return [];
  return processes.filter(({ parent }) => parent === ended).map(({ pid }) => pid);
}

const SHELL = /(?:^|\/)(?:ba|da|k|z)?sh$/;

/** `endGroup` for a game. The shells end first, because many start scripts would start the game again. */
export async function endGameGroup(program: number | ChildProcess, options: EndOptions): Promise<void> {
  const pid = typeof program === 'number' ? program : program.pid;
  const members = onWindows || !pid ? [] : await membersOf(pid);
  for (const shell of members.filter(({ name }) => SHELL.test(name))) {
    try {
      process.kill(shell.pid, 'SIGKILL');
    } catch {
      // The shell has ended in the meantime.
    }
  }
  const others = new Set(members.map(({ group }) => group).filter((group) => group !== pid));
  await Promise.all([program, ...others].map((group) => endGroup(group, options)));
}

interface GroupMember {
  readonly pid: number;
  readonly group: number;
  /** The program's name, on some systems with its path. */
  readonly name: string;
}

/** Parses the output of `ps` on macOS: process id, group and name. */
export function parseGroup(listing: string, group: number): GroupMember[] {
  return listing.split('\n').flatMap((line) => {
    const [, pid, of, name = ''] = /^\s*(\d+)\s+(\d+)\s+(.*\S)/.exec(line) ?? [];
    return Number(of) === group ? [{ pid: Number(pid), group, name }] : [];
  });
}

/** The program of a process on Linux, which lists a script under the script's own name. */
const programOf = async (pid: number, name: string) =>
  (await readlink(`/proc/${pid}/exe`).catch(() => name)).replace(/ \(deleted\)$/, '');

/** On Linux with the other groups of the session: a script with job control starts its game in one. */
async function membersOf(leader: number): Promise<readonly GroupMember[]> {
  if (process.platform === 'linux') {
    const members = linuxProcesses().filter(({ group, session }) => group === leader || session === leader);
    return Promise.all(
      members.map(async ({ pid, group, name }) => ({ pid, group, name: await programOf(pid, name) })),
    );
  }
  return parseGroup(await runPs('-A', '-o', 'pid=,pgid=,comm='), leader);
}

/** Programs that only pass on text, such as the one that writes a script's own log. */
const FILTER = /(?:^|\/)(?:tee|cat|tail|sed|grep|[gm]?awk)$/;

interface ScriptProcesses {
  /** The Java processes, the newest last. */
  readonly javas: readonly number[];
  /** The number of shells and filters, which do nothing by themselves. */
  readonly idle: number;
  readonly others: number;
}

/** What runs for a start script, itself included. On Windows only the game is found. */
export async function findScriptProcesses(script: number): Promise<ScriptProcesses> {
  if (onWindows) {
    const game = await findGameOnWindows(script);
    return { javas: game ? [game] : [], idle: 0, others: 0 };
  }
  const members = await membersOf(script);
  const javas = members.filter(({ name }) => /(?:^|\/)java$/.test(name)).map(({ pid }) => pid);
  const idle = members.filter(({ name }) => SHELL.test(name) || FILTER.test(name)).length;
  return { javas, idle, others: members.length - javas.length - idle };
}

/** The last Java process that `pid`, which may be a shell, or one of its child processes has started. */
export const findJavaProcess = async (pid: number): Promise<number | undefined> =>
  (await findScriptProcesses(pid)).javas.at(-1);

/** The path or the kind of what a process has open as its working folder, its input or its output. */
async function openedBy(pid: number, as: 'cwd' | 0 | 1): Promise<string | undefined> {
  if (process.platform === 'linux') {
    return readlink(`/proc/${pid}/${as === 'cwd' ? as : `fd/${as}`}`).catch(() => undefined);
  }
  const args = ['-a', '-d', String(as), '-p', String(pid), '-Fn'];
  const { stdout } = await runProgram('lsof', args, { env: unicodeEnvironment(), timeoutMs: 10_000 });
  return /^n(.*)$/m.exec(stdout)?.[1];
}

/** Whether a game in the background has a file, such as `/dev/null`, as its input (0) or its output (1). */
export const hasFileAs = async (stream: 0 | 1, pid: number): Promise<boolean> =>
  !onWindows && (await openedBy(pid, stream))?.startsWith('/') === true;

/** Compares the working folder, because a recorded process id may belong to another program by now. */
async function worksIn(group: number, folder: string): Promise<boolean> {
  for (const { pid } of await membersOf(group)) {
    const place = await openedBy(pid, 'cwd');
    if (place !== undefined && isWithin(await canonicalPath(place), folder)) return true;
  }
  return false;
}
