// `npm run test:windows [-- NAME …]`: runs the tests of host and control service with the Node of Windows, under Wine.
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { setUp } from '../setup.mjs';

/**
 * Picks the test files, bundles them while Wine starts, and runs each bundle in its own process
 * through run-test.mjs. Arguments are parts of file paths that narrow the choice. Up to four files
 * at a time share one Wine; then the test that needs a screen runs in a second one, and the trial
 * of the application comes last. Every result passes through `report`, whose count of failures
 * decides the exit code.
 */
const FOLDERS = ['src/node', 'mc_server/src', 'src/main'];
const APPLICATION = 'scripts/windows/application.ts';
/** The others run without a screen, because the browser of Linux shows their windows. */
const ON_SCREEN = 'src/main/shell/windows-helper/windows-helper.test.ts';
const MAX_PARALLEL = 4;
const TIMEOUT_MS = 10 * 60_000;

/** For each reason, the tests of a file that cannot pass under Wine; "*" stands for the whole file. */
const LEFT_OUT = JSON.parse(readFileSync(new URL('left-out.json', import.meta.url), 'utf8'));
/**
 * Joins the lists of all reasons: if one names test "x" of a file and another "y", the result is
 * ["x", "y"]. A file without an entry gives an empty list.
 */
const leftOutOf = (file) => Object.values(LEFT_OUT).flatMap((tests) => tests[file] ?? []);

const here = dirname(fileURLToPath(import.meta.url));
const root = join(here, '../..');
const out = join(root, 'dist/windows-tests');
// The folders and test names are relative paths, and are looked up from here.
process.chdir(root);

if (process.platform === 'win32') {
  console.log('This computer runs Windows, so `npm test` runs these tests too.');
  process.exit(0);
}
if (spawnSync('wine', ['--version']).status !== 0) {
  console.error('Please install Wine, then try again. On Debian and Ubuntu: sudo apt install wine64');
  process.exit(1);
}
setUp('tests');
const { startScreen, startWine } = await import('./wine.mjs'); // needs the packages
// Results of an earlier run must go, because `failuresOf` takes an existing JSON file as proof
// that the test ended.
rmSync(out, { recursive: true, force: true });

const wanted = process.argv.slice(2);
const isWanted = (file) => wanted.length === 0 || wanted.some((name) => file.includes(name));
/**
 * Takes a.test.ts but not a.rules.test.ts.
 */
const tests = FOLDERS.flatMap((folder) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((name) => /(?<!\.rules)\.test\.ts$/.test(name))
    .map((name) => join(folder, name)),
).filter((file) => isWanted(file) && !leftOutOf(file).includes('*'));
/**
 * src/main/a.test.ts becomes src/main/a.test.js below `out`. This agrees with the bundler only as
 * long as its `outbase` is the root.
 */
const builtOf = (file) => join(out, file.replace(/ts$/, 'js'));

/** Programs that the tests would build, which Node for Windows could not do under Wine. */
const BUILT = { buildService: join(out, 'dist/mc_server.js'), buildHost: join(out, 'dist/host.js') };

/** The built files are in another folder than their sources, but must find the files beside their sources. */
const atTheirPlace = {
  name: 'sources-at-their-place',
  // Replaces `import.meta.url` by an address that is computed when the test runs, and so by the
  // rules of Windows. A function named in BUILT returns its finished file at once. For that, it
  // must be the first exported async function of its source, with its head on one line.
  setup(build) {
    build.onLoad({ filter: /\.ts$/ }, ({ path }) => {
      const place = `urlOfSource(${JSON.stringify(path)}).href`;
      const text = readFileSync(path, 'utf8')
        .replaceAll('import.meta.url', place)
        .replace(/export async function (\w+)\(.*\{$/m, (head, name) =>
          BUILT[name] ? `${head} return ${JSON.stringify(BUILT[name])};` : head,
        );
      // The import goes on the first line of the source, so that line numbers in errors stay
      // right.
      const contents = text.includes(place)
        ? `import { pathToFileURL as urlOfSource } from 'node:url';${text}`
        : text;
      return { loader: 'ts', contents };
    });
  },
};

async function buildTests() {
  const { build, stop } = await import('esbuild');
  const { buildStale, nodeBuild } = await import('../build.mjs');
  const programs = {
    mc_server: 'mc_server/src/index.ts',
    host: 'src/main/workflows/testing/host-process.ts',
  };
  // The tests leave packages external and load them from node_modules at run time, while the two
  // programs follow the settings of `nodeBuild`.
  await Promise.all([
    buildStale(),
    build({ ...nodeBuild, splitting: true, entryPoints: programs, outdir: join(out, 'dist') }),
    build({
      ...nodeBuild,
      splitting: true,
      entryPoints: [...tests, APPLICATION],
      outdir: out,
      outbase: root,
      packages: 'external',
      chunkNames: 'chunks/[hash]',
      plugins: [atTheirPlace],
    }),
  ]);
  await stop();
}

const [wine] = await Promise.all([
  startWine(join(out, 'wine'), join(root, 'dist/packages/cache')),
  buildTests(),
]);

/** The failures of a test file. */
async function failuresOf(test, computer = wine) {
  const built = builtOf(test);
  const variables = { LEFT_OUT: JSON.stringify(leftOutOf(test)) };
  const child = computer.start([join(here, 'run-test.mjs'), built], `${built}.log`, variables);
  // A killed test writes no JSON file, so it is reported below as one that did not end.
  const timer = setTimeout(() => child.kill(), TIMEOUT_MS);
  await new Promise((resolve) => child.on('close', resolve));
  clearTimeout(timer);
  // run-test.mjs writes this file last. If it is missing, the process crashed or was killed, and
  // the log is the only trace.
  if (!existsSync(`${built}.json`)) return [`It did not end.\n${readFileSync(`${built}.log`, 'utf8')}`];
  return JSON.parse(readFileSync(`${built}.json`, 'utf8'));
}

let failed = 0;
function report(test, failures) {
  if (failures.length > 0) failed += 1;
  console.log(`${failures.length > 0 ? 'FAILED' : 'fine  '}  ${test}`);
  for (const text of failures) console.log(text);
}
// An entry for a file that was renamed or deleted counts as a failure, so the list cannot go stale
// unnoticed.
for (const file of Object.values(LEFT_OUT).flatMap(Object.keys)) {
  if (!existsSync(file)) report(file, ['There is no such file to leave out.']);
}
const waiting = tests.filter((test) => test !== ON_SCREEN);
const work = async () => {
  // Each worker takes the next file when its last one is done. No `await` lies between the look
  // and the `shift`, so no file is run twice.
  for (let test = waiting.shift(); test; test = waiting.shift()) report(test, await failuresOf(test));
};
await Promise.all(Array.from({ length: MAX_PARALLEL }, work));
if (tests.includes(ON_SCREEN)) {
  const screen = await startScreen();
  // Without a screen the test is skipped with a message, and does not count as failed.
  if (!screen)
    console.log(`Please install Xvfb for ${ON_SCREEN}. On Debian and Ubuntu: sudo apt install xvfb`);
  else {
    const computer = await startWine(join(out, 'wine-on-screen'), join(root, 'dist/packages/cache'), screen);
    report(ON_SCREEN, await failuresOf(ON_SCREEN, computer));
    computer.end();
  }
}
if (isWanted(APPLICATION)) {
  // Imported only now, because the file exists only after `buildTests`.
  const { tryApplication } = await import(builtOf(APPLICATION));
  const trial = tryApplication(wine, join(out, 'application.log'));
  report(
    APPLICATION,
    await trial.then(
      () => [],
      (error) => [error.stack],
    ),
  );
}
// The shared Wine must last until here, since the trial of the application uses it too.
wine.end();
console.log(failed ? `${failed} of ${tests.length} files failed.` : `All ${tests.length} files are fine.`);
process.exit(failed ? 1 : 0);
