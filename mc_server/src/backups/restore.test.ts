/*
 * Runs restores against real folders: a case typically fills a server folder, lets a started
 * service back it up or packs an archive itself, changes the files, restores and compares.
 * Snapshots from filesIn carry the proof, and listings of the parent folders show whether a
 * restore left working folders behind. Faults passed to setup.start make a chosen file operation
 * fail or end the service, and a fresh service then has to settle what is left. The first group
 * renews one shared Setup before each test; the second runs its cases concurrently, so each builds
 * its own.
 */
import { randomBytes } from 'node:crypto';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { filesIn, putFiles } from '#node/folders/testing/files';
import { isAlive } from '#node/processes';
import { canMount, readOnly, smallDisk } from '#node/testing/small-disk';
import { installGame } from '../../../sandbox/game';
import { zipOf } from '../../../sandbox/zip';
import { type Fault, Setup } from './testing/setup';

/**
 * The last file is deleted before the restore in the group on interrupted restores, so its return
 * shows that a restore also adds what the live folder lacks, besides replacing and removing files.
 */
const OLD_WORLD = {
  'world/level.dat': 'old',
  'world/region/r.0.0.mca': Buffer.alloc(1_300_000, 'chunks of the old world'),
  'world/gone later': 'yes',
};
/**
 * The two files differ in how a restore treats them: the first test expects a changed
 * permissions.json to stay as it is, although the archive holds the old one.
 */
const PLUGINS = { 'plugins/X/config.yml': 'a: 1', 'plugins/X/permissions.json': '["old"]' };
/**
 * Laid over OLD_WORLD, this replaces level.dat and adds two files while r.0.0.mca stays. A full
 * restore must therefore overwrite one file and remove two, so merging the archive into the folder
 * would not pass.
 */
const NEW_WORLD = { 'world/level.dat': 'new', 'world/region/r.1.0.mca': 'new', 'world2/r.0.0.mca': 'new' };

describe('a restore', () => {
  let setup: Setup;
  beforeEach(() => {
    setup = new Setup();
  });
  afterEach(() => setup.clear());

  test('restores files with exact contents, permissions and times, and keeps files that backups exclude', async () => {
    const { folder } = setup;
    putFiles(folder, {
      ...OLD_WORLD,
      ...PLUGINS,
      'world/Überraschung/地図 🗺.dat': 'map',
      'config/secret.key': 'k',
      'plugins\\X\\made by mistake.yml': 'on Windows these were folders',
      'start it.sh': '#!/bin/sh',
      'server.properties': 'motd=old',
      'ops.json': '["old"]',
    });
    chmodSync(join(folder, 'config/secret.key'), 0o600);
    chmodSync(join(folder, 'start it.sh'), 0o755);
    chmodSync(folder, 0o700);
    chmodSync(join(folder, 'config'), 0o750);
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const old = filesIn(folder);
    const rights = (path: string) => (statSync(path).mode & 0o777).toString(8);
    expect(rights(backup)).toBe('600');
    // The name has the form of a restore's own record, but the file is empty. A restore has to
    // cope with it and leave it alone, which is why the last check of this test expects it next to
    // the server folder.
    const record = 'vezorivarive-restore-swap-1.json';
    writeFileSync(join(folder, '..', record), ''); // the disk was full, or the power went

    rmSync(join(folder, 'world'), { recursive: true });
    rmSync(join(folder, 'config'), { recursive: true });
    // These files are changed or added after the backup and must survive the restore with their
    // new content, whether the archive has an older copy, as for server.properties, or not.
    const kept = {
      'server.properties': 'motd=new',
      'plugins/X/permissions.json': '["new"]',
      'plugins/Only logs/logs/today.txt': 'log',
      'logs/latest.log': 'log',
      'vezorivarive/record.json': '{}',
      'backups/backup-1-manual.zip': 'an older one',
    };
    // session.lock is neither in the old snapshot nor among the kept files, so the final
    // comparison demands that it disappears together with the new world.
    putFiles(folder, { ...NEW_WORLD, ...kept, 'world/session.lock': '☃' });
    const changed = filesIn(folder);

    expect(await setup.restore(service, backup)).toEqual({ status: 200, body: { success: true } });
    // Starts from the snapshot at backup time and overlays the kept names with their later state.
    // For example, config/secret.key is expected from the backup, but server.properties with
    // motd=new.
    const expected = {
      ...old,
      ...Object.fromEntries(Object.keys(kept).map((name) => [name, changed[name]])),
    };
    expect(filesIn(folder)).toEqual(expected);
    // The empty name stands for the server folder itself. The config folder was deleted before the
    // restore, so its 750 can only come from the backup, while 755 for the world is the usual
    // value that a manifest leaves out.
    expect(['', 'config', 'world'].map((name) => rights(join(folder, name)))).toEqual(['700', '750', '755']);
    expect(readdirSync(join(folder, '..'))).toEqual(['My server', record]);
  });

  test('restores a linked world on the disk where it is stored', async () => {
    const { folder, home } = setup;
    const [disk, fast] = [join(home, 'disk', 'world'), join(home, 'fast', 'region')];
    putFiles(folder, PLUGINS);
    putFiles(disk, { 'level.dat': 'old', 'db/000005.log': 'old' });
    putFiles(fast, { 'r.0.0.mca': 'old' });
    mkdirSync(join(folder, 'worlds'));
    symlinkSync(disk, join(folder, 'worlds', 'World'));
    // A link inside the linked world makes a second level: the region folder can only be reached
    // through the world, so the restore has three places to replace.
    symlinkSync(fast, join(disk, 'region'));
    // This link leads to a folder within the server folder, so partsOf makes no separate part of
    // it. Its files belong to the part that holds the plugins folder.
    symlinkSync('plugins', join(folder, 'same plugins'));
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const old = [folder, disk, fast].map(filesIn);
    putFiles(folder, { 'plugins/new.jar': 'new' });
    putFiles(disk, { 'level.dat': 'new', 'db/000005.log': 'new', 'db/000006.log': 'new' });
    putFiles(fast, { 'r.0.0.mca': 'new', 'r.1.0.mca': 'new' });

    expect((await setup.restore(service, backup)).status).toBe(200);
    expect([folder, disk, fast].map(filesIn)).toEqual(old);
    expect(readlinkSync(join(folder, 'worlds', 'World'))).toBe(disk);
    expect(readlinkSync(join(disk, 'region'))).toBe(fast);
    // Each of the three places is alone in its parent folder, so a second entry would be a working
    // folder or an old copy that the restore forgot.
    for (const place of [folder, disk, fast]) expect(readdirSync(join(place, '..'))).toHaveLength(1);
    // Checks the top level for leftovers that a comparison of contents might not explain, such as
    // the note about links that recordingLinks keeps there while a restore runs.
    expect(readdirSync(folder).sort()).toEqual(['plugins', 'same plugins', 'worlds']);
  });

  // Refuses to move the linked world or the server folder aside, which forces the restore to
  // change the files inside the existing folder instead of exchanging whole folders.
  const IN_PLACE: Fault = { at: 'rename .*(disk/world|My server) -> .*old-server', code: 'ENOTSUP' };
  // Here "old" is the content of the backup and "new" is what the folders held just before the
  // restore. The server folder is replaced last and decides for all parts: a restore cut before
  // its exchange is undone in the linked folders too, and one cut after it is kept.
  test.each<[happened: string, result: 'old' | 'new', ...faults: Fault[]]>([
    [
      'cut between the two moves of the world',
      'new',
      { at: 'rename .*swap-\\d+ -> .*disk/world$', code: 'DIES' },
    ],
    ['cut after the exchange of the world', 'new', { at: 'rename .*My server -> ', code: 'DIES' }],
    [
      'cut after a change of the world in place',
      'new',
      IN_PLACE,
      { at: 'link .*old-server', code: 'DIES', after: 'rename .*My server -> ' },
    ],
    ['refused in the server folder', 'new', IN_PLACE, { at: 'rm .*My server/later', code: 'EBUSY' }],
    ['cut after the exchange of both', 'old', { at: 'unlink .*disk/old-server', code: 'DIES' }],
  ])('a restore %s leaves the %s server with its linked world', async (_happened, result, ...faults) => {
    const { folder, home } = setup;
    const [world, region] = [join(home, 'disk', 'world'), join(home, 'fast', 'region')];
    const places = [folder, world, region];
    putFiles(folder, { 'server.jar': 'old' });
    putFiles(world, { 'level.dat': 'old' });
    putFiles(region, { 'r.0.0.mca': 'old' });
    symlinkSync(world, join(folder, 'world'));
    symlinkSync(region, join(world, 'region'));
    const backup = await setup.backUp(await setup.start());
    const old = places.map(filesIn);
    putFiles(folder, { 'server.jar': 'new', 'later/mod.jar': 'new' });
    putFiles(world, { 'level.dat': 'new' });
    putFiles(region, { 'r.0.0.mca': 'new' });
    // Taken before the restore starts, because afterwards the folders may be in any intermediate
    // state.
    const wanted = result === 'old' ? old : places.map(filesIn);
    // A service that a fault ends sends no answer, so the request fails and becomes undefined. An
    // answer means that the service survived and has already undone its work, as in the case of
    // the refused deletion.
    const answer = await setup.restore(await setup.start(faults), backup).catch(() => undefined);
    if (answer) expect([answer.status, places.map(filesIn)]).toEqual([500, wanted]);
    else {
      const [disk, elsewhere] = [join(home, 'disk'), join(home, 'disconnected')];
      // Takes the world's disk away while the restore is still unfinished. The decision to finish
      // or undo must outlast this, which is why endInterruptedRestore writes isUndone into its
      // note when a folder is missing.
      renameSync(disk, elsewhere);
      const service = await setup.start();
      const failure = { code: 'folderMissing', values: { folder: world } };
      // The links are recorded as world/region, then world, and endInterruptedRestore walks them
      // in reverse. The region counts as missing because it lies below the missing world, and the
      // outermost link is reported, so the failure names the world although the disk of the region
      // is still there.
      expect((await service.post('/backups/settle')).body).toMatchObject({ failure });
      mkdirSync(disk); // an empty mount point
      expect((await service.post('/backups/settle')).body).toMatchObject({ failure });
      rmSync(disk, { recursive: true });
      renameSync(elsewhere, disk);
    }
    // With the disk back in place, another fresh service must complete the work, so the result
    // cannot depend on anything held in memory.
    await setup.takeRestored(await setup.start());
    expect(places.map(filesIn)).toEqual(wanted);
    expect(places.map((place) => readdirSync(join(place, '..')))).toEqual([
      ['My server'],
      ['world'],
      ['region'],
    ]);
    // Names with a leading dot at the top would include the note about the links, which has to be
    // gone once all parts are settled.
    expect(readdirSync(folder).filter((name) => name.startsWith('.'))).toEqual([]);
  });

  test('brings back a server folder that was deleted, but makes none in the place of its drive', async () => {
    putFiles(setup.folder, OLD_WORLD);
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const old = filesIn(setup.folder);
    // This leaves the parent folder empty, just like a mount point whose drive is disconnected.
    // The restore must refuse here, since files made in that place would end up on the wrong disk.
    rmSync(setup.folder, { recursive: true });
    expect((await setup.restore(service, backup)).body.failure.code).toBe('folderMissing');
    expect(existsSync(setup.folder)).toBe(false);
    // A neighbour in the parent folder shows that the drive is present, so the missing server
    // folder now counts as deleted and may be created again.
    putFiles(join(setup.folder, '..'), { 'other server/server.jar': '' }); // the drive is connected
    expect((await setup.restore(service, backup)).status).toBe(200);
    expect(filesIn(setup.folder)).toEqual(old);
  });

  test('waits for the disconnected drive of a linked world, which a backup reports as missing', async () => {
    const { folder, home } = setup;
    const drive = join(home, 'drive');
    const world = join(drive, 'world');
    putFiles(folder, PLUGINS);
    putFiles(world, { 'level.dat': 'old' });
    symlinkSync(world, join(folder, 'world'));
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const old = filesIn(world);
    renameSync(drive, join(home, 'unplugged'));
    // An empty folder remains where the drive was, so the parent of the world exists and only the
    // world itself is missing. The link then leads nowhere.
    mkdirSync(drive);
    const { body } = await service.post('/backups', { backupsRoot: setup.backupsRoot });
    expect(body).toMatchObject({
      problem: { code: 'worldDriveAway', values: { folder: world } },
      backup: { isWorldless: true },
    });
    const isAway = { code: 'linkedFolderAway', values: { folder: world } };
    const request = { backupPath: backup, backupsRoot: setup.backupsRoot };
    // Both archives are refused, even the one without a world. The check gives the same failure as
    // the restore, so a caller can learn of the problem before it starts.
    for (const backupPath of [backup, body.backup.path]) {
      expect((await service.post('/backups/check', { ...request, backupPath })).body.failure).toEqual(isAway);
      expect((await setup.restore(service, backupPath)).body.failure).toEqual(isAway);
    }
    // The link must not be replaced by a real folder, or the world would be split between two
    // disks once the drive returns.
    expect(readlinkSync(join(folder, 'world'))).toBe(world);
    rmSync(drive, { recursive: true });
    renameSync(join(home, 'unplugged'), drive);
    expect((await setup.restore(service, backup)).status).toBe(200);
    expect(filesIn(world)).toEqual(old);
  });

  test.skipIf(!canMount)('changes nothing in a read-only folder, and says so', async () => {
    const { folder } = setup;
    putFiles(folder, OLD_WORLD);
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const before = filesIn(folder);
    // The declaration with "using" releases the mount when the test function ends, which is before
    // afterEach clears the folders. Without that order the cleanup would meet a read-only folder.
    using _disk = readOnly(folder);
    const failure = { code: 'driveReadOnly', values: { path: folder } };
    expect((await setup.restore(service, backup)).body).toMatchObject({ failure });
    expect(filesIn(folder)).toEqual(before);
    expect(readdirSync(join(folder, '..'))).toEqual(['My server']);
  });

  test('first ends a game that a crashed service has left running', async () => {
    await installGame(setup.folder, { edition: 'bedrock', saveMs: 300 });
    const crashed = await setup.start();
    const backup = await setup.backUp(crashed);
    const { pid } = (await crashed.post('/start')).body;
    await (await crashed.watch()).until(/Server started/);
    // Kills the service without letting it end its game. The next line makes sure that the game
    // really outlived it, as the test would otherwise prove nothing.
    await crashed.end('SIGKILL');
    expect(isAlive(pid)).toBe(true);
    const service = await setup.start();
    expect((await setup.restore(service, backup)).status).toBe(200);
    expect(isAlive(pid)).toBe(false);
  });

  // The live folder has no ops.json, so undefined means that the restore skipped the archived one.
  // It is taken over in a full restore, or when the server type is a Bedrock one, whatever the
  // case of the letters.
  test.each([
    { fullRestore: false, serverType: 'paper', ops: undefined },
    { fullRestore: true, serverType: 'paper', ops: '["archived"]' },
    { fullRestore: false, serverType: 'BEDROCK_server', ops: '["archived"]' },
  ])('settings in an archive: %o', async ({ ops, ...request }) => {
    const backup = join(setup.backupsRoot, 'from elsewhere.ZIP');
    const archived = {
      'server.jar': 'the program',
      'ops.json': '["archived"]',
      'server.properties': 'archived',
      'world/level.dat': 'old',
    };
    putFiles(setup.backupsRoot, { 'from elsewhere.ZIP': await zipOf(archived) });
    putFiles(setup.folder, { 'server.properties': 'live' });

    const service = await setup.start();
    expect((await setup.restore(service, backup, request)).status).toBe(200);
    const read = (name: string) =>
      existsSync(join(setup.folder, name)) ? readFileSync(join(setup.folder, name), 'utf8') : undefined;
    // server.properties stays live in all three rows, so even a full restore does not replace it.
    expect([read('ops.json'), read('server.properties'), read('world/level.dat')]).toEqual([
      ops,
      'live',
      'old',
    ]);
  });

  test('takes no notes about unfinished work and no tasks from a forged backup', async () => {
    const mine = { 'world/level.dat': 'mine', 'older/level.dat': 'mine', 'backups/own.zip': 'mine' };
    // If this note were believed, the three folders would be treated as parts of an interrupted
    // restore and get their supposed old content back.
    const links = '{"links":["world","older","backups"],"isUndone":true}';
    // The manifest maps paths in the archive to real names. Applied one after another, second.json
    // becomes first.json and then the note about links, and folder/tasks.json ends up as
    // vezorivarive/scheduled-tasks.json, so checking the archived names alone would not be enough.
    const names = {
      folder: 'vezorivarive',
      'folder/tasks.json': 'scheduled-tasks.json', // the last is renamed first
      'first.json': '.mc_server-restored-links.json',
      'second.json': 'first.json',
    };
    // Each of the three folders gets a record of an exchange and a matching old copy: number 0
    // pairs the world with old-server-0, whose level.dat reads "theirs". Acting on a record would
    // put that text in place of "mine".
    const forged = {
      '.vezorivarive/backup-manifest.json': JSON.stringify({ v: 1, files: {}, names }),
      '.mc_server-restored-links.json': links,
      'second.json': links,
      'folder/tasks.json': '[]',
      'backups/backup-2099-01-01T00-00-00-000Z-automatic.zip': 'theirs',
      ...Object.fromEntries(
        ['world', 'older', 'backups'].flatMap((folder, id) => [
          [
            `vezorivarive-restore-swap-${id}.json`,
            JSON.stringify({ folder, pid: 1, state: 'exchanging', kept: [] }),
          ],
          [`old-server-${id}/level.dat`, 'theirs'],
        ]),
      ),
      'scheduled-tasks.json': 'of an earlier version',
      '.vezorivarive/installed-content.json': '{"jars":[]}',
    };
    putFiles(setup.backupsRoot, { 'forged.zip': await zipOf(forged) });
    putFiles(setup.folder, mine);
    const service = await setup.start();
    expect((await setup.restore(service, join(setup.backupsRoot, 'forged.zip'))).status).toBe(200);
    // Settling is the step that would act on leftover notes, so the files are examined after it
    // and not right after the restore.
    expect((await service.post('/backups/settle', {})).status).toBe(200);
    // Copies named old-server- may remain as ordinary files and are left out of the comparison.
    // What counts is that no record, note, renamed task file or foreign backup is among the rest.
    const found = Object.keys(filesIn(setup.folder));
    // Windows keeps the names in the archive, which are harmless.
    expect(found.filter((path) => !path.startsWith('old-server-') && !Object.hasOwn(names, path))).toEqual([
      '.vezorivarive/installed-content.json',
      'backups/own.zip',
      'older/level.dat',
      'scheduled-tasks.json',
      'world/level.dat',
    ]);
    expect(readFileSync(join(setup.folder, 'world/level.dat'), 'utf8')).toBe('mine');
  });

  test.skipIf(process.platform === 'win32')(
    'ends when the drive of the backup no longer responds',
    async () => {
      putFiles(setup.folder, { 'world/level.dat': 'old', 'world/region/r.0.0.mca': 'old' });
      const path = await setup.backUp(await setup.start());
      putFiles(setup.folder, { 'world/level.dat': 'new' });
      // The fault waits until the working folder has been created, so the drive goes silent in the
      // middle of the restore and not during the first checks.
      const service = await setup.start([
        { at: 'read .*-test-\\w+/backups', code: 'SILENT', after: 'mkdir .*swap' },
      ]);
      const failure = { code: 'folderSilent', values: { folder: setup.backupsRoot } };
      expect((await setup.restore(service, path)).body.failure).toEqual(failure);
      expect(readFileSync(join(setup.folder, 'world/level.dat'), 'utf8')).toBe('new');
      // A backup without a chosen root goes into the server folder. It shows that the service
      // still works while reads from the other drive hang.
      expect(await setup.backUp(service, {})).toContain(setup.folder);
    },
  );

  test('restores only the world from an archive without a server', async () => {
    const made = { 'Castle/level.dat': 'old', 'Castle_nether/level.dat': 'old', 'plugins/new.jar': 'new' };
    putFiles(setup.backupsRoot, { 'castle.zip': await zipOf(made) });
    const others = { ...PLUGINS, 'server.jar': 'program', 'server.properties': 'level-name=Castle' };
    putFiles(setup.folder, { ...others, 'Castle/level.dat': 'new', 'Castle/region/r.0.0.mca': 'new' });
    const service = await setup.start();
    expect((await setup.restore(service, join(setup.backupsRoot, 'castle.zip'))).status).toBe(200);
    // The archive has no program, so its plugin must be ignored. The other two entries are the
    // world named in server.properties and its nether folder, and both are expected.
    const { 'plugins/new.jar': _, ...worlds } = made;
    // The snapshots hold more than the text of a file, so matching the text and the space after it
    // compares the content alone.
    const expected = Object.entries({ ...others, ...worlds }).map(([name, text]) => [
      name,
      expect.stringContaining(`${text} `),
    ]);
    expect(filesIn(setup.folder)).toEqual(Object.fromEntries(expected));
  });

  // The last two rows each lack one half: a world whose name is not the configured one, and a
  // program with no world. Without server.properties the expected name is "world", as the failure
  // shows.
  test.each([
    ['photos', { 'beach/1.jpg': 'sun', 'beach/2.jpg': 'sea' }],
    ['nothing', {}],
    ['a world that the server does not play', { 'Castle/level.dat': 'castle' }],
    ['a program without a world', { 'server.jar': 'program', 'mods/a.jar': 'mod' }],
  ])('refuses an archive of %s', async (_what, content) => {
    putFiles(setup.backupsRoot, { 'holiday.zip': await zipOf(content) });
    putFiles(setup.folder, { ...OLD_WORLD, 'server.jar': 'program' });
    const service = await setup.start();
    const before = filesIn(setup.home);
    const failure = { code: 'noBackupOfServer', values: { file: 'holiday.zip', world: 'world' } };
    expect(await setup.restore(service, join(setup.backupsRoot, 'holiday.zip'))).toMatchObject({
      status: 500,
      body: { failure },
    });
    expect(filesIn(setup.home)).toEqual(before);
  });

  test.each([
    ['', undefined],
    [' of an earlier version', { '.vezorivarive/backup-manifest.json': '{"v":1,"files":{}}' }],
  ])('switches to the world of a backup%s, and keeps worlds that the backup lacks', async (_, manifest) => {
    // The second row has a manifest without a world, and its archive lacks server.properties, so
    // only the paths of its files can tell that the world is Fjörd.
    const { folder, backupsRoot } = setup;
    const old = { 'Fjörd/level.dat': 'old', 'Fjörd_nether/level.dat': 'old' };
    putFiles(folder, { ...old, 'server.properties': 'level-name=Fjörd\nmotd=old' });
    const service = await setup.start();
    let backup = await setup.backUp(service);
    if (manifest) {
      backup = join(backupsRoot, 'earlier.zip');
      writeFileSync(backup, await zipOf({ ...old, ...manifest }));
    }
    const later = {
      'island/level.dat': 'new',
      'island_nether/level.dat': 'new',
      'creative/level.dat': 'new',
    };
    putFiles(folder, {
      ...later,
      'Fjörd/level.dat': 'new',
      'Fjörd_the_end/level.dat': 'new',
      'server.properties': 'level-name=island\nmotd=new',
    });
    expect((await setup.restore(service, backup)).status).toBe(200);
    // Fjörd_the_end is absent because it belongs to the restored world but not to the backup.
    // Worlds with other names stay, and in server.properties only the world changes while the new
    // motd is kept.
    const expected = { ...old, ...later, 'server.properties': 'level-name=Fjörd\nmotd=new' };
    const files = Object.keys(filesIn(folder)).map((name) => [
      name,
      readFileSync(join(folder, name), 'utf8'),
    ]);
    expect(Object.fromEntries(files)).toEqual(expected);
  });

  test.runIf(process.platform === 'linux')('restores names that are not valid Unicode', async () => {
    const { folder, backupsRoot } = setup;
    // Latin-1 turns each character into one byte, so \xf6 becomes a lone byte that is not valid
    // UTF-8. Passing a Buffer hands these bytes to the file system unchanged, where a string would
    // be encoded as UTF-8.
    const place = (name: string) => Buffer.from(join(folder, name), 'latin1');
    const files = ['world/H\xf6fe/a.txt', 'world/H\xf6fe/H\xe4user.schematic', 'H\xe4user.schematic'];
    const put = (content: string) => {
      mkdirSync(place('world/H\xf6fe'), { recursive: true });
      for (const name of files) writeFileSync(place(name), content);
    };
    const read = () => files.map((name) => readFileSync(place(name), 'utf8'));
    put('old');
    // The first letters look alike, but this name is valid UTF-8 and therefore a different file.
    // It must not be mixed up with the one written through place.
    putFiles(folder, { 'world/level.dat': 'old', 'Häuser.schematic': 'another file' });
    const service = await setup.start();
    const backup = await setup.backUp(service);
    put('new');
    writeFileSync(place('world/B\xe4ume'), 'new');
    expect((await setup.restore(service, backup)).status).toBe(200);
    expect(read()).toEqual(['old', 'old', 'old']);
    expect(readFileSync(join(folder, 'Häuser.schematic'), 'utf8')).toBe('another file');
    // Counts are compared because strings cannot represent these names exactly. The server folder
    // holds the world and two schematics, which makes 3, and the world holds its level.dat and one
    // folder, which makes 2, so the file added later is gone.
    expect([readdirSync(folder).length, readdirSync(join(folder, 'world')).length]).toEqual([3, 2]);

    // Backups of earlier versions omit such files.
    const earlier = { '.vezorivarive/backup-manifest.json': '{"v":1,"files":{}}', 'world/level.dat': 'old' };
    putFiles(backupsRoot, { 'earlier.zip': await zipOf(earlier) });
    put('new');
    expect((await setup.restore(service, join(backupsRoot, 'earlier.zip'))).status).toBe(200);
    // This archive says nothing about such files, so their absence from it must not be taken as a
    // reason to delete them.
    expect(read()).toEqual(['new', 'new', 'new']);
  });

  test('restores a world with the name of an excluded folder, unless the archive lacks it', async () => {
    const { folder } = setup;
    const world = { 'debug/level.dat': 'old', 'debug/region/r.0.0.mca': 'old' };
    putFiles(folder, { ...PLUGINS, 'server.properties': 'level-name=debug' });
    const service = await setup.start();
    // Made before the world exists, so this archive lacks it. Restoring it at the end must leave
    // the world alone, while the other backup has to replace the changed file and remove new.dat.
    const withoutWorld = await setup.backUp(service);
    putFiles(folder, world);
    const old = filesIn(folder);
    const backup = await setup.backUp(service);
    putFiles(folder, { 'debug/level.dat': 'new', 'debug/new.dat': 'new' });
    expect((await setup.restore(service, backup)).status).toBe(200);
    expect(filesIn(folder)).toEqual(old);
    expect((await setup.restore(service, withoutWorld)).status).toBe(200);
    expect(filesIn(folder)).toEqual(old);
  });

  test('lets a running game save and end first, and does not restart it', async () => {
    await installGame(setup.folder);
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const { body } = await service.post('/start', { ramMB: 64 });
    expect(body.started).toBe(true);
    const console = await service.watch();
    await console.until(/Done/);
    expect((await setup.restore(service, backup)).status).toBe(200);
    await console.until('offline');
    // The pattern spans several lines and fixes the order: the save has to appear before the stop,
    // or progress since the last save could be lost.
    expect(console.lines.join('\n')).toMatch(/Saved the game[\s\S]*Stopping the server/);
    expect((await service.get('/status')).body.running).toBe(false);
    expect(existsSync(join(setup.folder, 'world'))).toBe(true); // the backup has no replacement for it

    // After a backup, the next game saves automatically again.
    await service.post('/start', { ramMB: 64 });
    const next = await service.watch();
    await next.until(/Done/);
    await setup.backUp(service);
    await next.until(/saving is now enabled/);
  });

  test('changes nothing when it is cancelled while unpacking', async () => {
    const { folder, home } = setup;
    // So many files keep the unpacking busy long enough for the cancellation to arrive in the
    // middle of it.
    const chunks = Array.from({ length: 1500 }, (_, number) => [`world/${number}.dat`, 'old'] as const);
    putFiles(folder, Object.fromEntries(chunks));
    const service = await setup.start();
    const backup = await setup.backUp(service);
    putFiles(folder, NEW_WORLD);
    const before = filesIn(home);
    const restoring = setup.restore(service, backup, { restoreId: 'mine' });
    // Waits for the working folder to appear beside the server. The names are joined with commas,
    // so the end of the pattern accepts swap-1 as a whole name but not swap-1.json.
    await expect.poll(() => readdirSync(join(folder, '..')).join(), { interval: 1 }).toMatch(/swap-\d+(,|$)/);
    await service.request('DELETE', '/backups/restore', { restoreId: 'mine' });
    expect(await restoring).toMatchObject({ status: 500, body: { failure: { code: 'restoreCancelled' } } });
    expect(filesIn(home)).toEqual(before);
    // The cancellation applies to one restore and must not affect the next.
    expect((await setup.restore(service, backup)).status).toBe(200);
  });

  test('refuses an archive that is not a backup of this server, and changes nothing', async () => {
    putFiles(setup.folder, OLD_WORLD);
    const service = await setup.start();
    const backup = await setup.backUp(service);
    const damaged = join(setup.backupsRoot, 'damaged.zip');
    const bytes = readFileSync(backup);
    // Overwrites the 30 bytes from 60 to 89 near the start and leaves the list of entries at the
    // end of the ZIP intact, so the damage has to be noticed while reading the content.
    bytes.fill(7, 60, 90);
    writeFileSync(damaged, bytes);
    const before = filesIn(setup.home);
    // The fourth row uses the intact backup but drops the root from the request, so the same path
    // is no longer within a permitted folder. An empty path is the one case answered with 400.
    for (const [backupPath, error, request] of [
      ['', 'backupPath required'],
      [join(setup.backupsRoot, 'notes.txt'), 'Backup path must be a .zip file'],
      [join(setup.backupsRoot, '..', 'x.zip'), 'Backup file is not under the configured backups directory'],
      [backup, 'Backup file is not under the configured backups directory', { backupsRoot: undefined }],
      [join(setup.backupsRoot, 'missing.zip'), expect.stringContaining('ENOENT')],
      [damaged, expect.anything()],
    ] as const) {
      const answer = await setup.restore(service, backupPath, request);
      expect(answer).toEqual({ status: backupPath === '' ? 400 : 500, body: { error } });
    }
    expect(filesIn(setup.home)).toEqual(before);
  });

  test.skipIf(!canMount)('keeps a disk that is mounted in the server folder', async () => {
    const { folder } = setup;
    putFiles(folder, OLD_WORLD);
    // A mount point cannot be renamed or removed like a plain folder, so the restore has to work
    // around it. The backup itself lies on this disk and must stay readable throughout.
    using _disk = smallDisk(join(folder, 'backups'), '5m');
    const service = await setup.start();
    const backup = await setup.backUp(service, {});
    const old = filesIn(folder);
    putFiles(folder, NEW_WORLD);
    expect((await setup.restore(service, backup, { backupsRoot: undefined })).status).toBe(200);
    expect(filesIn(folder)).toEqual(old);
    expect(readdirSync(join(folder, '..'))).toEqual(['My server']);
  });

  test.skipIf(!canMount)('changes nothing when the disk is full', async () => {
    using _disk = smallDisk(join(setup.folder, '..'), '5m');
    // Random bytes hardly compress and fill 3 MB of the 5 MB disk. Unpacking the backup beside the
    // live world would need 6 MB in total, so the space runs out before anything is exchanged.
    putFiles(setup.folder, { 'world/r.0.0.mca': randomBytes(3_000_000) });
    const service = await setup.start();
    const backup = await setup.backUp(service);
    putFiles(setup.folder, { 'world/r.0.0.mca': randomBytes(3_000_000), 'logs/latest.log': 'log' });
    const before = filesIn(join(setup.folder, '..'));
    const { status, body } = await setup.restore(service, backup);
    expect([status, body.failure?.code]).toEqual([500, 'diskFull']);
    expect(filesIn(join(setup.folder, '..'))).toEqual(before);
  });
});

describe('after a restore that', () => {
  const REFUSED: Fault = { at: 'rename .*My server -> .*old-server', code: 'ENOTSUP' };
  const cut = (at: string, after?: string): Fault => ({ at, code: 'DIES', after });
  // With the same pattern in both places, the first match arms the fault and the second one
  // triggers it. One file is thus already processed when the service ends.
  const second = (at: string) => cut(at, at);
  // Replacing level.dat by a rename fails. The restore can still succeed by copying into the file,
  // which the case that runs out of space also relies on.
  const heldOpen: Fault = { at: 'rename .*restoring -> .*/world/level.dat', code: 'EBUSY' };
  // Here "old" means the folder as it was just before the restore, unlike in the table for linked
  // worlds. A cut before the new content is in place is undone, and a cut while files are changed
  // in place is finished later. An error that the service survives makes it put the previous files
  // back.
  const cases: readonly [happened: string, result: 'old' | 'restored', ...faults: Fault[]][] = [
    ['was interrupted while it unpacked', 'old', cut('open .*swap.*r.0.0.mca')],
    ['was interrupted before the exchange', 'old', cut('rename .*My server -> ')],
    ['was interrupted between the two moves', 'old', cut('rename .*swap-\\d+ -> .*My server$')],
    ['was interrupted after the exchange', 'restored', cut('unlink .*old-server')],
    ['was not allowed to move the folder', 'restored', { ...REFUSED, code: 'EBUSY' }],
    ['was not allowed to move the new folder', 'restored', { at: 'rename .*swap-\\d+ -> ', code: 'EPERM' }],
    ['was interrupted while it kept the old files', 'old', REFUSED, second('link .*old-server')],
    ['was interrupted while it changed the folder', 'restored', REFUSED, second('rename .*restoring -> ')],
    ['was interrupted after it had changed the folder', 'restored', REFUSED, cut('unlink .*swap-\\d+/')],
    ['finds a file that another program reads', 'restored', REFUSED, heldOpen],
    [
      'finds a file that another program has locked',
      'old',
      REFUSED,
      heldOpen,
      { at: 'open .*/level.dat -> r', code: 'EBUSY' },
    ],
    ['finds a file that cannot be deleted', 'old', REFUSED, { at: 'rm .*My server/world2', code: 'EBUSY' }],
    [
      'ran out of space after it had written into a file',
      'old',
      REFUSED,
      heldOpen,
      {
        at: '(link|copyFile) .*swap-\\d+/',
        code: 'ENOSPC',
        after: 'copyFile .*restoring -> .*/world/level.dat',
      },
    ],
  ];

  test.concurrent.for(cases)(
    '%s, the folder is the %s one',
    async ([, result, ...faults], { expect, onTestFinished }) => {
      // The cases run at the same time, so each needs its own folders, its own cleanup and the
      // expect of its own context.
      const setup = new Setup();
      onTestFinished(() => setup.clear());
      const { folder } = setup;
      putFiles(folder, { ...OLD_WORLD, ...PLUGINS });
      const first = await setup.start();
      const backup = await setup.backUp(first);
      const old = filesIn(folder);
      rmSync(join(folder, 'world/gone later'));
      putFiles(folder, NEW_WORLD);
      // Both candidates are recorded before the faults are active: the snapshot after the backup,
      // or the folder with the new world laid over it.
      const wanted = result === 'old' ? filesIn(folder) : old;

      const service = await setup.start(faults);
      const answer = await setup.restore(service, backup, { restoreId: 'mine' }).catch(() => undefined);
      if (answer) expect([answer.status, filesIn(folder)]).toEqual([result === 'old' ? 500 : 200, wanted]);
      await service.end();
      const restored = await setup.takeRestored(await setup.start());
      // The identifier is reported afterwards only if the restore succeeded and its answer was
      // lost. A caller that got an answer already knows the result, and a restore that was undone
      // has nothing to report.
      expect(restored?.restoreId).toBe(result === 'restored' && !answer ? 'mine' : undefined);
      expect(filesIn(folder)).toEqual(wanted);
      expect(readdirSync(join(folder, '..'))).toEqual(['My server']);
    },
  );
});
