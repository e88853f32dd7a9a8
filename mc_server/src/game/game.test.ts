/*
 * Drives the real service over HTTP against a small installed game and checks its answers, its
 * live messages, the files it leaves and the processes that remain. A test gets a folder from
 * setup, fills it with installGame, starts a service there and opens a watch before the start, so
 * that the list of statuses is complete. Then it waits on the watch, not on fixed delays, and asks
 * for the stop. Later tests cover start scripts of many shapes, services that are killed, and two
 * services in one folder. Tests run concurrently, so they share nothing but the constants for
 * scripts.
 */
import { existsSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, type TestContext, test, vi } from 'vitest';
import { gameRunningIn } from '#node/game-process';
import { isAlive } from '#node/processes';
import { installGame } from '../../../sandbox/game';
import { TestService } from '../testing/service';

/** These scripts and signals exist only on Unix. */
const onUnix = test.skipIf(process.platform === 'win32');

/** Each test gets a server folder of its own, and services that end with the test. */
async function setup({ onTestFinished }: TestContext) {
  // Only the parent is created here, so a test that needs an empty server folder has to make it
  // itself. The spaces and the ampersand in the name break any shell command that uses the path
  // without quotes.
  const folder = join(await mkdtemp(join(tmpdir(), 'game-test-')), 'My server & more');
  const services: TestService[] = [];
  // The list is read when the test ends, so it holds services started at any point in the test.
  // They have to end before the folder goes, because a living service or game could still write
  // into it.
  onTestFinished(async () => {
    await Promise.all(services.map((service) => service.end()));
    // On Windows, the last game may still be saving.
    await rm(dirname(folder), { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  return {
    folder,
    // A service enters the list only once its start has resolved. A test that calls
    // TestService.start directly must arrange the end itself.
    startService: async () => {
      const service = await TestService.start(folder);
      services.push(service);
      return service;
    },
    read: (name: string) => readFile(join(folder, name), 'utf8'),
    state: async () => JSON.parse(await readFile(join(folder, '.mc_server_state.json'), 'utf8')),
  };
}

test.concurrent('a Java server runs from its start to its end', async (context) => {
  const { folder, startService, state } = await setup(context);
  await installGame(folder);
  const service = await startService();
  const watch = await service.watch();
  expect(await service.get('/status')).toEqual({
    status: 200,
    body: { running: false, pid: null, serverDir: folder },
  });

  const started = await service.post('/start', { ramMB: 64, extraJvmArgs: ['-Dfoo=bar'] });
  const { pid, javaSecurityStatus } = started.body;
  expect(started).toMatchObject({ status: 200, body: { started: true, pid: expect.any(Number) } });
  expect(['mitigated', 'already-protected', 'not-affected']).toContain(javaSecurityStatus);
  // The file is read right after the answer, so the service has to write the state before it
  // answers the start. The stop below relies on the same order.
  expect(await state()).toEqual({ status: 'online', pid, ts: expect.any(Number) });
  expect((await service.get('/status')).body).toMatchObject({ running: true, pid });
  if (process.platform === 'linux') {
    // Linux separates the arguments in cmdline with a NUL byte. The match therefore proves that 64
    // became two whole, adjacent arguments, -Xms64M and -Xmx64M.
    expect(await readFile(`/proc/${pid}/cmdline`, 'utf8')).toContain('-Xms64M\0-Xmx64M\0');
    // The game and its plugins can read their environment, so the token of the service must not be
    // passed on to them.
    expect(await readFile(`/proc/${pid}/environ`, 'utf8')).not.toContain('MC_SERVER_TOKEN');
  }
  await watch.until(/Done \(/);

  // The space, the slash and the final line break must not keep the game from understanding the
  // command. A line break inside a command is another matter: the next test expects a refusal.
  expect((await service.post('/command', { command: ' /join Mara\n' })).body).toEqual({ sent: true });
  await watch.until(/Mara joined the game/);
  expect((await service.get('/players/online')).body).toEqual({ players: ['Mara'] });
  expect((await service.get('/console/history')).body.lines.at(-1)).toEqual({
    stream: 'stdout',
    line: expect.stringContaining('Mara joined the game'),
    timestamp: expect.any(Number),
  });

  expect(await service.post('/stop')).toEqual({ status: 200, body: { stopped: true } });
  expect(await state()).toEqual({ status: 'offline', pid: null, ts: expect.any(Number) });
  // The watch was opened before the start, so a run without trouble yields exactly these four
  // statuses, with no repeats.
  expect(watch.statuses).toEqual(['starting', 'online', 'stopping', 'offline']);
  expect(watch.messages.at(-1)).toEqual({ type: 'server_status', status: 'offline', exitCode: 0 });
  expect(watch.lines.at(-1)).toContain('All dimensions are saved');
});

onUnix.concurrent('what cannot be done is refused with its reason', async (context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { edition: 'bedrock' });
  const service = await startService();
  // The wording depends on the route: a stop says "Server not running", while both command routes
  // say "Server is not running".
  expect(await service.post('/stop')).toEqual({ status: 409, body: { error: 'Server not running' } });
  const notRunning = { status: 409, body: { error: 'Server is not running' } };
  expect(await service.post('/command', { command: 'list' })).toEqual(notRunning);
  expect(await service.post('/console/command', { command: 'list' })).toEqual(notRunning);
  // No game runs here either, yet the answer is 400 and not 409: the body is checked before the
  // state of the server.
  expect(await service.post('/command')).toEqual({ status: 400, body: { error: 'command required' } });

  // Neither request waits for the other, so the second arrives while the first is still starting.
  // It has to be refused already then, not only once a process exists.
  const both = await Promise.all([service.post('/start'), service.post('/start')]);
  const [started, refused] = both;
  expect(started).toEqual({ status: 200, body: { started: true, pid: expect.any(Number) } });
  expect(refused).toEqual({ status: 409, body: { error: 'Server already running' } });
  const twoCommands = await service.post('/command', { command: 'say hi\nstop' });
  expect(twoCommands).toEqual({ status: 400, body: { error: 'A command is a single line' } });

  const restarted = await service.post('/restart');
  // The restart answers only after the old process is gone, which is why its pid can be checked at
  // once without waiting.
  expect(restarted.body).toEqual({ restarted: true, pid: expect.any(Number) });
  expect(restarted.body.pid).not.toBe(started.body.pid);
  expect(isAlive(started.body.pid)).toBe(false);
});

onUnix.concurrent('a start that fails leaves the server offline', async (context) => {
  const { folder, startService } = await setup(context);
  // The folder exists but is empty, so the start fails in the search for something to launch,
  // before any process is made.
  await mkdir(folder);
  const service = await startService();
  const watch = await service.watch();
  const nothing = await service.post('/start');
  expect(nothing).toMatchObject({
    status: 500,
    body: { error: `No valid startup method found in ${folder}`, failure: { code: 'serverProgramMissing' } },
  });
  await installGame(folder);
  // With nothing running, a restart acts as a plain start. This time the failure comes from the
  // spawn itself, and it must lead back to offline just as the failed search did.
  const missing = await service.post('/restart', { javaPath: '/missing/java', allowUnprotectedJava: true });
  expect(missing).toEqual({ status: 500, body: { error: 'spawn /missing/java ENOENT' } });
  expect(watch.statuses).toEqual(['starting', 'offline', 'starting', 'offline']);
  // No process ever ran, so the message carries no exit code. The crash further down does have
  // one.
  expect(watch.messages.at(-1)).toEqual({ type: 'server_status', status: 'offline' });
  expect((await service.get('/status')).body.running).toBe(false);

  await installGame(folder, { crash: 'java.lang.OutOfMemoryError: Java heap space' });
  expect((await service.post('/start')).status).toBe(200);
  await watch.until(/OutOfMemoryError/);
  // The two failed starts gave four statuses, and the crash adds starting, online and offline,
  // which makes seven. Waiting for the count avoids taking an earlier offline for the last one.
  while (watch.statuses.length < 7) await watch.change();
  expect(watch.statuses.slice(4)).toEqual(['starting', 'online', 'offline']);
  expect(watch.messages.at(-1)).toMatchObject({ exitCode: 1 });
});

onUnix.concurrent(
  "a script of the user's runs only with their agreement, and ends with all that it started",
  async (context) => {
    const { folder, startService } = await setup(context);
    await installGame(folder, { start: 'start.sh' });
    const service = await startService();
    const advisory = { code: 'JAVA_SECURITY_ADVISORY_REQUIRED', reason: 'custom-script' };
    // Without the agreement the start is refused with 428, and the body names the custom script as
    // the reason.
    expect(await service.post('/start')).toMatchObject({ status: 428, body: advisory });

    const watch = await service.watch();
    const started = await service.post('/start', { allowUnprotectedJava: true });
    expect(started.body).toMatchObject({ started: true, javaSecurityStatus: 'unverified' });
    await watch.until(/Done \(/);
    expect(await service.post('/stop', { force: true })).toEqual({ status: 200, body: { stopped: true } });
    expect((await service.get('/status')).body.running).toBe(false);
    await watch.until('offline');

    // A Java process left behind would still lock the world.
    expect((await service.post('/start', { allowUnprotectedJava: true })).status).toBe(200);
    await watch.until('starting');
    // Drops the messages of the first run, so that its Done line cannot be taken for that of the
    // second game.
    watch.messages.length = 0;
    await watch.until(/Done \(/);
    await service.post('/stop');
    // Unlike the forced stop above, an orderly stop lets the script go on after the game and reach
    // its own last line.
    expect(watch.lines).toContain('The script has ended');
  },
);

/** The first two Java processes are not the game. */
const SLOW_SCRIPT = `java -version; echo "[$(date +%H:%M:%S)] Starting"; java -jar missing.jar; sleep 2; RUN`;
/** Runs a shell as a program with the name of Java, such as an updater or a starter of a pack. */
const asJava = (commands: string) => `cp "$(command -v bash)" java; ./java -c '${commands}; exit'`;
/**
 * Looks like a line of the game's log but comes from another program. It uses double quotes only,
 * because asJava puts its commands in single quotes.
 */
const LOG_LINE = 'echo "[12:00:00] [main/INFO]: Checking mods"; sleep 1';
/**
 * For about three seconds a process named java prints lines like those of a game, then it ends.
 * The service must not take that end for the end of the game, which starts a second later.
 */
const UPDATER = `${asJava(`${LOG_LINE}; ${LOG_LINE}; ${LOG_LINE}`)}; sleep 1; RUN`;
/**
 * Here the process named java stays above the game and would start it again about six seconds
 * after it ends, so stopping the game alone is not enough.
 */
const STARTER = asJava(`${LOG_LINE}; ${LOG_LINE}; while true; do RUN; ${LOG_LINE}; sleep 5; done`);
/**
 * The script itself adds to the game's log, so a change in that file does not prove that the game
 * runs. The exit that asJava appends keeps bash from replacing itself with sleep, which would lose
 * the name java.
 */
const OWN_LOG_LINE = `echo start | tee -a logs/latest.log; ${asJava('sleep 3')}; sleep 2; RUN`;
/**
 * Leaves ten seconds between two games. The script has to be ended within that pause, or a second
 * game appears.
 */
const ENDLESS = 'while true; do RUN; echo "Restarting in 10 seconds"; sleep 10; done';

// Each row has a script and the status expected just before offline. The script with a question
// runs itself again through exec and then reads an answer; an empty answer or a closed input
// leaves "yes" empty, so RUN is skipped. The last script never ends by itself, so the service has
// to give up on it.
onUnix.concurrent.for([
  ['stops during a download', 'sleep 60; RUN', 'stopping'],
  [
    'asks a question',
    '[ "$1" ] || { chmod +x start.sh; exec ./start.sh again; }; { read -r yes; [ "$yes" ] && RUN; } | tee own.log',
    'online',
  ],
  ['starts a Java that fails, again and again', 'while true; do java @missing.txt; sleep 1; done', 'online'],
])('a script that %s ends without a game', async ([, script, last], context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { start: 'start.sh', script });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start', { allowUnprotectedJava: true });
  // Only the first row is asked to stop, while it is still in its sleep of 60 seconds. The other
  // two have to reach offline without a request.
  if (last === 'stopping') await service.post('/stop');
  await watch.until('offline');
  expect(watch.statuses.at(-2)).toBe(last);
});

// Each row has a script, the command that ends the game and the exit code expected. RUN marks the
// place where the game is started. A game told to "exit 7" is still expected to give 1, so the
// number does not come through the script, only the failure.
onUnix.concurrent.for([
  ['does other things first', SLOW_SCRIPT, 'stop', 0],
  ['runs an updater with a log first', UPDATER, 'stop', 0],
  ['writes to the log of the game first', OWN_LOG_LINE, 'stop', 0],
  ['runs a starter in Java that starts the game again', STARTER, 'stop', 0],
  ['runs a starter in Java that starts the game again', STARTER, 'exit 7', 1],
  ['leaves the game in the background', 'nohup RUN > console.log 2>&1 &', 'stop', 0],
  ['waits for a game in the background', 'RUN & wait $!', 'stop', 0],
  [
    'shows the log of a game in the background',
    'RUN > /dev/null & sleep 1; tail -f logs/latest.log',
    'stop',
    0,
  ],
  ['gives the game a group of its own', 'set -m; RUN; sleep 30', 'stop', 0],
  ['waits for a key', 'RUN\nread -r key\n', 'stop', 0],
  ['starts the game again', ENDLESS, 'stop', 0],
  ['starts the game again', ENDLESS, 'exit 7', 1],
  ['starts the game again at once', 'while true; do RUN; done', 'stop', 0],
  ['ignores signals', 'trap "" TERM; while true; do RUN; sleep 2; done', 'stop', 0],
  ['writes in colour', String.raw`while true; do RUN | sed -u 's/^/\x1b[32m/'; sleep 10; done`, 'stop', 0],
  [
    'asks how to go on',
    'RUN\nprintf "Press any key to restart, or close this window"; read -r key; RUN',
    'exit 1',
    1,
  ],
] as const)(
  'a game ends with its script, which %s, %j, after "%s"',
  async ([, script, end, exitCode], context) => {
    const { folder, startService, read } = await setup(context);
    // Longer than a Java that only prints its version.
    await installGame(folder, { start: 'start.sh', script, startMs: 2500 });
    await mkdir(join(folder, 'logs'));
    // An old log is already there, so neither its existence nor its content may count as a sign of
    // the new game.
    await writeFile(join(folder, 'logs', 'latest.log'), '[12:00:00] [main/INFO]: The previous game\n');
    const service = await startService();
    const watch = await service.watch();
    await service.post('/start', { allowUnprotectedJava: true });
    await watch.until(/Done \(/);
    const endedAt = performance.now();
    if (end === 'stop') await service.post('/stop');
    else await service.post('/command', { command: end });
    expect(await watch.until('offline')).toMatchObject({ exitCode });
    // Waiting for the script to finish by itself would not do: the row with "set -m" sleeps for 30
    // seconds after its game, and the endless loops never finish.
    expect(performance.now() - endedAt).toBeLessThan(20_000);
    // On a busy machine, a game that the script starts again may already have a new log.
    const output = [...watch.lines, await read('logs/latest.log')].join('\n');
    // Some rows send the output of the game elsewhere, such as to /dev/null or console.log, so the
    // log file is searched together with the watched lines.
    if (end === 'stop') expect(output).toContain('All dimensions are saved');
    // A count of one rules out two mistakes: a second game started by the script, and a line shown
    // twice because it arrives both from the script and from the log.
    expect(watch.lines.filter((line) => line.includes('Done ('))).toHaveLength(1);
    expect(await gameRunningIn(folder)).toBeUndefined();
  },
);

onUnix.concurrent("a script of the pack's own gets the chosen Java with its options", async (context) => {
  const { folder, startService } = await setup(context);
  // The runtime lies outside the server folder and has a space in its path, so the script finds it
  // only if its environment is set up and quoted correctly.
  const chosen = join(dirname(folder), 'chosen java', 'bin', 'java');
  await mkdir(dirname(chosen), { recursive: true });
  await writeFile(chosen, '#!/bin/sh\necho "The chosen one: $_JAVA_OPTIONS"\n', { mode: 0o755 });
  // Calls Java in two ways, through JAVA_HOME and through the search path. Both have to lead to
  // the chosen program.
  const script = '"$JAVA_HOME/bin/java" -version\njava -Xmx1G -jar libraries/game.jar';
  await installGame(folder, { start: 'start.sh', script });
  const service = await startService();
  const watch = await service.watch();
  // The variable _JAVA_OPTIONS is split at white space, so the option with a space has to arrive
  // in quotes. The option "-server" is expected to be left out of it.
  const extraJvmArgs = ['-server', '-Dlog4j.configurationFile=my log4j.xml'];
  // The script asks for -Xmx1G, but Java lets _JAVA_OPTIONS win over the command line, so the
  // chosen 2048 MB apply.
  await service.post('/start', { javaPath: chosen, ramMB: 2048, extraJvmArgs, allowUnprotectedJava: true });
  await watch.until('offline');
  expect(watch.lines.filter((line) => line.startsWith('The chosen one:'))).toEqual([
    'The chosen one:', // no notice above the version
    'The chosen one: -Xms2048M -Xmx2048M "-Dlog4j.configurationFile=my log4j.xml"',
  ]);
});

// The first two questions end without a line break, so a reader that waits for whole lines would
// never see them. They are answered with an empty line, the third with the command without its
// slash.
onUnix.concurrent.for([
  ['Press any key to continue . . . ', ''],
  ['Dr\u00fccken Sie eine beliebige Taste . . . ', ''],
  ['Run the command /fml confirm or /fml cancel to proceed.\n', 'fml confirm'],
])('a start that asks %j is answered', async ([asks, answer], context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { edition: 'bedrock', asks });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start');
  await watch.until(/Server started/);
  expect(watch.lines).toContain(`Answered "${answer}"`);
});

onUnix.concurrent('a kill cuts a polite stop short', async (context) => {
  const { folder, startService } = await setup(context);
  // A game that ignores everything never ends from a polite stop, so only the kill can complete
  // both requests.
  await installGame(folder, { edition: 'bedrock', ignores: 'everything' });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start');
  await watch.until('online');
  // Not awaited, because the kill has to arrive while this request is still open. Its answer is
  // checked after that of the kill.
  const stop = service.post('/stop');
  await watch.until('stopping');
  expect((await service.post('/stop', { force: true })).body).toEqual({ stopped: true });
  expect((await stop).body).toEqual({ stopped: true });
  // Node reports a null exit code for a process that a signal has ended.
  expect(await watch.until('offline')).toEqual({ type: 'server_status', status: 'offline', exitCode: null });
});

onUnix.concurrent('the game stops though its state cannot be written', async (context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { edition: 'bedrock' });
  const service = await startService();
  await service.post('/start');
  await rm(join(folder, '.mc_server_state.json'));
  // A folder that is not empty now has the name of the state file, so neither writing to it nor
  // renaming a file over it can succeed.
  await mkdir(join(folder, '.mc_server_state.json', 'in the way'), { recursive: true });
  expect(await service.post('/stop')).toEqual({ status: 200, body: { stopped: true } });
});

onUnix.concurrent('the place of a drive that drops out during the game stays empty', async (context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { edition: 'bedrock' });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start');
  await watch.until(/Server started/);
  // The running game keeps its working folder through the rename, while the path now leads to a
  // new, empty folder, like a mount point whose drive is gone.
  await rename(folder, `${folder} on its drive`);
  await mkdir(folder);
  await service.post('/stop');
  await service.end();
  // Neither the stop nor the end of the service may leave anything here, not even the state file.
  expect(await readdir(folder)).toEqual([]);
});

onUnix.concurrent('a service that is asked to end lets its game save first', async (context) => {
  const { folder, startService, read, state } = await setup(context);
  await installGame(folder, { saveMs: 500 });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start', { ramMB: 64 });
  await watch.until(/Done \(/);
  // The exit code arrives once the service is gone. The save takes 500 ms, so a service that did
  // not wait for it would leave a log without the last line.
  expect(await service.end('SIGINT')).toBe(0);
  expect(await read('logs/latest.log')).toContain('All dimensions are saved');
  expect((await state()).status).toBe('offline');
});

onUnix.concurrent('a stop is answered though the service ends too', async (context) => {
  const { folder, startService } = await setup(context);
  await installGame(folder, { edition: 'bedrock', saveMs: 300 });
  const service = await startService();
  const watch = await service.watch();
  await service.post('/start');
  await watch.until(/Server started/);
  // The save of 300 ms keeps this request open while the service is told to end. The service has
  // to send the answer before it goes.
  const stop = service.post('/stop');
  await watch.until('stopping');
  expect(await service.end()).toBe(0);
  expect((await stop).body).toEqual({ stopped: true });
  expect(watch.messages.at(-1)).toMatchObject({ status: 'offline', exitCode: 0 });
});

/** A script for Windows that calls itself, and then starts the game again and again. */
const NESTED_LOOP = 'if "%1"=="" cmd /c run.bat loop & exit\n:again\nRUN\ngoto again\n';

test.concurrent.for(['server.jar', 'start.sh'] as const)(
  'a game whose service has ended (%s) saves and ends before the next one starts',
  async (start, context) => {
    const { folder, startService } = await setup(context);
    // On Windows the game begins to save when its service ends, so the save has to take longer than the next start.
    const onWindows = process.platform === 'win32';
    const script = onWindows ? NESTED_LOOP : undefined;
    const times = onWindows ? { startMs: 3000, saveMs: 8000 } : { saveMs: 300 };
    await installGame(folder, { start, script, ...times });
    const first = await startService();
    const watch = await first.watch();
    const { pid } = (await first.post('/start', { ramMB: 64, allowUnprotectedJava: true })).body;
    await watch.until(/Done \(/);
    // SIGKILL gives the service no chance to stop its game or to correct the state file, so the
    // file still says online with this pid.
    await first.end('SIGKILL');
    expect(isAlive(pid)).toBe(true);

    const second = await startService();
    expect(second.output).toContain(`Detected orphaned state from previous run: online (pid=${pid})`);
    const next = await second.watch();
    await second.post('/start', { ramMB: 64, allowUnprotectedJava: true });
    // The start answers only after the old process has ended, so two games never hold the same
    // world.
    expect(isAlive(pid)).toBe(false);
    await next.until(/Done \(/);
    expect(next.lines[0]).toContain('still runs from before');
    await second.post('/stop');
    // The two lines are the start of the next game and its save at the stop. Lines of the old game
    // must not be among them.
    expect(next.lines.filter((line) => /Done \(|dimensions are saved/.test(line))).toHaveLength(2);
  },
);

test.concurrent.for(['stop', 'next start'] as const)(
  'a game that outlives its script ends with the %s',
  async (end, context) => {
    const { folder, startService } = await setup(context);
    await installGame(folder, { start: 'start.sh' });
    const first = await startService();
    const watch = await first.watch();
    const { pid } = (await first.post('/start', { allowUnprotectedJava: true })).body;
    await watch.until(/Done \(/);
    // The pid belongs to the shell of the script. Killing the shell alone leaves the game running
    // without a parent that the service knows.
    process.kill(pid, 'SIGKILL');
    await vi.waitUntil(() => !isAlive(pid));
    // The game is found by its folder, since the pid that the service was given is already dead.
    expect(await gameRunningIn(folder)).toBeDefined();
    if (end === 'stop') {
      const askedAt = performance.now();
      expect(await first.post('/stop')).toEqual({ status: 200, body: { stopped: true } });
      expect(performance.now() - askedAt).toBeLessThan(20_000);
    } else {
      // An orderly end would stop the game too, so the service is killed to leave the game for the
      // next start.
      await first.end('SIGKILL');
      const second = await startService();
      const next = await second.watch();
      await second.post('/start', { allowUnprotectedJava: true });
      await next.until(/Done \(/);
      expect(next.lines[0]).toContain('still runs from before');
      await second.post('/stop');
    }
    expect(await gameRunningIn(folder)).toBeUndefined();
  },
);

test.concurrent('a service without its host launches no game', async (context) => {
  const { folder } = await setup(context);
  await installGame(folder);
  // The host counts as gone as soon as its pid differs from that of the parent process. The number
  // given is not the parent's, so it does not matter whether such a process exists.
  const service = await TestService.start(folder, { env: { MC_SERVER_HOST_PID: '4000000' } });
  // startService takes no environment, so this service is not in the list of setup and needs a
  // hook of its own.
  context.onTestFinished(async () => void (await service.end()));
  const refused = await service.post('/start', { ramMB: 64 });
  expect(refused).toMatchObject({
    status: 500,
    body: { error: 'The host has ended, so no game is launched' },
  });
  expect(await gameRunningIn(folder)).toBeUndefined();
  expect(existsSync(join(folder, 'logs'))).toBe(false);
});

test.concurrent('two services never run two games in one folder', async (context) => {
  const { folder, startService, state } = await setup(context);
  await installGame(folder);
  const both = await Promise.all([startService(), startService()]);
  const starts = await Promise.all(both.map((service) => service.post('/start', { ramMB: 64 })));
  // Both starts succeed, but the later one first ends the game of the other service, so a single
  // pid is left alive.
  expect(starts.map(({ status }) => status)).toEqual([200, 200]);
  const games = starts.map(({ body }) => isAlive(body.pid));
  expect(games.toSorted()).toEqual([false, true]);
  // Which service wins is open, so the living pid decides whose output is watched and which pid
  // the shared state file must hold.
  const running = both[games.indexOf(true)];
  const watch = await running?.watch();
  await watch?.until(/Done \(/);
  expect(await state()).toMatchObject({ status: 'online', pid: starts[games.indexOf(true)]?.body.pid });
});
