import type { ChildProcessWithoutNullStreams, SpawnOptions } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { constants } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { connect } from 'node:net';
import { tmpdir } from 'node:os';
import { resolve } from 'node:path';
import { abortableSleep } from './cancellation';
import { codeOf } from './errors';
import { isFileLocked } from './file-lock';
import { canonicalPath } from './paths';
import { startProgram, taskkillProgram } from './processes';
import { parseProcessList, processListers } from './windows-processes';

/*
 * Windows has no signal that lets a game save, and ends a program together with its parent process. So a small
 * program, the keeper, runs between the control service and its game. When the service has ended, or another program
 * asks for it, the keeper lets the game save and end.
 *
 * The keeper listens on a named pipe for the server's folder, and Windows allows only one listener. This prevents a
 * second game there, and lets every other program find the first one.
 *
 * When the user ends only the keeper, Windows also ends the script that it has started, but not the game below the
 * script. So all processes of a script inherit a lock, which shows that the game still runs.
 */

/** The pipe of the keeper for a folder's game. */
export async function keeperPipe(folder: string): Promise<string> {
  const digest = createHash('sha256').update(await canonicalPath(folder));
  return `\\\\.\\pipe\\vezorivarive-game-${digest.digest('hex').slice(0, 32)}`;
}

/** Creates a file for writing. The last flag is libuv's, and refuses all other programs on Windows. */
const OPEN_ALONE = constants.O_CREAT | constants.O_RDWR | 0x10000000;

/** The path of the lock, and of the script's process id, without their endings. */
const traceOf = (pipe: string) => resolve(tmpdir(), pipe.slice(pipe.lastIndexOf('\\') + 1));

/** The process id of a script that has ended together with its keeper, while processes below the script still run. */
export async function findAbandonedScript(pipe: string): Promise<number | undefined> {
  const trace = traceOf(pipe);
  const script = Number(await readFile(`${trace}.pid`, 'utf8').catch(() => ''));
  const isAbandoned = script > 0 && (await isFileLocked(`${trace}.lock`)) && !(await askKeeper(pipe));
  return isAbandoned ? script : undefined;
}

/**
 * The keeper launches the game on the first line, which is empty, and passes on all others. A script could start the
 * game again after "stop", so the keeper ends the script as soon as the game has ended. Before that, the script stays:
 * Windows finds a game that has to be ended by force only through its running parents. The extra pipe closes when all
 * of them have ended. A function is sent as text, because this program cannot import modules of ours.
 */
const program = () => `
const { spawn, spawnSync } = require('node:child_process');
const { openSync, writeFileSync } = require('node:fs');
const { setTimeout: sleep } = require('node:timers/promises');
const parseProcessList = ${parseProcessList};
const [pipe, trace, command, ...args] = process.argv.slice(1);
let game;
let isStopping = false;
process.on('uncaughtException', (error) => {
  console.error(error.message);
  process.exit(1);
});
// Another program may have the file open for a moment, to see whether it is locked.
function openLock(attempts = 100) {
  try {
    return openSync(trace + '.lock', ${OPEN_ALONE});
  } catch (error) {
    if (attempts === 0) throw error;
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 20);
    return openLock(attempts - 1);
  }
}
function launch() {
  const isScript = command === 'cmd';
  const stdio = ['pipe', 'inherit', 'inherit', 'pipe', ...(isScript ? [openLock()] : [])];
  game = spawn(command, args, { stdio, windowsHide: true });
  if (isScript) writeFileSync(trace + '.pid', String(game.pid));
  game.stdin.on('error', () => {});
  const gone = new Promise((resolve) => game.stdio[3].resume().on('error', resolve).on('close', resolve));
  game.on('exit', async (code) => {
    if (isStopping && command === 'cmd') await gone;
    process.exit(code ?? 1);
  });
}
// Returns the Java process that the script waits for, not one that the game itself has started.
function findGame() {
  for (const [lister, options] of ${JSON.stringify(processListers())}) {
    const { stdout } = spawnSync(lister, options, { encoding: 'utf8', windowsHide: true, timeout: 15000 });
    const processes = parseProcessList(stdout ?? '');
    const family = [game.pid];
    for (const ancestor of family) {
      for (const { name, parent, pid } of processes) {
        if (parent !== ancestor || family.includes(pid)) continue;
        if (/^javaw?(?:\\.exe)?$/i.test(name)) return pid;
        family.push(pid);
      }
    }
  }
}
function isAlive(pid) {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
async function stop() {
  if (!game) process.exit(1);
  if (isStopping) return;
  isStopping = true;
  const java = command === 'cmd' && findGame();
  game.stdin.write('stop\\n');
  if (command !== 'cmd') return;
  if (java) {
    while (isAlive(java)) await sleep(20);
    const options = ['/PID', String(game.pid), '/T', '/F'];
    spawnSync(${JSON.stringify(taskkillProgram())}, options, { windowsHide: true });
  }
  game.kill();
}
require('node:net').createServer((caller) => {
  caller.on('error', () => {}).on('data', stop).write(String(process.pid));
}).listen(pipe, () => {
  process.stdin.on('end', stop).on('error', stop).on('data', (typed) => {
    if (game) return game.stdin.write(typed);
    launch();
    if (typed.length > 1) game.stdin.write(typed.subarray(1));
  });
});
`;

/**
 * Returns the process id of the keeper that listens on a pipe, or undefined. With `request`, also sends that request.
 */
export const askKeeper = (pipe: string, request?: 'stop'): Promise<number | undefined> =>
  new Promise((resolve, reject) => {
    const connection = connect(pipe);
    connection.on('data', (pid) => {
      connection.end(request ?? '');
      resolve(Number(pid));
    });
    connection.on('error', (error) => {
      // The keeper belongs to another user.
      if (/^(?:EPERM|EACCES)$/.test(codeOf(error) ?? '')) reject(error);
    });
    connection.on('close', () => resolve(undefined));
  });

interface GameOptions extends Pick<SpawnOptions, 'cwd' | 'env'> {
  /** The game opens a window of its own. */
  readonly hasWindow?: boolean;
}

/**
 * Runs the program in its arguments. Windows hides the console of a program that the keeper starts, but the first
 * window too; the programs below it use the same console and show their windows.
 */
const WITH_WINDOW = `
const [command, ...args] = process.argv.slice(1);
require('node:child_process').spawn(command, args, { stdio: 'inherit' }).on('exit', (code) => process.exit(code ?? 1));
`;

/** Starts a keeper, which launches the game on its first line. Throws when another game runs in the folder. */
export async function startKeeper(
  pipe: string,
  command: readonly [program: string, ...args: string[]],
  { hasWindow, ...options }: GameOptions,
): Promise<ChildProcessWithoutNullStreams> {
  const game = hasWindow ? [process.execPath, '-e', WITH_WINDOW, '--', ...command] : command;
  const keeper = startProgram(process.execPath, ['-e', program(), '--', pipe, traceOf(pipe), ...game], {
    ...options,
    stdio: 'pipe',
    outlivesParent: true,
  });
  await once(keeper, 'spawn');
  for (;;) {
    const pid = await askKeeper(pipe);
    if (pid === keeper.pid) return keeper; // from here on, every other program finds the game
    if (pid || keeper.exitCode !== null) {
      keeper.kill();
      throw new Error(`Another game runs in ${options.cwd}`);
    }
    await abortableSleep(10);
  }
}
