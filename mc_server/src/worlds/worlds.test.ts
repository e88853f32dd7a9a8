/*
 * Runs prepareWorldFolder against real folders on disk and compares what lies in the server folder
 * afterwards. Before each test, a saves folder gets the world Alpha with its nether in a second
 * folder beside it. The tests call begin, which fills in the server folder and collects the
 * progress codes in stages. They then read the folders back, to see that a world arrives complete,
 * that a refused import leaves the server folder as it was, and that links lead nothing foreign
 * into the copy.
 */
import { spawn } from 'node:child_process';
import {
  chmodSync,
  promises as files,
  mkdirSync,
  readdirSync,
  renameSync,
  statSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { isFileLocked } from '#node/file-lock';
import { safeWorldFolderName } from '#node/world-folder-name';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { prepareWorldFolder } from '.';

const setup = setUpJars();

describe('a world', () => {
  const stages: string[] = [];
  let saves: string;

  // The request is spread last, so that a test can turn the default off: the final test passes
  // isImportedWorld: false for a world that is new.
  const begin = (serverType: string, request: PrepareRequest, signal?: AbortSignal) =>
    prepareWorldFolder(
      setup.serverDir,
      serverType,
      { isImportedWorld: true, ...request },
      ({ code }) => stages.push(code),
      signal,
    );

  // The array is emptied in place, because begin pushes into this same one. Codes of an earlier
  // test would otherwise stand in front of those that are compared.
  beforeEach(() => {
    stages.length = 0;
    saves = put(join(setup.folder, 'saves'), {
      'Alpha/level.dat': 'level',
      'Alpha/region/r.0.0.mca': 'overworld',
      'Alpha/session.lock': '☃',
      'Alpha_nether/DIM-1/region/r.0.0.mca': 'nether',
      'Alpha_nether/session.lock': '☃',
    });
  });

  // Blanks at the ends and the question mark go on both systems, the colon only on win32.
  // Separators, leading dots and the line break vanish, so '../a\\b\n' becomes 'ab'. A name of
  // which nothing is left, or none at all, becomes 'world', and 'Mods' gets a suffix.
  test.each([
    [' my:world? ', 'linux', 'my:world'],
    [' my:world? ', 'win32', 'myworld'],
    ['...', 'linux', 'world'],
    [undefined, 'linux', 'world'],
    ['../a\\b\n', 'linux', 'ab'],
    ['Mods', 'linux', 'Mods-world'],
  ] as const)('with the name %j on %s uses the folder "%s"', (name, platform, folder) => {
    expect(safeWorldFolderName(name, platform)).toBe(folder);
  });

  // The source is the same each time; the type and version of the server decide where its nether
  // must land: in a folder beside the world, in DIM-1 within it, or under dimensions.
  test.each([
    ['paper', '1.21.4', 'Alpha_nether/DIM-1/region/r.0.0.mca'],
    ['fabric', '1.21.4', 'Alpha/DIM-1/region/r.0.0.mca'],
    ['paper', '1.27.1', 'Alpha/dimensions/minecraft/the_nether/region/r.0.0.mca'],
    ['paper', '26.1', 'Alpha/dimensions/minecraft/the_nether/region/r.0.0.mca'],
  ])(
    'of the user is copied to a %s server of %s with its nether, repeatedly',
    async (type, version, nether) => {
      const before = tree(saves);
      // Given in seconds, while mtimeMs below counts milliseconds: 1e9 becomes 1e12. The copy has
      // to keep the time of the file.
      utimesSync(join(saves, 'Alpha/level.dat'), 1e9, 1e9);
      const request = { worldPath: join(saves, 'Alpha'), worldName: 'Alpha', minecraftVersion: version };
      await begin(type, request);
      // What the server wrote between the two imports must be gone after the second, which
      // replaces the folder and does not merge into it. No session.lock is expected either,
      // neither this one nor that of the source.
      put(setup.serverDir, {
        'Alpha/session.lock': 'of the server',
        'Alpha/region/r.9.9.mca': 'played since',
      });
      await begin(type, request);
      expect(tree(setup.serverDir)).toEqual({
        'Alpha/level.dat': 'level',
        'Alpha/region/r.0.0.mca': 'overworld',
        [nether]: 'nether',
      });
      expect(statSync(join(setup.serverDir, 'Alpha/level.dat')).mtimeMs).toBe(1e12);
      expect(tree(saves)).toEqual(before);
      expect(stages.slice(0, 2)).toEqual(['creatingDirectories', 'importingWorld']);
    },
  );

  // A server.properties marks a server folder in the test with Beta and Gamma. Here level.dat lies
  // right beside it, so the folder counts as the world and no Alpha is looked for inside.
  test('is the chosen folder itself, even with settings of a pack in it', async () => {
    put(saves, { 'Alpha/server.properties': '' });
    await begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'Alpha' });
    expect(Object.keys(tree(setup.serverDir))).toContain('Alpha/level.dat');
  });

  // Mode 0o444 lets nobody write. A copy that kept it would lack 0o200, the owner's right to
  // write.
  test('from a read-only disc is writable for the game', async () => {
    chmodSync(join(saves, 'Alpha/region/r.0.0.mca'), 0o444);
    await begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'Alpha' });
    expect(statSync(join(setup.serverDir, 'Alpha/region/r.0.0.mca')).mode & 0o200).toBe(0o200);
  });

  test('in a server folder is found by its name', async () => {
    put(saves, { 'server.properties': '', 'Beta/level.dat': 'another' });
    await begin('vanilla', { worldPath: saves, worldName: 'Alpha' });
    expect(Object.keys(tree(setup.serverDir))).toContain('Alpha/level.dat');
    await expect(begin('vanilla', { worldPath: saves, worldName: 'Gamma' })).rejects.toThrow(
      "Failed to import world: World directory 'Gamma' not found in selected server directory",
    );
    const gone = join(saves, 'Delta');
    await expect(begin('vanilla', { worldPath: gone, worldName: 'Delta' })).rejects.toThrow(
      `World directory not found at: ${gone}`,
    );
  });

  // The first three paths reach the server's own world by a trailing slash, a link and the server
  // folder, and importing it onto itself must do nothing. The world in world/old is refused, since
  // replacing world would delete the source as well.
  test('that is already in place, or contains the server, stays unchanged', async () => {
    const files = { 'world/level.dat': 'mine', 'world/old/level.dat': 'older' };
    put(setup.serverDir, files);
    symlinkSync(setup.serverDir, join(setup.folder, 'link'));
    for (const worldPath of [
      join(setup.serverDir, 'world/'),
      join(setup.folder, 'link/world'),
      setup.serverDir,
    ]) {
      await begin('vanilla', { worldPath, worldName: 'world' });
    }
    await expect(
      begin('vanilla', { worldPath: join(setup.serverDir, 'world/old'), worldName: 'world' }),
    ).rejects.toThrow('Failed to import world: The chosen world lies inside the one it would replace');
    expect(tree(setup.serverDir)).toEqual(files);
  });

  // The abort comes through as a bare 'Aborted', without the prefix of failed imports. Listing the
  // folder also shows that no half-finished copy remains beside the old world.
  test('that cannot be copied completely does not replace the older one', async () => {
    put(setup.serverDir, { 'world/level.dat': 'older' });
    const request = { worldPath: join(saves, 'Alpha'), worldName: 'world' };
    await expect(begin('vanilla', request, AbortSignal.abort())).rejects.toThrow(/^Aborted$/);
    expect(tree(setup.serverDir)).toEqual({ 'world/level.dat': 'older' });
    expect(readdirSync(setup.serverDir)).toEqual(['world']);
  });

  test.runIf(process.platform === 'linux')('is not copied while a game plays in it', async () => {
    const lock = join(saves, 'Alpha/session.lock');
    // With --no-fork, flock turns into the sleep itself, so that killing this one process also
    // frees the lock. The lock is taken some time after spawn returns, hence the polling.
    const game = spawn('flock', ['--no-fork', lock, 'sleep', '60']);
    try {
      await expect.poll(() => isFileLocked(lock)).toBe(true);
      const copying = begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'world' });
      await expect(copying).rejects.toMatchObject({ cause: { failure: { code: 'worldInUse' } } });
      expect(tree(setup.serverDir)).toEqual({});
    } finally {
      game.kill();
    }
  });

  test('is refused when a game has changed it during the copy', async () => {
    const { copyFile } = files;
    // Every copied file is followed by a write into the source, as if a game were saving. The sync
    // makes the replacement visible to modules that import copyFile by name, and the finally block
    // puts the real one back for later tests.
    files.copyFile = async (from, to, mode) => {
      await copyFile(from, to, mode);
      put(saves, { 'Alpha/region/r.0.1.mca': 'explored meanwhile' });
    };
    syncBuiltinESMExports();
    try {
      const copying = begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'world' });
      await expect(copying).rejects.toMatchObject({ cause: { failure: { code: 'worldInUse' } } });
    } finally {
      files.copyFile = copyFile;
      syncBuiltinESMExports();
    }
    expect(tree(setup.serverDir)).toEqual({});
  });

  // An absolute and a relative link that leave the world are dropped without failing the import.
  // The link to region stays inside the world, so its content must be reachable in the copy.
  test('is copied without files that its links lead to outside of it', async () => {
    put(setup.folder, { 'home/.ssh/id_ed25519': 'secret' });
    symlinkSync(join(setup.folder, 'home/.ssh'), join(saves, 'Alpha/data'));
    symlinkSync('../../home/.ssh/id_ed25519', join(saves, 'Alpha/icon.png'));
    symlinkSync('region', join(saves, 'Alpha/same'));
    await begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'world' });
    expect(readdirSync(join(setup.serverDir, 'world')).sort()).toEqual(['level.dat', 'region', 'same']);
    expect(readdirSync(join(setup.serverDir, 'world/same'))).toEqual(['r.0.0.mca']);
  });

  // The link is once the whole folder of the end and once a part within it. Contents are compared
  // instead of paths, because the nether lands in different places for the two types.
  test.each([
    ['Alpha_the_end', 'paper'],
    ['Alpha_the_end', 'vanilla'],
    ['Alpha_the_end/DIM1', 'vanilla'],
  ])('is copied without the folder that %s beside it leads to (%s)', async (link, type) => {
    const secrets = join(put(setup.folder, { 'home/.ssh/id_ed25519': 'secret' }), 'home/.ssh');
    mkdirSync(dirname(join(saves, link)), { recursive: true });
    symlinkSync(secrets, join(saves, link));
    await begin(type, { worldPath: join(saves, 'Alpha'), worldName: 'Alpha' });
    expect(Object.values(tree(setup.serverDir)).sort()).toEqual(['level', 'nether', 'overworld']);
  });

  // Unlike the optional data and icon.png, region cannot just be left out: the copy would lack its
  // terrain. The import is refused as a whole.
  test('is refused when a required part is only a link', async () => {
    renameSync(join(saves, 'Alpha/region'), join(setup.folder, 'region'));
    symlinkSync(join(setup.folder, 'region'), join(saves, 'Alpha/region'));
    await expect(
      begin('vanilla', { worldPath: join(saves, 'Alpha'), worldName: 'Alpha' }),
    ).rejects.toMatchObject({ cause: { failure: { code: 'worldPartElsewhere' } } });
    expect(tree(setup.serverDir)).toEqual({});
  });

  // Without a name nothing is removed. With one, the old folder goes and no new one is made here,
  // and importingWorld is never reported.
  test('that is new replaces only the world with its name', async () => {
    put(setup.serverDir, { 'world/level.dat': 'old', 'other/level.dat': 'kept' });
    await begin('vanilla', { isImportedWorld: false });
    expect(readdirSync(setup.serverDir)).toEqual(['other', 'world']);
    await begin('vanilla', { isImportedWorld: false, worldName: 'world' });
    expect(readdirSync(setup.serverDir)).toEqual(['other']);
    expect(stages).toEqual(['creatingDirectories', 'creatingDirectories']);
  });
});
