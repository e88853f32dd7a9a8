import { readFile, readlink, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { ServerStatus } from '#shared/types/server-record';
import { inAnsweringFolder } from './folders/answering';
import { askKeeperToStop } from './game-keeper';
import { isWithin, placeOf } from './places';
import { type EndOptions, endGroup, type GroupMember, isAlive, linuxGroup, runProgram } from './processes';
import { findGameOnWindows } from './windows-processes';

/*
 * Whether a game runs in a server folder. The folder itself says so: a control service notes there what it is about to
 * launch, and everybody who wants to start, move, copy, restore or remove a server asks here.
 */

/** The file of a server folder that holds the note. */
export const GAME_NOTE = '.mc_server_state.json';

export interface GameNote {
  readonly status: ServerStatus;
  /** Of the game, or of the script above it, from just before its launch until its end. */
  readonly pid: number | null;
  /** When this was noted, in milliseconds since 1970. */
  readonly ts: number;
  /** Of the service that is about to launch a game whose number is not known yet. */
  readonly launcher?: number;
}

const STATUSES: readonly unknown[] = ['starting', 'online', 'stopping', 'offline'];
const pidOrNull = (value: unknown) =>
  Number.isSafeInteger(value) && Number(value) > 1 ? Number(value) : null;

/** Undefined when there is none, or none that can be read. */
export async function readGameNote(folder: string): Promise<GameNote | undefined> {
  try {
    const { status, pid, ts, launcher } = JSON.parse(await readFile(join(folder, GAME_NOTE), 'utf8'));
    if (!STATUSES.includes(status)) return undefined;
    return { status, pid: pidOrNull(pid), ts: Number(ts), launcher: pidOrNull(launcher) ?? undefined };
  } catch {
    return undefined;
  }
}

export interface RunningGame {
  /** Of the game, or of the script above it. It leads the group of everything that belongs to the game. */
  readonly pid: number;
  readonly folder: string;
}

/** A folder on a drive that is away may never answer. */
const FOLDER_MS = 10_000;

/**
 * The game that runs in a server folder, or is just being launched there, whoever started it. Fails when the folder
 * does not answer.
 */
export const gameRunningIn = (folder: string): Promise<RunningGame | undefined> =>
  inAnsweringFolder(folder, () => findGame(folder), FOLDER_MS);

async function findGame(folder: string): Promise<RunningGame | undefined> {
  const note = await readGameNote(folder);
  if (!note) return undefined;
  const pid = process.platform === 'win32' ? await findOnWindows(folder, note) : note.pid;
  if (!pid) return undefined;
  if (process.platform !== 'win32' && !(await worksIn(pid, await placeOf(folder)))) return undefined;
  return { pid, folder };
}

/** How long a game may save after the signal that asks it to end. */
const SAVE_MS = 5 * 60_000;

/**
 * Ends the game that runs in a folder, if there is one: it saves first, unless `graceMs` is 0. Fails when it cannot be
 * ended. Whoever has the control service of the folder at hand asks that one instead, which also knows the console.
 */
export async function endGameIn(folder: string, options: EndOptions = {}): Promise<void> {
  const game = await gameRunningIn(folder);
  if (!game) return;
  const { graceMs = SAVE_MS } = options;
  const wereAsked = process.platform === 'win32' && graceMs > 0 && (await askKeeperToStop(game.pid));
  await endGroup(game.pid, { ...options, graceMs, wereAsked });
}

/** Reads what `ps` lists on macOS: process, group and name. */
export function parseGroup(listing: string, group: number): GroupMember[] {
  return listing.split('\n').flatMap((line) => {
    const [, pid, of, name = ''] = /^\s*(\d+)\s+(\d+)\s+(.*\S)/.exec(line) ?? [];
    return Number(of) === group ? [{ pid: Number(pid), name }] : [];
  });
}

const ask = async (program: string, ...args: string[]) =>
  (await runProgram(program, args, { timeoutMs: 10_000 })).stdout;

async function membersOf(group: number): Promise<readonly GroupMember[]> {
  if (process.platform === 'linux') return linuxGroup(group);
  return parseGroup(await ask('ps', '-A', '-o', 'pid=,pgid=,comm='), group);
}

/** The Java that was started last of a program that was launched as `pid`, which may be a shell above it. */
export async function findJava(pid: number): Promise<number | undefined> {
  if (process.platform === 'win32') return findGameOnWindows(pid);
  return (await membersOf(pid)).findLast(({ name }) => /(?:^|\/)java$/.test(name))?.pid;
}

async function folderOf(pid: number): Promise<string | undefined> {
  if (process.platform === 'linux') return readlink(`/proc/${pid}/cwd`).catch(() => undefined);
  return /^n(.*)$/m.exec(await ask('lsof', '-a', '-d', 'cwd', '-p', String(pid), '-Fn'))?.[1];
}

/** A noted number may belong to somebody else by now, and the script above a game may be gone: where they work tells. */
async function worksIn(group: number, folder: string): Promise<boolean> {
  for (const { pid } of await membersOf(group)) {
    const place = await folderOf(pid);
    if (place !== undefined && isWithin(await placeOf(place), folder)) return true;
  }
  return false;
}

export interface WindowsProcess {
  readonly pid: number;
  readonly parent: number;
  readonly name: string;
  /** In milliseconds since 1970. */
  readonly startedAt: number;
}

/** Reads what the script of `findOnWindows` prints. */
export const parseWindowsProcesses = (said: string): WindowsProcess[] =>
  said.split('\n').flatMap((line) => {
    const [, pid, parent, startedAt, name = ''] = /^(\d+) (\d+) (\d+) (.*\S)/.exec(line) ?? [];
    return pid ? [{ pid: Number(pid), parent: Number(parent), startedAt: Number(startedAt), name }] : [];
  });

/**
 * Windows tells no working folder. There, a game that was started before its number was noted is still the one noted,
 * and one without a number is what the service launched after it had noted that it would.
 */
export function findNotedGame(
  processes: readonly WindowsProcess[],
  { pid, ts, launcher }: GameNote,
  keeper = basename(process.execPath),
): number | undefined {
  const games = processes.filter(
    ({ name }) => name === keeper || /^(?:javaw?|bedrock_server|cmd|bash)\.exe$/i.test(name),
  );
  const found = pid
    ? games.find((game) => game.pid === pid && game.startedAt <= ts)
    : games.find((game) => game.parent === launcher && game.startedAt >= ts);
  return found?.pid;
}

/** A file that is younger than its own date came here with a copied folder: what it notes runs elsewhere. */
const isAtHome = async (folder: string, { ts }: GameNote) =>
  (await stat(join(folder, GAME_NOTE))).birthtimeMs <= ts + 5000;

async function findOnWindows(folder: string, note: GameNote): Promise<number | undefined> {
  const { pid, launcher } = note;
  if (pid ? !isAlive(pid) : !launcher) return undefined;
  if (!(await isAtHome(folder, note))) return undefined;
  const program = join(
    process.env.SystemRoot ?? 'C:\\Windows',
    'System32/WindowsPowerShell/v1.0/powershell.exe',
  );
  const filter = pid ? `ProcessId=${pid}` : `ParentProcessId=${launcher}`;
  const script = `Get-CimInstance Win32_Process -Filter "${filter}" | ForEach-Object {
    "$($_.ProcessId) $($_.ParentProcessId) $(([DateTimeOffset]$_.CreationDate).ToUnixTimeMilliseconds()) $($_.Name)" }`;
  const said = await ask(program, '-NoProfile', '-NonInteractive', '-Command', script);
  return findNotedGame(parseWindowsProcesses(said), note);
}
