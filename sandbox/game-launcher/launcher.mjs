// Stands in for the launcher of the game, PortableMC 5: takes the same arguments, records its calls, reports
// downloads that do not happen, and starts a "game", a process that only looks like one from outside. Like the real
// game, it ends at once when a mod in its folder needs a missing one.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { appendFileSync, existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { setTimeout as sleep } from 'node:timers/promises';
import { openPromise } from 'yauzl';

const args = process.argv.slice(2);
const optionOf = (name) => (args.includes(name) ? args[args.indexOf(name) + 1] : undefined);
const readJson = (path) => JSON.parse(readFileSync(path, 'utf8'));
const say = (line) => process.stdout.write(`${line}\n`);

const { GAME_LAUNCHER_ORDERS: orders, GAME_LAUNCHER_RECORD: record } = process.env;
const {
  says = ['Loaded the version', 'The game is running'],
  exitCode,
  afterMs = 0,
  renewsTo,
  refuses,
  fetchMs = 0,
} = orders ? readJson(orders) : {};

const accountFile = optionOf('--msa-db-file');
const given = accountFile && readJson(accountFile);
if (renewsTo) {
  const { refreshToken: refresh_token, accessToken: access_token } = renewsTo;
  const renewed = { ...given.accounts[0], refresh_token, access_token };
  writeFileSync(accountFile, JSON.stringify({ accounts: [renewed] }));
}

const fail = (reason) => {
  say(`\r[FAILED] ${reason}`);
  process.exit(1);
};

if (refuses === '') process.exit(1); // without a message
if (refuses) fail(refuses);

/**
 * Game versions of the sandbox for which NeoForge has only previews. The launcher uses these only when they are
 * named.
 */
const ONLY_PREVIEWS = /^1\.21\.10$|snapshot/;
const [loader, game, loaderVersion] = (optionOf('start') ?? '').split(':');
if (loader === 'neoforge' && !loaderVersion && ONLY_PREVIEWS.test(game))
  fail(`No loader version for ${game}`);
if (loader === 'forge' && !game && !/^\d[\w.]*-\d/.test(loaderVersion)) fail(`No version ${loaderVersion}`);

const folder = optionOf('--mc-dir');
const FILES = 50;
for (let file = 1; file <= FILES; file++) {
  process.stdout.write(`\r[  ..  ] Downloading... ${file}/${FILES}`);
  if (fetchMs > 0) await sleep(fetchMs / FILES);
}
say(`\r[  OK  ] Downloaded ${FILES} files`);

const token = accountFile && readJson(accountFile).accounts[0].access_token;
const forJava = args.filter((arg) => arg.startsWith('--jvm-arg=')).map((arg) => arg.slice(10));
const isVerbose = process.env.PMC_VERBOSE === '1';
if (isVerbose) {
  const forGame = ['--gameDir', folder, ...(token ? ['--accessToken', token] : [])];
  say(`\r[ INFO ] Arguments: ${[...forJava, ...forGame].join(' ')}`);
}

/** A game that a test has left behind ends with the folder of that test. */
const PLAY = `setInterval(() => require('node:fs').existsSync(process.argv[2]) || process.exit(), 2000)`;
const played = spawn(process.execPath, ['-e', PLAY, '--', '--gameDir', folder], {
  argv0: 'java',
  stdio: 'ignore',
});
if (record) {
  const account = given && { ...given, mode: statSync(accountFile).mode & 0o777 };
  const call = { args, cwd: process.cwd(), account, pid: process.pid, game: played.pid };
  appendFileSync(record, `${JSON.stringify(call)}\n`);
}
say('\r[  OK  ] Launched');

/** The Fabric metadata of a jar, or undefined. */
async function readMod(path) {
  try {
    const zip = await openPromise(path);
    for await (const entry of zip.eachEntry()) {
      if (entry.fileName === 'fabric.mod.json') {
        return JSON.parse(await text(await zip.openReadStreamPromise(entry)));
      }
    }
  } catch {} // Fabric ignores files that are not archives
  return undefined;
}

const OF_THE_GAME = ['minecraft', 'java', 'fabricloader'];

async function missingMods() {
  const mods = join(folder, 'mods');
  const jars = existsSync(mods) ? readdirSync(mods).filter((name) => name.endsWith('.jar')) : [];
  const found = (await Promise.all(jars.map((name) => readMod(join(mods, name))))).filter(Boolean);
  const present = new Set([...OF_THE_GAME, ...found.flatMap(({ id, provides = [] }) => [id, ...provides])]);
  return found.flatMap(({ id, name = id, version, depends = {} }) =>
    Object.keys(depends)
      .filter((need) => !present.has(need))
      .map(
        (need) => `\t - Mod '${name}' (${id}) ${version} requires any version of ${need}, which is missing!`,
      ),
  );
}

/** Always ends with 0, and prints the game's exit code only in verbose mode. */
function end(code) {
  if (isVerbose) say(`\r[ INFO ] Terminated: ${code}`);
  process.exit(0);
}

const missing = ['fabric', 'quilt'].includes(loader) ? await missingMods() : [];
if (missing.length > 0) {
  say(`Incompatible mods found!\n${missing.join('\n')}`);
  played.kill();
  end(1);
}
process.stdout.write(says.map((line) => `${line}\n`).join(''));
if (exitCode === undefined) {
  const [code] = await once(played, 'exit');
  end(code ?? 0);
}
await sleep(afterMs);
played.kill();
end(exitCode);
