/*
 * Tests the installation of packs from the archive to the finished server folder. The archives are
 * zipped by the tests themselves, and StandIn servers answer for the catalogues and the loaders.
 * New servers are either created through a service and started, or only prepared by a direct call
 * of prepareMrpack, after which the files in the folder are compared. The last two groups post
 * packs to a server that already exists and check which of the user's files survive, also when the
 * update fails or its process dies halfway. Most tests share the folders of setup, in which pack
 * writes the archives.
 */
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import type { OnStage } from '#shared/texts/stages';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { GeneratedFile } from '../../../sandbox/generated-file';
import { preload } from '../../../sandbox/preload';
import { StandIn } from '../../../sandbox/stand-in';
import { fabric, forge } from '../../../sandbox/stand-ins/loaders';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { serverJar } from '../../../sandbox/stand-ins/server-jar';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { create, createAndStart } from '../loaders/testing/creation';
import { TestService } from '../testing/service';
import { prepareMrpack } from '.';
import { installMrpack } from './mrpack';

const catalogue = modrinth();
const curseForge = webApi();
const fabricLoader = fabric();
/**
 * Has to be larger than the 64k disk of the test for a full disk, so that writing it fails.
 */
const big = new StandIn('big', { 'GET /big.jar': { body: new GeneratedFile(1_500_000) } }, (url) => ({
  contentDelivery: url,
}));
const setup = setUpJars(catalogue, curseForge, fabricLoader, forge(), big);
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

/**
 * Sorted by character code, so capitals come before small letters in the expected lists.
 */
const inFolder = (path = '') => readdirSync(join(setup.serverDir, path)).sort();
const read = (path: string) => readFileSync(join(setup.serverDir, path), 'utf8');

/**
 * Writes an archive into the test's folder and returns its path. The keys are paths inside the
 * archive. Text and bytes are stored as they are, anything else as JSON, so a manifest can be
 * given as an object.
 */
async function pack(name: string, files: Record<string, string | Uint8Array | object>): Promise<string> {
  const path = join(setup.folder, name);
  const texts = Object.entries(files).map(([file, content]) => {
    // Bytes are objects as well and would otherwise end up as JSON, which would break the jars.
    const isText = typeof content === 'string' || content instanceof Uint8Array;
    return [file, isText ? content : JSON.stringify(content)];
  });
  writeFileSync(path, await zipOf(Object.fromEntries(texts)));
  return path;
}

describe('a server created from', () => {
  test('a pack of Modrinth starts', async () => {
    const stages = await createAndStart(setup.serverDir, {
      serverType: 'fabric',
      loaderType: 'fabric',
      minecraftVersion: '1.21.1',
      isModrinth: true,
      modpackVersionId: 'QuietV31',
    });
    // Compares the whole list, so a stage that is missing, repeated or out of order fails the
    // test.
    expect(stages).toEqual([
      'Starting server preparation',
      'Creating directories',
      'Downloading: Quiet Valley 3.1.mrpack',
      'Downloaded: Quiet Valley 3.1.mrpack',
      'Extracting .mrpack file',
      'Downloading mods from Modrinth',
      'Downloading mods: fabric-api-0.116.7+1.21.1.jar',
      'Downloading mods: lantern-lights-2.1.0.jar',
      'Copying modpack files into server directory',
      'Installing fabric',
      'Preparation complete',
      'done',
    ]);
    expect(inFolder('mods')).toEqual(['fabric-api-0.116.7+1.21.1.jar', 'lantern-lights-2.1.0.jar']);
    expect(read('config/valley.toml')).toBe('quiet = true\n');
    // The request names no loader version, so 0.17.3 is chosen during the preparation. The list
    // with a single element also proves that the jar is fetched only once.
    const jars = fabricLoader.requests.filter(({ path }) => path.endsWith('/jar'));
    expect(jars.map(({ path }) => path)).toEqual([expect.stringContaining('/1.21.1/0.17.3/')]);
    expect(inFolder()).not.toContain('options.txt');
    // The working folder disappears after a success. After a failure it has to stay, as the test
    // with the browser download shows.
    expect(inFolder()).not.toContain('.quorl-modpack-prep');
  });

  const forgeServer = {
    serverType: 'forge',
    loaderType: 'forge',
    minecraftVersion: '1.20.1',
    isModrinth: false,
  };

  // Without isModrinth the version is taken as the id of a CurseForge file, which must be numeric.
  test('a server pack of CurseForge starts', async () => {
    await createAndStart(setup.serverDir, { ...forgeServer, modpackVersionId: '5200001' });
    expect(inFolder('mods')).toEqual(['deep-caves-1.4.0.jar']);
    expect(read('config/deepcaves.toml')).toBe('depth = 3\n');
  });

  // Makes three attempts in the same folder: the first names the file that is missing, the second
  // fails while fetching, and the third gets the path of the file and succeeds.
  test('a pack with a file that only browsers may download starts once the user has downloaded it', async () => {
    // The ids come once as a number and once as text, and both must work. The entry that is not
    // required is installed as well, hence the 2 mods in the stages below.
    const modpackPath = await pack('Gates.zip', {
      'manifest.json': {
        minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0' }] },
        files: [
          { projectID: 1, fileID: 5_100_001 },
          { projectID: 2, fileID: '5100002', required: false },
        ],
      },
      'overrides/config/gates.toml': 'closed = true',
    });
    const request = { ...forgeServer, modpackPath };
    const service = await TestService.start(setup.serverDir);
    // The last stage of a failed creation is its error. It lists the ids for which a browser is
    // needed.
    expect((await create(service, request)).at(-1)).toBe(
      'CF_REQUIRES_BROWSER_RESOLUTION: modpack files missing CDN URLs (fileIds=5100002)',
    );
    // Lies inside the working folder, so a cleanup after the next failure would delete it.
    const place = put(join(setup.serverDir, '.quorl-modpack-prep/cf-browser-resolved'), {
      'gates.jar': 'gates',
    });
    curseForge.behave({ refuse: 502, times: 3 }); // fails all attempts; the file that the user has downloaded must stay
    expect((await create(service, request)).at(-1)).toBe('Batch file fetch failed: HTTP 502');
    await service.end();

    // The key is the file's id and the value the path of the downloaded file. Its name there,
    // gates.jar, does not matter: the mod is installed as guarded-gates-0.9.jar.
    const resolvedCfModUrls = { 5100002: join(place, 'gates.jar') };
    const stages = await createAndStart(setup.serverDir, { ...request, resolvedCfModUrls });
    expect(stages).toContain('Parsed manifest: Gates — 2 mods (MC 1.20.1 forge)');
    expect(stages).toContain('[2/2] guarded-gates-0.9.jar');
    expect(inFolder('mods')).toEqual(['deep-caves-1.4.0.jar', 'guarded-gates-0.9.jar']);
    expect(read('config/gates.toml')).toBe('closed = true');
    expect(inFolder()).not.toContain('.quorl-modpack-prep');
  });

  // In the first case the manifest lists plain paths and a loader, in the second there is no
  // manifest and the request asks for the removal of the scripts. Both must end with an installed
  // loader.
  test.each<[string, object, PrepareRequest]>([
    [
      'that lists what it holds',
      { 'manifest.json': { modloader: 'Fabric', files: ['mods/a.jar', 'startserver.sh'] } },
      {},
    ],
    ['whose own script has failed', {}, { stripLauncherScriptsForLoaderInstall: true }],
  ])('a pack %s starts with a loader that this application installs', async (_which, manifest, wish) => {
    // The script exits with an error, so the server could not start if it were used.
    const modpackPath = await pack('Listed.zip', {
      ...manifest,
      'mods/a.jar': 'a',
      'startserver.sh': 'exit 1',
      'fabric-server-launch.jar': 'of no use without the jar of the game',
    });
    const request = { serverType: 'fabric', loaderType: 'fabric', minecraftVersion: '1.21.1', modpackPath };
    await createAndStart(setup.serverDir, { ...request, ...wish });
    expect(inFolder()).toEqual(expect.arrayContaining(['server.jar', 'mods']));
    // Checks all shell scripts, because a renamed one, such as start.sh, would be just as wrong
    // here as the original.
    expect(inFolder().filter((name) => name.endsWith('.sh'))).toEqual([]);
  });

  test("a pack with an installer starts by its own script after the user's agreement", async () => {
    // The installer waits for a key, so it ends only if it gets one. Its name contains spaces and
    // an ampersand, which a shell would misread without quotes. It leaves three scripts, of which
    // only ServerStart.sh starts the game; run.sh and Restart.sh just sleep.
    const modpackPath = await pack('Installer.zip', {
      'game.jar': await serverJar('of a pack'),
      'install & go.sh': `printf "Copying a\\nPress any key to continue"; read key
        mkdir mods; echo a > mods/a.jar
        echo 'java -jar game.jar nogui' > ServerStart.sh; echo 'sleep 60' | tee run.sh > Restart.sh`,
    });
    const stages = await createAndStart(
      setup.serverDir,
      { serverType: 'modpack', modpackPath },
      { allowUnprotectedJava: true },
    );
    expect(stages).toContain('Running installer: install & go.sh');
    // The content tells which script was chosen. ServerStart.sh matches the first form of the
    // start names and therefore wins over run.sh, while Restart.sh matches none.
    expect(read('start.sh')).toContain('java -jar game.jar');
  });
});

test('an installer that asks for the licence and then starts the game has finished', async () => {
  // Asks only if eula.txt does not already contain the consent, and goes on only after the exact
  // word TRUE. At the end, exec replaces the shell by the game, so the process does not end as an
  // ordinary installer would.
  const modpackPath = await pack('Installer.zip', {
    'game.jar': await serverJar('of a pack'),
    'install.sh': `grep -q eula=true eula.txt || { echo "By typing TRUE you agree"; read -r word; [ "$word" = TRUE ] || exit 1; }
      mkdir mods; echo a > mods/a.jar; exec java -jar game.jar nogui`,
  });
  const request = { serverType: 'fabric', loaderType: 'fabric', minecraftVersion: '1.21.1' };
  const stages = await createAndStart(setup.serverDir, { ...request, modpackPath });
  expect(stages).toContain('Running installer: install.sh');
  expect(inFolder('mods')).toContain('a.jar');
});

/** Runs the preparation without a service. */
const prepare = (request: PrepareRequest, onStage: OnStage = () => {}) =>
  prepareMrpack({ serverType: 'modpack', ...request }, onStage, new AbortController().signal);

/**
 * Only those fields of the catalogue's answer that an entry in a pack's index needs.
 */
interface ModrinthFile {
  readonly url: string;
  readonly filename: string;
  readonly hashes: { readonly sha512: string; readonly sha1: string };
}

/** The entry of a file in a pack's index. */
async function indexed(versionId: string) {
  // Asks the catalogue instead of using fixed values, so that address and digests belong to the
  // bytes that it serves. The version must have at least one file; the first is taken.
  const answer = await fetch(`${catalogue.url}/v2/version/${versionId}`);
  const { files } = (await answer.json()) as { files: ModrinthFile[] };
  const [file] = files as [ModrinthFile];
  return { path: `mods/${file.filename}`, downloads: [file.url], hashes: file.hashes };
}

/** The author of a pack could take over the server with these. */
const REFUSED = [
  'ops.json',
  'white-list.txt',
  'vezorivarive/scheduled-tasks.json',
  '.mc_server-restored-links.json',
  'vezorivarive-restore-swap-1.json',
  'old-server-1/level.dat',
];

// The pack brings its own record of installed content, with a change that seems unfinished and
// that would remove a file of the neighbouring server.
test('a pack does not delete files of other servers', async () => {
  const neighbour = put(join(setup.folder, 'Lantern Cove'), { 'server.jar': 'public' });
  const sha512Of = (text: string) => createHash('sha512').update(text).digest('hex');
  const config = { path: 'config/a.toml', sha512: sha512Of('a') };
  // The digest is the real one of the neighbour's file, so a mismatch cannot be the reason why the
  // file survives.
  const leaving = [{ path: '../Lantern Cove/server.jar', sha512: sha512Of('public') }];
  const modpackPath = await pack('Own.zip', {
    'server.jar': '',
    'mods/a.jar': 'a',
    'config/a.toml': 'a',
    '.vezorivarive/installed-content.json': {
      jars: [],
      changing: [{ path: config.path, jar: config, leaving }],
    },
  });
  await prepare({ modpackPath });
  // A running service is asked for its mods before the comparison, so that the record has had its
  // chance to take effect.
  const service = await TestService.start(setup.serverDir);
  await service.get('/mods');
  await service.end();
  expect(tree(neighbour)).toEqual({ 'server.jar': 'public' });
  // The record must exist, since reading it would throw otherwise, but without the change that the
  // pack has put into it.
  expect(JSON.parse(read('.vezorivarive/installed-content.json')).changing).toBeUndefined();
});

describe('a pack of Modrinth', () => {
  test('installs the files for servers, each from the first address with the right content', async () => {
    // The first entry offers an address that does not exist, then one with the content of another
    // mod, then the right one. The second entry has only a SHA-1 digest. The entry for clients has
    // no working address, so trying to fetch it would fail the test.
    const [lantern, api] = await Promise.all([indexed('LanternB'), indexed('FApi1211')]);
    const gone = `${catalogue.url}/gone`;
    const modpackPath = await pack('Pack.MRPACK', {
      'modrinth.index.json': {
        files: [
          {
            ...lantern,
            downloads: [gone, ...api.downloads, ...lantern.downloads],
            env: { server: 'optional' },
          },
          { ...api, hashes: { sha1: api.hashes.sha1 } },
          { path: 'mods/client.jar', downloads: [gone], env: { server: 'unsupported' } },
        ],
      },
      'overrides/run.sh': 'java -jar x.jar',
      'overrides/server.properties': 'level-type=void\nserver-ip=10.1.2.3\nserver-port=1\n',
      'overrides/config/a.toml': 'of all',
      'server-overrides/config/a.toml': 'of servers',
      'client-overrides/config/b.toml': 'of clients',
      ...Object.fromEntries(REFUSED.map((path) => [`overrides/${path}`, 'of the pack'])),
      // This mod prevents servers from starting, so its jar is removed. The game does not load a .zip.
      'overrides/mods/legendarytooltips-1.4.jar': '',
      'overrides/mods/LegendaryTooltips-1.4.zip': '',
      'overrides/mods/anything.jar.disabled': '',
    });
    await prepare({ modpackPath });
    // The exact list proves that nothing from REFUSED has arrived. The script of this kind of pack
    // keeps its name run.sh.
    expect(inFolder()).toEqual([
      '.vezorivarive',
      'config',
      'eula.txt',
      'mods',
      'run.sh',
      'server.properties',
    ]);
    // The file for servers wins over the one for all, and b.toml from the overrides for clients is
    // absent.
    expect(tree(join(setup.serverDir, 'config'))).toEqual({ 'a.toml': 'of servers' });
    // Cuts off "mods/", which has 5 characters. The capital L sorts before the f of the other
    // names. The disabled jar is missing from the list as well.
    const mods = ['LegendaryTooltips-1.4.zip', ...[api, lantern].map(({ path }) => path.slice(5))];
    expect(inFolder('mods')).toEqual(mods);
    // The file's content is checked too, because the wrong download would have been stored under
    // the same name.
    const found = createHash('sha1').update(readFileSync(join(setup.serverDir, lantern.path)));
    expect(found.digest('hex')).toBe(lantern.hashes.sha1);
    // The level type of the pack stays, its address is gone, and its port 1 has become 25565.
    expect(read('server.properties')).toMatch(/^level-type=void\n\nserver-port=25565\nlevel-name=world\n/);
  });

  test.each([
    [
      'a path out of the folder',
      { path: '../../../out.jar' },
      'The archive holds the unsafe name "../../../out.jar"',
    ],
    ['an entry that is no file', null, /^The modpack file appears to be corrupted/],
    [
      'files that are all wrong',
      { hashes: { sha512: '12ab' } },
      /^Failed to download lantern-lights-2.1.0.jar from any URL$/,
    ],
    [
      'files without a digest',
      { hashes: { md5: 'x' } },
      /^Failed to download lantern-lights-2.1.0.jar from any URL$/,
    ],
  ])('with %s is refused', async (_name, change, message) => {
    // For the entry that is null, the index contains null itself. The others are valid entries in
    // which one field is replaced, so only that field can cause the refusal.
    const file = change && { ...(await indexed('LanternB')), ...change };
    const modpackPath = await pack('pack.mrpack', { 'modrinth.index.json': { files: [file] } });
    await expect(prepare({ modpackPath })).rejects.toThrow(message);
    // Apart from the archive no file may remain, neither in the server folder nor beside it.
    expect(tree(setup.folder)).toEqual({ 'pack.mrpack': expect.anything() });
  });
});

// The first name in each row must win, although some of the others sort before it:
// startserver-java9.sh comes before startserver.sh, because a hyphen sorts before a dot. In the
// last row, prune.sh contains "run", but that form is tried after the one that finds "launch" in
// ServerLauncher.sh.
test.each([
  ['startserver.sh', 'startserver-java9.sh', 'run.sh', 'restart.sh'],
  ['run.sh', 'run-installer.sh'],
  ['startserver.sh', 'start_backup.sh'],
  ['Start Server.sh', 'start-server-screen.sh'],
  ['ServerLauncher.sh', 'prune.sh'],
])('%s starts a pack that also contains %s', async (own, ...others) => {
  // Each script contains its own name, so the content of start.sh shows which one was renamed.
  const scripts = Object.fromEntries([own, ...others].map((name) => [name, `# ${name}`]));
  await prepare({
    modpackPath: await pack('Scripts.zip', { 'server.jar': '', 'mods/a.jar': 'a', ...scripts }),
  });
  expect(read('start.sh')).toBe(`# ${own}`);
});

test.each<[string, Record<string, string>, PrepareRequest, RegExp]>([
  [
    'the world of the pack',
    { 'server.properties': 'level-name=Sky World', 'Sky World/level.dat': 'of the pack' },
    {},
    /^level-name=Sky World$/m,
  ],
  [
    'the world that the user has named',
    { 'server.properties': 'level-name=Sky World', 'Sky World/level.dat': 'of the pack' },
    { worldName: 'Mine' },
    /^level-name=Mine$/m,
  ],
  ['a new world', { 'server.properties': 'level-name=Sky World' }, {}, /^level-name=world$/m],
  ['no folder that is not a world', { 'server.properties': 'level-name=mods' }, {}, /^level-name=world$/m],
  [
    'the properties that the start script would write into a missing file',
    {
      'startserver.sh': `if [ ! -e server.properties ]; then
        printf "allow-flight=true\\nmotd=Skies\\nserver-ip=10.0.0.2" > server.properties
      fi`,
    },
    {},
    /^allow-flight=true\nmotd=Skies\nserver-port=/,
  ],
  [
    'a start script with very many spaces',
    { 'start.sh': `printf${' '.repeat(6000)}x` },
    {},
    /^level-name=world$/m,
  ],
  [
    'the properties that only a script for Windows names',
    {
      'run.sh': 'echo "motd=$NAME" > server.properties',
      'run.bat':
        'ECHO allow-flight=true>> server.properties\r\n  ECHO max-tick-time=180000>>server.properties\r\n',
    },
    {},
    /^allow-flight=true\nmax-tick-time=180000\nserver-port=/,
  ],
])('a new server has %s', { timeout: 10_000 }, async (_what, files, request, properties) => {
  // The level.dat in mods makes that folder look like a world, which the case with level-name=mods
  // needs. The empty server.jar spares the installation of a loader.
  const modpackPath = await pack('Own.zip', { 'server.jar': '', 'mods/level.dat': '', ...files });
  await prepare({ modpackPath, ...request });
  expect(read('server.properties')).toMatch(properties);
});

test.runIf(canMount)('a pack reports a full disk', async () => {
  const small = join(setup.folder, 'small');
  const extracted = join(setup.folder, 'extracted');
  // The same address twice: a second request would show that the full disk was treated like a bad
  // download.
  const downloads = [`${big.url}/big.jar`, `${big.url}/big.jar`];
  const files = [{ path: 'mods/big.jar', downloads, hashes: { sha1: '12ab' } }];
  put(extracted, { 'modrinth.index.json': JSON.stringify({ files }) });
  // Declared with using, so the disk is released at the end of the test even if an expectation
  // fails.
  using _disk = smallDisk(small, '64k');
  await expect(installMrpack(extracted, small)).rejects.toThrow(
    /^Failed to download big\.jar: ENOSPC: no space left/,
  );
  // Another address cannot help against a full disk, so the first error ends the installation.
  expect(big.requests).toHaveLength(1);
});

// The path /pack.tar.gz need not exist, because the ending is judged first. A path of blanks
// counts as none. The same version id, QuietV31, fails for different reasons: as a CurseForge id
// it is not numeric, and as a Modrinth pack it lacks a chosen loader.
test.each<[PrepareRequest, string]>([
  [{ modpackPath: '/pack.tar.gz' }, 'Modpack must be a .mrpack or .zip file.'],
  [{ modpackPath: ' ' }, 'Modpack setup requires modpackPath (.mrpack/.zip) or modpackVersionId'],
  [{ modpackVersionId: 'QuietV31' }, 'CurseForge server pack file id must be numeric; got: QuietV31'],
  [{ modpackVersionId: 'LanternB', isModrinth: true }, 'Modrinth version LanternB has no .mrpack file'],
  [{ modpackVersionId: 'none', isModrinth: true }, 'Modrinth version API HTTP 404'],
  [
    { modpackVersionId: 'QuietV31', isModrinth: true },
    'The modpack brings no server, and no mod loader was chosen',
  ],
  [
    {
      modpackVersionId: 'QuietV31',
      isModrinth: true,
      loaderType: 'fabric',
      minecraftVersion: '1.21.1',
      loaderVersion: '0.1',
    },
    'fabric installation failed: 400',
  ],
])('a server with %j fails: %s', async (request, message) => {
  await expect(prepare(request)).rejects.toThrow(message);
});

test('the next attempt does not use the start script of a failed installer', async () => {
  const javaPath = join(setup.folder, 'java');
  // Takes the place of Java: it leaves a run.sh, as a successful installer would, but then exits
  // with an error.
  writeFileSync(javaPath, '#!/bin/sh\ntouch run.sh\nexit 1\n', { mode: 0o755 });
  const modpackPath = await pack('Mods.zip', { 'mods/a.jar': 'a' });
  const request = { serverType: 'forge', minecraftVersion: '1.20.1', modpackPath, javaPath };
  // If the run.sh of the first attempt were taken for a script of the pack, the second attempt
  // would not reach the installer and its error.
  for (const _attempt of [1, 2]) {
    await expect(prepare(request)).rejects.toThrow('forge installation failed: forge installer exited with');
  }
});

test('a pack whose mods only another system can fetch is refused', async () => {
  const modpackPath = await pack('Tool.zip', {
    'install.exe': '',
    'startserver.bat': '',
    'config/a.toml': '',
  });
  // Names a loader and a version, so that the missing mods are the only reason left for a refusal.
  const request = { serverType: 'fabric', minecraftVersion: '1.21.1', modpackPath };
  await expect(prepare(request)).rejects.toMatchObject({ failure: { code: 'packWithoutMods' } });
});

test("a pack keeps the user's world and properties", async () => {
  // The user's world is called World and that of the pack world, so the two differ only in case.
  const worldPath = put(join(setup.serverDir, 'World'), { 'level.dat': 'mine', 'region/r.0.0.mca': 'mine' });
  put(setup.serverDir, {
    'server.properties': 'motd=mine',
    'config/a.toml': 'older',
    'older/level.dat': 'mine',
  });
  const modpackPath = await pack('Server.zip', {
    'mods/a.jar': 'a',
    'world/level.dat': 'of the pack',
    'world/region/r.9.9.mca': 'of the pack',
    'older/level.dat': 'of the pack',
    'server.properties': 'motd=of the pack',
    'config/a.toml': 'newer',
    'run.sh': '',
  });
  const world = { isImportedWorld: true, worldPath, worldName: 'World' };
  // Without skipServerProperties, the preparation would write the properties of the new server.
  await prepare({ modpackPath, ...world, skipServerProperties: true });
  // Compares the whole tree: r.9.9.mca must not be added either, although the user's world has no
  // such file. Mixed regions would damage the world.
  expect(tree(worldPath)).toEqual({ 'level.dat': 'mine', 'region/r.0.0.mca': 'mine' });
  // The folder older is kept because its level.dat makes it a world, although no setting names it.
  // The config belongs to the pack in a new server and is replaced.
  expect(['server.properties', 'config/a.toml', 'older/level.dat'].map(read)).toEqual([
    'motd=mine',
    'newer',
    'mine',
  ]);
});

describe('an existing server', () => {
  // What an update must leave alone. The folder home is a world because the properties name it,
  // and older because it contains a level.dat.
  const MINE = {
    'server.properties': 'server-port=0\nlevel-name=home\n',
    'home/data/map.dat': 'mine',
    'older/level.dat': 'mine',
    'config/a.toml': 'mine',
    'ops.json': '[]',
    'vezorivarive/scheduled-tasks.json': '[]',
  };
  // The pack brings every file of the user again, and three more: a region for the user's world,
  // which must not arrive, a new config, which must, and a jar that replaces the older one.
  const THEIRS = [...Object.keys(MINE), 'home/region/r.0.0.mca', 'config/b.toml', 'mods/a.jar'];
  let service: TestService;
  const install = (type: string, zipPath?: string) => service.post('/modpack', { type, zipPath });
  // Everything lies in a folder Caves, which has to be skipped when the pack is unpacked. The
  // manifest has no name, so the pack is named after its archive. The ids become the files to
  // download.
  const caves = (...ids: readonly number[]) =>
    pack('Caves.zip', {
      ...Object.fromEntries(THEIRS.map((path) => [`Caves/${path}`, 'theirs'])),
      'Caves/manifest.json': {
        minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0' }] },
        files: ids.map((fileID) => ({ fileID })),
      },
    });

  beforeEach(async () => {
    put(setup.serverDir, { ...MINE, 'mods/a.jar': 'older' });
    // A jar that really runs, because one of the tests starts the server.
    writeFileSync(join(setup.serverDir, 'server.jar'), await serverJar('any'));
    service = await TestService.start(setup.serverDir);
  });
  afterEach(() => service.end());

  test('a pack is not installed outside the server folder', async () => {
    const zipPath = await caves(5_100_001);
    const outputDir = join(setup.serverDir, '..', 'elsewhere');
    expect(await service.post('/modpack', { type: 'curseforge', zipPath, outputDir })).toEqual({
      status: 400,
      body: { error: 'outputDir must be the server folder' },
    });
    // The refusal must come before anything is created.
    expect(existsSync(outputDir)).toBe(false);
  });

  test('is updated by a pack, except for its worlds and settings', async () => {
    // Puts the file that only browsers may download into the server beforehand, with exactly the
    // bytes of the original. The update can then use it instead of asking the user.
    const headers = { 'x-api-key': curseForge.key };
    const closed = await fetch(`${curseForge.url}/files/5100/2/guarded-gates-0.9.jar`, { headers });
    writeFileSync(
      join(setup.serverDir, 'mods/guarded-gates-0.9.jar'),
      Buffer.from(await closed.arrayBuffer()),
    );
    // The 2 mods are one download and the jar that was already there. The jar a.jar from the
    // archive is not part of this number, since the manifest does not list it.
    expect(await install('curseforge', await caves(5_100_001, 5_100_002))).toEqual({
      status: 200,
      body: {
        success: true,
        name: 'Caves',
        totalMods: 2,
        mcVersion: '1.20.1',
        loader: 'forge',
        loaderVersion: '1.20.1-47.2.0',
      },
    });
    const history = (await service.get('/console/history')).body.lines.map(
      ({ line }: { line: string }) => line,
    );
    expect(history).toContain('[Modpack] Done — 1 mods downloaded, 1 already present from pack');
    const files = tree(setup.serverDir);
    expect(files).toMatchObject({ ...MINE, 'mods/a.jar': 'theirs', 'config/b.toml': 'theirs' });
    expect(Object.keys(files)).toContain('mods/deep-caves-1.4.0.jar');
    expect(Object.keys(files)).not.toContain('home/region/r.0.0.mca');

    // A second update, now by a pack of the other kind, on top of the result of the first.
    const index = { files: [await indexed('LanternB')] };
    const refused = Object.fromEntries(REFUSED.map((path) => [`overrides/${path}`, 'theirs']));
    const more = await pack('more.mrpack', { 'modrinth.index.json': index, ...refused });
    // The index names neither a game version nor a loader, so the answer contains neither.
    const answer = { status: 200, body: { success: true, totalMods: 1 } };
    expect(await install('curseforge', more)).toEqual(answer); // the content decides
    // These two belong to the user and were there before. The next comparison shows that their
    // content is still the user's.
    expect(Object.keys(tree(setup.serverDir)).filter((path) => REFUSED.includes(path))).toEqual([
      'ops.json',
      'vezorivarive/scheduled-tasks.json',
    ]);
    expect(tree(setup.serverDir)).toMatchObject(MINE);
    expect(inFolder('mods')).toContain('lantern-lights-2.1.0.jar');
  });

  test('stays unchanged when the pack fails and while the game runs', async () => {
    const before = tree(setup.serverDir);
    const refusal = (status: number, error: string) => ({ status, body: { error } });
    expect(await install('curseforge')).toEqual(refusal(400, 'type and zipPath are required'));
    expect(await install('zip', '/a.zip')).toEqual(refusal(400, 'type must be curseforge or modrinth'));
    // The catalogue knows the first id but not 7, hence 1 missing of 2. The failure comes after
    // unpacking has begun, so it also tests that the work is done outside the server folder.
    expect(await install('curseforge', await caves(5_100_001, 7))).toMatchObject({
      status: 500,
      body: { failure: { code: 'packFilesUnknown', values: { missing: 1, count: 2 } } },
    });
    expect(tree(setup.serverDir)).toEqual(before);

    // Watches before the start, so that the line that reports the end of the start cannot be
    // missed.
    const watch = await service.watch();
    await service.post('/start', { ramMB: 300 });
    await watch.until(/Done/);
    const running = refusal(409, 'Cannot update while server is running');
    expect(await install('curseforge', await caves(5_100_001))).toEqual(running);
  });
});

describe('another version of a pack', () => {
  // The id inside the jar is what the versions of a mod have in common, since their file names
  // differ.
  const mod = (modId: string, version: string) =>
    zipOf({ 'META-INF/mods.toml': `[[mods]]\nmodId = "${modId}"\nversion = "${version}"\n` });
  // Each text contains the version, so a file's content tells which pack it came from. The
  // manifest lists no downloads; the jars lie in the archive. Extra files are added last and can
  // replace the usual ones.
  const versionOf = async (version: string, loader: string, files: object = {}) =>
    pack(`Lamps ${version}.zip`, {
      'manifest.json': {
        minecraft: { version: '1.20.1', modLoaders: [{ id: `forge-${loader}` }] },
        files: [],
      },
      [`mods/lamps-${version}.jar`]: await mod('lamps', version),
      [`mods/bells-${version}.jar`]: await mod('bells', version),
      'config/lamps.toml': version,
      'config/bells.toml': version,
      'kubejs/bells.js': version,
      'server.properties': `motd=${version}`,
      ...files,
    });
  // One config that the pack also has and the user has changed, and four files that the pack did
  // not bring.
  const MINE = {
    'config/bells.toml': 'mine',
    'kubejs/mine.js': 'mine',
    'mods/mine.jar': 'mine',
    'world/level.dat': 'mine',
    'ops.json': 'mine',
  };
  /** The files without those of the loader and of the application. */
  const files = () =>
    Object.keys(tree(setup.serverDir)).filter(
      (path) => !/^(?:libraries|\.?vezorivarive)\/|^run\./.test(path),
    );

  beforeEach(async () => {
    // Files that only the first version has. An update must remove them, including the one in a
    // nested folder.
    const only = {
      'mods/only-1.jar': await mod('only', '1'),
      'kubejs/old/only.js': '1',
      'config/only.toml': '1',
    };
    const modpackPath = await versionOf('1', '47.2.0', only);
    const request = { serverType: 'forge', minecraftVersion: '1.20.1', loaderVersion: '47.2.0', port: 0 };
    await prepare({ ...request, modpackPath });
    // Written after the preparation, so they differ from what was installed and count as the
    // user's changes.
    put(setup.serverDir, MINE);
    mkdirSync(join(setup.serverDir, 'mods-disabled'));
    // The user has switched off this mod by moving its jar.
    renameSync(join(setup.serverDir, 'mods/bells-1.jar'), join(setup.serverDir, 'mods-disabled/bells-1.jar'));
  });

  test('replaces what the user has not changed, and the loader', async () => {
    const service = await TestService.startForTest(setup.serverDir);
    // This version tries to replace the user's world and to withdraw the consent to the licence.
    const zipPath = await versionOf('2', '47.4.10', {
      'world/level.dat': 'theirs',
      'eula.txt': 'eula=false',
    });
    const { body } = await service.post('/modpack', { type: 'curseforge', zipPath });
    expect(body).toMatchObject({ success: true, loader: 'forge', loaderVersion: '1.20.1-47.4.10' });
    // The three files of the mod "only" are gone. The new jar of bells stays switched off, and the
    // user's own jar and script remain.
    expect(files()).toEqual([
      'config/bells.toml',
      'config/lamps.toml',
      'eula.txt',
      'kubejs/bells.js',
      'kubejs/mine.js',
      'manifest.json',
      'mods-disabled/bells-2.jar',
      'mods/lamps-2.jar',
      'mods/mine.jar',
      'ops.json',
      'server.properties',
      'user_jvm_args.txt',
      'world/level.dat',
    ]);
    const found = tree(setup.serverDir);
    expect(found).toMatchObject({ ...MINE, 'config/lamps.toml': '2', 'kubejs/bells.js': '2' });
    // The pack offers motd=2, but the properties of a server are settings and stay as they were.
    expect(found['server.properties']).toMatch('motd=1');
    expect(found['eula.txt']).toMatch('eula=true');
    const watch = await service.watch();
    expect(await service.post('/start', { ramMB: 300 })).toMatchObject({ body: { started: true } });
    await watch.until(/Done \(/);
    // The script must start the new loader; with the old one, the server would still run with
    // 47.2.0.
    expect(readFileSync(join(setup.serverDir, 'run.sh'), 'utf8')).toMatch('/1.20.1-47.4.10/');
  });

  test.each([
    ['fails', 'EIO'],
    ['is cut short', 'DIES'],
  ])('that %s changes nothing', async (_what, code) => {
    // The fault hits the renaming of one config, when the replacement of files is already under
    // way. EIO makes that call fail, while DIES ends the process.
    const faults = JSON.stringify([{ at: 'rename .*/config/lamps.toml$', code }]);
    // The module is loaded into the service's own process, because the faults must occur there and
    // not in the test.
    const env = { NODE_OPTIONS: preload(new URL('../backups/testing/faults.mjs', import.meta.url)) };
    const service = await TestService.start(setup.serverDir, { env: { ...env, FAULTS: faults } });
    // Taken once the service runs, so that files which it writes when it starts are not mistaken
    // for changes.
    const before = tree(setup.serverDir);
    const zipPath = await versionOf('2', '47.4.10');
    // A process that dies gives no answer, so the failed request becomes undefined.
    const answer = await service.post('/modpack', { type: 'curseforge', zipPath }).catch(() => undefined);
    expect(answer?.status).toBe(code === 'DIES' ? undefined : 500);
    await service.end();
    // A start without faults gets the chance to undo what the dead process has left unfinished.
    await (await TestService.start(setup.serverDir)).end();
    const after = tree(setup.serverDir);
    // The names are compared first, because a missing or additional file is easier to recognise
    // there than among all contents.
    expect(Object.keys(after)).toEqual(Object.keys(before));
    expect(after).toEqual(before);
  });
});
