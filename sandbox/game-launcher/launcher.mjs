// Stands in for the launcher of the game: takes the same arguments, notes down how it was called, says what it was told to
// and starts a "game", a process that looks like one from outside and plays nothing.
import { spawn } from 'node:child_process';
import { appendFileSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

const args = process.argv.slice(2);
const optionOf = (name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);
const readJson = (path) => JSON.parse(readFileSync(path, 'utf8'));

const { GAME_LAUNCHER_ORDERS: orders, GAME_LAUNCHER_RECORD: record } = process.env;
const {
  says = ['Loaded the version', 'The game is running'],
  /** Undefined: it goes on for as long as the game does. */
  exitCode,
  afterMs = 0,
  /** What it makes of the token with which it can renew the sign-in. */
  renewsTo,
  /** The game outlives it. */
  leavesGame = false,
} = orders ? readJson(orders) : {};

const accountFile = optionOf('--msa-db-file');
const account = accountFile && { ...readJson(accountFile), mode: statSync(accountFile).mode & 0o777 };
if (renewsTo) {
  const { accounts } = readJson(accountFile);
  writeFileSync(accountFile, JSON.stringify({ accounts: [{ ...accounts[0], refresh_token: renewsTo }] }));
}

/** Nobody has to look for it when a trial was broken off. */
const LIFETIME_MS = 600_000;
const folder = optionOf('--mc-dir');
const game = spawn(
  process.execPath,
  ['-e', `setTimeout(() => {}, ${LIFETIME_MS})`, '--', '--gameDir', folder],
  {
    argv0: 'java',
    stdio: 'ignore',
    detached: leavesGame,
  },
);
if (record) {
  const call = { args, cwd: process.cwd(), account, pid: process.pid, game: game.pid };
  appendFileSync(record, `${JSON.stringify(call)}\n`);
}
process.stdout.write(says.join('\n'));
if (exitCode === undefined) {
  game.on('exit', (code) => process.exit(code ?? 1));
} else {
  await sleep(afterMs);
  if (!leavesGame) game.kill();
  process.exit(exitCode);
}
