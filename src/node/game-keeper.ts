import type { ChildProcessWithoutNullStreams, SpawnOptions } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect } from 'node:net';
import { abortableSleep } from './cancellation';
import { codeOf } from './errors';
import { canonicalPath } from './paths';
import { startProgram } from './processes';

/*
 * Windows has no signal that lets a game save, and ends a program together with its parent process. So a small
 * program, the keeper, runs between the control service and its game. When the service has ended, or another program
 * asks for it, the keeper lets the game save and end.
 *
 * The keeper listens on a named pipe for the server's folder, and Windows allows only one listener. This prevents a
 * second game there, and lets every other program find the first one.
 */

/** The pipe of the keeper for a folder's game. */
export async function keeperPipe(folder: string): Promise<string> {
  const digest = createHash('sha256').update(await canonicalPath(folder));
  return `\\\\.\\pipe\\vezorivarive-game-${digest.digest('hex').slice(0, 32)}`;
}

/**
 * The keeper launches the game on the first line, which is empty, and passes on all others. A script would start the
 * game again after "stop", so the script is ended first; the extra pipe closes when the game has ended too.
 */
const PROGRAM = `
const { spawn } = require('node:child_process');
const [pipe, command, ...args] = process.argv.slice(1);
let game;
let isStopping = false;
function fail(error) {
  console.error(error.message);
  process.exit(1);
}
function launch() {
  game = spawn(command, args, { stdio: ['pipe', 'inherit', 'inherit', 'pipe'], windowsHide: true });
  game.stdin.on('error', () => {});
  game.on('error', fail);
  const gone = new Promise((resolve) => game.stdio[3].resume().on('error', resolve).on('close', resolve));
  game.on('exit', async (code) => {
    if (isStopping && command === 'cmd') await gone;
    process.exit(code ?? 1);
  });
}
function stop() {
  if (!game) process.exit(1);
  game.stdin.write('stop\\n');
  isStopping = true;
  if (command === 'cmd') game.kill();
}
require('node:net').createServer((caller) => {
  caller.on('error', () => {}).on('data', stop).write(String(process.pid));
}).on('error', fail).listen(pipe, () => {
  process.stdin.on('end', stop).on('error', stop).on('data', (typed) => {
    if (game) return game.stdin.write(typed);
    launch();
    if (typed.length > 1) game.stdin.write(typed.subarray(1));
  });
});
`;

/**
 * Returns the process id of the keeper that listens on a pipe, or undefined. With `wanted`, also sends that request.
 */
export const askKeeper = (pipe: string, wanted?: 'stop'): Promise<number | undefined> =>
  new Promise((resolve, reject) => {
    const connection = connect(pipe);
    connection.on('data', (pid) => {
      connection.end(wanted ?? '');
      resolve(Number(pid));
    });
    connection.on('error', (error) => {
      // The keeper belongs to another user.
      if (/^(?:EPERM|EACCES)$/.test(codeOf(error) ?? '')) reject(error);
    });
    connection.on('close', () => resolve(undefined));
  });

/** Starts a keeper, which launches the game on its first line. Throws when another game runs in the folder. */
export async function startKeeper(
  pipe: string,
  [command, ...args]: readonly [string, ...string[]],
  options: Pick<SpawnOptions, 'cwd' | 'env'>,
): Promise<ChildProcessWithoutNullStreams> {
  const keeper = startProgram(process.execPath, ['-e', PROGRAM, '--', pipe, command, ...args], {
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
