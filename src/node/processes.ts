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
import { codeOf, messageOf } from './errors';
import { javaProgram } from './java-program';
import { unicodeEnvironment } from './locale';

const onWindows = process.platform === 'win32';

interface ProgramOptions extends Omit<SpawnOptions, 'shell' | 'detached' | 'windowsHide'> {
  /** On Windows a program ends together with its parent process unless this is set. Other systems never do that. */
  readonly outlivesParent?: boolean;
  /** Windows hides the first window of every other program, including consoles. */
  readonly hasWindow?: boolean;
}

/**
 * Starts a program that `endGroup` can end together with all of its children. No shell is involved, so arguments
 * arrive unchanged. The caller must listen to the child's `error` event, which reports a failed start.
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
  { outlivesParent = false, hasWindow = false, ...options }: ProgramOptions = {},
) {
  const detached = !onWindows || outlivesParent;
  const all = { ...options, shell: false, detached, windowsHide: !hasWindow };
  try {
    return spawn(javaProgram(command), args, all);
  } catch (error) {
    // Node throws some errors, such as that of a program that Windows blocks. A missing program is always an event.
    const failed = spawn(`${process.execPath}.missing`, [], all);
    return failed.once('error', (event) => Object.assign(event, error, { message: messageOf(error) }));
  }
}

/** The state of a process on Linux. */
function statusOf(pid: number | string) {
  try {
    const stat = readFileSync(`/proc/${pid}/stat`, 'latin1');
    const nameEnd = stat.lastIndexOf(')');
    const fields = stat.slice(nameEnd + 2).split(' ');
    const [state, , group, session] = fields;
    return {
      name: stat.slice(stat.indexOf('(') + 1, nameEnd),
      finished: state === 'Z' || state === 'X',
      group: Number(group),
      session: Number(session),
      startedAt: Number(fields[19]),
    };
  } catch {
    return undefined;
  }
}

/** All running processes on Linux, the oldest first. */
export function linuxProcesses() {
  const running = readdirSync('/proc').flatMap((entry) => {
    const status = /^\d+$/.test(entry) ? statusOf(entry) : undefined;
    return status && !status.finished ? [{ pid: Number(entry), ...status }] : [];
  });
  return running.sort((a, b) => a.startedAt - b.startedAt || a.pid - b.pid);
}

function hasProcess(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return true;
  } catch (error) {
    return codeOf(error) === 'EPERM'; // the process exists but belongs to another user
  }
}

/** Whether a process runs. An ended process counts as gone even before its parent has collected its exit code. */
export function isAlive(pid: number): boolean {
  if (!Number.isSafeInteger(pid) || pid <= 0 || !hasProcess(pid)) return false;
  return process.platform !== 'linux' || statusOf(pid)?.finished !== true;
}

/** Whether a process or any other member of its group runs. */
function isGroupAlive(pid: number): boolean {
  if (isAlive(pid)) return true;
  if (onWindows || !hasProcess(-pid)) return false;
  return process.platform !== 'linux' || linuxProcesses().some(({ group }) => group === pid);
}

async function goneWithin(pid: number, ms: number): Promise<boolean> {
  const end = performance.now() + ms;
  for (let pause = 5; isGroupAlive(pid); pause = Math.min(2 * pause, 100)) {
    const left = end - performance.now();
    if (left <= 0) return false;
    await abortableSleep(Math.min(pause, left));
  }
  return true;
}

export const taskkillProgram = (): string =>
  join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');

/** Returns false when Windows reports that the process can only be ended by force. */
function taskkill(pid: number, force: boolean): Promise<boolean> {
  const args = ['/PID', String(pid), '/T', ...(force ? ['/F'] : [])];
  return new Promise((resolve) => {
    const child = startProgram(taskkillProgram(), args, { stdio: 'ignore' });
    child.once('error', () => resolve(false));
    child.once('exit', (code) => resolve(code === 0));
  });
}

/** Signals the whole group, or only the process if it leads none. Returns false when the signal has no effect. */
async function sendSignal(pid: number, signal: NodeJS.Signals): Promise<boolean> {
  if (onWindows) return taskkill(pid, signal === 'SIGKILL');
  for (const target of [-pid, pid]) {
    try {
      return process.kill(target, signal);
    } catch {
      // There is no such group, or it has ended meanwhile. The caller checks for remaining processes afterwards.
    }
  }
  return false;
}

export interface EndOptions {
  /** How long the processes may take to end after the request; 0 ends them by force at once. */
  readonly graceMs?: number;
  /** The signal of the request. */
  readonly signal?: NodeJS.Signals;
  /** The processes have already received a request of another kind. */
  readonly wasRequested?: boolean;
  /** Asked after each `graceMs`: the processes get the same time once more while this returns true. */
  readonly needsMoreTime?: () => boolean;
}

/**
 * Ends a program with its children: sends a request, waits, and then uses force. Resolves when all of them have
 * ended, and throws when one cannot be ended. Children with a group of their own are not ended, except on Windows.
 */
export async function endGroup(
  program: number | ChildProcess,
  { graceMs = 5000, signal = 'SIGTERM', wasRequested = false, needsMoreTime }: EndOptions = {},
): Promise<void> {
  const child = typeof program === 'number' ? undefined : program;
  const pid = typeof program === 'number' ? program : program.pid;
  if (pid === undefined) return; // the program has never started
  // 0, 1 and negative numbers would signal our own group, the system or all processes.
  if (!Number.isSafeInteger(pid) || pid <= 1 || pid === process.pid) {
    throw new Error(`Process ${pid} must not be ended`);
  }
  const hasExited = () => !child || child.exitCode !== null || child.signalCode !== null;
  if (onWindows && child && hasExited()) return; // its process id may already belong to another program

  const ask = async () => wasRequested || (await sendSignal(pid, signal));
  if (!(await end(pid, graceMs, ask, needsMoreTime))) throw new Error(`Process ${pid} cannot be ended`);
  if (!hasExited()) await new Promise((resolve) => child?.once('exit', resolve));
}

async function end(
  pid: number,
  graceMs: number,
  ask: () => Promise<boolean>,
  needsMoreTime: () => boolean = () => false,
): Promise<boolean> {
  if (!isGroupAlive(pid)) return true;
  if (graceMs > 0 && (await ask())) {
    do if (await goneWithin(pid, graceMs)) return true;
    while (needsMoreTime());
  }
  await sendSignal(pid, 'SIGKILL');
  return goneWithin(pid, 10_000);
}

interface RunOptions {
  readonly cwd?: string;
  /** Replaces the environment of this process instead of adding to it. */
  readonly env?: NodeJS.ProcessEnv;
  /** See `startProgram`. */
  readonly hasWindow?: boolean;
  readonly signal?: AbortSignal;
  readonly timeoutMs?: number;
  /** The number of characters kept from the end of each output. */
  readonly maxOutput?: number;
}

export interface ProgramResult {
  /** Null when a signal has ended the program. */
  readonly code: number | null;
  readonly stdout: string;
  readonly stderr: string;
}

/**
 * Runs a program and returns its output with any exit code. Throws when the program cannot be started. After a
 * cancellation or `timeoutMs`, ends the program with its children and throws.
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
    deadline.setLimit(timeoutMs, `${command} did not finish within ${(timeoutMs ?? 0) / 1000} s`);
    const code = await abortable(exit, deadline.signal);
    // A background process of the program may hold the outputs open for ever.
    deadline.setLimit(500);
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

/** The output of `ps` with complete lines and with names in any script. */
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
