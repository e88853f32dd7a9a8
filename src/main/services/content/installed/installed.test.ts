/*
 * Exercises the handling of a server's installed mods and plugins from request to result: a
 * simulated page sends requests to the registered handlers, and the tests compare the answers, the
 * jars on disk and the stored server record. Downloads come from simulated catalogues, whose
 * delays and refusals let a test look at the state halfway through an installation. The tests
 * share one setup and one catalogue, so every server needs an id of its own, and a test that
 * changes the catalogue's behaviour must reset it. Where a test reads rows after jars have
 * changed, it usually sends a sync first, which brings record and folders together.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { cfProjectFits } from '#shared/rules/content-fit';
import type { ContentToAdd } from '#shared/types/content';
import type { RequiredModRow, StoredServer } from '#shared/types/server-record';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../../../sandbox/zip';
import { setUpServers } from '../../servers/running/testing/setup';

// Several tests start servers, wait for delayed downloads or poll, which can take longer than
// Vitest's default of five seconds for a test.
vi.setConfig({ testTimeout: 120_000, hookTimeout: 60_000 });

const [catalogue, curseForge, probes] = [modrinth(), webApi(), connectivity()];
let setup: Awaited<ReturnType<typeof setUpServers>>;
// The handlers' module is imported here and not at the top, because static imports would be
// evaluated before setUpServers has run. Registration must be complete before the first request of
// a test.
beforeAll(async () => {
  setup = await setUpServers(catalogue, curseForge, probes);
  (await import('.')).registerInstalledContentHandlers();
});
afterAll(() => setup.leave());

/**
 * Reads setup at the time of the call, because the variable gets its value in beforeAll, after
 * these helpers have been created.
 */
const ask = (channel: string, request: object) => setup.page.ask(channel, request);
/**
 * In the calls below, the dependencies come first in the list and the mod that needs them comes
 * last. The tests about failures rely on this order: the dependency is handled before the mod
 * fails.
 */
const install = (serverId: string, mods: readonly ContentToAdd[], side = 'server') =>
  ask('install-server-mod', { serverId, mods, side });
const toggle = (serverId: string, fileName: string, enable: boolean) =>
  ask('toggle-server-mod-enabled', { serverId, fileName, enable });
const sync = (serverId: string) => ask('sync-server-mod-files', { serverId });
/**
 * The cast hides the case of an unknown id, so this is meant for servers that the test has already
 * added.
 */
const recordOf = async (id: string) => (await setup.list.getServerRecord(id)) as StoredServer;
const done = { success: true };
const installed = { success: true, warnings: [] };

/**
 * Reads the folders themselves, so the result shows what a loader would find, whatever the record
 * says. A folder that does not exist yet counts as empty. Subfolders are listed like files, which
 * the test with "stuck.jar" uses. The sorting makes the order predictable and puts capitals first:
 * "My Mod.jar" comes before "my mod (2).jar".
 */
function jars(folder: string, kind = 'mods') {
  const list = (name: string) =>
    existsSync(join(folder, name)) ? readdirSync(join(folder, name)).sort() : [];
  return { on: list(kind), off: list(`${kind}-disabled`) };
}

/** A file of the simulated catalogue. */
const mod = (
  more: Partial<ContentToAdd> & Pick<ContentToAdd, 'projectId' | 'versionId' | 'fileName'>,
): ContentToAdd => ({
  source: 'modrinth',
  name: more.projectId,
  slug: more.projectId.toLowerCase(),
  url: `${catalogue.url}/data/${more.projectId}/versions/${more.versionId}/${more.fileName}`,
  gameVersion: '1.20.1',
  gameVersions: ['1.20.1'],
  loader: 'fabric',
  ...more,
});
/**
 * Both versions belong to one project but have different file names, so an update has to remove
 * the old jar and cannot simply overwrite it.
 */
const lantern = (version: 'A' | 'B') =>
  mod({
    projectId: 'Lantern1',
    versionId: `Lantern${version}`,
    fileName: version === 'A' ? 'lantern-lights-2.0.4.jar' : 'lantern-lights-2.1.0.jar',
  });
const cogs = () => mod({ projectId: 'CogsMod1', versionId: 'CogsMod1V1', fileName: 'cogs-1.0.0.jar' });
const axles = () => mod({ projectId: 'AxlesMod', versionId: 'AxlesModV1', fileName: 'axles-1.0.0.jar' });

test('installs a mod with its dependencies, updates it, and keeps it disabled', async () => {
  const folder = await setup.addServer('fabric', { serverType: 'fabric', version: '1.20.1' });
  expect(await install('fabric', [axles(), lantern('A')])).toEqual(installed);
  expect(jars(folder).on).toEqual(['axles-1.0.0.jar', 'lantern-lights-2.0.4.jar']);
  expect(await toggle('fabric', 'lantern-lights-2.0.4.jar', false)).toEqual(done);

  // From here on the catalogue refuses each jar, so the update fails after the old version has
  // already been disabled. The old jar must survive this, still in the folder for disabled mods.
  catalogue.behave({ refuse: 404, route: 'GET /data/:project/versions/:id/:file' });
  expect(await install('fabric', [lantern('B')])).toMatchObject({
    failure: { code: 'contentNotDownloaded', values: { names: 'Lantern1' } },
  });
  expect(jars(folder).off).toEqual(['lantern-lights-2.0.4.jar']);
  catalogue.behave();
  // The same version of axles is already installed. Requesting it again must be no error and must
  // not add a second row or jar.
  expect(await install('fabric', [axles(), lantern('B')])).toEqual(installed);
  await sync('fabric');
  const { required_mods = [] } = await recordOf('fabric');
  // A row without the field "enabled" counts as enabled, hence the default. The new version has
  // taken over the disabled state of the old one, although the request said nothing about it.
  expect(required_mods.map(({ id, versionId, enabled }) => [id, versionId, enabled ?? true])).toEqual([
    ['AxlesMod', 'AxlesModV1', true],
    ['Lantern1', 'LanternB', false],
  ]);

  // The start itself adds the Fabric API jar, which no request has named, and leaves the disabled
  // mod where it is.
  expect(await setup.runtime.startExistingServer('fabric')).toEqual(done);
  const { on, off } = jars(folder);
  expect([on, off]).toEqual([
    ['axles-1.0.0.jar', 'fabric-api-0.92.6+1.20.1.jar'],
    ['lantern-lights-2.1.0.jar'],
  ]);
  await sync('fabric');
  expect(await toggle('fabric', 'fabric-api-0.92.6+1.20.1.jar', false)).toMatchObject({
    failure: { code: 'fabricApiNeeded' },
  });

  // Also works while the server runs, and for disabled mods.
  const mod = { source: 'modrinth', id: 'Lantern1' };
  expect(await ask('remove-server-mod-file', { serverId: 'fabric', mod, side: 'server' })).toEqual({
    ...done,
    deletedFiles: ['lantern-lights-2.1.0.jar'],
    warnings: [],
  });
  await sync('fabric');
  expect(jars(folder).off).toEqual([]);
  // The second id belongs to the Fabric API, which the start has added and the sync has listed.
  expect((await recordOf('fabric')).required_mods?.map(({ id }) => id)).toEqual(['AxlesMod', 'P7dR8mSH']);
});

test('lists dependencies for players even if the server already has them', async () => {
  const own = { type: 'mod', source: 'custom', name: 'Axles', fileName: 'axles-1.0.0.jar' } as const;
  // The row claims the jar as the user's own and limits it to the server. With that scope, players
  // would not be told about a mod that lantern needs on their side too.
  const required_mods = [{ ...own, id: 'axles-1.0.0', modScope: 'server' }] as const;
  await setup.addServer('needs', { serverType: 'fabric', version: '1.20.1', required_mods });
  expect(await install('needs', [axles(), lantern('A')])).toEqual(installed);
  expect((await recordOf('needs')).required_mods).toMatchObject([
    { source: 'modrinth', id: 'AxlesMod', versionId: 'AxlesModV1', fileName: 'axles-1.0.0.jar' },
    { id: 'Lantern1' },
  ]);
  // Checked separately because toMatchObject ignores additional fields: a leftover scope "server"
  // would pass the comparison above.
  expect((await recordOf('needs')).required_mods?.map(({ modScope }) => modScope)).toEqual([
    undefined,
    undefined,
  ]);
});

test.each(['modrinth', 'curseforge'] as const)(
  "players of a Quilt server do not get Fabric's library from %s beside Quilt's, which contains it",
  async (source) => {
    const id = 'qvIfYCYJ';
    const library = {
      type: 'mod',
      source: 'modrinth',
      id,
      projectId: id,
      name: 'QSL',
      loader: 'quilt',
    } as const;
    // The server already lists Quilt's library under its own id, so the list must end with this
    // row and lantern, without a third row for the Fabric library.
    const required_mods = [{ ...library, fileName: 'qfapi.jar' }];
    await setup.addServer(`quilt-${source}`, { serverType: 'quilt', version: '1.20.1', required_mods });
    const fabricApi = { ...mod({ projectId: '306612', versionId: '1', fileName: 'api.jar' }), source };
    // Without this, the slug would be "306612", because mod() derives it from the project id. The
    // two runs differ only in the source, so the same entry must be recognised from both
    // catalogues.
    const needed = { ...fabricApi, slug: 'fabric-api' };
    expect(await install(`quilt-${source}`, [needed, lantern('A')])).toEqual(installed);
    expect((await recordOf(`quilt-${source}`)).required_mods?.map((row) => row.id)).toEqual([id, 'Lantern1']);
  },
);

test('removes the new dependencies of a mod that could not be installed', async () => {
  const folder = await setup.addServer('refused', { serverType: 'fabric', version: '1.20.1' });
  mkdirSync(join(folder, 'mods'), { recursive: true });
  // The user's jar has the file name of the mod to be installed but contains a different mod id.
  // It is therefore not an older build that could be replaced, and the installation must fail
  // without touching it.
  writeFileSync(
    join(folder, 'mods', lantern('A').fileName),
    await zipOf({ 'fabric.mod.json': '{"id":"another"}' }),
  );
  await sync('refused');
  // Read after the sync, so that it already contains the row of the user's jar. This is the state
  // to which the failed installation must return.
  const { required_mods } = await recordOf('refused');
  expect(await install('refused', [axles(), lantern('A')])).toMatchObject({
    failure: { code: 'fileNameTaken' },
  });
  await sync('refused');
  expect(jars(folder)).toEqual({ on: [lantern('A').fileName], off: [] });
  expect(await recordOf('refused')).toMatchObject({ required_mods });
  // The comparison above would also succeed if both lists were empty, so the single row is counted
  // as well.
  expect((await recordOf('refused')).required_mods).toHaveLength(1);
});

test('keeps the dependency of a failed mod if another mod needs it', async () => {
  const folder = await setup.addServer('shared', { serverType: 'fabric', version: '1.20.1' });
  mkdirSync(join(folder, 'mods'), { recursive: true });
  const own = await zipOf({ 'fabric.mod.json': '{"id":"another"}' });
  writeFileSync(join(folder, 'mods', lantern('A').fileName), own);
  await sync('shared');
  // The delay leaves time to start the second installation after axles has arrived but before the
  // first installation has failed and cleaned up.
  catalogue.behave({ delayMs: 500, route: 'GET /data/:project/versions/:id/:file' });
  const failing = install('shared', [axles(), lantern('A')]);
  await expect.poll(() => jars(folder).on).toContain('axles-1.0.0.jar');
  // This request also needs axles, which the first installation is about to remove again. The
  // clean-up has to notice that, or cogs would be left without its dependency.
  const other = install('shared', [axles(), cogs()]);
  expect(await failing).toMatchObject({ failure: { code: 'fileNameTaken' } });
  expect(await other).toEqual(installed);
  catalogue.behave();
  await sync('shared');
  expect(jars(folder).on).toEqual(['axles-1.0.0.jar', 'cogs-1.0.0.jar', lantern('A').fileName]);
  const { required_mods = [] } = await recordOf('shared');
  // Sorted because the order of the rows depends on how the two installations overlap. The last id
  // is that of the user's own jar: its file name without the extension.
  expect(required_mods.map(({ id }) => id).sort()).toEqual(['AxlesMod', 'CogsMod1', 'lantern-lights-2.0.4']);
});

test('installs a dependency that another installation could not download', async () => {
  const folder = await setup.addServer('arriving', { serverType: 'fabric', version: '1.20.1' });
  // Just one request is refused, and only after 700 ms. The first installation thus loses axles,
  // while a later request for the same file can succeed.
  catalogue.behave({ refuse: 404, delayMs: 700, times: 1, route: 'GET /data/:project/versions/:id/:file' });
  const failing = install('arriving', [axles(), lantern('A')]);
  // The row of axles is saved before its jar has arrived. The second installation starts in this
  // state and must not take the row as proof that the jar will be there.
  await expect.poll(async () => (await recordOf('arriving')).required_mods?.length).toBe(1);
  const other = install('arriving', [axles(), cogs()]);
  expect(await failing).toMatchObject({ failure: { code: 'contentNotDownloaded' } });
  expect(await other).toEqual(installed);
  catalogue.behave();
  await sync('arriving');
  expect(jars(folder).on).toEqual(['axles-1.0.0.jar', 'cogs-1.0.0.jar']);
  expect((await recordOf('arriving')).required_mods?.map(({ id }) => id)).toEqual(['AxlesMod', 'CogsMod1']);
});

test('enables a disabled dependency of a new mod', async () => {
  const folder = await setup.addServer('switched', { serverType: 'fabric', version: '1.20.1' });
  // Axles is installed and then switched off, so its row and jar exist but a loader would not see
  // it. Leaving it disabled would make lantern unusable, although every file is present.
  await install('switched', [axles()]);
  await toggle('switched', 'axles-1.0.0.jar', false);
  expect(await install('switched', [axles(), lantern('A')])).toEqual(installed);
  expect(jars(folder)).toEqual({ on: ['axles-1.0.0.jar', lantern('A').fileName], off: [] });
  expect((await recordOf('switched')).required_mods?.[0]).toMatchObject({ id: 'AxlesMod', enabled: true });
});

test('enables no second build of a mod', async () => {
  const folder = await setup.addServer('two-builds', { serverType: 'fabric', version: '1.20.1' });
  // Both jars contain the mod id "lamps": version 1 lies disabled and version 2 enabled. Their
  // file names differ, so the clash can be found only by reading the jars.
  for (const [place, version] of [
    ['mods-disabled', 1],
    ['mods', 2],
  ] as const) {
    mkdirSync(join(folder, place), { recursive: true });
    const jar = await zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lamps', version }) });
    writeFileSync(join(folder, place, `lamps-${version}.jar`), jar);
  }
  // "file" is the jar that was to be enabled, and "other" is the one that stands in its way.
  const values = { file: 'lamps-1.jar', name: 'lamps', other: 'lamps-2.jar' };
  expect(await toggle('two-builds', 'lamps-1.jar', true)).toMatchObject({
    failure: { code: 'sameJarThere', values },
  });
  expect(jars(folder)).toEqual({ on: ['lamps-2.jar'], off: ['lamps-1.jar'] });
  // With version 2 out of the way, the same request succeeds. The refusal depends on the current
  // contents of the folder.
  await toggle('two-builds', 'lamps-2.jar', false);
  expect(await toggle('two-builds', 'lamps-1.jar', true)).toEqual(done);
});

test("lists a dependency for players if the server has only the user's own jar of it", async () => {
  const folder = await setup.addServer('own-need', { serverType: 'fabric', version: '1.20.1' });
  mkdirSync(join(folder, 'mods'), { recursive: true });
  // The file name says nothing about axles. Only the mod id inside the jar shows that the server
  // already has the dependency.
  writeFileSync(join(folder, 'mods', 'My build.jar'), await zipOf({ 'fabric.mod.json': '{"id":"axles"}' }));
  await sync('own-need');
  // The second round updates lantern from A to B and requests axles again. This must neither
  // download axles beside the user's jar nor add another row for it.
  for (const needing of [lantern('A'), lantern('B')]) {
    expect(await install('own-need', [axles(), needing])).toEqual(installed);
    await sync('own-need');
    expect(jars(folder).on).toEqual(['My build.jar', needing.fileName]);
    const { required_mods = [] } = await recordOf('own-need');
    // Players get axles from the catalogue (scope "client"), while the server keeps the user's
    // build (scope "server"). A missing scope appears as the text "undefined". Sorting makes the
    // result independent of the row order.
    expect(required_mods.map(({ id, modScope }) => `${id} ${modScope}`).sort()).toEqual([
      'AxlesMod client',
      'Lantern1 undefined',
      'My build server',
    ]);
  }
});

test('updates the record before the installation, and restores it after a failure', async () => {
  const folder = await setup.addServer('wish', { serverType: 'fabric', version: '1.20.1' });
  await install('wish', [axles()]);
  await install('wish', [lantern('A')]);
  await toggle('wish', 'lantern-lights-2.0.4.jar', false);
  const rows = async () =>
    (await recordOf('wish')).required_mods?.map(({ id, fileName, enabled = true }) => [
      id,
      fileName,
      enabled,
    ]);
  const before = await rows();

  const route = 'GET /data/:project/versions/:id/:file';
  catalogue.behave({ delayMs: 1500, route });
  const update = install('wish', [lantern('B')]);
  // The expected rows while the download is still held back: axles unchanged in first place, and
  // lantern with the new file name but still disabled.
  const after = [before?.[0], ['Lantern1', 'lantern-lights-2.1.0.jar', false]];
  await expect.poll(rows).toEqual(after);
  // At this moment the record is ahead of the disk: it names version B, while the folder still
  // holds A.
  expect(jars(folder).off).toEqual(['lantern-lights-2.0.4.jar']);
  expect(await update).toEqual(installed);
  await sync('wish');
  expect(await rows()).toEqual(after);
  expect(jars(folder)).toEqual({ on: ['axles-1.0.0.jar'], off: ['lantern-lights-2.1.0.jar'] });

  catalogue.behave({ refuse: 404, route });
  // This time the update back to A fails for good. The record was changed in advance, so it has to
  // return to version B, including the disabled state.
  expect(await install('wish', [lantern('A')])).toMatchObject({ success: false });
  catalogue.behave();
  expect(await rows()).toEqual(after);
});

// A sync lists a jar without a row as the user's own, with the source "custom". An installation
// must therefore save the row before the jar, and a removal must note the jar in removedJars when
// it drops the row. The application can then stop between two steps without losing track of a jar.
test('after the application was killed, no installed jar counts as a file of the user', async () => {
  const folder = await setup.addServer('killed', { serverType: 'fabric', version: '1.20.1' });
  const rows = async () => (await recordOf('killed')).required_mods?.map(({ id, source }) => [id, source]);
  catalogue.behave({ delayMs: 1000, route: 'GET /data/:project/versions/:id/:file' });
  const first = install('killed', [lantern('A')]);
  // The entry must be saved before the jar is installed.
  await expect.poll(rows).toEqual([['Lantern1', 'modrinth']]);
  expect(jars(folder).on).toEqual([]);
  expect(await first).toEqual(installed);
  catalogue.behave();
  await install('killed', [axles()]);

  // Simulates a removal that was interrupted after changing the list.
  const { required_mods = [] } = await recordOf('killed');
  // Lantern was installed first, so slice(1) drops its row and keeps axles. Its jar is still in
  // the folder, and only removedJars tells that it has to go.
  const left = { required_mods: required_mods.slice(1), removedJars: ['lantern-lights-2.0.4.jar'] };
  await setup.list.updateServerInList('killed', left);
  await (await import('.')).finishRemovals();
  expect(jars(folder).on).toEqual(['axles-1.0.0.jar']);
  expect(await rows()).toEqual([['AxlesMod', 'modrinth']]);
  // The note must disappear once the jar is deleted, or a later installation of the same file
  // could be mistaken for a leftover.
  expect(await recordOf('killed')).not.toHaveProperty('removedJars');
});

test('keeps and lists one of two versions that are installed at the same time', async () => {
  const folder = await setup.addServer('race', { serverType: 'fabric', version: '1.20.1' });
  catalogue.behave({ delayMs: 300, route: 'GET /data/:project/versions/:id/:file' });
  // Either version may win, so the checks below name none. They require exactly one jar, and one
  // row that names this jar.
  await Promise.all([install('race', [lantern('A')]), install('race', [lantern('B')])]);
  catalogue.behave();
  await sync('race');
  const { required_mods = [] } = await recordOf('race');
  expect(jars(folder).on).toHaveLength(1);
  expect(required_mods.map(({ source, fileName }) => [source, fileName])).toEqual([
    ['modrinth', jars(folder).on[0]],
  ]);
});

test('keeps only one version of a plugin, also from different catalogues', async () => {
  const folder = await setup.addServer('paper', { serverType: 'paper', version: '1.20.1' });
  expect(await install('paper', [lantern('A')])).toEqual(installed);
  expect(await install('paper', [lantern('B')])).toEqual(installed);
  expect(jars(folder, 'plugins').on).toEqual(['lantern-lights-2.1.0.jar']);
  // The entry has another source, project id and file name, and no URL, so the file has to be
  // found by its CurseForge ids. Only one plugin may remain, although no id connects it with the
  // installed one.
  const ofCurseForge = {
    source: 'curseforge',
    projectId: '510000',
    versionId: '5100001',
    url: undefined,
  } as const;
  const other = { ...lantern('B'), ...ofCurseForge, fileName: 'lantern.jar' };
  expect(await install('paper', [other])).toEqual(installed);
  expect(jars(folder, 'plugins').on).toEqual(['lantern.jar']);
  expect((await recordOf('paper')).selectedPlugins).toMatchObject([
    { pluginSource: 'curseforge', fileName: 'lantern.jar' },
  ]);
});

test('a plugin from a catalogue replaces the jar of a modpack and its row, but no file of the user', async () => {
  const folder = await setup.addServer('twice', { serverType: 'paper', version: '1.20.1' });
  const place = join(folder, 'plugins');
  mkdirSync(place, { recursive: true });
  // The jar has the same mod id as the plugin from the catalogue but a different file name, so the
  // two can be matched only by their contents.
  const same = await zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lantern-lights', version: '1' }) });
  writeFileSync(join(place, 'lamps.jar'), same);
  await sync('twice');
  expect(await install('twice', [lantern('B')])).toMatchObject({
    failure: { code: 'sameContentThere', values: { name: 'Lantern1', file: 'lamps.jar' } },
  });
  expect(jars(folder, 'plugins').on).toEqual(['lamps.jar']);

  mkdirSync(join(folder, '.vezorivarive'), { recursive: true });
  const sha512 = createHash('sha512').update(same).digest('hex');
  // Declares the same, unchanged jar to be part of a modpack. The path is relative to the server's
  // folder, and the hash is that of the bytes on disk. This alone turns the refusal above into a
  // replacement.
  const ours = [{ path: 'plugins/lamps.jar', source: 'pack', modIds: ['lantern-lights'], sha512 }];
  const record = join(folder, '.vezorivarive', 'installed-content.json');
  writeFileSync(record, JSON.stringify({ version: 1, jars: ours }));
  expect(await sync('twice')).toMatchObject({ ...done, packJars: ['lamps.jar'] });
  expect(await install('twice', [lantern('B')])).toEqual(installed);
  expect(jars(folder, 'plugins').on).toEqual(['lantern-lights-2.1.0.jar']);
  expect((await recordOf('twice')).selectedPlugins?.map(({ fileName }) => fileName)).toEqual([
    'lantern-lights-2.1.0.jar',
  ]);
});

test('refuses a file of the user for an existing plugin, also with different upper and lower case', async () => {
  const folder = await setup.addServer('own-twice', { serverType: 'paper', version: '1.20.1' });
  expect(await install('own-twice', [lantern('B')])).toEqual(installed);
  const path = join(setup.folder, 'Lamps-5.jar');
  // The name in plugin.yml differs from the installed plugin's name only in its capitals. Both
  // would still be the same plugin, so the import is refused.
  writeFileSync(path, await zipOf({ 'plugin.yml': 'name: Lantern-Lights\nversion: 5' }));
  const add = (...more: readonly string[]) =>
    ask('import-server-mod-files', { serverId: 'own-twice', filePaths: [path, ...more] });
  const values = { file: 'Lamps-5.jar', name: 'Lantern-Lights', other: 'lantern-lights-2.1.0.jar' };
  expect(await add()).toMatchObject({ failure: { code: 'sameJarThere', values } });
  expect(jars(folder, 'plugins').on).toEqual(['lantern-lights-2.1.0.jar']);

  // Deletes the jar without telling the application, so the next import has to judge by the folder
  // and not by an older row.
  rmSync(join(folder, 'plugins', 'lantern-lights-2.1.0.jar'));
  const newer = join(setup.folder, 'Lamps-6.jar');
  writeFileSync(newer, await zipOf({ 'plugin.yml': 'name: lantern-lights\nversion: 6' }));
  // The two files conflict with each other and not with an installed plugin. The whole request is
  // refused, and not even the first file is added.
  expect(await add(newer)).toMatchObject({ failure: { code: 'sameJarTwice' } });
  expect(jars(folder, 'plugins').on).toEqual([]);
  expect(await add()).toMatchObject(done);
  expect(await install('own-twice', [lantern('B')])).toMatchObject({ failure: { code: 'sameContentThere' } });
  expect(jars(folder, 'plugins').on).toEqual(['Lamps-5.jar']);
});

test('concurrent changes of two servers do not affect each other', async () => {
  const servers = ['one', 'two', 'three'];
  for (const id of servers) await setup.addServer(id, { serverType: 'fabric', version: '1.20.1' });
  catalogue.behave({ delayMs: 300, route: 'GET /data/:project/versions/:id/:file' });
  // The installations are started but not awaited, so the list of servers changes while they are
  // still downloading.
  const added = servers.map((id) => install(id, [lantern('A')]));
  // If an installation wrote back the whole list as it was at its start, "three" would return and
  // "new" would be lost.
  await setup.list.removeServerByIdMain('three');
  await setup.list.upsertServerInList({ id: 'new', name: 'new' });
  await install('one', [axles()], 'client');
  // The answers are not compared, because the server "three" has disappeared during its
  // installation and either outcome is acceptable.
  await Promise.all(added);
  catalogue.behave();
  const found = (await setup.list.readServerList()).filter(({ id }) =>
    ['one', 'two', 'three', 'new'].includes(id),
  );
  expect(found.map(({ id, required_mods = [] }) => [id, required_mods.map((mod) => mod.id).sort()])).toEqual([
    ['one', ['AxlesMod', 'Lantern1']],
    ['two', ['Lantern1']],
    ['new', []],
  ]);
});

test('asks before a library inside a mod is disabled, even with a new backup', async () => {
  const folder = await setup.addServer('advice', { serverType: 'fabric', version: '1.20.1' });
  // Hides the helper of the same name for this test. Each jar built here declares one dependency.
  // "java" is provided by the platform, so no other jar is needed for it.
  const mod = (id: string, need: string) => ({
    'fabric.mod.json': JSON.stringify({ id, depends: { [need]: '*' } }),
  });
  const library = await zipOf(mod('api-commands', 'java'));
  mkdirSync(join(folder, 'mods'), { recursive: true });
  // The library "api-commands" lies inside api.jar, and profiler.jar depends on the library and
  // not on "api". Its dependents can be found only by looking into nested jars.
  writeFileSync(
    join(folder, 'mods/api.jar'),
    await zipOf({ ...mod('api', 'java'), 'META-INF/jars/commands-1.jar': library }),
  );
  writeFileSync(join(folder, 'mods/profiler.jar'), await zipOf(mod('profiler', 'api-commands')));
  mkdirSync(join(folder, 'backups'), { recursive: true });
  writeFileSync(join(folder, 'backups/backup.zip'), library);
  const advice = (fileName: string) =>
    ask('check-can-skip-mod-backup', { serverId: 'advice', fileName, action: 'disable' });
  expect(await advice('profiler.jar')).toMatchObject({ canSkip: true });
  // Only the name of the backup changes between the two checks. The new name marks a backup made
  // without the world, which does not count as a recent one here.
  renameSync(join(folder, 'backups/backup.zip'), join(folder, 'backups/backup-1-manual-without-world.zip'));
  expect(await advice('profiler.jar')).toMatchObject({ canSkip: false, reason: 'no-recent-backup' });
  expect(await advice('api.jar')).toMatchObject({
    canSkip: false,
    reason: 'has-dependents',
    dependents: [{ id: 'profiler' }],
  });
});

test("adds the user's own jars, refuses other files, and moves no file outside the folders", async () => {
  const folder = await setup.addServer('own', { serverType: 'fabric', version: '1.20.1' });
  const place = join(setup.folder, 'downloads');
  mkdirSync(place);
  const placed = (name: string, content: string | Buffer) => {
    writeFileSync(join(place, name), content);
    return join(place, name);
  };
  // The extension is in capitals on purpose: the added file must end in ".jar", as the answer
  // below shows.
  const jar = placed('My Mod.JAR', await zipOf({ 'fabric.mod.json': '{"id":"mine"}' }));
  const zip = placed('pack.zip', 'x');
  const add = (filePaths: readonly string[]) =>
    ask('import-server-mod-files', { serverId: 'own', filePaths });
  for (const none of [[], undefined]) {
    expect(await add(none as unknown as readonly string[])).toMatchObject({ error: 'No files provided' });
  }
  // One wrong file refuses the whole request, so the valid jar beside it is not added either. The
  // check for an empty folder below covers this and the unreadable jars.
  expect(await add([jar, zip])).toMatchObject({ failure: { code: 'notAJar', values: { file: 'pack.zip' } } });
  for (const file of ['text.jar', 'empty.jar']) {
    const refused = { failure: { code: 'jarNotReadable', values: { file } } };
    expect(await add([jar, placed(file, file === 'text.jar' ? 'x' : '')])).toMatchObject(refused);
  }
  expect(jars(folder).on).toEqual([]);
  expect(await add([jar])).toMatchObject({ ...done, mods: [{ fileName: 'My Mod.jar' }] });
  // The same mod id as "My Mod.jar", so this is a newer build. It replaces the old jar and takes
  // over its name, including the capitals.
  const newer = placed('my mod.jar', await zipOf({ 'fabric.mod.json': '{"id":"mine","version":"2"}' }));
  expect(await add([newer])).toMatchObject({ ...done, mods: [{ fileName: 'My Mod.jar' }] });
  // Other mods with the same file name.
  writeFileSync(newer, await zipOf({ 'fabric.mod.json': '{"id":"another"}' }));
  mkdirSync(join(place, 'elsewhere'));
  const third = placed('elsewhere/my mod.jar', await zipOf({ 'fabric.mod.json': '{"id":"third"}' }));
  expect(await add([newer, third])).toMatchObject(done);
  // Neither mod may overwrite "My Mod.jar" or the other. Names that differ only in their capitals
  // count as equal, so the numbers start at 2.
  const numbered = ['my mod (2).jar', 'my mod (3).jar'];
  expect(jars(folder).on).toEqual(['My Mod.jar', ...numbered]);
  for (const name of numbered) rmSync(join(folder, 'mods', name));
  await sync('own');
  expect((await recordOf('own')).required_mods).toEqual([
    {
      type: 'mod',
      source: 'custom',
      id: 'My Mod',
      name: 'My Mod',
      fileName: 'My Mod.jar',
      modScope: 'server',
      enabled: true,
      loader: 'fabric',
      mcVersion: '1.20.1',
    } satisfies RequiredModRow,
  ]);
  // None of these contains the name of a jar, so nothing may be moved. Without this check, ".." or
  // "mods/" could address a whole folder.
  for (const name of ['', '..', 'mods/']) {
    expect(await toggle('own', name, false)).toMatchObject({ failure: { code: 'notAJar' } });
  }
  // Only the last part of the path counts, so this switches "My Mod.jar" in the server's own
  // folder.
  expect(await toggle('own', '../../elsewhere/My Mod.jar', false)).toEqual(done);
  expect(jars(folder)).toEqual({ on: [], off: ['My Mod.jar'] });
  rmSync(join(folder, 'mods-disabled', 'My Mod.jar'));
  // The user's jar can't be downloaded again, so the switch fails and the row goes as well. The
  // next test shows the opposite case, a mod from a catalogue.
  expect(await toggle('own', 'My Mod.jar', true)).toMatchObject({ failure: { code: 'jarNotThere' } });
  expect((await recordOf('own')).required_mods).toEqual([]);
});

test('switches a mod whose jar is missing on for the next start, which fetches it', async () => {
  const { projectId: id, versionId, fileName, name } = lantern('A');
  const required_mods = [
    { type: 'mod', source: 'modrinth', id, versionId, fileName, name, enabled: false },
  ] as const;
  const folder = await setup.addServer('lost', { serverType: 'fabric', version: '1.20.1', required_mods });
  expect(await toggle('lost', fileName, true)).toEqual(done);
  expect(await setup.runtime.startExistingServer('lost')).toEqual(done);
  // Uses toContain because the start may add the Fabric API as well.
  expect(jars(folder).on).toContain(fileName);
});

test('changes nothing while the drive of a server is away, and then completes what was pending', async () => {
  const own = { type: 'mod', source: 'custom', id: 'own', name: 'own', fileName: 'own.jar' } as const;
  const axle = { type: 'mod', source: 'modrinth', id: 'AxlesMod', name: 'Axles', fileName: 'a.jar' } as const;
  // Two changes are still unfinished: a.jar lies among the enabled mods although its row is
  // disabled, and two jars await deletion. One of them, "stuck.jar", is a folder, so its deletion
  // will fail.
  const waiting = {
    required_mods: [own, { ...axle, enabled: false }],
    pendingSwitches: [{ source: 'modrinth', id: 'AxlesMod', enabled: false }],
    removedJars: ['gone.jar', 'stuck.jar'],
  };
  const fields = { serverType: 'fabric', version: '1.20.1', lastStartedAt: 1, ...waiting } as const;
  const folder = await setup.addServer('away', fields);
  mkdirSync(join(folder, 'mods', 'stuck.jar'), { recursive: true }); // a folder cannot be deleted as a file
  for (const name of ['own.jar', 'a.jar', 'gone.jar']) writeFileSync(join(folder, 'mods', name), '');
  renameSync(folder, `${folder} on its drive`);
  // An empty folder remains, as when a drive is not mounted at its usual place. If this counted as
  // the real content, the row of own.jar would be dropped because its jar is missing.
  mkdirSync(folder);
  expect(await sync('away')).toMatchObject({ failure: { code: 'serverFilesAway' } });
  expect(await recordOf('away')).toMatchObject(waiting);

  rmSync(folder, { recursive: true });
  renameSync(`${folder} on its drive`, folder);
  expect(await sync('away')).toMatchObject({ success: true, mods: waiting.required_mods });
  // The pending switch has moved a.jar, and gone.jar is deleted. "stuck.jar" is still there, so it
  // stays noted for another attempt but is not listed as a mod of the user.
  expect(jars(folder)).toEqual({ on: ['own.jar', 'stuck.jar'], off: ['a.jar'] });
  const { pendingSwitches, removedJars } = await recordOf('away');
  expect([pendingSwitches, removedJars]).toEqual([undefined, ['stuck.jar']]);
});

test("follows another member's switches once, and otherwise leaves the jars where the user has put them", async () => {
  const { followSwitches, withSwitchesOf } = await import('.');
  const id = 'members';
  const folder = await setup.addServer(id, { serverType: 'fabric', version: '1.20.1' });
  const [old, on, off] = ['lantern-lights-2.0.4.jar', join(folder, 'mods'), join(folder, 'mods-disabled')];
  expect(await install(id, [lantern('A')])).toEqual(installed);
  const start = () => setup.runtime.startExistingServer(id);
  const stop = () => setup.runtime.stopExistingServer(id, {});
  /** Takes over the list of another member, who has updated, switched or removed the mod. */
  const take = async (lanterns: readonly Partial<RequiredModRow>[]) => {
    const { required_mods = [] } = await recordOf(id);
    const others = required_mods.filter((row) => row.id !== 'Lantern1');
    // The rows name version B although the disk holds A, as after an update by the other member.
    // row() is declared further down, which works because this runs after the whole module has
    // been evaluated.
    const changed = lanterns.map((fields) => ({ ...row('B'), type: 'mod', ...fields }) as RequiredModRow);
    // withSwitchesOf gets the current record as well as the new list, so it can tell what the
    // other member has changed. followSwitches then applies this to the jars, so it has to run
    // afterwards.
    await setup.list.updateServerInList(id, (now) =>
      withSwitchesOf(now, { required_mods: [...others, ...changed] }),
    );
    await followSwitches(id);
  };
  const listed = async () => {
    await sync(id);
    const { required_mods = [] } = await recordOf(id);
    // The start adds the Fabric API, which is left out here to keep the expected rows short.
    return required_mods.flatMap((row) =>
      row.id === 'P7dR8mSH' ? [] : [[row.source, row.id, row.enabled !== false]],
    );
  };

  await take([{ enabled: false }]);
  expect(jars(folder)).toEqual({ on: [], off: [old] });
  // The source is still "modrinth": the older jar belongs to the row of version B and does not
  // become a file of the user.
  expect(await listed()).toEqual([['modrinth', 'Lantern1', false]]);

  // The user moves the jar back by hand. The switch has already been carried out once, so the
  // start must not repeat it, and the sync adapts the row to the folder.
  renameSync(join(off, old), join(on, old));
  expect(await start()).toEqual(done);
  expect(jars(folder).on).toContain(old);
  await stop();
  expect(await listed()).toEqual([['modrinth', 'Lantern1', true]]);

  // The jar cannot be moved, as on Windows while the game has it open.
  mkdirSync(join(off, old));
  await expect(take([{ enabled: false }])).rejects.toMatchObject({ failure: { code: 'jarNotSwitched' } });
  expect(await listed()).toEqual([['modrinth', 'Lantern1', false]]);
  // The switch is still pending, so the start tries again and is refused. Otherwise the server
  // would run with a mod that its list shows as disabled.
  expect(await start()).toMatchObject({ success: false, failure: { code: 'jarNotSwitched' } });
  rmSync(join(off, old), { recursive: true });
  expect(await start()).toEqual(done);
  expect(jars(folder).off).toEqual([old]);

  await take([]);
  // The server is still running here. The row is gone at once, while the jar stays until the next
  // start deletes it.
  expect([await listed(), jars(folder).off]).toEqual([[], [old]]);
  await stop();
  expect(await start()).toEqual(done);
  expect([await listed(), jars(folder).off]).toEqual([[], []]);
  await stop();
});

test("renames the user's own jars whose names loaders ignore", async () => {
  const required_mods = [
    { type: 'mod', source: 'modrinth', id: 'lamps', name: 'Lamps', fileName: 'Lamps.jar' },
  ];
  const folder = await setup.addServer('capitals', { serverType: 'fabric', required_mods });
  mkdirSync(join(folder, 'mods'));
  for (const name of ['LAMPS.JAR', 'OWN.JAR']) writeFileSync(join(folder, 'mods', name), '');
  await sync('capitals');
  // "LAMPS.JAR" takes the spelling of its row, "Lamps.jar". "OWN.JAR" has no row, so only its
  // extension changes.
  expect(jars(folder).on).toEqual(['Lamps.jar', 'OWN.jar']);
  expect((await recordOf('capitals')).required_mods?.map(({ fileName }) => fileName)).toEqual(
    jars(folder).on,
  );
});

test('adds the file names of a modpack and its file for players', async () => {
  const pack = {
    type: 'modpack',
    source: 'curseforge',
    id: '520000',
    name: 'Underground',
    fileName: 'Underground',
  };
  // The row knows only the id of the server file, which also fills the version number.
  const required_mods = [{ ...pack, fileID: '5200001', versionNumber: '5200001' }];
  await setup.addServer('pack', { serverType: 'forge', version: '1.20.1', required_mods });
  await sync('pack');
  const files = async () =>
    (await recordOf('pack')).required_mods?.map(({ modScope, fileID, versionNumber }) => [
      modScope,
      fileID,
      versionNumber,
    ]);
  // The names may arrive after the sync has answered, so the test waits for them. The single row
  // becomes two: one for the server and one for players, each with its own file id and the name of
  // that file.
  await expect.poll(files, { timeout: 20_000 }).toEqual([
    ['server', '5200001', 'Underground Server Pack 2.0'],
    ['client', '5200000', 'Underground 2.0'],
  ]);
});

/** The entry format of a server's lists. */
const row = (version: 'A' | 'B') => {
  const { source, projectId, versionId, name, slug, fileName, url } = lantern(version);
  return {
    id: projectId,
    projectId,
    source,
    pluginSource: source,
    versionId,
    name,
    slug,
    fileName,
    fileUrl: url,
  };
};

test('adds and removes plugins by their list entries', async () => {
  const folder = await setup.addServer('rows', { serverType: 'paper', version: '1.20.1' });
  await setup.addServer('other', { serverType: 'fabric', version: '1.20.1' });
  const add = (plugin: object, serverId = 'rows') => ask('add-server-plugin', { serverId, plugin });
  for (const version of ['A', 'B'] as const) expect(await add(row(version))).toEqual(done);
  expect(jars(folder, 'plugins').on).toEqual(['lantern-lights-2.1.0.jar']);
  // Has neither a URL nor a file id, so there is no way left to find the file.
  const closed = { ...row('A'), pluginSource: 'curseforge', versionId: '', fileUrl: undefined };
  // The array starts all five requests before the first answer is awaited. Their order does not
  // matter, because each is refused and must leave the list unchanged. A URL of spaces counts as
  // missing, and the path with ".." uses the id "X" so that it is not taken for an update of
  // lantern.
  for (const [answer, error] of [
    [add(closed), 'Plugin Lantern1 has no download URL and no CurseForge file id'],
    [add({ ...row('A'), fileUrl: ' ' }), 'Plugin Lantern1 has no download URL'],
    [
      add({ ...row('A'), id: 'X', projectId: 'X', fileName: '../../x.jar' }),
      '"../../x.jar" is not a file name',
    ],
    [add(row('A'), 'none'), 'Server none not found'],
    [add(row('A'), 'other'), 'other runs no plugins'],
  ] as const) {
    expect(await answer).toMatchObject({ success: false, error });
  }
  expect((await recordOf('rows')).selectedPlugins?.map(({ versionId }) => versionId)).toEqual(['LanternB']);
  expect(await ask('remove-server-plugin', { serverId: 'rows', projectId: 'Lantern1' })).toEqual(done);
  expect([jars(folder, 'plugins').on, (await recordOf('rows')).selectedPlugins]).toEqual([[], []]);
});

test('finds and installs a Bukkit plugin from CurseForge on a Paper server', async () => {
  const folder = await setup.addServer('bells', { serverType: 'paper', version: '1.20.1' });
  const { getCfModFilesMerged, searchCurseForge } = await import('../catalogues');
  const { data } = await searchCurseForge({
    query: 'bells',
    projectType: 'bukkit_plugin',
    mcVersion: '1.20.1',
    applyApiMcLoaderFilter: true,
  });
  const fit = { gameVersion: '1.20.1', isExact: true };
  // Also makes sure that exactly one project was found. The optional access to project below
  // therefore only satisfies the types.
  expect(data.map((row) => [row.name, cfProjectFits(row, fit)])).toEqual([['Home Bells', true]]);
  const [project] = data;
  const [file] = await getCfModFilesMerged(Number(project?.id), fit);
  // Builds the request from the ids and the URL that the catalogue has returned, so that search,
  // file list and installation have to fit together.
  const bells = mod({
    source: 'curseforge',
    projectId: String(project?.id),
    versionId: String(file?.id),
    fileName: file?.fileName ?? '',
    url: file?.downloadUrl ?? undefined,
  });
  expect(await install('bells', [bells])).toEqual(installed);
  expect(jars(folder, 'plugins').on).toEqual(['home-bells-1.3.jar']);
  expect((await recordOf('bells')).selectedPlugins).toMatchObject([
    { pluginSource: 'curseforge', projectId: '550000', versionId: '5500001' },
  ]);
});

test('installs mods by their entries, saves a whole list, and removes mods by file', async () => {
  const folder = await setup.addServer('list', { serverType: 'fabric', version: '1.20.1' });
  const mods = [{ ...row('A'), modVersion: '2.0.4' }];
  const serverId = 'list';
  // These entries have id and fileUrl instead of the fields of ContentToAdd, and the request names
  // no side. Both must work.
  expect(await ask('install-server-mod', { serverId, mods })).toEqual(installed);
  // The result is also sent to players.
  const listed = { versionId: 'LanternA', modVersion: '2.0.4' };
  expect((await recordOf('list')).required_mods).toMatchObject([listed]);
  expect(await ask('set-required-client-mods', { serverId, mods })).toEqual(done);
  expect(await ask('get-required-client-mods', { serverId })).toEqual({ ...done, mods });
  // A request without a list is refused and not taken as an empty one, which would delete all
  // rows.
  expect(await ask('set-required-client-mods', { serverId })).toMatchObject({ success: false });
  expect(await ask('get-required-client-mods', { serverId: 'none' })).toEqual({ ...done, mods: [] });

  const failed = { success: false, correlationId: expect.stringMatching(/^mod_/) };
  expect(await ask('install-server-mod', { serverId, mods: [] })).toMatchObject(failed);
  // If this entry were listed, the server could not start.
  const elsewhere = [{ ...row('B'), id: 'X', projectId: 'X', fileName: '../../x.jar' }];
  expect(await ask('install-server-mod', { serverId, mods: elsewhere })).toMatchObject(failed);
  expect((await recordOf('list')).required_mods).toHaveLength(1);
  const remove = (mod: object) => ask('remove-server-mod-file', { serverId, mod });
  const [{ fileName = '' } = {}] = mods;
  // An entry without an id or a file name matches nothing, so it must not delete anything either.
  expect(await remove({ type: 'mod' })).toEqual({ ...done, deletedFiles: [], warnings: [] });
  expect(await remove({ fileName })).toEqual({ ...done, deletedFiles: [fileName], warnings: [] });
  expect([jars(folder).on, (await recordOf('list')).required_mods]).toEqual([[], []]);

  // An unlisted jar and those of the modpack.
  for (const name of ['own.jar', 'packed.jar']) writeFileSync(join(folder, 'mods', name), '');
  // The folder in front of the name is ignored, and the jar is deleted although no row lists it.
  expect(await remove({ fileName: 'mods/own.jar' })).toMatchObject({ deletedFiles: ['own.jar'] });
  // The row of a modpack does not name its jars. They come from the index inside local.mrpack, so
  // the answer contains paths such as "mods/packed.jar" instead of plain file names.
  const index = JSON.stringify({ files: [{ path: 'mods/packed.jar' }] });
  writeFileSync(join(folder, 'local.mrpack'), await zipOf({ 'modrinth.index.json': index }));
  const pack = await remove({ fileName: 'Pack', type: 'modpack' });
  expect(pack).toMatchObject({ ...done, deletedFiles: ['mods/packed.jar'] });
  expect(jars(folder).on).toEqual([]);
});
