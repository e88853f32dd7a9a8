import { cpSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { FIXED_GEYSER_PLUGIN_ROWS } from '#shared/rules/paper-plugins';
import { formatStage } from '#shared/texts/stages';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { putModpackJars, syncRequiredMods, syncSelectedPlugins } from '.';

const catalogue = modrinth();
const curseForge = webApi();
const setup = setUpJars(catalogue, curseForge);

beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

/**
 * Sorted, because the order of `readdirSync` is not guaranteed; the folder `.` lists the server
 * folder itself.
 */
const names = (folder: string) => readdirSync(join(setup.serverDir, folder)).sort();
const FABRIC_API = 'fabric-api-0.116.7+1.21.1.jar';
const QUILT_API = 'qfapi-11.0.0-alpha.3_qsl-10.0.0-alpha.3_fapi-0.102.0_mc-1.21.1.jar';
/**
 * Has no `projectId` on purpose: two such rows with one file name count as duplicates, not as a
 * conflict. Tests that depend on the project add `Lantern1`.
 */
const lantern = { type: 'mod', source: 'modrinth', versionId: 'LanternB', fileName: 'lantern.jar' };
const lanternUrl = () => `${catalogue.url}/data/Lantern1/versions/LanternB/lantern-lights-2.1.0.jar`;

const context = { serverType: 'fabric', minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
/**
 * The mod id stands inside the archive, so a jar can be recognised by it under any file name.
 */
const modJar = (id: string, version = '1') => zipOf({ 'fabric.mod.json': JSON.stringify({ id, version }) });
/**
 * The empty file is put first, since `writeFileSync` does not create missing folders, and is then
 * overwritten with the archive.
 */
const putJar = async (path: string, id: string) =>
  put(setup.serverDir, { [path]: '' }) && writeFileSync(join(setup.serverDir, path), await modJar(id));
/**
 * Counts only requests for files, not lookups of projects or versions.
 */
const downloads = () => catalogue.requests.filter(({ path }) => path.startsWith('/data/')).length;

describe('the mods of a server', () => {
  // The third column holds the jars that the sync must add. `vanilla` gets a library only when
  // `loaderType` names a loader, and the loader's name may be capitalised.
  test.each([
    ['fabric', undefined, [FABRIC_API]],
    ['vanilla', undefined, []],
    ['vanilla', 'fabric', [FABRIC_API]],
    ['modpack', 'Quilt', [QUILT_API]],
    ['forge', 'forge', []],
  ])('on %s (%s) start with the API library of the loader', async (serverType, loaderType, jars) => {
    put(setup.serverDir, { 'required-client-mods.json': '[]', 'mods/mine.jar': '' });
    const context = { serverType, loaderType, minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
    const result = { changed: jars.length > 0, installedCount: jars.length, removedCount: 0 };
    expect(await syncRequiredMods({ ...context, required_mods: [] })).toEqual(result);
    expect(names('mods')).toEqual([...jars, 'mine.jar'].sort());
    // The outdated list is deleted in every case, while the record's folder appears only once a
    // jar has been installed.
    expect(names('.')).toEqual(jars.length > 0 ? ['.vezorivarive', 'mods'] : ['mods']);
    // The second run finds the library by its mod id and the same game version, so it adds
    // nothing.
    expect(await syncRequiredMods({ ...context, required_mods: [] })).toMatchObject({ changed: false });
  });

  test('keep the library that the user or a pack has chosen, whatever its name', async () => {
    await putJar('mods/api.jar', 'fabric-api');
    // A file that is no archive must neither stop the search for mod ids nor be removed.
    put(setup.serverDir, { 'mods/broken.jar': 'no archive' });
    // Forgets earlier requests, so that the empty list below proves that the catalogue was not
    // even asked.
    catalogue.requests.length = 0;
    expect(await syncRequiredMods(context)).toMatchObject({ changed: false });
    expect(catalogue.requests).toEqual([]);
    expect(names('mods')).toEqual(['api.jar', 'broken.jar']);
  });

  test('stay disabled even when the list names them', async () => {
    await putJar('mods-disabled/api.jar', 'fabric-api');
    // This jar is empty and can be recognised only by its file name, whereas the library above is
    // found by its mod id. Both count as present although they are disabled.
    put(setup.serverDir, { 'mods-disabled/lantern.jar': '' });
    expect(await syncRequiredMods({ ...context, required_mods: [lantern] })).toMatchObject({
      changed: false,
    });
  });

  test('replace the library when the game version changes', async () => {
    await syncRequiredMods(context);
    const other = { ...context, minecraftVersion: '1.20.1' };
    // Refuses only the download of files. The new library can still be looked up, so the failure
    // comes during its installation and names the jar.
    catalogue.behave({ refuse: 503, route: 'GET /data/:project/versions/:id/:file' });
    await expect(syncRequiredMods(other)).rejects.toMatchObject({
      jars: [{ kind: 'mod', name: 'Fabric API', projectId: 'P7dR8mSH' }],
    });
    // The old library must outlast a failed download; otherwise the server would be left with
    // none.
    expect(names('mods')).toEqual([FABRIC_API]);
    catalogue.behave();
    await syncRequiredMods(other);
    expect(names('mods')).toEqual(['fabric-api-0.92.6+1.20.1.jar']);
  });

  test("replace Quilt's library with Fabric's for a game version without it, and back", async () => {
    const mods = [];
    // The third round returns to the first version, so the change is tested in both directions.
    // One name per round shows that the former library has gone.
    for (const minecraftVersion of ['1.21.1', '1.20.1', '1.21.1']) {
      await syncRequiredMods({ serverType: 'quilt', minecraftVersion, rowsFrom: 'record' });
      mods.push(names('mods'));
    }
    expect(mods).toEqual([[QUILT_API], ['fabric-api-0.92.6+1.20.1.jar'], [QUILT_API]]);
  });

  // `removeStaleJars` passes over jars whose project is still listed, so the older file has to
  // give way during the installation of the newer one. A file that the user has changed blocks the
  // update: 2.0 stays and 2.1 is not put beside it.
  test.each([
    ['makes room', false, ['lantern-2.1.jar']],
    ['stays when the user has changed it', true, ['lantern-2.0.jar']],
  ])('are updated, and the older file %s', async (_, isChanged, left) => {
    const row = { ...lantern, projectId: 'Lantern1' };
    const list = (versionId: string, fileName: string) => [{ ...row, versionId, fileName }];
    await syncRequiredMods({ required_mods: list('LanternA', 'lantern-2.0.jar'), rowsFrom: 'record' });
    if (isChanged) {
      writeFileSync(join(setup.serverDir, 'mods/lantern-2.0.jar'), await modJar('lantern-lights', 'mine'));
    }
    await syncRequiredMods({ required_mods: list('LanternB', 'lantern-2.1.jar'), rowsFrom: 'record' });
    expect(names('mods')).toEqual(left);
  });

  test('are updated even when all versions have the same file name', async () => {
    const sync = async (versionId: string) => {
      const required_mods = [{ ...lantern, projectId: 'Lantern1', versionId }];
      return (await syncRequiredMods({ required_mods, rowsFrom: 'record' })).installedCount;
    };
    const counts = [];
    // The first round installs A, the second replaces it because the present file is outdated, and
    // the third finds B already there: 1, 1, 0.
    for (const version of ['LanternA', 'LanternB', 'LanternB']) counts.push(await sync(version));
    expect(counts).toEqual([1, 1, 0]);
    // The file no longer matches what was installed, so it now belongs to the user and a different
    // version in the list must not overwrite it.
    writeFileSync(join(setup.serverDir, 'mods/lantern.jar'), await modJar('lantern-lights', 'mine'));
    expect(await sync('LanternA')).toBe(0);
    expect(names('mods')).toEqual(['lantern.jar']);
  });

  test('with other file names are downloaded once to recognise them, and then never again', async () => {
    await putJar('mods/from-a-friend.jar', 'lantern-lights');
    const required_mods = [{ ...lantern, projectId: 'Lantern1' }];
    // The first round has to download the listed jar to learn that the present one is the same
    // mod. The second must manage without, so the count stays at 1.
    for (const _ of [1, 2]) {
      await syncRequiredMods({ required_mods, rowsFrom: 'record' });
      expect(names('mods')).toEqual(['from-a-friend.jar']);
      expect(downloads()).toBe(1);
    }
  });

  test('match the list of the server, without duplicates', async () => {
    put(setup.serverDir, { 'mods/THERE.jar': 'mine' });
    const progress: string[] = [];
    // Only the first row leads to an installation. `LANTERN.jar` is the same name in other case,
    // `there.jar` matches the present `THERE.jar`, and the next three are disabled, for the client
    // only, or no mod. The last row names the project of Fabric API in lower case, which keeps the
    // library from being added, and its own file name is already taken by `THERE.jar`.
    const result = await syncRequiredMods({
      serverType: 'fabric',
      minecraftVersion: '1.21.1',
      required_mods: [
        lantern,
        { ...lantern, fileName: 'LANTERN.jar' },
        { ...lantern, fileName: 'there.jar' },
        { ...lantern, fileName: 'off.jar', enabled: false },
        { ...lantern, fileName: 'client.jar', modScope: 'Client' },
        { ...lantern, fileName: 'pack', type: 'modpack' },
        { type: 'mod', source: 'modrinth', id: 'p7dr8msh', fileName: 'there.jar' },
      ],
      rowsFrom: 'record',
      onProgress: (stage) => progress.push(formatStage(stage)),
    });
    expect(result).toEqual({ changed: true, installedCount: 1, removedCount: 0 });
    expect(progress[0]).toBe('Installing 1 required mod(s) into mods/');
    expect(names('mods')).toEqual(['THERE.jar', 'lantern.jar']);
  });

  test('are reported when two of them have the same file name', async () => {
    const first = { ...lantern, projectId: 'Lantern1', name: 'Lantern' };
    // The source and file name are equal but the projects differ, so the second row becomes a
    // failure instead of being dropped as a duplicate. The first one is still installed.
    const required_mods = [first, { ...first, projectId: 'other', name: 'Other' }];
    await expect(syncRequiredMods({ required_mods, rowsFrom: 'record' })).rejects.toMatchObject({
      jars: [{ name: 'Other' }],
      failure: { code: 'fileNameTaken', values: { name: 'Other', file: 'lantern.jar', other: 'Lantern' } },
    });
    expect(names('mods')).toEqual(['lantern.jar']);
  });

  test('are reported as missing when no catalogue offers them, and the others are installed', async () => {
    // Each row fails in its own way: a version that Modrinth does not have, a custom row without
    // an address, which is looked up at Modrinth too, and a CurseForge id that is no number. One
    // failure does not keep the remaining jars from being tried.
    const gone = [
      { ...lantern, fileName: 'gone.jar', versionId: 'NoSuchVersion' },
      { ...lantern, fileName: 'custom.jar', source: 'custom', versionId: '1.0.0' },
      { ...lantern, fileName: 'unknown.jar', source: 'curseforge', versionId: 'x' },
    ];
    await expect(
      syncRequiredMods({ required_mods: [...gone, lantern], rowsFrom: 'record' }),
    ).rejects.toMatchObject({
      jars: gone.map(({ fileName }) => ({ kind: 'mod', fileName })),
      failure: { code: 'contentNotDownloaded', values: { names: 'gone.jar, custom.jar, unknown.jar' } },
    });
    expect(names('mods')).toEqual(['lantern.jar']);
  });

  test("accept local paths only from this computer's host", async () => {
    const fileUrl = join(setup.folder, 'private.txt');
    const secret = await modJar('secret');
    writeFileSync(fileUrl, secret);
    const row = { type: 'mod', source: 'curseforge', fileID: '5100001', fileName: 'caves.jar', fileUrl };
    // With `record`, `findSource` drops the local path, so the jar comes from CurseForge by its
    // file id; the text `mods.toml` shows that it is not the local file.
    await syncRequiredMods({ required_mods: [row], rowsFrom: 'record' });
    expect(tree(setup.serverDir)['mods/caves.jar']).toContain('mods.toml');
    // With `request` the same path is accepted and the file arrives byte for byte. The new name
    // matters, because a present `caves.jar` would satisfy the row without any installation.
    await syncRequiredMods({ required_mods: [{ ...row, fileName: 'local.jar' }], rowsFrom: 'request' });
    expect(readFileSync(join(setup.serverDir, 'mods/local.jar')).equals(secret)).toBe(true);
  });

  // For mods, an empty list counts like a missing one and removes nothing. Only the last case
  // turns on the removal of stale jars, and even then just `old.jar` goes.
  test.each([
    ['without a list', undefined, {}, true],
    ['with an empty list', [], {}, true],
    ['of a pack', [lantern], { skipStaleJarRemoval: true }, true],
    ['that the list no longer names', [lantern], {}, false],
  ])('%s are deleted only if this application has installed them', async (_, required_mods, more, isKept) => {
    // Each jar has its own project, so a later list with only the lantern no longer names either
    // of them.
    const old = ['old.jar', 'changed.jar'].map((fileName) => ({
      ...lantern,
      projectId: fileName,
      fileName,
      fileUrl: `${catalogue.url}/data/x/versions/${fileName === 'old.jar' ? 'FApi1201' : 'VCntFab2'}/a.jar`,
    }));
    await syncRequiredMods({ required_mods: [lantern, ...old], rowsFrom: 'record' });
    const others = ['changed.jar', 'users.jar', 'vezorivarive-content-mod.jar'];
    // Overwrites `changed.jar` after its installation and adds two files that were never
    // installed, so all three must stay in every case.
    put(setup.serverDir, Object.fromEntries(others.map((name) => [`mods/${name}`, 'mine'])));
    await syncRequiredMods({ required_mods, rowsFrom: 'record', ...more });
    expect(names('mods')).toEqual([...others, 'lantern.jar', ...(isKept ? ['old.jar'] : [])].sort());
  });

  test('that came with the creation are deleted too once the list no longer names them, even disabled ones', async () => {
    const other = { ...lantern, projectId: 'other', versionId: 'FApi1201', fileName: 'other.jar' };
    const required_mods = [{ ...lantern, projectId: 'Lantern1' }, other];
    // Rows of a request are installed without being marked as listed, and `removeStaleJars` skips
    // jars without that mark.
    await syncRequiredMods({ required_mods, rowsFrom: 'request' });
    put(setup.serverDir, { 'mods-disabled/users.jar': 'mine' });
    renameSync(join(setup.serverDir, 'mods/lantern.jar'), join(setup.serverDir, 'mods-disabled/lantern.jar'));
    // This sync with the record marks both jars as listed, also the one that has been disabled
    // meanwhile. Without this step the next sync would keep the lantern.
    await syncRequiredMods({ required_mods, rowsFrom: 'record' });
    expect(names('mods-disabled')).toEqual(['lantern.jar', 'users.jar']);
    await syncRequiredMods({ required_mods: [other], rowsFrom: 'record' });
    expect([names('mods'), names('mods-disabled')]).toEqual([['other.jar'], ['users.jar']]);
  });

  test('stay disabled when their modpack is installed again', async () => {
    put(setup.serverDir, { 'mods-disabled/off.jar': 'old' });
    const pack = join(setup.folder, 'pack');
    put(pack, { 'mods/off.jar': 'new', 'mods/on.jar': '' });
    // The copy puts both jars into `mods`, as a pack does; `putModpackJars` has to see that the
    // disabled one ends up in `mods-disabled`, with its new content.
    const copy = async () => cpSync(pack, setup.serverDir, { recursive: true });
    await putModpackJars(pack, ['mods/off.jar', 'mods/on.jar'], copy);
    expect(tree(setup.serverDir)).toMatchObject({ 'mods-disabled/off.jar': 'new', 'mods/on.jar': '' });
    expect(names('mods')).toEqual(['on.jar']);
  });

  test('are not installed while Modrinth is unavailable and no other source is known', async () => {
    // Refuses only the list of versions, which the search for the library needs. The lantern has
    // its own address and needs no lookup, and the sync succeeds without the library.
    catalogue.behave({ refuse: 503, route: 'GET /v2/project/:id/version' });
    const request = { serverType: 'fabric', minecraftVersion: '1.21.1', rowsFrom: 'record' } as const;
    await syncRequiredMods({ ...request, required_mods: [{ ...lantern, fileUrl: lanternUrl() }] });
    expect(names('mods')).toEqual(['lantern.jar']);
    // Now every route refuses. The row has no address, so its lookup fails, and that error is kept
    // and reported as the failure of this jar. The library is not mentioned.
    catalogue.behave({ refuse: 503 });
    const unknown = { ...lantern, fileName: 'other.jar' };
    await expect(syncRequiredMods({ ...request, required_mods: [unknown] })).rejects.toThrow(
      /^Failed to install mod\(s\):\nother.jar: 503$/,
    );
  });
});

describe('the plugins of a server', () => {
  const plugin = { projectId: 'Lantern1', name: 'Lantern', versionId: 'LanternB', fileName: 'lantern.jar' };

  test('leave Geyser to its own installation', async () => {
    const request = { selectedPlugins: FIXED_GEYSER_PLUGIN_ROWS, rowsFrom: 'record' } as const;
    expect(await syncSelectedPlugins(request)).toMatchObject({ changed: false });
  });

  // Unlike for mods, an empty list is a real choice here and removes `old.jar`; only a missing
  // list keeps it. Rows of unknown sources are dropped, but their list still counts as given.
  test.each([
    ['no list', undefined, ['old.jar', 'users.jar']],
    ['an empty list', [], ['users.jar']],
    ['a list', [plugin, { ...plugin, fileName: 'off.jar', enabled: false }], ['lantern.jar', 'users.jar']],
    ['a list of unknown sources', [{ ...plugin, pluginSource: 'elsewhere' }], ['users.jar']],
  ])('follow %s', async (_, selectedPlugins, left) => {
    const old = { ...plugin, projectId: 'another', versionId: 'FApi1211', fileName: 'old.jar' };
    await syncSelectedPlugins({ selectedPlugins: [old], rowsFrom: 'record' });
    put(setup.serverDir, { 'plugins/users.jar': '', 'selected-plugins.json': '[]' });
    const { changed } = await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record' });
    expect(names('plugins')).toEqual(left);
    expect(changed).toBe(selectedPlugins !== undefined);
    expect(names('.')).toEqual(['.vezorivarive', 'plugins']);
  });

  test('stay enabled or disabled, as the user has put them into the folders', async () => {
    put(setup.serverDir, { 'plugins/lantern.jar': '', 'plugins-disabled/maps.jar': '' });
    const maps = { ...plugin, projectId: 'maps', fileName: 'maps.jar', enabled: true };
    // Both flags contradict the folders. `enabled: false` only prevents an installation and moves
    // no file, and a disabled `maps.jar` counts as present, so nothing changes.
    const selectedPlugins = [{ ...plugin, enabled: false }, maps];
    const { changed } = await syncSelectedPlugins({ selectedPlugins, rowsFrom: 'record' });
    expect([changed, names('plugins'), names('plugins-disabled')]).toEqual([
      false,
      ['lantern.jar'],
      ['maps.jar'],
    ]);
  });

  test('are installed when a Paper server is created', async () => {
    const service = await TestService.start(setup.serverDir);
    try {
      const request = { serverType: 'paper', minecraftVersion: '1.21.4', selectedPlugins: [plugin] };
      const { jobId } = (await service.post('/create', request)).body;
      const events = await fetch(`${service.url}/create/${jobId}/stream`, { headers: service.headers });
      // `text()` resolves only when the stream ends, so the checks below see all events of the
      // job.
      const progress = await events.text();
      expect(progress).toContain('"stage":"Installing 1 required plugin(s) into plugins/"');
      expect(progress).toContain('{"done":true}');
      expect(names('plugins')).toEqual(['lantern.jar']);
    } finally {
      // Stands in `finally`, so the service is stopped even when an expectation fails.
      await service.end('SIGKILL');
    }
  });
});
