import {
  type ChildProcess,
  type ChildProcessWithoutNullStreams,
  type SpawnOptions,
  spawn,
} from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import { abortable, abortableSleep, Deadline, throwIfAborted } from './cancellation';
import { codeOf } from './errors';
import { javaProgram } from './java-program';
import { unicodeEnvironment } from './locale';

const onWindows = process.platform === 'win32';

interface ProgramOptions extends Omit<SpawnOptions, 'shell' | 'detached' | 'windowsHide'> {
  /** On Windows a program ends with the one that has started it unless this is set. Elsewhere none does. */
  readonly outlivesUs?: boolean;
  /** Windows hides the first window of every other program, and their consoles with it. */
  readonly hasWindow?: boolean;
}

/**
 * Starts a program whose whole family `endGroup` can end. No shell is involved: arguments arrive as they stand.
 * The caller listens to the child's `error`, which tells that it could not be started.
 */
export function startProgram(
  command: string,
  args: readonly string[],
  options?: ProgramOptions & { stdio?: 'pipe' },
): ChildProcessWithoutNullStreams;
export function startProgram(command: string, args: readonly string[], options: ProgramOptions): ChildProcess;
export function startProgram(
  command: string,
  args: readonly string[],
  { outlivesUs = false, hasWindow = false, ...options }: ProgramOptions = {},
) {
  const detached = !onWindows || outlivesUs;
  return spawn(javaProgram(command), args, { ...options, shell: false, detached, windowsHide: !hasWindow });
}

/** What Linux tells about a process. */
function statusOf(pid: number | string) {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
    const nameEnd = stat.lastIndexOf(')');
    const [state, , group] = stat.slice(nameEnd + 2).split(' ');
    const name = stat.slice(stat.indexOf('(') + 1, nameEnd);
    return { name, finished: state === 'Z' || state === 'X', group: Number(group) };
  } catch {
    return undefined;
  }
}

export interface GroupMember {
  readonly pid: number;
  /** The program's name, on some systems with its path. */
  readonly name: string;
}

/** What runs of a process group on Linux, the oldest first. */
export function linuxGroup(group: number): GroupMember[] {
  return readdirSync('/proc').flatMap((entry) => {
    const status = /^\d+$/.test(entry) ? statusOf(entry) : undefined;
    return status?.group === group && !status.finished ? [{ pid: Number(entry), name: status.name }] : [];
  });
}

function answers(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codeOf(error) === 'EPERM'; // it is there, but somebody else's
  }
}

/** Whether a process runs. One that has ended counts as gone, even when its parent has not taken note yet. */
export function isAlive(pid: number): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 0 || !answers(pid)) return false;
  return process.platform !== 'linux' || statusOf(pid)?.finished !== true;
}

/** Whether anything runs of the process and of the group that it leads. */
function groupRuns(pid: number): boolean {
  if (isAlive(pid)) return true;
  if (onWindows || !answers(-pid)) return false;
  return process.platform !== 'linux' || linuxGroup(pid).length > 0;
}

async function goneWithin(pid: number, ms: number): Promise<boolean> {
  const end = performance.now() + ms;
  for (let pause = 5; groupRuns(pid); pause = Math.min(2 * pause, 100)) {
    const left = end - performance.now();
    if (left <= 0) return false;
    await abortableSleep(Math.min(pause, left));
  }
  return true;
}

/** Answers false when Windows says that the process cannot be asked, only forced. */
function taskkill(pid: number, force: boolean): Promise<boolean> {
  const program = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
  const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
  return new Promise((resolve) => {
    const child = spawn(program, args, { stdio: 'ignore', windowsHide: true });
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code === 0));
  });
}

/** Tells the whole group, or the process alone when it leads none. Answers false when that is of no use. */
async function tell(pid: number, signal: NodeJS.Signals): Promise<boolean> {
  if (onWindows) return taskkill(pid, signal === 'SIGKILL');
  for (const target of [-pid, pid]) {
    try {
      return process.kill(target, signal);
    } catch {
      // No such group, or it has ended meanwhile: whether something is left is looked up afterwards.
    }
  }
  return false;
}

export interface EndOptions {
  /** How long the processes may take to end by themselves; 0 forces them at once. */
  readonly graceMs?: number;
  /** What asks them to. */
  readonly signal?: NodeJS.Signals;
  /** They have been asked already, in a way of their own. */
  readonly wereAsked?: boolean;
}

/**
 * Ends a program with its children: asks, waits, then forces. Answers when all of them are gone and fails when one
 * cannot be ended. Children that made a group of their own are left alone, except on Windows.
 */
export async function endGroup(
  program: number | ChildProcess,
  { graceMs = 5000, signal = 'SIGTERM', wereAsked = false }: EndOptions = {},
): Promise<void> {
  const child = typeof program === 'number' ? undefined : program;
  const pid = typeof program === 'number' ? program : program.pid;
  if (pid === undefined) return; // it never started
  // 0, 1 and negative numbers would reach our own group, the system or everything.
  if (!Number.isSafeInteger(pid) || pid <= 1 || pid === process.pid) {
    throw new Error(`Process ${pid} must not be ended`);
  }
  const hasExited = () => !child || child.exitCode !== null || child.signalCode !== null;
  if (onWindows && child && hasExited()) return; // its number may already be somebody else's

  const ask = async () => wereAsked || (await tell(pid, signal));
  if (!(await end(pid, graceMs, ask))) throw new Error(`Process ${pid} cannot be ended`);
  if (!hasExited()) await new Promise((resolve) => child?.once('exit', resolve));
}

async function end(pid: number, graceMs: number, ask: () => Promise<boolean>): Promise<boolean> {
  if (!groupRuns(pid)) return true;
  if (graceMs > 0 && (await ask()) && (await goneWithin(pid, graceMs))) return true;
  await tell(pid, 'SIGKILL');
  return goneWithin(pid, 10_000);
}

export interface RunOptions {
  readonly cwd?: string;
  /** The whole environment, not an addition to ours. */
  readonly env?: NodeJS.ProcessEnv;
  /** As for `startProgram`. */
  readonly hasWindow?: boolean;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  /** Characters kept of each of the two outputs, the last ones. */
  readonly maxOutput?: number;
}

export interface ProgramResult {
  /** Null when a signal ended the program. */
  readonly code: number | null;
  readonly stdout: string;
  readonly stderr: string;
}

/**
 * Runs a program to its end and answers what it said, whatever its exit code. Fails when it cannot be started, and,
 * after ending it with its children, when it is cancelled or takes longer than `timeoutMs`.
 */
export async function runProgram(
  command: string,
  args: readonly string[],
  { cwd, env, hasWindow, signal, timeoutMs, maxOutput = 10 * 1024 * 1024 }: RunOptions = {},
): Promise<ProgramResult> {
  throwIfAborted(signal);
  const child = startProgram(command, args, { cwd, env, hasWindow });
  const deadline = new Deadline(signal);
  child.stdin.on('error', () => {}).end();
  const stdout = keepEnd(child.stdout, maxOutput);
  const stderr = keepEnd(child.stderr, maxOutput);
  const closed = new Promise((resolve) => child.once('close', resolve));
  const exit = new Promise<number | null>((resolve, reject) => {
    child.once('error', reject);
    child.once('exit', resolve);
  });
  try {
    deadline.allow(timeoutMs, `${command} did not finish within ${(timeoutMs ?? 0) / 1000} s`);
    const code = await abortable(exit, deadline.signal);
    // Something it left running in the background may hold the outputs open for ever.
    deadline.allow(500);
    await abortable(closed, deadline.signal).catch(() => {});
    return { code, stdout: stdout(), stderr: stderr() };
  } catch (error) {
    await endGroup(child, { graceMs: 2000 });
    throw error;
  } finally {
    deadline.end();
    child.stdout.destroy();
    child.stderr.destroy();
  }
}

/** What `ps` lists: with whole lines, and with names in any script. */
export async function runPs(...args: readonly string[]): Promise<string> {
  const options = { env: unicodeEnvironment(), timeoutMs: 10_000 };
  return (await runProgram('ps', ['-ww', ...args], options)).stdout;
}

function keepEnd(stream: Readable, length: number): () => string {
  const chunks: string[] = [];
  let total = 0;
  stream.setEncoding('utf8').on('data', (chunk: string) => {
    chunks.push(chunk);
    total += chunk.length;
    while (total - (chunks[0]?.length ?? 0) >= length) total -= chunks.shift()?.length ?? 0;
  });
  return () => chunks.join('').slice(-length);
}
