import { connect } from 'node:net';

/*
 * Windows has no signal that lets a game save, and ends a program together with the one that has started it. So a small
 * program stands between the control service and its game. Once the service is gone, or another one asks for it, the
 * keeper has the game save and end.
 */

const pipeOf = (pid: number | string) => `\\\\.\\pipe\\vezorivarive-game-${pid}`;

/** It launches the game on the first line, which is empty, and hands on all others. */
const PROGRAM = `
const { spawn } = require('node:child_process');
const [command, ...args] = process.argv.slice(1);
let game;
const stop = () => (game ? game.stdin.write('stop\\n') : process.exit(1));
process.stdin.on('data', (typed) => {
  if (game) return game.stdin.write(typed);
  game = spawn(command, args, { stdio: ['pipe', 'inherit', 'inherit'], windowsHide: true });
  game.stdin.on('error', () => {});
  game.on('error', (error) => { console.error(error.message); process.exit(1); });
  game.on('exit', (code) => process.exit(code ?? 1));
  if (typed.length > 1) game.stdin.write(typed.subarray(1));
});
process.stdin.on('end', stop).on('error', stop);
require('node:net').createServer((caller) => caller.on('error', () => {}).on('data', stop))
  .listen(${JSON.stringify(pipeOf(''))} + process.pid).on('error', () => {});
`;

/** The arguments with which Node keeps a game. */
export const keeperArguments = (command: string, args: readonly string[]): readonly string[] => [
  '-e',
  PROGRAM,
  '--',
  command,
  ...args,
];

/** Asks the keeper of a game to have it save and end. Returns false when nothing listens there. */
export const askKeeperToStop = (pid: number): Promise<boolean> =>
  new Promise((resolve) => {
    const connection = connect(pipeOf(pid));
    connection.on('error', () => resolve(false));
    connection.on('connect', () => connection.end('stop', () => resolve(true)));
  });
