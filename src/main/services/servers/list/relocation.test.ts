/*
 * Moves and copies servers and their backup folders by sending requests over named channels, then
 * checks the outcome in real folders on disk. A test first arranges folders and list entries
 * through the shared `setup`, then sends a request, and compares the answer, the stored list and
 * what lies in the folders. Refusals arrive as text beginning with "refused: " instead of a thrown
 * error, so they are matched as strings, while a successful move answers with the list and a copy
 * with the new record. Most checks on the disk matter as much as the answer, because a refused
 * request must leave both list and folders as they were.
 */
import { existsSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { mkdir, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, it, vi } from 'vitest';
import type { ServerRecord, StoredServer } from '#shared/types/server-record';
import { isServerFolderLocked, withInstallation } from './runtime';
import { ask, makeFiles, server, setUpChannels } from './testing/setup';

type Setup = Awaited<ReturnType<typeof setUpChannels>>;
/**
 * Assigned in `beforeEach`, so these two are still undefined while the tables of `it.each` are
 * built. Rows that need a path therefore hold functions, which run inside the test.
 */
let setup: Setup;
let place: Setup['place'];

beforeEach(async () => {
  // Several tests provoke failures that the code reports on the console, and those expected
  // messages would bury a real one.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  setup = await setUpChannels();
  place = setup.place;
});

/**
 * `newPath` names the folder above the new place, not the place itself: server "a" sent to
 * "elsewhere" ends up in "elsewhere/a".
 */
const move = (newPath: unknown) => ask('update-server-path', { serverId: 'a', newPath });
/**
 * Here too the argument is the folder above: "new" leads to "new/a-backups".
 */
const moveBackups = (newBackupPath: unknown) => ask('update-backup-path', { serverId: 'a', newBackupPath });
/**
 * A copy takes no target. It lands beside the original under the first free name, such as
 * "a-copy".
 */
const copy = () => ask('copy-server', { serverId: 'a' });

it('moves a server with its backups and updates all paths in its record', async () => {
  const localPath = place('servers', 'a', '.vezorivarive', 'pack.zip');
  // All of these paths lie inside the server's folder, so after the move they would point to
  // nothing unless each got the new folder as its beginning.
  await setup.addServer('a', {
    name: 'My server!',
    javaPath: place('servers', 'a', 'jre', 'java'),
    playedJavaPath: place('servers', 'a', 'jre', 'java'),
    backupPath: place('servers', 'a', 'old-backups'),
    resourcePack: { localPath } as StoredServer['resourcePack'],
  });
  await makeFiles(place('servers', 'a', 'old-backups', 'first.zip'));
  // The folder is named after the server, not after the old folder: in "My server!" the space
  // becomes "-" and the "!" becomes "_".
  const target = place('elsewhere', 'My-server_');
  expect(await move(place('elsewhere'))).toMatchObject([
    {
      serverPath: target,
      javaPath: join(target, 'jre', 'java'),
      playedJavaPath: join(target, 'jre', 'java'),
      backupPath: join(target, 'old-backups'),
      resourcePack: { localPath: join(target, '.vezorivarive', 'pack.zip') },
    },
  ]);
  // The backups travelled inside the server's folder until now. This second request takes them
  // out, to a folder beside the server.
  await moveBackups(place('elsewhere'));
  expect(await setup.stored()).toMatchObject([{ serverPath: target, backupPath: `${target}-backups` }]);
  expect(readdirSync(place('elsewhere'))).toEqual(['My-server_', 'My-server_-backups']);
  expect(readdirSync(`${target}-backups`)).toEqual(['first.zip']);
  expect(existsSync(place('servers', 'a'))).toBe(false);
});

it('does not move a Paper server to a path with which it does not run', async () => {
  await setup.addServer('a', { serverType: 'paper' });
  expect(await move(place('games+'))).toContain('refused: Paper does not run in');
  // Only the type changes, and the same target is then accepted, so the refusal depends on the
  // server software and not on the path alone.
  await setup.list.update('a', { serverType: 'vanilla' });
  expect(await move(place('games+'))).toMatchObject([{ serverPath: place('games+', 'a') }]);
});

it('keeps links working after a move', async () => {
  await setup.addServer('a');
  await makeFiles(place('big', 'region', 'far'));
  // Keys are places in the server's folder, values the text of the link there. "outer" leaves the
  // folder by a relative path: from "servers/a" it reaches "big/region", but from "far/away/Moved"
  // the same text would mean "far/big/region". "inner" and "round" lead back into the folder by
  // its old place, "nowhere" has no target, and "next" points to another link beside it.
  const links = {
    outer: '../../big/region',
    'world/outer': place('big', 'region'),
    inner: place('servers', 'a', 'world'),
    round: '../a/world',
    nowhere: '../../big/gone',
    next: 'outer',
  };
  for (const [name, text] of Object.entries(links)) await symlink(text, place('servers', 'a', name));
  // With a new name the folder is no longer called "a", so "round" cannot work by accident through
  // "../a/world".
  await setup.list.update('a', { name: 'Moved' });
  await move(place('far', 'away'));
  const moved = place('far', 'away', 'Moved');
  const ends = ['outer', 'world/outer', 'next', 'inner', 'round'].map((name) => realpath(join(moved, name)));
  const far = place('big', 'region');
  expect(await Promise.all(ends)).toEqual([far, far, far, join(moved, 'world'), join(moved, 'world')]);
  // A link without a target cannot be resolved, so its text is read instead. It became a full
  // path, while "next" keeps its text because its target moved along with it.
  expect([readlinkSync(join(moved, 'nowhere')), readlinkSync(join(moved, 'next'))]).toEqual([
    place('big', 'gone'),
    'outer',
  ]);

  // Now the server's path is itself a link. Moving it moves the link and leaves the real folder
  // where it is, and the relative text has to be adapted to the deeper place.
  await symlink('../far/away/Moved', place('servers', 'way'));
  await setup.list.update('a', { serverPath: place('servers', 'way') });
  await move(place('elsewhere', 'deep'));
  expect(await realpath(place('elsewhere', 'deep', 'Moved'))).toBe(moved);
});

it('moves backups from the default folder when the user has not chosen one', async () => {
  // Without a chosen folder, the backups are looked for in "backups" inside the server's folder.
  await setup.addServer('a', { backupPath: undefined });
  await makeFiles(place('servers', 'a', 'backups', 'first.zip'));
  await moveBackups(place('elsewhere'));
  expect(readdirSync(place('elsewhere', 'a-backups'))).toEqual(['first.zip']);
  expect(readdirSync(place('servers', 'a'))).not.toContain('backups');
});

it('leaves backups on a disconnected drive behind, and joins them with the new ones there later', async () => {
  const drive = place('drive');
  await setup.addServer('a', { backupPath: join(drive, 'a-backups') });
  await makeFiles(join(drive, 'a-backups', 'first.zip'));
  // Renaming the folder makes its path vanish, as when a drive is unplugged, while the files
  // survive to be brought back below.
  await rename(drive, place('unplugged'));
  // The new folder takes effect at once, and the old one is remembered so that its backups can be
  // joined later.
  const left = { backupPath: place('new', 'a-backups'), leftBackupPaths: [join(drive, 'a-backups')] };
  expect(await moveBackups(place('new'))).toMatchObject([left]);
  await makeFiles(place('new', 'a-backups', 'second.zip'));
  await rename(place('unplugged'), drive);
  // The target already holds "first.zip", yet this is not refused as a folder in use, since it is
  // one of the server's own left folders. Both sets are joined and the list of left folders
  // becomes empty.
  expect(await moveBackups(drive)).toMatchObject([
    { backupPath: join(drive, 'a-backups'), leftBackupPaths: [] },
  ]);
  expect(readdirSync(join(drive, 'a-backups'))).toEqual(['first.zip', 'second.zip']);
  expect(existsSync(place('new', 'a-backups'))).toBe(false);
});

it('saves the folder for future backups, unless it is already in use', async () => {
  // This backup folder does not exist, so there is nothing to move and only the record changes.
  await setup.list.upsert(server('a', { backupPath: place('missing') }));
  expect(await moveBackups(place('new'))).toMatchObject([{ backupPath: place('new', 'a-backups') }]);
  // One foreign file is enough to refuse the target. An empty folder could be removed to make way,
  // but this one belongs to somebody.
  await makeFiles(place('taken', 'a-backups', 'photo.png'));
  expect(await moveBackups(place('taken'))).toMatch('refused: There is something at');
  expect(await setup.stored()).toMatchObject([{ backupPath: place('new', 'a-backups') }]);
  expect(existsSync(place('taken', 'a-backups', 'photo.png'))).toBe(true);
});

it('does not move a backup folder that contains the server', async () => {
  // The backup folder is the parent of the server's folder, so moving it would carry the server
  // away with it.
  await setup.addServer('a', { backupPath: place('servers') });
  expect(await moveBackups(place('elsewhere'))).toMatch(/cannot lie among its own backups/);
  expect(existsSync(place('servers', 'a', 'world', 'level.dat'))).toBe(true);
});

it('reports a backup folder without write access', async () => {
  await setup.addServer('a');
  const before = await setup.stored();
  // A plain file cannot contain a folder, so creating "file/inside" fails whatever rights the user
  // running the tests has.
  await makeFiles(place('file'));
  expect(await moveBackups(place('file', 'inside'))).toMatch(
    /^refused: Backups cannot be written to .*inside\. Choose another folder\./,
  );
  expect(await setup.stored()).toEqual(before);
});

it('refuses a backup folder inside the server folder', async () => {
  await setup.addServer('a');
  // The path of this link lies outside the server's folder but leads into it, so comparing the
  // written paths would not be enough.
  await symlink(place('servers', 'a', 'world'), place('way-in'));
  const before = [await setup.stored(), readdirSync(place('servers', 'a-backups'))];
  for (const inside of [place('servers', 'a'), place('servers', 'a', 'saves'), place('way-in')]) {
    expect(await moveBackups(inside)).toMatch(/^refused: Backups cannot lie in the folder of a, /);
  }
  expect([await setup.stored(), readdirSync(place('servers', 'a-backups'))]).toEqual(before);
});

it('never gives two servers the same backup folder, even an empty one', async () => {
  await setup.addServer('a');
  // Server b claims the folder through its record, and that alone must be enough to refuse it.
  await setup.list.upsert(server('b', { backupPath: place('new', 'a-backups') }));
  expect(await moveBackups(place('new'))).toMatch(/a-backups belongs to another server/);
  await setup.list.upsert(server('b', { backupPath: place('servers', 'a-copy-backups') }));
  // The name "a-copy-backups" is taken by b's record, so the copy moves on to the next number.
  expect(await copy()).toMatchObject({ backupPath: place('servers', 'a-copy_1-backups') });
});

it('separates the backup folders of two servers, and leaves the backups that may belong to either', async () => {
  await setup.addServer('a');
  await setup.list.upsert(server('b', { backupPath: place('servers', 'a-backups') }));
  // The empty object accepts any record for b, but the list must still have exactly two entries.
  // The backup stays behind because nothing tells which of the two servers made it.
  expect(await moveBackups(place('new'))).toMatchObject([{ backupPath: place('new', 'a-backups') }, {}]);
  expect(readdirSync(place('servers', 'a-backups'))).toEqual(['first.zip']);
});

it('copies a server to no folder of another one, even a deleted one, and also among the backups of another', async () => {
  await setup.addServer('a');
  // No folder "a-copy" is made here, only a record that names it. Using that place would let two
  // servers share one folder. That b's backup folder contains the new copy is no obstacle.
  await setup.list.upsert(
    server('b', { serverPath: place('servers', 'a-copy'), backupPath: place('servers') }),
  );
  expect(await copy()).toMatchObject({ serverPath: place('servers', 'a-copy_1') });
});

it.each<[string, () => unknown, RegExp]>([
  [
    'a forbidden place',
    () => place('My servers'),
    /^refused: Invalid server location \(blocked: Path containing/,
  ],
  ['a relative path', () => 'servers', /blocked: Path must be absolute/],
  ['its own folder', () => place('servers', 'a', 'inner'), /^refused: A folder cannot be moved into itself/],
  ['a folder that is in use', () => place('taken'), /There is something at .+ already/],
  ['its own backups', () => place('servers', 'a-backups'), /cannot lie among its own backups/],
  ['a place that Java cannot open', () => place('games🎮'), /which Java cannot open/],
])('does not move a server into %s', async (_case, to, refusal) => {
  await setup.addServer('a');
  await makeFiles(place('taken', 'a', 'photo.png'));
  // The server's name is added to the target, so "taken" collides with "taken/a", and
  // "servers/a/inner" would put the folder inside itself.
  expect(await move(to())).toMatch(refusal);
  expect(await setup.stored()).toMatchObject([{ serverPath: place('servers', 'a') }]);
  expect(existsSync(place('servers', 'a', 'world', 'level.dat'))).toBe(true);
  expect(readdirSync(place('taken', 'a'))).toEqual(['photo.png']);
});

it.each<[string, () => unknown, RegExp]>([
  ['runs', () => setup.running.set('a', 'stop'), /^refused: a is running. Stop it first.$/],
  [
    'has no folder',
    () => setup.list.update('a', { serverPath: undefined }),
    /Server path not found for serverId: a/,
  ],
  [
    'has lost its folder',
    () => rm(place('servers', 'a'), { recursive: true }),
    /Source path does not exist: /,
  ],
  [
    'has another server in its folder',
    () => setup.list.upsert(server('b', { serverPath: place('servers', 'a', 'b') })),
    /a is not the folder of this server alone/,
  ],
  ['is not in the list', () => setup.list.change(() => []), /^refused: Server (with ID )?a not found$/],
])('neither moves nor copies a server that %s', async (_case, arrange, refusal) => {
  await setup.addServer('a');
  await arrange();
  // Read after `arrange`, because some rows change the list themselves, and those changes must not
  // count as an effect of the request.
  const before = await setup.stored();
  expect(await move(place('elsewhere'))).toMatch(refusal);
  expect(await copy()).toMatch(refusal);
  expect(await setup.stored()).toEqual(before);
  expect(existsSync(place('elsewhere', 'a'))).toBe(false);
  expect(existsSync(place('servers', 'a-copy'))).toBe(false);
});

it('moves the folder back when the list cannot be saved', async () => {
  await setup.addServer('a');
  // A move saves its record through `update` and a copy through `change`, so each needs its own
  // failure. The server is added before, while the list can still be saved.
  vi.spyOn(setup.list, 'update').mockRejectedValue(new Error('No space'));
  expect(await move(place('elsewhere'))).toBe('refused: No space');
  vi.spyOn(setup.list, 'change').mockRejectedValue(new Error('No space'));
  expect(await copy()).toBe('refused: No space');
  // The listing shows both undo steps at once: the moved folder is back, and no half-made copy is
  // left beside it.
  expect(readdirSync(place('servers')).sort()).toEqual(['a', 'a-backups']);
});

it('copies a server with the first unused names', async () => {
  await makeFiles(place('big-disk', 'region.mca'));
  await setup.addServer('a', {
    name: 'Alpha',
    ram: 4096,
    tunnels: [{ tunnelId: 't', mainJava: true }],
    pid: 5,
    status: 'offline',
    supabaseLocalServerId: 'l',
    supabaseUserId: 'u',
    lastUploaded: 'x',
    startOnAppLaunch: true,
  });
  await mkdir(place('servers', 'a', 'vezorivarive'));
  const tasks = join('vezorivarive', 'scheduled-tasks.json');
  await writeFile(place('servers', 'a', tasks), '[{"id":"t","commands":"!start","enabled":true}]');
  await symlink(place('big-disk'), place('servers', 'a', 'world', 'region'));
  // This name differs from "Alpha-copy" only in letter case and still counts as taken, so the copy
  // becomes "Alpha-copy_1".
  await setup.list.upsert(server('b', { name: 'alpha-copy' }));
  // The folder name is searched apart from the server name: "a-copy" exists, "a-copy_1" is ruled
  // out by its backup folder in the next line, and so "a-copy_2" is used.
  await mkdir(place('servers', 'a-copy'));
  await makeFiles(place('servers', 'a-copy_1-backups', 'of another program'));

  const copied = (await copy()) as ServerRecord;
  const serverPath = place('servers', 'a-copy_2');
  // The whole entry is compared, so a leftover such as `pid`, `supabaseUserId` or
  // `startOnAppLaunch` would fail the test. Those belong to the original alone, while `ram` and
  // `tunnels` carry over.
  expect(await setup.stored()).toContainEqual({
    id: expect.stringMatching(/^server-\d+-/),
    name: 'Alpha-copy_1',
    serverPath,
    backupPath: `${serverPath}-backups`,
    ram: 4096,
    tunnels: [{ tunnelId: 't', mainJava: true }],
    isFreshCopy: true,
    vezorivariveContentEnabled: false,
  });
  // The task was enabled in the original. It arrives switched off, so the copy does not start
  // running it on its own.
  expect(JSON.parse(readFileSync(join(serverPath, tasks), 'utf8'))).toMatchObject([{ enabled: false }]);
  expect(copied).toMatchObject({ name: 'Alpha-copy_1', isModpack: false });
  // Changing the copy must not change the original.
  await rm(place('big-disk'), { recursive: true });
  // The original's "region" was a link to the folder just deleted. A copied link would now lead
  // nowhere, so this passes only if the copy holds the files themselves.
  expect(readdirSync(join(serverPath, 'world', 'region'))).toEqual(['region.mca']);
});

/**
 * Reads the setting from the file that the game uses. Gives undefined if the file has no such
 * line, and throws if there is no file.
 */
const levelName = (folder: string) =>
  /^level-name=(.*)$/m.exec(readFileSync(join(folder, 'server.properties'), 'utf8'))?.[1];

// Each row gives `level-name` before the move, after the move, and in the copy. In the first,
// "../far" from "servers/a" means "servers/far", which from "elsewhere/a" is written
// "../../servers/far". A full path into the folder becomes relative, and one to a place outside
// stays as it is.
it.each([
  ['outside its folder', '../far', '../../servers/far', 'far'],
  ['by its full path in its folder', () => place('servers', 'a', 'world'), 'world', 'world'],
  [
    'by its full path outside its folder',
    () => place('servers', 'far'),
    () => place('servers', 'far'),
    'far',
  ],
])('a server with a world %s keeps it after a move, and its copy has its own', async (_case, ...names) => {
  const [name, afterMove, inCopy] = names.map((one) => (typeof one === 'string' ? one : one()));
  await setup.addServer('a');
  await makeFiles(place('servers', 'far', 'level.dat'), place('servers', 'far_nether', 'level.dat'));
  await writeFile(place('servers', 'a', 'server.properties'), `motd=Hi\nlevel-name=${name}\n`);

  const { serverPath = '' } = (await copy()) as ServerRecord;
  expect(levelName(serverPath)).toBe(inCopy);
  expect(existsSync(join(serverPath, inCopy as string, 'level.dat'))).toBe(true);
  // The other dimensions lie in sibling folders of the world with a suffix, so they must be copied
  // along with it.
  if (inCopy === 'far') expect(existsSync(join(serverPath, 'far_nether', 'level.dat'))).toBe(true);

  await move(place('elsewhere'));
  expect(levelName(place('elsewhere', 'a'))).toBe(afterMove);
  // A refused move changes nothing either.
  await makeFiles(place('taken', 'a', 'photo.png'));
  // For a relative world outside the folder, `moveWithWorld` writes a full path before it moves
  // and puts the relative one back even when the move fails.
  expect(await move(place('taken'))).toMatch(/^refused/);
  expect(levelName(place('elsewhere', 'a'))).toBe(afterMove);
});

it('neither moves nor copies a server while the drive with its world is disconnected', async () => {
  await setup.addServer('a');
  // The folder exists but is empty, like a mount point without its drive. A deleted folder would
  // count as having no world, but an empty one may hide a world, so the work stops.
  await mkdir(place('drive'));
  await writeFile(place('servers', 'a', 'server.properties'), 'level-name=../../drive\n');
  for (const work of [() => move(place('elsewhere')), copy]) {
    expect(await work()).toMatch(/^refused: The world of a lies in .+drive and is not there now/);
  }
  expect(readdirSync(place('servers')).sort()).toEqual(['a', 'a-backups']);
});

it('neither moves nor copies a played server whose folder is empty, as without its drive', async () => {
  // `lastStartedAt` marks the server as played, so an empty folder means that its files are away,
  // not that it is new.
  await setup.list.upsert(server('away', { serverPath: place('mounted'), lastStartedAt: 1 }));
  await mkdir(place('mounted'));
  for (const channel of ['update-server-path', 'copy-server']) {
    const request = { serverId: 'away', newPath: place('elsewhere') };
    expect(await ask(channel, request)).toMatch(/^refused: There are no files of away in /);
  }
});

it('neither moves nor deletes a folder that contains the world of another server', async () => {
  await setup.addServer('a');
  await setup.addServer('b');
  // From "servers/b" this name leads into the folder of a, so b would lose its world if that
  // folder were moved or deleted.
  await writeFile(place('servers', 'b', 'server.properties'), 'level-name=../a/world\n');
  expect(await move(place('elsewhere'))).toMatch(/^refused: The world of b lies in /);
  const leftFolders = [place('servers', 'a')];
  // Removal still succeeds, but the folder is kept and reported, so that the user learns what was
  // left.
  expect(await ask('REMOVE_SERVER', 'a')).toEqual({ success: true, leftFolders });
});

it('refuses to copy a shared server whose world was never downloaded', async () => {
  await setup.addServer('a', { multihostSetupPending: true });
  expect(await copy()).toMatch(/Start the server once, then copy it/);
  expect(readdirSync(place('servers')).sort()).toEqual(['a', 'a-backups']);
});

it('does not move a server while mods are being installed in it', async () => {
  await setup.addServer('a');
  // The move is requested while the installation is still open. The same request succeeds below,
  // once `withInstallation` has ended.
  const refused = await withInstallation('a', () => move(place('elsewhere')));
  expect(refused).toMatch(/^refused: Mods or plugins are being installed in a/);
  expect(await move(place('elsewhere'))).toMatchObject([{ serverPath: place('elsewhere', 'a') }]);
});

it('locks a folder while it is moved', async () => {
  await setup.addServer('a');
  const held: boolean[] = [];
  // Notes the lock at the moment the list changes, which lies within the work and cannot be seen
  // from the answers.
  setup.list.onChange(() => held.push(isServerFolderLocked('a')));
  const answers = await Promise.all([copy(), copy()]);
  expect(answers).toContain('refused: a is being moved, copied or removed');
  // A single `true` shows that the list changed once, under the lock, and the last value that the
  // lock was released afterwards.
  expect([...held, isServerFolderLocked('a')]).toEqual([true, false]);
});
