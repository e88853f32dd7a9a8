/*
 * Runs backups through the HTTP interface of a real service, on real folders and with games that
 * the tests install. Each test prepares files, starts the service, possibly with faults in its
 * file access, asks for a backup, and then looks at the answer, the backup folder and the archive
 * itself. Many tests send console commands to the game and wait for its output, because the order
 * of saving, pausing and resuming is what they check. Large files of random bytes make some
 * backups last long enough for something to happen meanwhile.
 */
import { randomBytes } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { putFiles } from '#node/folders/testing/files';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { ZipReader } from '#node/zip-reader';
import { installGame } from '../../../sandbox/game';
import { type Fault, Setup } from './testing/setup';

let setup: Setup;
// A new setup for each test keeps services and files apart. Concurrent tests cannot use this
// variable, since the next `beforeEach` would replace it while they still run.
beforeEach(() => {
  setup = new Setup();
});
afterEach(() => setup.clear());

/** What an archive holds, by name; texts only. */
async function unpack(archive: string): Promise<Record<string, string>> {
  const zip = await ZipReader.open(archive);
  try {
    const files: Record<string, string> = {};
    for (const entry of zip.entries) files[entry.path] = (await zip.read(entry)).toString();
    return files;
  } finally {
    await zip.close();
  }
}

test('archives the files of the server and lists the backup', async () => {
  const { folder } = setup;
  // Used twice, to create the files and as the expected content. Whatever is created below but is
  // not listed here has to be missing in the archive.
  const archived = {
    'world/level.dat': 'level',
    'world/region/r.-1.0.mca': 'chunks',
    'world/مرحبا/世界 ✨.dat': 'names',
    'worlds/Bedrock level/db/000005.log': 'the newest changes of a world',
    'config/empty.toml': '',
  };
  putFiles(folder, {
    ...archived,
    'server.properties': '',
    'server-icon.png': '',
    'ops.json': '',
    'world/session.lock': '',
    'logs/latest.log': '',
    'plugins/Example/logs/today.txt': '',
    'vezorivarive/record.json': '',
    '.mc_server_state.json': '',
    '.vezorivarive/backup-manifest.json': 'of an older restore',
    'backups/temp-backup-1-manual.zip': 'left by a failed one',
    'backups/notes.txt': '',
  });
  // An archive consists of entries for files, so an empty folder leaves no trace in the expected
  // content.
  mkdirSync(join(folder, 'nothing in it'));
  putFiles(join(setup.home, 'other disk'), { 'level.dat': 'far away', 'data/map.dat': 'map' });
  // A link to a folder is followed, and its files appear under the name of the link. The next one
  // leads to a folder above the server, which contains the link again, and the third leads
  // nowhere; neither may add entries or end the backup.
  symlinkSync(join(setup.home, 'other disk'), join(folder, 'world_nether'));
  symlinkSync('../..', join(folder, 'world', 'round in a circle'));
  symlinkSync('nowhere', join(folder, 'broken'));

  const service = await setup.start();
  const { body } = await service.post('/backups');
  const { backup } = body;
  expect(backup).toMatchObject({
    name: expect.stringMatching(/^backup-\d{4}-\d\d-\d\dT\d\d-\d\d-\d\d-\d{3}Z-manual\.zip$/),
    type: 'manual',
    path: join(folder, 'backups', backup.name),
    id: `backup-${backup.name}-${backup.ts}`,
    size: expect.stringMatching(/^[\d.]+ KB$/),
  });
  expect((await service.get('/backups')).body.backups).toEqual([backup]);
  // The new backup has removed the leftover `temp-backup-1-manual.zip`, but not the foreign
  // `notes.txt`.
  expect(readdirSync(join(folder, 'backups')).sort()).toEqual([backup.name, 'notes.txt']);

  // The manifest is taken out before the comparison. The server folder already had one whose text
  // is no JSON, so the parsing below succeeds only with the one that the backup has written.
  const { '.vezorivarive/backup-manifest.json': manifest, ...files } = await unpack(backup.path);
  const linked = { 'world_nether/level.dat': 'far away', 'world_nether/data/map.dat': 'map' };
  expect(files).toEqual({ ...archived, ...linked });
  const { v, createdAt, files: times } = JSON.parse(manifest ?? '');
  // The manifest takes its time when packing begins, so it cannot be later than the time of the
  // finished backup.
  expect([v, Date.parse(createdAt) <= backup.ts]).toEqual([1, true]);
  expect(Object.keys(times).sort()).toEqual(Object.keys(files).sort());
  const { mtimeMs } = statSync(join(folder, 'world/level.dat'));
  // Both times are whole milliseconds. They lie 5000 apart, so a manifest that confused them would
  // not pass.
  expect(times['world/level.dat']).toEqual({
    mtimeMs: Math.floor(mtimeMs),
    atimeMs: Math.floor(mtimeMs) - 5000,
  });

  expect(await service.request('DELETE', '/backups', { backupPath: backup.path })).toEqual({
    status: 200,
    body: { success: true },
  });
  expect((await service.get('/backups')).body.backups).toEqual([]);
});

test('reports a world outside the server folder, and keeps older backups with the world', async () => {
  const { folder, backupsRoot } = setup;
  const shared = join(folder, '..', 'shared');
  // The world lies beside the server folder, where the archive does not reach. With a limit of one
  // automatic backup the older archive would normally go, but it may be the last one that contains
  // the world.
  putFiles(folder, { 'server.properties': 'level-name=../shared' });
  putFiles(shared, { 'level.dat': 'level' });
  putFiles(backupsRoot, { 'backup-1-automatic.zip': '' });
  const service = await setup.start();
  const request = { type: 'automatic', maxBackupsToKeep: 1, backupsRoot };
  const { body } = await service.post('/backups', request);
  expect(body).toMatchObject({
    problem: { code: 'worldNotInBackup', values: { folder: shared } },
    backup: { name: expect.stringMatching(/-automatic-without-world\.zip$/), isWorldless: true },
  });
  expect(readdirSync(backupsRoot)).toContain('backup-1-automatic.zip');
});

describe('a file that another program has open', () => {
  const REGION = 'world/region/r.0.0.mca';
  const DATABASE = 'plugins/Permissions/players.mv.db';
  const left = { code: 'filesNotInBackup', values: { files: DATABASE } };

  // The first fault ends after two attempts, which the retries outlast. In the second the file
  // opens and only reading fails, so the archive goes on without it and the answer names it. In
  // the third the file cannot be opened but has a size of zero, so nothing is lost and nothing is
  // reported.
  test.concurrent.for<[how: string, fault: Fault, missing: readonly string[], problem?: object]>([
    ['for a moment is archived', { at: `open .*${REGION}`, code: 'EBUSY', times: 2 }, []],
    ['and locked is reported', { at: `read .*${DATABASE}`, code: 'EBUSY' }, [DATABASE], left],
    ['and that is empty is left out', { at: 'open .*/LOCK', code: 'EBUSY' }, ['world/data/LOCK']],
  ])('%s', async ([, fault, missing, problem], { expect, onTestFinished }) => {
    const own = new Setup();
    onTestFinished(() => own.clear());
    putFiles(own.folder, { [REGION]: 'chunks', [DATABASE]: 'players', 'world/data/LOCK': '' });
    const { status, body } = await (await own.start([fault])).post('/backups');
    expect([status, body.problem]).toEqual([200, problem]);
    const archived = Object.keys(await unpack(body.backup.path));
    expect([REGION, DATABASE, 'world/data/LOCK'].filter((name) => !archived.includes(name))).toEqual(missing);
  });

  test('for long ends the backup', async () => {
    const { folder, backupsRoot } = setup;
    putFiles(folder, { [REGION]: 'chunks' });
    // Without `times` the fault stays. The file has content and cannot even be opened, so the
    // backup has to fail: an archive that silently lacks a part of the world would look complete.
    const service = await setup.start([{ at: `open .*${REGION}`, code: 'EBUSY' }]);
    const { status, body } = await service.post('/backups', { backupsRoot });
    expect([status, body.failure]).toEqual([
      500,
      { code: 'fileInUse', values: { path: join(folder, REGION) } },
    ]);
    // The unfinished archive is gone as well, since a failure deletes the file with the temporary
    // name.
    expect(readdirSync(backupsRoot)).toEqual([]);
  });
});

test('keeps the newest automatic backups, and all manual and renamed ones', async () => {
  const { backupsRoot, folder } = setup;
  putFiles(folder, { 'world/level.dat': '' });
  mkdirSync(backupsRoot);
  const put = (name: string, day: number) => {
    // The files are empty, and their modification time gives them their age. Day 0 is the last day
    // of 2024, and day 36,500 falls in December 2124.
    writeFileSync(join(backupsRoot, name), '');
    const at = new Date(Date.UTC(2025, 0, day));
    utimesSync(join(backupsRoot, name), at, at);
  };
  for (const day of [1, 2, 3, 4]) put(`backup-${day}-automatic.zip`, day);
  put('backup-9-automatic.zip', 365 * 100); // made while the clock was ahead
  put('backup-2-automatic-before_the_war.zip', 2);
  put('backup-6-automatic-saved-meanwhile.zip', 6);
  put('backup-0-manual.zip', 0);
  put('my automatic farm.zip', 0);
  put('before the fire backup-1-automatic.zip', 1);
  const service = await setup.start();
  // Three automatic backups remain: the new one and those of days 4 and 3. The one dated in the
  // future and the one marked as saved meanwhile take none of these places, although their dates
  // are later, and both are deleted. Renamed archives neither count nor disappear.
  const path = await setup.backUp(service, { type: 'automatic', maxBackupsToKeep: 3, backupsRoot });
  const { backups } = (await service.post('/backups/list', { backupsRoot })).body;
  // Two manual entries are expected: `backup-0-manual.zip` and `my automatic farm.zip`, whose name
  // merely contains the word. They have the same date, so the test does not rely on their order.
  expect(backups.map(({ name, type }: { name: string; type: string }) => `${type} ${name}`)).toEqual([
    `automatic ${path.slice(backupsRoot.length + 1)}`,
    'automatic backup-4-automatic.zip',
    'automatic backup-3-automatic.zip',
    'automatic backup-2-automatic-before_the_war.zip',
    'automatic before the fire backup-1-automatic.zip',
    expect.stringMatching(/^manual/),
    expect.stringMatching(/^manual/),
  ]);
});

test('refuses folders inside the server folder, and a second backup at the same time', async () => {
  const { folder } = setup;
  // 20 MB keep the first backup busy until the second request arrives.
  putFiles(folder, { 'world/r.0.0.mca': Buffer.alloc(20_000_000, 'a chunk and another one') });
  const service = await setup.start();
  const inside = { backupsRoot: join(folder, 'world') };
  for (const path of ['/backups', '/backups/list']) {
    const { status, body } = await service.post(path, inside);
    expect([status, body.error]).toEqual([
      500,
      expect.stringMatching(/^Invalid backupsRoot: use the default/),
    ]);
  }
  const both = await Promise.all([service.post('/backups'), service.post('/backups')]);
  // Either request may win, so the order of the two answers is left open.
  expect(both.map(({ status, body }) => [status, body.error])).toEqual(
    expect.arrayContaining([
      [200, undefined],
      [500, 'Backup already running'],
    ]),
  );
});

test.each([
  ['1.21.1', 'Saved the game'],
  ['1.8.8', 'Saved the world'],
])(
  'a running game of %s saves, pauses its saves and resumes them, unless the caller does that',
  async (version, saved) => {
    await installGame(setup.folder, { version });
    const service = await setup.start();
    await service.post('/start', { ramMB: 64 });
    const console = await service.watch();
    await console.until(/Done/);
    const said = async (request: object, end: string) => {
      const before = console.lines.length;
      await service.post('/backups', request);
      // This line marks the end of the backup in the console. Once it appears, everything that the
      // game printed before it has arrived too, and an empty result really means that the game
      // said nothing.
      await service.post('/command', { command: `say ${end}` });
      await console.until(new RegExp(`Server\\] ${end}`));
      return console.lines
        .slice(before)
        .flatMap((line) => /saving is now \w+|Saved the \w+/.exec(line)?.[0] ?? []);
    };
    const all = ['saving is now disabled', saved, 'saving is now enabled'];
    expect(await said({}, 'first')).toEqual(all);
    expect(await said({ skipSaveBarrier: true }, 'second')).toEqual([]);
    // A file now stands where the backup folder should be. This backup fails before the game is
    // told anything, so its saves are not paused for nothing.
    writeFileSync(setup.backupsRoot, 'no folder');
    expect(await said({ backupsRoot: setup.backupsRoot }, 'third')).toEqual([]);
  },
);

// A shell without job control connects the input of a background command to `/dev/null`, so
// commands from the service do not reach such a game. Its saves cannot be paused, and the backup
// is marked instead of refused.
test.skipIf(process.platform === 'win32').each<[where: string, script: string, problem?: object]>([
  ['whose output goes elsewhere pauses its saves', 'RUN > /dev/null 2>&1'],
  [
    'that a script has left in the background takes no commands, which marks the backup',
    'nohup RUN > console.txt 2>&1 &',
    { code: 'worldSavedMeanwhile', values: {} },
  ],
  [
    'that a script runs in the background takes no commands, which marks the backup',
    'RUN & wait $!',
    { code: 'worldSavedMeanwhile', values: {} },
  ],
])('a game %s', async (_, script, problem) => {
  await installGame(setup.folder, { start: 'start.sh', script, startMs: 1000 });
  const service = await setup.start();
  await service.post('/start', { allowUnprotectedJava: true });
  const console = await service.watch();
  await console.until(/Done/);
  const begin = performance.now();
  const { status, body } = await service.post('/backups');
  expect([status, body.problem]).toEqual([200, problem]);
  // The service must not spend long waiting for a confirmation that cannot come.
  expect(performance.now() - begin).toBeLessThan(10_000);
  const answers = [
    await service.post('/command', { command: 'say hello' }),
    await service.post('/players/modify', { command: 'deop Mara' }),
  ];
  // Commands are refused in just the cases in which the backup is marked; otherwise both answers
  // have no failure.
  const refusal = problem && { code: 'gameInBackground', values: {} };
  expect(answers.map((answer) => answer.body.failure)).toEqual([refusal, refusal]);
  if (!problem) await console.until(/Server\] hello/);
  const saves = console.lines.flatMap((line) => /saving is now \w+|Saved the \w+/.exec(line)?.[0] ?? []);
  expect(saves).toEqual(problem ? [] : ['saving is now disabled', 'Saved the game', 'saving is now enabled']);
});

describe.skipIf(process.platform === 'win32')('a backup drive that no longer responds', () => {
  // Matches the chosen backup folder, but not the usual one inside the server folder, which the
  // test needs later as a place that still responds.
  const SILENT = { at: '-test-\\w+/backups', code: 'SILENT' };

  test.each<[when: string, fault: Fault, said: readonly string[]]>([
    ['before the backup', SILENT, []],
    ['during the backup', { ...SILENT, after: 'appendFile .*temp-backup' }, ['disabled', 'enabled']],
  ])('%s does not keep the game from saving or the service from ending', async (_, fault, said) => {
    const { folder, backupsRoot } = setup;
    await installGame(folder);
    putFiles(folder, { 'world/region/r.0.0.mca': randomBytes(5_000_000) });
    const service = await setup.start([fault]);
    await service.post('/start', { ramMB: 64 });
    const console = await service.watch();
    await console.until(/Done/);
    // Pending file calls occupy threads of Node's pool, which has four by default. If each attempt
    // left one behind, twenty would block all file access of the service.
    for (let count = 0; count < 20; count++) {
      const { status, body } = await service.post('/backups', { backupsRoot });
      const failure = { code: 'folderSilent', values: { folder: backupsRoot } };
      expect([status, body.failure]).toEqual([500, failure]);
    }
    expect((await service.post('/backups/list', { backupsRoot })).body.backups).toEqual([]);
    await service.post('/command', { command: 'say now' });
    await console.until(/Server\] now/);
    expect(console.lines.flatMap((line) => /saving is now (\w+)/.exec(line)?.[1] ?? [])).toEqual(said);
    // A backup to the usual folder still succeeds, which shows that file access has not come to a
    // halt.
    expect((await service.post('/backups')).status).toBe(200);
    const asked = performance.now();
    await service.end();
    expect(performance.now() - asked).toBeLessThan(20_000);
    expect(existsSync(join(folder, 'world/level.dat'))).toBe(true);
  });
});

/** A Bedrock server that needs a moment to save, and writes on while it holds still. */
const BEDROCK = `#!/bin/sh
db="worlds/Bedrock level/db"
echo "Server started."
while read -r line; do
  echo "$line" >> commands.txt
  case "$line" in
    "save hold") echo "Saving..."; printf ' and more' >> "$db/000005.log"; echo new > "$db/000007.ldb" ;;
    "save query")
      if [ -f asked ]; then
        echo "[2025-04-05 06:07:08:123 INFO] Data saved. Files are now ready to be copied."
        echo "Bedrock level/db/000005.log:5, Bedrock level/db/CURRENT:7, Bedrock level/level.dat:5"
      else echo "A previous save has not been completed."; touch asked; fi ;;
    stop) exit ;;
  esac
done
`;

// The script's answer allows five bytes of `level.dat` and of `000005.log`, so `level and more`
// becomes `level`, and the text appended after `save hold` is cut off. `000007.ldb` of the open
// world is not in the answer and is left out. The icon and the other world are not in it either,
// but they are archived whole.
test('archives only the saved part of a running Bedrock world', async () => {
  const { folder } = setup;
  putFiles(folder, {
    'worlds/Bedrock level/level.dat': 'level and more',
    'worlds/Bedrock level/world_icon.jpeg': 'icon',
    'worlds/Bedrock level/db/000005.log': 'saved',
    'worlds/Bedrock level/db/CURRENT': 'current',
    'worlds/Another/db/000007.ldb': 'not open',
  });
  writeFileSync(join(folder, 'bedrock_server'), BEDROCK, { mode: 0o755 });
  const service = await setup.start();
  await service.post('/start');
  const files = Object.entries(await unpack(await setup.backUp(service)));
  expect(Object.fromEntries(files.filter(([name]) => name.startsWith('worlds/')))).toEqual({
    'worlds/Bedrock level/level.dat': 'level',
    'worlds/Bedrock level/world_icon.jpeg': 'icon',
    'worlds/Bedrock level/db/000005.log': 'saved',
    'worlds/Bedrock level/db/CURRENT': 'current',
    'worlds/Another/db/000007.ldb': 'not open',
  });
  // The first query is answered with a save that is not completed, so a second one follows. `save
  // resume` has to come last, or the game would hold back its changes for good.
  await expect
    .poll(() => readFileSync(join(folder, 'commands.txt'), 'utf8'))
    .toBe('save hold\nsave query\nsave query\nsave resume\n');
});

test('does not wait for ever for a game without output', async () => {
  const { folder } = setup;
  putFiles(folder, { 'worlds/Bedrock level/level.dat': 'level' });
  // This game notes each command but prints nothing, so neither its start nor its save is ever
  // confirmed. The backup has to stop asking after some queries, archive the files as they are and
  // still send `save resume`.
  const script =
    '#!/bin/sh\nwhile read -r line; do echo "$line" >> heard.log; [ "$line" != stop ] || exit; done\n';
  writeFileSync(join(folder, 'bedrock_server'), script, { mode: 0o755 });
  const service = await setup.start();
  await service.post('/start');
  expect(await unpack(await setup.backUp(service))).toHaveProperty(
    ['worlds/Bedrock level/level.dat'],
    'level',
  );
  await expect
    .poll(() => readFileSync(join(folder, 'heard.log'), 'utf8'))
    .toMatch(/^save hold\n(save query\n)+save resume\n$/);
});

test.each([
  ['is stopped, and saves for longer than a backup takes', 'stop'],
  ['is told to save by a player or a task', 'save-all'],
])('restarts the archive when the game %s', async (_, command) => {
  const { folder, backupsRoot } = setup;
  await installGame(folder, { saveMs: 3000 });
  // Random bytes hardly compress, so 60 MB keep the archive in progress while the command below
  // arrives.
  putFiles(folder, { 'world/region/r.0.0.mca': randomBytes(60_000_000) });
  const service = await setup.start();
  await service.post('/start', { ramMB: 64 });
  await (await service.watch()).until(/Done/);
  const backup = setup.backUp(service);
  // One file in the folder means that the archive has been started under its temporary name. An
  // earlier command would come before the archive and cause no restart.
  await expect.poll(() => existsSync(backupsRoot) && readdirSync(backupsRoot)).toHaveLength(1);
  await service.post('/command', { command });
  const archive = await ZipReader.open(await backup);
  const level = archive.entries.find(({ path }) => path === 'world/level.dat');
  // The archived level equals the one that the game has written in the end. An archive that had
  // simply gone on could hold the state from before the save.
  expect(level && (await archive.read(level))).toEqual(readFileSync(join(folder, 'world/level.dat')));
  archive.close();
  expect(service.output).toContain('restarting the archive');
});

test('finishes a backup whose game keeps saving, and marks it', async () => {
  const { folder, backupsRoot } = setup;
  await installGame(folder);
  putFiles(folder, { 'world/region/r.0.0.mca': randomBytes(20_000_000) });
  putFiles(backupsRoot, { 'backup-1-automatic.zip': 'sound' });
  const service = await setup.start();
  await service.post('/start', { ramMB: 64 });
  await (await service.watch()).until(/Done/);
  // Saving every 100 ms leaves no pause long enough for a whole archive, so restarting alone would
  // never come to an end.
  const plugin = setInterval(() => void service.post('/command', { command: 'save-all' }), 100);
  const request = { type: 'automatic', maxBackupsToKeep: 1, backupsRoot };
  const { status, body } = await service.post('/backups', request).finally(() => clearInterval(plugin));
  expect([status, body.problem]).toEqual([200, { code: 'worldSavedMeanwhile', values: {} }]);
  // The limit is one, yet the older archive stays: one with mixed states must not push out a sound
  // one.
  expect(readdirSync(backupsRoot).sort()).toEqual(['backup-1-automatic.zip', body.backup.name]);
  expect(body.backup).toMatchObject({
    name: expect.stringContaining('-automatic-saved-meanwhile'),
    type: 'automatic',
  });
});

test('an interrupted backup is not listed and is deleted later', async () => {
  const { folder, backupsRoot } = setup;
  putFiles(folder, { 'world/level.dat': 'level' });
  // The process dies at the renaming, when the archive is already complete but still has its
  // temporary name. This is the last moment at which a crash can leave one behind.
  const dying = await setup.start([{ at: 'rename .*temp-backup', code: 'DIES' }]);
  await expect(setup.backUp(dying)).rejects.toThrow();
  const service = await setup.start();
  // Starting the service does not delete the leftover. The list hides it, and the next backup
  // removes it.
  expect(readdirSync(backupsRoot)).toEqual([expect.stringMatching(/^temp-backup-.*\.zip$/)]);
  expect((await service.post('/backups/list', { backupsRoot })).body.backups).toEqual([]);
  const whole = basename(await setup.backUp(service));
  expect(readdirSync(backupsRoot)).toEqual([whole]);
});

test.skipIf(!canMount)('a full disk does not damage existing backups', async () => {
  const { folder, backupsRoot } = setup;
  // `using` disposes of the small disk at the end of the test, even when an expectation fails.
  using _disk = smallDisk(backupsRoot, '3m');
  putFiles(folder, { 'world/level.dat': 'level' });
  const service = await setup.start();
  const older = basename(await setup.backUp(service, { type: 'automatic', backupsRoot }));
  // Four megabytes of random bytes cannot fit on a disk of three, even compressed.
  putFiles(folder, { 'world/r.0.0.mca': randomBytes(4_000_000) });
  const { status, body } = await service.post('/backups', {
    type: 'automatic',
    maxBackupsToKeep: 1,
    backupsRoot,
  });
  expect([status, body.failure]).toEqual([500, { code: 'driveFull', values: { folder: backupsRoot } }]);
  // The older backup survives although only one may be kept, because old archives go only after a
  // new one is complete. The unfinished file is gone too, so it no longer takes up space on the
  // full disk.
  expect(readdirSync(backupsRoot)).toEqual([older]);
});
