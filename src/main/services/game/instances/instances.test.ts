/*
 * Prepares game instances for servers with real files in a temporary home folder, while local
 * services answer in place of Modrinth and CurseForge. A case goes through prepare, which empties
 * the noted stages and requests, runs validateClientMods and returns the requests that were made,
 * so that an empty list proves that everything came from the disk. Before or between runs, a case
 * changes the instance as a player, a server or an interruption would, and then compares the
 * folder. The home folder, the services and the answers of the player are shared by all cases and
 * reset before each, so cases must not run concurrently.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { stubHome } from '#node/testing/machine';
import type { RequiredModRow } from '#shared/types/server-record';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { CURSEFORGE_FILES } from '../../../../../sandbox/stand-ins/curseforge-files';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../../../sandbox/zip';

/**
 * Hoisted above the imports, because the --user-data argument has to be set before an imported
 * module can read it, and because the mock below uses the folder. The process id keeps
 * simultaneous runs in different processes apart.
 */
const home = vi.hoisted(() => {
  const folder = `${process.env.TMPDIR ?? '/tmp'}/vezorivarive-instances-${process.pid}`;
  process.argv.push(`--user-data=${folder}/user-data`);
  return folder;
});
/** The pages on which the player is asked to download a file, and whether the player does so. */
const pages = vi.hoisted(() => ({ opened: [] as string[], isFetched: true }));
// Takes the place of the browser download. It notes each file that the player is asked for, so
// that cases can count the questions.
vi.mock('../../content/curseforge', () => ({
  downloadCfFileViaBrowser: async ({ file }: { file: { fileName: string } }) => {
    pages.opened.push(file.fileName);
    const path = join(home, 'by-hand.jar');
    writeFileSync(path, await zipOf({ 'fetched.txt': 'by hand' }));
    // The jar is written in both cases. Only the result tells the caller whether the player
    // fetched it, and undefined stands for a cancelled download.
    return pages.isFetched ? path : undefined;
  },
}));

import { clientInstanceDir, keepPackOfPlayers, validateClientMods } from '.';
import { cfManifestFileInstanceSubdir } from './curseforge-pack';
import { normalizeJarFileName } from './jar-names';

const catalogue = modrinth();
const curseForge = webApi();
const standIns = [catalogue, curseForge, connectivity()];

// The promise is returned so that Vitest waits for the services before the first case.
beforeAll(() => {
  stubHome(home);
  return startStandIns(...standIns);
});
beforeEach(() => {
  rmSync(home, { recursive: true, force: true });
  mkdirSync(home, { recursive: true });
  // A rule set by one case, such as a delay or a refused connection, must not reach the next. The
  // list of requests is emptied in place because the service keeps adding to the same array.
  for (const standIn of standIns) {
    standIn.behave();
    standIn.requests.length = 0;
  }
  // Changes the shared object instead of replacing it, because the mocked download reads the same
  // one.
  Object.assign(pages, { opened: [], isFetched: true });
});
afterAll(() => rmSync(home, { recursive: true, force: true }));

/**
 * Fills in a plain Modrinth mod, so that a case states only the fields that matter to it. The
 * empty fileName means that the server gave no name.
 */
const row = (fields: Partial<RequiredModRow>): RequiredModRow => ({
  type: 'mod',
  source: 'modrinth',
  id: '',
  name: 'A mod',
  fileName: '',
  ...fields,
});
const LANTERN = row({
  id: 'Lantern1',
  name: 'Lantern Lights',
  fileName: 'lantern-lights-2.1.0.jar',
  modVersion: 'LanternB',
});
const GEARS = row({ id: 'GearsMod', name: 'Gears', fileName: 'gears-1.0.0.jar', modVersion: 'latest' });
/**
 * Has no file name, so the deep-caves-1.4.0.jar in the expected lists has to come from a lookup by
 * its ids.
 */
const CAVES = row({ source: 'curseforge', id: '510000', name: 'Caves', fileID: '5100001' });
const VALLEY = row({
  type: 'modpack',
  name: 'Quiet Valley',
  projectId: 'QuietVal',
  versionId: 'QuietV31',
});
const CAVES_PACK = row({
  type: 'modpack',
  modScope: 'client',
  source: 'curseforge',
  name: 'Caves and Gates',
  fileID: '5210000',
});

const folderOf = (serverId: string) => clientInstanceDir({ serverId });
/**
 * A missing mods folder counts as empty, which is the state after a preparation that was stopped
 * early. The names are sorted by character code, so capitals come first: House-Rules.jar stands
 * before gears-1.0.0.jar.
 */
const modsOf = (serverId: string) => {
  const folder = join(folderOf(serverId), 'mods');
  return existsSync(folder) ? readdirSync(folder).toSorted() : [];
};
const read = (serverId: string, path: string) => readFileSync(join(folderOf(serverId), path), 'utf8');
/**
 * Creates the parent folders too. A path such as mods/late.jar/in-the-way therefore makes a folder
 * with the name of a jar.
 */
function put(serverId: string, path: string, content: string | Uint8Array) {
  mkdirSync(dirname(join(folderOf(serverId), path)), { recursive: true });
  writeFileSync(join(folderOf(serverId), path), content);
}

const stages: string[] = [];
/**
 * Runs one preparation for Fabric 1.21.1 and returns its requests to all services. When the
 * preparation fails there is no result, but the requests can still be read from the services until
 * the next run.
 */
async function prepare(
  serverId: string,
  requiredMods: readonly RequiredModRow[],
  { signal = new AbortController().signal, serverPath }: { signal?: AbortSignal; serverPath?: string } = {},
) {
  stages.length = 0;
  // Happens before the first await, so requests that a case made itself, for example while
  // building a pack, are already gone when the caller starts to watch the list.
  for (const standIn of standIns) standIn.requests.length = 0;
  await validateClientMods(
    {
      instanceDir: folderOf(serverId),
      requiredMods,
      serverName: 'Cove',
      gameVersion: '1.21.1',
      loader: 'fabric',
      serverPath,
    },
    ({ code }) => stages.push(code),
    signal,
  );
  return standIns.flatMap(({ requests }) => requests);
}

it('installs the required mods of each server, and downloads each file only once', async () => {
  // The last row has the scope of the server only, so x.jar must not appear in the instance.
  await prepare('one', [LANTERN, GEARS, CAVES, row({ name: 'Map', modScope: 'server', fileName: 'x.jar' })]);
  expect(modsOf('one')).toEqual(['deep-caves-1.4.0.jar', 'gears-1.0.0.jar', 'lantern-lights-2.1.0.jar']);
  // The doubled ending and the capitals do not lead to a second download. The jar comes from the
  // cache that all instances share and keeps the name it has there.
  expect(await prepare('two', [{ ...LANTERN, fileName: 'Lantern-Lights-2.1.0.jar.jar' }])).toEqual([]);
  expect(modsOf('two')).toEqual(['lantern-lights-2.1.0.jar']);
  expect(await prepare('one', [LANTERN, GEARS, CAVES])).toEqual([]);
  expect(existsSync(join(home, '.minecraft'))).toBe(false);
});

// The jars of the player are there before the first run and so are missing from the install
// record. One is recognised by its mod id, although its name and version differ, the other by its
// file name, although it is not even a zip.
it('removes mods that are no longer required, and keeps those of the player without duplicates', async () => {
  const own = await zipOf({ 'fabric.mod.json': '{"id":"lantern-lights","version":"9"}' });
  put('one', 'mods/lanterns-of-mine.jar', own);
  put('one', 'mods/gears-1.0.0.jar', 'of mine');
  put('one', 'saves/World/level.dat', 'world');
  await prepare('one', [LANTERN, GEARS, CAVES]);
  expect(modsOf('one')).toEqual(['deep-caves-1.4.0.jar', 'gears-1.0.0.jar', 'lanterns-of-mine.jar']);
  // Only deep-caves-1.4.0.jar was noted as installed by the application, so it is the only one
  // deleted when nothing is required.
  await prepare('one', []);
  expect(modsOf('one')).toEqual(['gears-1.0.0.jar', 'lanterns-of-mine.jar']);
  expect(read('one', 'mods/gears-1.0.0.jar')).toBe('of mine');
  expect(read('one', 'saves/World/level.dat')).toBe('world');
});

it('replaces an incomplete or changed jar, even offline', async () => {
  await prepare('one', [LANTERN]);
  const whole = read('one', 'mods/lantern-lights-2.1.0.jar');
  // Four bytes differ from the size in the record, so the jar counts as changed and is copied
  // again from the cache without a request.
  put('one', 'mods/lantern-lights-2.1.0.jar', 'half');
  expect(await prepare('one', [LANTERN])).toEqual([]);
  expect(read('one', 'mods/lantern-lights-2.1.0.jar')).toBe(whole);
});

// All missing jars must be found before anything in the instance changes. The one that cannot be
// found therefore also holds back the new Gears jar and the removal of Lantern Lights.
it('changes nothing when a mod is missing, and tells the player where to put it', async () => {
  await prepare('one', [LANTERN]);
  const mine = row({ source: 'local', name: 'House Rules', fileName: '..\\..\\house-rules.jar' });
  const refusal = { failure: { code: 'clientModMissing', values: { name: 'House Rules' } } };
  await expect(prepare('one', [GEARS, mine])).rejects.toMatchObject(refusal);
  expect(modsOf('one')).toEqual(['lantern-lights-2.1.0.jar']);
  mkdirSync(join(home, 'VezorIvarive/mods'), { recursive: true });
  // The name differs from the required house-rules.jar in its capitals. It is still accepted, and
  // the instance gets the name of the file as the player wrote it.
  writeFileSync(join(home, 'VezorIvarive/mods/House-Rules.jar'), 'rules');
  await prepare('one', [GEARS, mine]);
  expect(modsOf('one')).toEqual(['House-Rules.jar', 'gears-1.0.0.jar']);

  const old = row({ id: 'GearsMod', name: 'Gears', fileName: 'gears-0.9.jar', modVersion: '0.9' });
  await expect(prepare('one', [old])).rejects.toMatchObject({ failure: { code: 'clientModWithoutFile' } });
});

it('downloads damaged files again', async () => {
  await prepare('one', [VALLEY, LANTERN]);
  const cache = join(home, 'VezorIvarive');
  const pack = join(cache, 'modpack-cache/QuietVal-QuietV31.mrpack');
  const jar = join(cache, 'client-mods/modrinth-LanternB/lantern-lights-2.1.0.jar');
  const [wholePack, wholeJar] = [readFileSync(pack), readFileSync(jar)];
  // A zip keeps its list of entries at the end, so this half cannot be opened. The jar below is
  // damaged the other way: it opens, and only reading its beginning shows the damage.
  writeFileSync(pack, wholePack.subarray(0, wholePack.length / 2));
  const holed = Buffer.from(wholeJar);
  holed.fill(0, 30, 60); // same size, with an intact list of entries
  writeFileSync(jar, holed);
  // New instances have no jars of their own yet, so both runs have to use the damaged files of the
  // cache.
  await prepare('two', [VALLEY]);
  await prepare('three', [LANTERN]);
  expect([readFileSync(pack), readFileSync(jar)]).toEqual([wholePack, wholeJar]);
  expect(read('three', 'mods/lantern-lights-2.1.0.jar')).toBe(wholeJar.toString('utf8'));
});

// An undefined file name means that the version must be refused. 1.2 is the beginning of 1.20 and
// still must not match it.
it.each([
  ['1.20', 'almanac-1.20.jar'], // versions 1.200 to 1.209 are newer
  ['Almanac 1.20', 'almanac-1.20.jar'],
  ['1.2', undefined],
])('installs exactly the version %s of a mod without a file name', async (modVersion, fileName) => {
  const work = prepare('one', [row({ id: 'Almanac1', name: 'Almanac', modVersion })]);
  await (fileName ? work : expect(work).rejects.toMatchObject({ failure: { code: 'clientModWithoutFile' } }));
  expect(modsOf('one')).toEqual(fileName ? [fileName] : []);
});

it('names a mod that Modrinth no longer has', async () => {
  const gone = row({ id: 'GoneMod1', name: 'Old Lamps', fileName: 'old-lamps.jar', modVersion: 'GoneVers' });
  const failure = { code: 'clientModGone', values: { name: 'Old Lamps' } };
  await expect(prepare('one', [gone])).rejects.toMatchObject({ failure });
});

it('leaves no incomplete files after a cancelled preparation', async () => {
  // At 50 bytes per second the files are still arriving when the cancellation comes.
  catalogue.behave({ route: 'GET /data/:project/versions/:id/:file', bytesPerSecond: 50 });
  const cancellation = new AbortController();
  const work = prepare('one', [LANTERN, GEARS], { signal: cancellation.signal });
  // The rejection can come before the expectation below is attached. Without this handler Node
  // would report it as unhandled.
  work.catch(() => {});
  await vi.waitFor(() => expect(catalogue.requests.some(({ path }) => path.startsWith('/data/'))).toBe(true));
  cancellation.abort();
  await expect(work).rejects.toMatchObject({ name: 'AbortError' });
  expect(modsOf('one')).toEqual([]);
  // The instances lie in the same folder as the cache, so this covers both, including the install
  // record. Empty folders may stay.
  const left = readdirSync(join(home, 'VezorIvarive'), { recursive: true, withFileTypes: true });
  expect(left.filter((entry) => entry.isFile())).toEqual([]);
});

it("installs a Modrinth pack once, and keeps the player's changes to it", async () => {
  await prepare('one', [VALLEY, GEARS]);
  const mods = ['fabric-api-0.116.7+1.21.1.jar', 'gears-1.0.0.jar', 'lantern-lights-2.1.0.jar'];
  expect(modsOf('one')).toEqual(mods);
  expect(stages).toContain('installingClientPack');
  expect(read('one', 'options.txt')).toBe('fov:0.5\n');

  // The player changes a file that came with the pack. From here on it must survive the repair of
  // a deleted jar and even the removal of the pack.
  put('one', 'options.txt', 'fov:1.0\n');
  expect(await prepare('one', [VALLEY, GEARS])).toEqual([]);
  rmSync(join(folderOf('one'), 'mods/lantern-lights-2.1.0.jar'));
  await prepare('one', [VALLEY, GEARS]);
  expect(modsOf('one')).toEqual(mods);
  expect(read('one', 'options.txt')).toBe('fov:1.0\n');

  // Files of the pack that are unchanged, such as config/valley.toml, go with it. Gears stays
  // because the server requires it separately.
  await prepare('one', [GEARS]); // the server no longer uses a pack
  expect(modsOf('one')).toEqual(['gears-1.0.0.jar']);
  expect(existsSync(join(folderOf('one'), 'config/valley.toml'))).toBe(false);
  expect(read('one', 'options.txt')).toBe('fov:1.0\n');
});

it('replaces the files of an older version of a pack', async () => {
  await prepare('one', [VALLEY]);
  const record = JSON.parse(read('one', 'modrinth.index.json'));
  put('one', 'mods/old-mod.jar', 'old');
  const { size, mtimeMs } = statSync(join(folderOf('one'), 'mods/old-mod.jar'));
  // Makes the installed pack look like an older version that also had old-mod.jar. The entry holds
  // the true size and time of that jar, so it counts as an unchanged file of the pack and not as
  // one of the player.
  record.vezorivarivePack.id = 'QuietV30';
  record.vezorivarivePack.files['mods/old-mod.jar'] = [size, mtimeMs];
  put('one', 'modrinth.index.json', JSON.stringify(record));
  await prepare('one', [VALLEY]);
  expect(modsOf('one')).toEqual(['fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar']);
});

const modJar = (version: string) =>
  zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lamps', version, note: 'x'.repeat(9000) }) });

/** A version of a pack with two mods to download and one of its own. */
async function packVersion(version: string): Promise<Buffer> {
  // Fetches the content once to state its real hash and size in the index of the pack.
  const listed = async (path: string, address: string) => {
    const content = Buffer.from(await (await fetch(address)).arrayBuffer());
    const hashes = { sha1: createHash('sha1').update(content).digest('hex') };
    return { path, downloads: [address], hashes, fileSize: content.length };
  };
  // The addresses have different routes on purpose. A delay on /data/ holds back only late.jar, so
  // a download can be interrupted after the first file. The name of the first file changes with
  // the version, that of the second does not.
  const files = [
    await listed(`mods/early-${version}.jar`, `${catalogue.url}/v2/version/LanternB`),
    await listed('mods/late.jar', `${catalogue.url}/data/GearsMod/versions/GearsModV1/gears-1.0.0.jar`),
  ];
  return zipOf({
    'modrinth.index.json': JSON.stringify({ name: 'Lamps', files }),
    [`overrides/mods/lamps-${version}.jar`]: await modJar(version),
    'overrides/config/lamps.toml': `version = "${version}"`,
    'overrides/config/light.toml': `version = "${version}"`,
  });
}

const LAMPS = row({ type: 'modpack', source: 'custom', name: 'Lamps' });

/**
 * Leaves out files that do not exist, so a comparison also notices a file that is missing or
 * should be gone.
 */
function filesOf(serverId: string): Record<string, string> {
  const paths = ['config/lamps.toml', 'config/light.toml', 'config/mine.toml'];
  const found = paths.filter((path) => existsSync(join(folderOf(serverId), path)));
  return Object.fromEntries(found.map((path) => [path, read(serverId, path)]));
}

/**
 * Each entry stops the installation of version 1.0 at another point and then removes the cause, so
 * that the update meets only what the installation left behind.
 */
const interruptions = {
  async download() {
    catalogue.behave({ route: 'GET /data/:project/versions/:id/:file', delayMs: 20_000 });
    const cancellation = new AbortController();
    const work = prepare('one', [LAMPS], { signal: cancellation.signal });
    work.catch(() => {});
    // Both downloads of the pack have been requested. The two requests that built the pack no
    // longer count, because prepare emptied the list.
    await vi.waitFor(() => expect(catalogue.requests).toHaveLength(2));
    await new Promise((resolve) => setTimeout(resolve, 200)); // the first file arrives
    cancellation.abort();
    await expect(work).rejects.toMatchObject({ name: 'AbortError' });
    catalogue.behave();
  },
  async placing() {
    // A folder with the name of a jar makes placing that jar fail. The check for lamps-1.0.jar
    // proves that other files had been placed by then.
    put('one', 'mods/late.jar/in-the-way', '');
    await expect(prepare('one', [LAMPS])).rejects.toThrow();
    expect(modsOf('one')).toContain('lamps-1.0.jar');
    rmSync(join(folderOf('one'), 'mods/late.jar'), { recursive: true });
  },
};

it.each(Object.entries(interruptions))('updates a pack after an interruption: %s', async (_, interrupt) => {
  put('one', 'a.mrpack', await packVersion('1.0'));
  await interrupt();
  // Wherever version 1.0 was interrupted, this file counts as the player's and stays, while
  // lamps.toml, which nobody edited, moves on to 2.0.
  put('one', 'config/light.toml', 'bright');
  put('one', 'config/mine.toml', 'mine');
  // The file keeps its name, so the new version has to be recognised from the file itself.
  put('one', 'a.mrpack', await packVersion('2.0'));
  await prepare('one', [LAMPS]);
  expect(modsOf('one')).toEqual(['early-2.0.jar', 'lamps-2.0.jar', 'late.jar']);
  expect(filesOf('one')).toEqual({
    'config/lamps.toml': 'version = "2.0"',
    'config/light.toml': 'bright',
    'config/mine.toml': 'mine',
  });
  expect(existsSync(join(folderOf('one'), '.vezorivarive'))).toBe(false);
});

// Version 2.0 is installed first and the folder is then altered until it looks like a poor update
// from 1.0. Leftovers that correspond to the older pack must go, and what neither pack contains,
// lamps-3.0.jar, must stay.
it('repairs a game folder in which earlier versions of the application did not note all files of a pack', async () => {
  put('one', 'a.mrpack', await packVersion('2.0'));
  await prepare('one', [LAMPS]);
  put('one', 'b.mrpack', await packVersion('1.0'));
  put('one', 'mods/lamps-1.0.jar', await modJar('1.0'));
  put('one', 'mods/lamps-3.0.jar', await modJar('3.0')); // added by the player
  put('one', 'mods/lamps-2.0.jar', (await modJar('2.0')).subarray(0, 100));
  put('one', 'config/lamps.toml', 'version = "1.0"');
  put('one', 'config/light.toml', 'bright');
  const record = JSON.parse(read('one', 'modrinth.index.json'));
  const { files } = record.vezorivarivePack;
  const { size, mtimeMs } = statSync(join(folderOf('one'), 'mods/lamps-2.0.jar'));
  // Notes the size and time of the shortened jar as if they were right. A comparison with the
  // record alone would find it unchanged, so the repair must look at the content.
  files['mods/lamps-2.0.jar'] = [size, mtimeMs];
  // The file on the disk now has the text of version 1.0 but no entry in the record. It must still
  // be told apart from light.toml, whose text no pack contains.
  delete files['config/lamps.toml'];
  delete record.vezorivarivePack.version;
  put('one', 'modrinth.index.json', JSON.stringify(record));
  await prepare('one', [LAMPS]);
  expect(modsOf('one')).toEqual(['early-2.0.jar', 'lamps-2.0.jar', 'lamps-3.0.jar', 'late.jar']);
  expect(read('one', 'mods/lamps-2.0.jar')).toBe((await modJar('2.0')).toString('utf8'));
  expect(filesOf('one')).toEqual({ 'config/lamps.toml': 'version = "2.0"', 'config/light.toml': 'bright' });
});

it('installs no files of a pack in place of its own records', async () => {
  const address = `${catalogue.url}/v2/version/LanternB`;
  const content = Buffer.from(await (await fetch(address)).arrayBuffer());
  const hashes = { sha1: createHash('sha1').update(content).digest('hex') };
  const files = ['vezorivarive-companion-mods.json', 'a.json'].map((path) => ({
    path,
    downloads: [address],
    hashes,
  }));
  put('one', 'Own.mrpack', await zipOf({ 'modrinth.index.json': JSON.stringify({ files }) }));
  await prepare('one', [row({ type: 'modpack', source: 'custom', name: 'Own' })]);
  const records = readdirSync(folderOf('one')).filter((name) => name.endsWith('.json'));
  expect(records).toEqual(['a.json', 'modrinth.index.json']);
});

it('asks the player for CurseForge files that require a browser, until they are installed', async () => {
  // A pack is installed without the file that the player did not fetch, whereas a single required
  // mod fails in the same situation.
  pages.isFetched = false;
  await prepare('one', [CAVES_PACK]);
  expect(pages.opened).toEqual(['guarded-gates-0.9.jar']);
  expect(modsOf('one')).toEqual(['deep-caves-1.4.0.jar', 'house-rules.jar']);
  // Edited between the runs, to show that fetching the missing file later does not install the
  // rest of the pack again over it.
  put('one', 'config/deepcaves.toml', 'depth = 9\n');
  pages.isFetched = true;
  await prepare('one', [CAVES_PACK]);
  expect(modsOf('one')).toEqual(['deep-caves-1.4.0.jar', 'guarded-gates-0.9.jar', 'house-rules.jar']);
  expect(read('one', 'config/deepcaves.toml')).toBe('depth = 9\n');
  // With everything installed, the third run needs neither CurseForge nor the player, so the count
  // of opened pages stays at two.
  curseForge.behave({ refuse: 'connection' });
  expect(await prepare('one', [CAVES_PACK])).toEqual([]);
  expect(pages.opened).toHaveLength(2);
});

it.each([
  ["the owner's copy beside the server", 'server'],
  ["another player's copy in the instance", 'instance'],
])('installs a pack that was created from a file: %s', async (_, place) => {
  // Fills the cache with one real pack file of each kind. The runs follow one another because
  // prepare shares its lists.
  for (const [index, pack] of [VALLEY, CAVES_PACK].entries()) await prepare(`of catalogue ${index}`, [pack]);
  const cache = join(home, 'VezorIvarive/modpack-cache');
  const mods = {
    'QuietVal-QuietV31.mrpack': ['fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar'],
    'curseforge-5210000.zip': ['deep-caves-1.4.0.jar', 'guarded-gates-0.9.jar', 'house-rules.jar'],
    'whole-server.zip': ['lamps.jar'],
  };
  // An archive without a manifest, whose content lies in a folder of its own. Its mods are
  // installed, but start.sh is of no use to a player and must not be.
  const whole = { 'Ours/mods/lamps.jar': 'lamps', 'Ours/start.sh': 'java', 'Ours/config/lamps.toml': '' };
  writeFileSync(join(cache, 'whole-server.zip'), await zipOf(whole));
  for (const [file, jars] of Object.entries(mods)) {
    const serverPath = join(home, 'servers', file);
    if (place === 'server') {
      await keepPackOfPlayers(serverPath, join(cache, file), new AbortController().signal);
    } else put(file, `of a friend ${file}`, readFileSync(join(cache, file)));
    // The row has no ids of a catalogue, so the pack can be found only as a file, beside the
    // server or in the instance.
    const pack = row({ type: 'modpack', source: 'local', id: 'local-modpack', name: 'Ours' });
    await prepare(file, [pack], { serverPath });
    expect(modsOf(file)).toEqual(jars);
    expect(await prepare(file, [pack], { serverPath })).toEqual([]);
    expect(existsSync(join(folderOf(file), 'start.sh'))).toBe(false);
  }
});

it("reports a cancelled download, and does not ask for files that the user's own server has", async () => {
  const gates = row({ source: 'curseforge', id: '510002', name: 'Guarded Gates', fileID: '5100002' });
  pages.isFetched = false;
  const failure = { code: 'clientModNotFetched', values: { name: 'Guarded Gates' } };
  await expect(prepare('one', [gates])).rejects.toMatchObject({ failure });
  pages.isFetched = true;
  await prepare('one', [gates]);
  expect(pages.opened).toHaveLength(2);

  const jar = join(home, 'VezorIvarive/client-mods/curseforge-5100002/guarded-gates-0.9.jar');
  const serverPath = join(home, 'servers/gates');
  mkdirSync(join(serverPath, 'mods'), { recursive: true });
  // The content is the same but the name is not, so the jar in the server's folder has to be
  // recognised by what it contains. It is then installed under its usual name.
  const same = await CURSEFORGE_FILES.find(({ id }) => id === 5_100_002)?.content();
  writeFileSync(join(serverPath, 'mods/gates.jar'), same ?? '');
  // Removes the cached copy, which would otherwise satisfy the second instance before the server's
  // folder matters.
  rmSync(jar);
  await prepare('two', [gates], { serverPath });
  expect(modsOf('two')).toEqual(['guarded-gates-0.9.jar']);
  expect(pages.opened).toHaveLength(2);
});

// The row asks for a build for 1.20.1, while prepare starts 1.21.1. The version of the game
// decides, and the ids in the row do not.
it("uses the loader's API for the current game version", async () => {
  const api = row({ id: 'P7dR8mSH', name: 'Fabric API', fileName: 'fabric-api-0.92.6+1.20.1.jar' });
  await prepare('one', [{ ...api, versionId: 'FApi1201', mcVersion: '1.20.1' }]);
  expect(modsOf('one')).toEqual(['fabric-api-0.116.7+1.21.1.jar']);
});

// The ids become part of the name of the cached file, as in QuietVal-QuietV31.mrpack, so an id
// with path separators is refused like a missing one.
it.each([
  [{ ...VALLEY, projectId: '../../x' }, 'clientPackWithoutIds'],
  [{ ...VALLEY, projectId: '', versionId: undefined }, 'clientPackWithoutIds'],
  [{ ...VALLEY, source: 'local', projectId: '', versionId: undefined }, 'clientPackOfFile'],
  [{ ...CAVES_PACK, fileID: 'x' }, 'clientPackWithoutFileId'],
])('refuses the pack %j', async (pack, code) => {
  await expect(prepare('one', [pack])).rejects.toMatchObject({ failure: { code } });
});

// Ids are trimmed, and a blank one counts as missing. The supabaseServerId comes before the
// serverId, and both before the names. A server name counts only together with its owner, so a/b
// alone falls back to world.
it.each([
  [{ serverId: ' a1 ', supabaseServerId: ' ' }, 'a1-client-instance'],
  [{ serverId: 'a1', supabaseServerId: 'c9' }, 'c9-client-instance'],
  [{ serverId: '../..' }, '.._..-client-instance'],
  [{ serverName: 'a/b', serverOwnerUsername: 'c:d', worldName: 'w' }, 'a_b-c_d-client-instance'],
  [{ serverName: 'a/b' }, 'world-client-instance'],
])('the instance folder for %j is %s', (server, name) => {
  expect(clientInstanceDir(server)).toBe(join(home, 'VezorIvarive', name));
});

// Both names have three letters. If each foreign letter simply became the same replacement
// character, the two worlds would share one folder.
it('creates separate instances for names in other scripts', () => {
  const [one, other] = ['Дом', 'Мир'].map((worldName) => clientInstanceDir({ worldName }));
  expect(one).not.toBe(other);
});

// Only the part after the last slash or backslash counts, and repeated endings shrink to one in
// small letters. Undefined means that no name is left.
it.each([
  ['mods/Foo.jar.JAR', 'Foo.jar'],
  ['..\\..\\a.jar', 'a.jar'],
  [' ', undefined],
  ['.jar', undefined],
  ['..', undefined],
])('normalizes the jar name %j to %j', (given, name) => {
  expect(normalizeJarFileName(given)).toBe(name);
});

// The ending .jar counts in any case. The last two rows show the fallback: a name with the plural
// Shaders is not taken for a shader pack and goes to the resource packs, like any unknown file.
it.each([
  ['a.JAR', 'mods'],
  ['My Shader v2.zip', 'shaderpacks'],
  ['shaderpack1.zip', 'shaderpacks'],
  ['BSL_Shaders.zip', 'resourcepacks'],
  ['notes.txt', 'resourcepacks'],
])('installs the file %s of a manifest in the folder %s', (name, folder) => {
  expect(cfManifestFileInstanceSubdir(name)).toBe(folder);
});
