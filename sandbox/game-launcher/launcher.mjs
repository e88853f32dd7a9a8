// Stands in for the launcher of the game: takes the same arguments, notes down how it was called, says what it was told to
// and starts a "game", a process that looks like one from outside and plays nothing. Like the real game, it ends at once
// when a mod in its folder needs another one that is not there.
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPromise } from 'yauzl';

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

/** What a jar says of itself to Fabric; undefined for one that is no mod for it. */
async function readMod(path) {
  try {
    const zip = await openPromise(path);
    for await (const entry of zip.eachEntry()) {
      if (entry.fileName === 'fabric.mod.json') {
        return JSON.parse(await text(await zip.openReadStreamPromise(entry)));
      }
    }
  } catch {} // Fabric leaves out what is no archive
  return undefined;
}

const OF_THE_GAME = ['minecraft', 'java', 'fabricloader'];

async function missingMods() {
  const mods = join(folder, 'mods');
  const jars = existsSync(mods) ? readdirSync(mods).filter((name) => name.endsWith('.jar')) : [];
  const found = (await Promise.all(jars.map((name) => readMod(join(mods, name))))).filter(Boolean);
  const there = new Set([...OF_THE_GAME, ...found.flatMap(({ id, provides = [] }) => [id, ...provides])]);
  return found.flatMap(({ id, name = id, version, depends = {} }) =>
    Object.keys(depends)
      .filter((need) => !there.has(need))
      .map(
        (need) => `\t - Mod '${name}' (${id}) ${version} requires any version of ${need}, which is missing!`,
      ),
  );
}

const missing = args.some((arg) => /^(?:fabric|quilt):/.test(arg)) ? await missingMods() : [];
if (missing.length > 0) {
  process.stdout.write(`Incompatible mods found!\n${missing.join('\n')}\n`);
  game.kill();
  process.exit(1);
}
process.stdout.write(says.join('\n'));
if (exitCode === undefined) {
  game.on('exit', (code) => process.exit(code ?? 1));
} else {
  await sleep(afterMs);
  if (!leavesGame) game.kill();
  process.exit(exitCode);
}
