/*
 * Drives servers through complete runs with real child processes and checks start results, page
 * statuses, console text, stored records and files on disk. One `setup` serves the whole file:
 * tests act through its runtime, page, list and services, then poll, because records, stored ends
 * and statuses can change after a call has answered. Each test adds servers under its own ids, so
 * their statuses and consoles do not mix. The folder with managed Java versions and the server
 * list are shared, so a JDK written by one test, or a server left to start with the application,
 * can still affect the tests after it.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { noteJavaOfScript, readJavaOfScript } from '#node/launch-file';
import { isAlive } from '#node/processes';
import { freePort } from '../../../../../sandbox/free-port';
import { installGame } from '../../../../../sandbox/game';
import { writeJdk } from '../../../../../sandbox/stand-ins/java-vendor';
import { setUpServers } from './testing/setup';

// Real processes are slow on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

/**
 * Assigned in `beforeAll`, so the helpers may read it only inside their bodies. This is also why
 * table rows hold plain values or functions: an expression such as `setup.folder` in a row would
 * be evaluated while it is still undefined.
 */
let setup: Awaited<ReturnType<typeof setUpServers>>;
beforeAll(async () => {
  setup = await setUpServers();
});
afterAll(() => setup.leave());

/**
 * Has no `correlationId`. Since `toEqual` rejects additional defined keys, a test that expects one
 * must add it next to this object.
 */
const refused = (code: string, error: unknown, values: object = {}) => ({
  success: false,
  error,
  failure: { code, values },
});
/**
 * Matches what `startResultOfEndedRun` returns for a cancelled run. That path returns before a
 * start failure is recorded, so there is no correlation id.
 */
const CANCELLED = refused('startCancelled', 'Start cancelled');
const statuses = (id: string) => setup.page.statuses(id);
/**
 * Looks only at the newest status, so it is satisfied at once if the server already has this one.
 * To see the same status a second time, first wait for the one in between, as the crash tests do
 * with "offline" before "online".
 */
const becomes = (id: string, status: string) => setup.page.until(() => statuses(id).at(-1) === status);
const log = (id: string) => setup.runtime.getLogCacheForServer(id).join('\n');
/** How often the game was launched since the console was cleared. */
const launches = (id: string) => log(id).split('Starting minecraft server').length - 1;
const isSaved = (id: string) => existsSync(join(setup.folder, id, 'world', 'level.dat'));
const service = (id: string) => setup.services.getMcServerProcessDebugState(join(setup.folder, id));
/**
 * Before the service exists, `service(id)` has no `alive` to compare. The failed expectation makes
 * `waitFor` try again, for up to 20 seconds.
 */
const hasService = (id: string) => vi.waitFor(() => expect(service(id)?.alive).toBe(true), 20_000);
/** Waits for a console line of the current run. */
const says = (id: string, text: string) =>
  new Promise<void>((resolve) => {
    // The listener is added as soon as `says` is called and does not look at earlier lines. Call
    // it before the action that prints the text, and await it afterwards.
    const remove = setup.runtime.addLogLineListener(id, (line) => {
      if (!line.includes(text)) return;
      remove();
      resolve();
    });
  });
const storedEnds = () =>
  JSON.parse(readFileSync(join(setup.folder, 'user-data', 'server-ends.json'), 'utf8'));
const lastEnd = (id: string) => setup.runtime.getCachedServerStatus(id)?.lastEnd;
/**
 * A server without a record gives an empty object, for which `not.toHaveProperty` passes
 * trivially. Combine such a check with a positive one, as the first test does with `lastStoppedAt`
 * and `pid`.
 */
const record = async (id: string) => (await setup.list.getServerRecord(id)) ?? {};

it('shares one start between all callers, and saves the world at a stop', async () => {
  const { startExistingServer, stopExistingServer } = setup.runtime;
  await setup.addServer('twice');
  // Both calls are made before either is awaited, so the second one meets a start that is still in
  // progress. The call after them meets a server that is already online and must not launch
  // anything either.
  const answers = await Promise.all([startExistingServer('twice'), startExistingServer('twice')]);
  expect(answers).toEqual([{ success: true }, { success: true }]);
  expect(await startExistingServer('twice')).toEqual({ success: true });
  expect(launches('twice')).toBe(1);
  expect(setup.runtime.activeProcesses.has('twice')).toBe(true);
  await vi.waitFor(
    async () => expect(await record('twice')).toMatchObject({ pid: expect.any(Number) }),
    20_000,
  );

  // The checks after this stop read the world file, the service and the record without polling, so
  // the stop may answer only after the cleanup.
  expect(await stopExistingServer('twice', { waitForFullState: true })).toEqual({ success: true });
  expect(statuses('twice')).toEqual(['starting', 'online', 'stopping', 'offline']);
  expect(isSaved('twice')).toBe(true);
  expect(service('twice')?.alive).toBe(false);
  expect(await record('twice')).toMatchObject({ lastStoppedAt: expect.any(Number) });
  expect(await record('twice')).not.toHaveProperty('pid');
  expect(lastEnd('twice')).toEqual({ how: 'stopped', at: expect.any(Number) });
  expect(await stopExistingServer('twice')).toEqual(
    refused('serverNotActive', 'No active server for twice', { serverId: 'twice' }),
  );
});

it('records the game version of a mod loader that the user replaced in the folder, but of no other program', async () => {
  const game = { version: '1.20.4' };
  // The record says 1.20.1 while the folder holds a loader for 1.20.4. After the start, the record
  // must have taken over the version from the folder.
  await setup.addServer(
    'modded',
    { serverType: 'fabric', version: '1.20.1' },
    { ...game, start: 'fabric-server-launch.jar' },
  );
  await setup.runtime.startExistingServer('modded');
  await vi.waitFor(async () => expect(await record('modded')).toMatchObject(game), 20_000);
  expect(setup.runtime.getRunningGame('modded')?.fields).toMatchObject(game); // players join with this version
  await setup.runtime.stopExistingServer('modded');
  // For a Paper server the version in the record wins: 1.20.4 is passed as the version found, and
  // 1.20.1 comes back.
  expect(setup.runtime.versionPlayed({ serverType: 'paper', version: '1.20.1' }, game.version)).toBe(
    '1.20.1',
  );
});

it('reports a Java that does not support the new version, and can start with a compatible one', async () => {
  const managed = join(setup.folder, 'user-data/java/jdk-21');
  await writeJdk(managed, '21.0.5+11');
  // A bare command name, so its version depends on the machine. The expectation below therefore
  // accepts any number for `java` and fixes only the needed version, 21.
  const javaPath = 'java';
  const crash = 'java.lang.UnsupportedClassVersionError: net/minecraft/server/Main';
  await setup.addServer('newer', { version: '1.21.4', javaPath }, { crash });
  expect(await setup.runtime.startExistingServer('newer')).toMatchObject({
    failure: { code: 'javaDoesNotFit', values: { java: expect.any(Number), needed: 21 } },
  });
  // The failed start only reports the problem. The Java in the record changes only after the start
  // with `withFittingJava`.
  expect(await record('newer')).toMatchObject({ javaPath });
  // Installs the game again without the `crash` option, so that the next start can succeed.
  await installGame(join(setup.folder, 'newer'));
  const started = await setup.runtime.startExistingServer('newer', { withFittingJava: true });
  expect(started).toMatchObject({ success: true });
  expect(await record('newer')).toMatchObject({ javaPath: join(managed, 'bin/java') });
  await setup.runtime.stopExistingServer('newer');
});

// The columns are the start file, who played before, the Java in the record and the Java expected
// to run. With a script, Java 21 stays, and a note of 21 in the folder even wins over a recorded
// 17. With a plain jar, the recorded 21 gives way to 17, although the server was played with it
// here.
it.each([
  ['start.sh', 'played here', 'jdk-21', 'jdk-21'],
  ['start.sh', 'never played', 'jdk-21', 'jdk-21'],
  ['start.sh', 'played by another member with Java 21', 'jdk-17', 'jdk-21'],
  ['server.jar', 'played here', 'jdk-21', 'jdk-17'],
] as const)('an old server with %s (%s) and %s runs on %s', async (start, played, recorded, java) => {
  const id = `old-${start}-${played}`;
  const javaOf = (name: string) => join(setup.folder, 'user-data/java', name, 'bin/java');
  await writeJdk(join(setup.folder, 'user-data/java/jdk-17'), '17.0.15+6');
  await writeJdk(join(setup.folder, 'user-data/java/jdk-21'), '21.0.5+11');
  const version = '1.19.2';
  // Is `false` unless the server was played here. Spreading `false` adds no keys, so the other
  // rows have a record without `playedVersion` and `playedJavaPath`.
  const last = played === 'played here' && { playedVersion: version, playedJavaPath: javaOf(recorded) };
  const chosen = { javaPath: javaOf(recorded), ...last };
  const folder = await setup.addServer(id, { serverType: 'forge', version, ...chosen }, { start, version });
  if (played.startsWith('played by')) await noteJavaOfScript(folder, 21);
  const started = setup.runtime.startExistingServer(id);
  // Only a script raises a question. The start must not be awaited before the answer is given, or
  // the test would wait for itself.
  if (start === 'start.sh') {
    // Each message carries the full list of open questions, so only the newest one counts. An
    // empty list gives undefined, which keeps `until` waiting.
    const [question] = await setup.page.until(() => {
      const [asked] = setup.page.received<readonly { id: string }[]>('java-security-updated').slice(-1);
      return asked?.length ? asked : undefined;
    });
    await setup.page.ask('java-security-action', question?.id, 'request-start');
    await setup.page.ask('java-security-action', question?.id, 'confirm-start');
  }
  expect(await started).toMatchObject({ success: true });
  expect(await record(id)).toMatchObject({ javaPath: javaOf(java) });
  const noted = start === 'start.sh' ? 21 : undefined; // for other members
  await vi.waitFor(async () => expect(await readJavaOfScript(folder)).toBe(noted), 20_000);
  await setup.runtime.stopExistingServer(id, { waitForFullState: true });
});

it('runs the old game with its old Java when the new version could not be downloaded, and after a crash', async () => {
  // Both folders hold the same Java version, so only the path can show which of the two was used.
  const [old, other] = ['jdk-old', 'jdk-new'].map((name) => join(setup.folder, name));
  await Promise.all([old, other].map((place) => writeJdk(place ?? '', '21.0.5+11')));
  const javaPath = join(old ?? '', 'bin/java');
  await setup.addServer(
    'kept',
    { version: '1.20.4', javaPath, autoRestartOnCrash: true },
    { version: '1.20.4' },
  );
  const plays = () =>
    vi.waitFor(() => expect(log('kept')).toContain('[Server] VezorIvarive Setup Complete'), 20_000);
  await setup.runtime.startExistingServer('kept');
  await plays();
  await setup.runtime.stopExistingServer('kept');
  // Only the record moves to 1.21.4 and the other Java; the folder still holds 1.20.4. The next
  // start must keep the wanted version in `version`, and name the game that really runs in
  // `playedVersion` and `playedJavaPath`.
  await setup.list.updateServerInList('kept', { version: '1.21.4', javaPath: join(other ?? '', 'bin/java') });
  const asBefore = { version: '1.21.4', playedVersion: '1.20.4', playedJavaPath: javaPath };
  await setup.runtime.startExistingServer('kept');
  await plays();
  expect(await record('kept')).toMatchObject(asBefore);
  await setup.runtime.sendCommand('kept', 'exit 1');
  // Counts instead of using `becomes`, because the newest status may still be the "online" from
  // before the crash. The three are the first start, the start after the update and the automatic
  // restart.
  await vi.waitFor(
    () => expect(statuses('kept').filter((status) => status === 'online')).toHaveLength(3),
    20_000,
  );
  await plays();
  expect(await record('kept')).toMatchObject(asBefore);
  await setup.runtime.stopExistingServer('kept');
});

it('sends settings to the game that newer versions read as game rules', async () => {
  const { startWatchers, startExistingServer, stopExistingServer } = setup.runtime;
  const properties = { pvp: false, 'enable-command-block': true };
  const serverPath = await setup.addServer('ruled', {}, { version: '1.21.11', properties });
  await startWatchers('ruled');
  await startExistingServer('ruled');
  await vi.waitFor(() => expect(log('ruled')).toContain('gamerule command_blocks_work true'), 20_000);
  const { updateServerProperties } = await import('../properties');
  await updateServerProperties({ id: 'ruled', serverPath }, { pvp: true });
  await vi.waitFor(() => expect(log('ruled')).toContain('gamerule pvp true'), 20_000);
  const sent = () => log('ruled').split('gamerule').length - 1;
  // Two rules from the start, one for each setting, and the later change of `pvp` make three.
  expect(sent()).toBe(3);
  await stopExistingServer('ruled');

  // Operators may have changed them in the game since.
  await updateServerProperties({ id: 'ruled', serverPath }, { 'enable-command-block': false });
  // Only the setting that changed while the server was offline may be sent now. Sending `pvp`
  // again would overwrite what operators have set in the game.
  await startExistingServer('ruled');
  await vi.waitFor(() => expect(log('ruled')).toContain('gamerule command_blocks_work false'), 20_000);
  expect(log('ruled')).not.toContain('gamerule pvp true');

  // The crashed game has not saved the last rule.
  await setup.runtime.sendCommand('ruled', 'exit 1');
  await becomes('ruled', 'offline');
  await startExistingServer('ruled');
  await vi.waitFor(() => expect(log('ruled')).toContain('gamerule command_blocks_work false'), 20_000);
  await stopExistingServer('ruled');
  // The rule that the crash lost is sent once more, and nothing else. The count covers this launch
  // alone, because the console was cleared.
  expect(sent()).toBe(1);
});

// The last column decides when the cancellation comes: immediately, once the control service is
// alive, or at a console line during loading. The functions run inside the test, when `setup`
// exists.
it.each([
  ['at once', 'early', () => {}],
  ['while its folder is prepared', 'midway', () => hasService('midway')],
  ['while it loads', 'late', () => says('late', 'Preparing level')],
])('cancelling a start %s does not affect the next start', async (_when, id, moment) => {
  await setup.addServer(id, {}, { startMs: 1000 });
  const first = setup.runtime.startExistingServer(id);
  // For "late", the listener is added in the same turn as the start, before any await, so the line
  // cannot be missed.
  await moment();
  const cancelled = setup.runtime.cancelStartingServer(id);
  // Requested without awaiting the cancellation, so this start has to cope with a first run that
  // is still ending. If both runs shared resources, the cleanup of the first could end the second.
  const second = setup.runtime.startExistingServer(id);
  expect(await Promise.all([first, cancelled, second])).toEqual([
    CANCELLED,
    { success: true },
    { success: true },
  ]);
  expect(launches(id)).toBe(1);
  // How many statuses come before these depends on the moment of the cancellation, so only the
  // last two are compared.
  expect(statuses(id).slice(-2)).toEqual(['starting', 'online']);
  await setup.runtime.stopExistingServer(id);
});

it('a stop cancels a start, and the server stays offline', async () => {
  await setup.addServer('unwanted');
  const start = setup.runtime.startExistingServer('unwanted');
  await hasService('unwanted');
  await setup.runtime.stopExistingServer('unwanted', { waitForFullState: true });
  // The waiting caller gets the same answer as after an explicit cancellation: `isCancelled` also
  // holds for a run whose stop was wanted and that has no other failure.
  expect(await start).toEqual(CANCELLED);
  expect(statuses('unwanted').at(-1)).toBe('offline');
  expect(service('unwanted')?.alive).toBe(false);
});

it('a restart waits for the cleanup and keeps its port, while a manual start can use another port', async () => {
  const port = await freePort();
  // The slow save keeps the old game alive for a while after the stop request. A restart that did
  // not wait for it would find the port taken.
  await setup.addServer('again', {}, { saveMs: 500, properties: { 'server-port': port } });
  await setup.runtime.startExistingServer('again');
  const pid = service('again')?.pid;
  const restarts = [
    setup.runtime.restartExistingServer('again'),
    setup.runtime.restartExistingServer('again'),
  ];
  // The exact comparison also shows that the port was kept, since a move would add `warnings` to
  // the result. The two requests share one restart, which is why the statuses below contain only
  // one "stopping".
  expect(await Promise.all(restarts)).toEqual([{ success: true }, { success: true }]);
  expect(isSaved('again')).toBe(true);
  expect(service('again')?.pid).not.toBe(pid);
  await vi.waitFor(
    async () => expect(await record('again')).toMatchObject({ pid: expect.any(Number) }),
    20_000,
  );
  expect(statuses('again')).toEqual(['starting', 'online', 'stopping', 'starting', 'online']);
  expect(setup.runtime.activeProcesses.has('again')).toBe(true);
  await setup.runtime.stopExistingServer('again');
  // Now another program holds the port, so the manual start succeeds on a different one and says
  // so in a warning.
  const other = createServer().listen(port);
  await once(other, 'listening');
  expect(await setup.runtime.startExistingServer('again')).toMatchObject({
    success: true,
    warnings: [{ code: 'portMoved' }],
  });
  other.close();
  await setup.runtime.stopExistingServer('again');
});

it('a forced stop kills the game immediately, also while a normal stop hangs', async () => {
  await setup.addServer('stubborn', {}, { ignores: 'everything' });
  await setup.runtime.startExistingServer('stubborn');
  // Not awaited, because the game ignores the request and this stop hangs. Waiting for "stopping"
  // ensures that the forced stop arrives while the normal one is under way; the kill then
  // completes both.
  const stop = setup.runtime.stopExistingServer('stubborn');
  await becomes('stubborn', 'stopping');
  await setup.runtime.stopExistingServer('stubborn', { force: true, waitForFullState: true });
  expect(await stop).toEqual({ success: true });
  expect(statuses('stubborn').at(-1)).toBe('offline');
});

it('restarts a crashed server after a pause, or earlier when the user starts it', async () => {
  await setup.addServer('crashing', { autoRestartOnCrash: true });
  await setup.runtime.startExistingServer('crashing');
  await setup.runtime.sendCommand('crashing', 'exit 1');
  await becomes('crashing', 'offline');
  // `runOutcome` reports "crashed" rather than "failed" because the server had been online, and
  // because nobody requested the stop.
  expect(lastEnd('crashing')).toMatchObject({
    how: 'crashed',
    failure: { code: 'serverCrashed', values: { server: 'crashing', exitCode: 1 } },
  });
  await becomes('crashing', 'online');
  expect(launches('crashing')).toBe(1);
  // The stored end disappears once the server runs again. It is polled because the file may be
  // written after the status has changed.
  await vi.waitFor(() => expect(storedEnds()).not.toHaveProperty('crashing'));

  await setup.runtime.sendCommand('crashing', 'exit 1');
  await becomes('crashing', 'offline');
  expect(await setup.runtime.startExistingServer('crashing')).toEqual({ success: true }); // earlier than the automatic restart
  // The manual start must replace the pending automatic restart. If both went ahead, there would
  // be a second launch.
  expect(launches('crashing')).toBe(1);

  await setup.runtime.sendCommand('crashing', 'exit 1');
  await becomes('crashing', 'offline');
  // Stops the server during the pause before the automatic restart, which must then not take
  // place.
  await setup.runtime.stopExistingServer('crashing');
  expect(setup.runtime.isServerActive('crashing')).toBe(false);
});

it('a game whose control service was killed saves, stops and restarts', async () => {
  await setup.addServer('orphan', { autoRestartOnCrash: true }, { saveMs: 300 });
  await setup.runtime.startExistingServer('orphan');
  // The game's pid must be known before the service is killed. It is needed later to prove that
  // the old game has ended and does not run next to the new one.
  const { pid } = await vi.waitFor(async () => {
    const found = await record('orphan');
    expect(found).toHaveProperty('pid');
    return found as { pid: number };
  }, 20_000);
  process.kill(service('orphan')?.pid as number, 'SIGKILL');
  await becomes('orphan', 'offline');
  await becomes('orphan', 'online');
  expect(isAlive(pid)).toBe(false);
  expect(isSaved('orphan')).toBe(true);
  await setup.runtime.stopExistingServer('orphan');
});

it('reports why a server cannot start, and leaves it offline', async () => {
  const { startExistingServer } = setup.runtime;
  await setup.addServer('without-java', { javaPath: '/nowhere/java' });
  await setup.addServer('mute', {}, { crash: 'Unrecognized VM option' });
  // Removes the folder but keeps the record, so "lost" fails differently from "unknown", which was
  // never added.
  rmSync(await setup.addServer('lost'), { recursive: true });

  const ids = ['unknown', 'without-java', 'mute', 'lost'];
  const answers = await Promise.all(ids.map((id) => startExistingServer(id)));
  const folder = join(setup.folder, 'lost');
  const early = 'exited before startup completed';
  // The first two answers carry a correlation id and the last two must not.
  // `startResultOfEndedRun` leaves the key out when it has no id, and `toEqual` would report an
  // unexpected one.
  expect(answers).toEqual([
    {
      ...refused('serverNotFound', 'Server unknown not found', { serverId: 'unknown' }),
      correlationId: expect.stringMatching(/^launch/),
    },
    {
      ...refused('javaNotFound', expect.stringMatching(/^Java executable not found/), {
        path: '/nowhere/java',
      }),
      correlationId: expect.stringMatching(/^launch/),
    },
    refused('serverEndedEarly', expect.stringContaining(early), { server: 'mute' }),
    refused('serverFolderMissing', `The folder of lost is missing: ${folder}`, { server: 'lost', folder }),
  ]);
  expect(lastEnd('mute')).toMatchObject({ how: 'failed', failure: { code: 'serverEndedEarly' } });
  // "unknown" has no record and never gets a status, hence undefined. The other three end offline.
  expect(ids.map((id) => statuses(id).at(-1))).toEqual([undefined, ...Array(3).fill('offline')]);
  expect(log('mute')).toContain('Unrecognized VM option');
  // The failed start must not have created the missing folder again.
  expect(existsSync(join(setup.folder, 'lost'))).toBe(false);
});

it('retries on a free port when another program takes the port just before the game does', async () => {
  const other = createServer();
  const port = await freePort();
  await setup.addServer('outrun', {}, { properties: { 'server-port': port } });
  const start = setup.runtime.startExistingServer('outrun');
  // The port must be taken in the gap between this line and the moment the game opens it. Taken
  // earlier, the start could notice it beforehand and no retry would be needed.
  await says('outrun', 'Starting server');
  other.listen(port);
  expect(await start).toMatchObject({
    success: true,
    warnings: [{ code: 'portMoved', values: { server: 'outrun', taken: port } }],
  });
  // The retry belongs to the same start: the caller waits through both attempts, and the server is
  // not shown as offline in between.
  expect(statuses('outrun')).toEqual(['starting', 'stopping', 'starting', 'online']);
  await setup.runtime.stopExistingServer('outrun');
  other.close();
});

it('refuses to start a server while its folder is moved, copied or removed', async () => {
  await setup.addServer('going');
  const removal = setup.page.ask('REMOVE_SERVER', 'going');
  await vi.waitFor(() => expect(setup.list.isServerFolderLocked('going')).toBe(true), 20_000);
  // Either the removal cancels the start, or the start finds the folder locked.
  const start = await setup.runtime.startExistingServer('going');
  // A start that succeeds gives undefined here, which `toMatch` rejects, so an unexpected success
  // fails the test too.
  expect(start.success ? undefined : start.failure?.code).toMatch(/^(serverFolderHeld|startCancelled)$/);
  expect(await removal).toEqual({ success: true });
});

it('asks before running a custom start script, and can cancel a start that waits for the answer', async () => {
  await setup.addServer('scripted', {}, { start: 'start.sh' });
  const held = () =>
    setup.page.until(
      () => setup.page.received<readonly { id: string }[]>('java-security-updated').at(-1)?.[0],
    );
  const first = setup.runtime.startExistingServer('scripted');
  await held();
  const command = { serverId: 'scripted', command: 'list' };
  // While the start waits for the answer there is no game to receive the command. That is no
  // error, but `sent` tells the page that nothing arrived.
  expect(await setup.page.ask('server-send-command', command)).toEqual({ success: true, sent: false });
  await setup.page.ask('cancel-server-start', { serverId: 'scripted' });
  // Cancelling at the question gives `agreementRefused`, not the `startCancelled` of the other
  // cancelled starts.
  expect(await first).toEqual(
    refused('agreementRefused', 'Server startup cancelled at Java security advisory'),
  );

  const second = setup.page.ask('start-existing-server', 'scripted');
  const { id } = await held();
  await setup.page.ask('java-security-action', id, 'request-start');
  await setup.page.ask('java-security-action', id, 'confirm-start');
  expect(await second).toEqual({ success: true });
  await setup.runtime.stopExistingServer('scripted', { waitForFullState: true });
});

it('restarts with an approved script, and does not stop a server for an unapproved one', async () => {
  const id = 'agreed';
  const jdk = join(setup.folder, 'jdk-of-script');
  await writeJdk(jdk, '21.0.5+11');
  const javaPath = join(jdk, 'bin/java');
  const folder = await setup.addServer(id, { autoRestartOnCrash: true, javaPath }, { start: 'start.sh' });
  const script = join(folder, 'start.sh');
  writeFileSync(script, readFileSync(script, 'utf8').replaceAll('\n', '\r\n')); // written on Windows
  const { runtime } = setup;
  const questions = () =>
    setup.page.received<readonly { id: string }[]>('java-security-updated').at(-1) ?? [];
  const agree = async () => {
    const [question] = await setup.page.until(() => questions().length > 0 && questions());
    await setup.page.ask('java-security-action', question?.id, 'request-start');
    await setup.page.ask('java-security-action', question?.id, 'confirm-start');
  };
  const crash = async () => {
    // The record must already contain the pid, otherwise `Number(undefined)` gives NaN and `kill`
    // throws. The tests therefore poll for it before each crash. On POSIX systems a negative pid
    // addresses the whole process group, so the script and the game it started die together.
    const pid = (await setup.list.getServerRecord(id))?.pid;
    process.kill(-Number(pid), 'SIGKILL');
    await becomes(id, 'offline');
  };
  const started = runtime.startExistingServer(id);
  await agree();
  expect(await started).toEqual({ success: true });
  // Nobody answers a question at this point, so these restarts can succeed only if the earlier
  // agreement still counts.
  expect(await runtime.restartScheduled(id)).toEqual({ success: true });
  expect(await runtime.restartExistingServer(id)).toEqual({ success: true });
  await vi.waitFor(async () => expect(await record(id)).toMatchObject({ pid: expect.any(Number) }), 20_000);
  await crash();
  await becomes(id, 'online');
  expect(questions()).toEqual([]);

  // The agreement applies to the content of the script, so one added comment line is enough to end
  // it.
  appendFileSync(script, '# changed\n');
  // Compared again after all refused restarts: an unchanged number of statuses proves that the
  // running server was never stopped for them.
  const told = statuses(id).length;
  // A scheduled restart is unattended and fails immediately, while the restart by hand below asks
  // the user.
  expect(await runtime.restartScheduled(id)).toMatchObject({ failure: { code: 'scriptAgreementNeeded' } });
  expect(log(id)).toContain('does not start by itself');
  const restarted = runtime.restartExistingServer(id);
  await setup.page.until(() => questions().length > 0);
  await setup.page.ask('java-security-action', questions()[0]?.id, 'cancel');
  expect(await restarted).toMatchObject({ failure: { code: 'agreementRefused' } });

  if (process.platform !== 'win32') {
    const text = readFileSync(script);
    rmSync(script);
    execFileSync('mkfifo', [script]); // like a file on a disconnected drive, it does not respond
    expect(await runtime.restartExistingServer(id)).toMatchObject({ failure: { code: 'folderSilent' } });
    // Opening the pipe for writing releases a read that still waits on it. This has to come before
    // the removal, because afterwards the pipe can no longer be reached by its path.
    writeFileSync(script, '');
    rmSync(script);
    writeFileSync(script, text);
  }
  expect(statuses(id)).toHaveLength(told);

  await vi.waitFor(async () => expect(await record(id)).toMatchObject({ pid: expect.any(Number) }), 20_000);
  await crash();
  // A restart after a crash is unattended as well, so the changed script keeps the server offline
  // despite `autoRestartOnCrash`.
  await vi.waitFor(() => expect(runtime.isServerActive(id)).toBe(false), 20_000);
  expect(lastEnd(id)).toMatchObject({ how: 'crashed' });
});

it('does not ask questions for a server that starts with the application, and reports why it stays offline', async () => {
  await setup.addServer('alone', { startOnAppLaunch: true }, { start: 'start.sh' });
  setup.runtime.startServersOnLaunch();
  await becomes('alone', 'offline');
  expect(lastEnd('alone')).toMatchObject({ how: 'failed', failure: { code: 'scriptAgreementNeeded' } });
  // Later tests call `startServersOnLaunch` on the same list, which would start this server again.
  await setup.list.updateServerInList('alone', { startOnAppLaunch: false });

  expect(storedEnds().alone).toEqual(lastEnd('alone'));
});

it.each([
  ['no folder', 'serverFolderMissing'],
  ['an empty folder', 'serverFilesAway'],
])(
  'a server that starts with the application waits for its drive, in whose place is %s',
  async (place, code) => {
    const id = `late-${code}`;
    const folder = await setup.addServer(id, { startOnAppLaunch: true, lastStartedAt: 1 });
    // Renaming the folder plays the part of unplugging the drive, and renaming it back that of
    // connecting it. No second start is requested: the waiting server must go online by itself.
    renameSync(folder, `${folder}-unplugged`);
    if (place === 'an empty folder') mkdirSync(folder);
    setup.runtime.startServersOnLaunch();
    await vi.waitFor(() => expect(lastEnd(id)?.failure?.code).toBe(code), 20_000);
    if (existsSync(folder)) rmdirSync(folder); // fails if anything was written there
    renameSync(`${folder}-unplugged`, folder);
    await becomes(id, 'online');
    await setup.list.updateServerInList(id, { startOnAppLaunch: false });
    await setup.runtime.stopExistingServer(id, { waitForFullState: true });
  },
);

it('creates no new world in the place of a disconnected drive', async () => {
  const folder = await setup.addServer('linked', { lastStartedAt: 1 });
  const drive = join(setup.folder, 'world drive');
  mkdirSync(drive);
  // The link can be created although its target does not exist. The start must recognise the
  // dangling link instead of creating a world behind it.
  symlinkSync(join(drive, 'world'), join(folder, 'world'));
  expect(await setup.runtime.startExistingServer('linked')).toMatchObject({
    failure: { code: 'outerWorldAway', values: { server: 'linked', folder: join(drive, 'world') } },
  });
  rmdirSync(drive); // fails if anything was written there
});

it('keeps running when the Java of the new version cannot be downloaded for a restart', async () => {
  const javas = join(setup.folder, 'user-data/java');
  // Removes the Java versions that earlier tests left behind. With a remaining Java 21, the
  // restart would need no download and would not fail.
  rmSync(javas, { recursive: true, force: true });
  await writeJdk(join(javas, 'jdk-17'), '17.0.15+6');
  const javaPath = join(javas, 'jdk-17/bin/java');
  await setup.addServer('on-17', { version: '1.20.1', javaPath }, { version: '1.20.1' });
  await setup.runtime.startExistingServer('on-17');
  await setup.list.updateServerInList('on-17', { version: '1.21.4' });
  expect(await setup.runtime.restartExistingServer('on-17')).toMatchObject({
    failure: { code: 'javaNotDownloaded', values: { server: 'on-17', java: 21 } },
  });
  // No "stopping" appears, so the missing Java was noticed before the running game was touched.
  expect(statuses('on-17')).toEqual(['starting', 'online']);
  await setup.runtime.stopExistingServer('on-17');
});

it('tells that a deleted server program could not be downloaded', async () => {
  const folder = await setup.addServer('emptied', { version: '1.21.4' });
  rmSync(join(folder, 'server.jar'));
  expect(await setup.runtime.startExistingServer('emptied')).toMatchObject(
    refused('serverNotDownloaded', expect.stringContaining('could not be downloaded'), { server: 'emptied' }),
  );
});

it('connects to a game that is already running, and stops one from an earlier run after it has saved', async () => {
  const dir = await setup.addServer('running');
  // Starts the service and the game without the runtime, which therefore knows nothing of them.
  // The start below must connect to this game, and the equal pid proves that no second one was
  // launched.
  const service = await setup.services.spawnMcServerForDir(dir, 'java');
  const { askService } = setup.services;
  const ours = await askService(service, 'POST /start', { body: { ramMB: 64 } });
  await askService(service, 'POST /command', { body: { command: 'join Mara' } });
  const readPlayers = async () => (await askService(service, 'GET /players/online')).players;
  await vi.waitFor(async () => expect(await readPlayers()).toEqual(['Mara']), 20_000);
  expect(await setup.runtime.startExistingServer('running')).toEqual({ success: true });
  await vi.waitFor(() => expect(setup.runtime.getOnlinePlayersForServer('running')).toEqual(['Mara']), 5000);
  await vi.waitFor(async () => expect(await record('running')).toMatchObject({ pid: ours.pid }), 20_000);
  await setup.runtime.stopExistingServer('running', { waitForFullState: true });

  const again = await setup.services.spawnMcServerForDir(dir, 'java');
  const { pid } = await setup.services.askService(again, 'POST /start', { body: { ramMB: 64 } });
  // Kills only the service, so the game goes on without one, as if left over from an earlier run.
  // `cleanServerProcesses` then has to find and stop it.
  process.kill(setup.services.getMcServerProcessDebugState(dir)?.pid as number, 'SIGKILL');
  setup.runtime.cleanServerProcesses();
  await becomes('running', 'stopping');
  await becomes('running', 'offline');
  expect(isAlive(pid as number)).toBe(false);
});

it('sends console commands, and treats "stop" as a requested stop', async () => {
  await setup.addServer('commanded', { autoRestartOnCrash: true });
  await setup.page.ask('start-existing-server', 'commanded');
  const command = (text: string) =>
    setup.page.ask('server-send-command', { serverId: 'commanded', command: text });
  const said = says('commanded', 'one stop two');
  // Line breaks and the blanks around them become single spaces: "say one\nstop\r\n two" arrives
  // as "say one stop two". Without this, the second line would reach the game as a separate
  // "stop".
  expect(await command('say one\nstop\r\n two')).toEqual({ success: true, sent: true });
  await said;
  // Blanks and a leading slash do not hide the command. It counts as a requested stop, so
  // `autoRestartOnCrash` does not bring the server back.
  expect(await command(' /stop ')).toEqual({ success: true, sent: true });
  await becomes('commanded', 'offline');
  expect(setup.runtime.isServerActive('commanded')).toBe(false);
  expect(await command('list')).toEqual({ success: true, sent: false });
});

it('does not restart a server that an operator has stopped in the game', async () => {
  await setup.addServer('operated', { autoRestartOnCrash: true });
  await setup.runtime.startExistingServer('operated');
  const line = '[12:34:56] [Server thread/INFO]: [Mara: Stopping the server]\n';
  // Hex turns the line, with its spaces, brackets and line break, into a single word that fits
  // into one command.
  await setup.runtime.sendCommand('operated', `write ${Buffer.from(line).toString('hex')}`);
  await setup.runtime.sendCommand('operated', 'stop');
  await becomes('operated', 'offline');
  expect(lastEnd('operated')).toMatchObject({ how: 'stopped' });
  expect(setup.runtime.isServerActive('operated')).toBe(false);
});
