import {
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { formatStage } from '#shared/texts/stages';
import { bedrock } from '../../../sandbox/stand-ins/bedrock';
import { zipOf } from '../../../sandbox/zip';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { prepareBedrock, updateBedrockServer } from '.';
import { fetchBedrockDownloadLink } from './links';

const vendor = bedrock();
const setup = setUpJars(vendor);

beforeEach(() => {
  // `vendor` is shared by the tests of this module, so a version or answer set by one of them
  // would otherwise reach the next.
  Object.assign(vendor.current, { version: '1.26.50.3', answer: undefined });
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

const read = (path: string) => readFileSync(join(setup.serverDir, path), 'utf8');
const prepare = async (request: Parameters<typeof prepareBedrock>[0] = {}) => {
  const stages: string[] = [];
  await prepareBedrock(request, (stage) => stages.push(formatStage(stage)), new AbortController().signal);
  // Drops progress texts that end in `%` or `MB)`, since their number depends on how the download
  // arrives in pieces. The named stages remain in order.
  return stages.filter((text) => !/(%|MB\))$/.test(text));
};

test('a created server starts, and its update waits until it has stopped', async () => {
  const service = await TestService.startForTest(setup.serverDir);
  const request = { serverType: 'bedrock', worldName: 'My world', port: 0, worldSeed: '42' };
  const { jobId } = (await service.post('/create', request)).body;
  const events = await fetch(`${service.url}/create/${jobId}/stream`, { headers: service.headers });
  // The text is complete only when the stream ends, so this also waits for the creation to finish
  // before the server is started.
  expect(await events.text()).toMatch(/"stage":"Bedrock server ready"[\s\S]*"done":true/);

  const watch = await service.watch();
  expect((await service.post('/start')).body).toMatchObject({ started: true });
  await watch.until(/Level Name: My world/);
  await watch.until(/Server started/);
  const update = { serverType: 'bedrock' };
  // The refusal comes although the vendor still offers the installed version: a running server is
  // turned down before the question whether an update is needed matters.
  expect(await service.post('/update', update)).toEqual({
    status: 409,
    body: { error: 'Cannot update while server is running' },
  });
  await service.post('/stop');
  expect((await service.post('/update', update)).body).toEqual({ updated: false, serverType: 'bedrock' });
  vendor.current.version = '1.26.60.2';
  expect((await service.post('/update', update)).body).toEqual({ updated: true, serverType: 'bedrock' });
  expect(read('release-notes.txt')).toBe('Version 1.26.60.2\n');
  expect(existsSync(join(setup.serverDir, 'worlds/My world/db'))).toBe(true);
});

describe('a new server', () => {
  test('gets the requested properties and keeps the others', async () => {
    // The existing file has a comment, spaces around `=`, a value to replace and two to keep, so
    // that each way of merging shows up in the result.
    put(setup.serverDir, { 'server.properties': '# mine\nserver-port = 1\nlevel-seed=old\ncustom=yes' });
    expect(await prepare({ worldName: 'Über/die\nBerge' })).toEqual([
      'Creating directories',
      'Handling world',
      'Fetching latest Bedrock version info',
      'Extracting Bedrock server',
      'Configuring server properties',
      'Bedrock server ready',
    ]);
    // Existing lines keep their place and new keys follow them. The seed stays `old` because none
    // was requested. The world name loses its slash and line break in `level-name`, which is also
    // a folder name, while `server-name` keeps the slash and escapes the break. The range
    // 19132-19151 holds 20 ports, one for each of the `max-players=20`.
    expect(read('server.properties').split('\n')).toEqual([
      '# mine',
      'server-port=19132',
      'level-seed=old',
      'custom=yes',
      'server-portv6=19133',
      'server-udp-ports=19132-19151',
      'level-name=ÜberdieBerge',
      'server-name=Über/die\\nBerge',
      'motd=Hosted using vezorivarive.com :)',
      'view-distance=32',
      'tick-distance=4',
      'max-players=20',
      'gamemode=survival',
      'difficulty=normal',
      'allow-cheats=false',
      'online-mode=true',
      'allow-list=false',
      'content-log-file-enabled=true',
      'content-log-console-output-enabled=true',
      'content-log-level=warning',
      'transport=nethernet',
    ]);
    expect(JSON.parse(read('bedrock-version.json'))).toEqual({ version: '1.26.50.3' });
  });

  test('starts with a new world and keeps all other worlds', async () => {
    // `One` exists twice: as a world under `worlds` and as an unrelated folder beside it. Only the
    // first may be cleared for the new world.
    put(setup.serverDir, {
      'worlds/One/level.dat': '1',
      'worlds/Two/level.dat': '2',
      'One/notes.txt': 'mine',
    });
    await prepare({ worldName: 'One', skipServerProperties: true });
    expect(readdirSync(join(setup.serverDir, 'worlds'))).toEqual(['Two']);
    expect(read('One/notes.txt')).toBe('mine');
    expect(existsSync(join(setup.serverDir, 'server.properties'))).toBe(false);
  });
});

describe('an imported world', () => {
  // The two things that make a folder count as a Bedrock world: `level.dat` and a `db` folder with
  // content.
  const world = { 'level.dat': 'level', 'db/CURRENT': 'MANIFEST' };

  test.each(['folder', 'Export.MCWORLD'])('from a %s replaces an older one', async (name) => {
    const worldPath = join(setup.folder, name);
    if (name === 'folder') utimesSync(join(put(worldPath, world), 'level.dat'), 1e9, 1e9);
    else writeFileSync(worldPath, await zipOf(world));
    // A database file that the imported world lacks. If the import merged the folders instead of
    // replacing the old one, this file would still be in the tree.
    put(setup.serverDir, { 'worlds/a/db/000001.ldb': 'old' });
    // The name `../a` has to end up as `a` inside `worlds`, not lead out of it.
    await prepare({ isImportedWorld: true, worldPath, worldName: '../a' });
    expect(tree(join(setup.serverDir, 'worlds'))).toEqual({
      'a/db/CURRENT': 'MANIFEST',
      'a/level.dat': 'level',
    });
    // The 1e9 seconds set above are 1e12 milliseconds, so importing a folder has to preserve the
    // file's time.
    if (name === 'folder') expect(statSync(join(setup.serverDir, 'worlds/a/level.dat')).mtimeMs).toBe(1e12);
  });

  // Source and destination are the same folder here, so clearing the destination before copying
  // would destroy the world.
  test('that is already in the server stays unchanged', async () => {
    const worldPath = join(
      put(setup.serverDir, { 'worlds/a/level.dat': 'l', 'worlds/a/db/1.ldb': 'd' }),
      'worlds/a',
    );
    await prepare({ isImportedWorld: true, worldPath, worldName: 'a' });
    expect(tree(worldPath)).toEqual({ 'db/1.ldb': 'd', 'level.dat': 'l' });
  });

  test('whose database is only a link is refused, and the target stays unchanged', async () => {
    const worldPath = join(put(setup.folder, { 'home/.ssh/id': 'secret', 'a/level.dat': 'l' }), 'a');
    // `level.dat` is real and `db` leads to a folder, so a check that follows links would accept
    // this world and copy the private file into the server.
    symlinkSync(join(setup.folder, 'home/.ssh'), join(worldPath, 'db'));
    const imported = prepare({ isImportedWorld: true, worldPath, worldName: 'a' });
    await expect(imported).rejects.toThrow('Not a valid Bedrock world');
    expect(JSON.stringify(tree(setup.serverDir))).not.toContain('secret');
  });

  test.each([
    ['a folder without a database', 'Java', 'Not a valid Bedrock world (missing level.dat or db/)'],
    ['a damaged archive', 'broken.mcworld', 'Failed to extract .mcworld: '],
    [
      'a part of the world that it would replace',
      'My server/worlds/a/inner',
      'inside the one it would replace',
    ],
  ])('fails as %s, and the older one stays', async (_, name, message) => {
    put(setup.folder, { 'Java/level.dat': '', 'broken.mcworld': 'no archive' });
    // `inner` is a complete world of its own, so its import can fail only because of its place:
    // replacing `a` would remove the source too.
    put(setup.serverDir, {
      'worlds/a/level.dat': 'old',
      'worlds/a/inner/level.dat': '',
      'worlds/a/inner/db/1': '',
    });
    const before = tree(setup.serverDir);
    const worldPath = join(setup.folder, name);
    await expect(prepare({ isImportedWorld: true, worldPath, worldName: 'a' })).rejects.toThrow(message);
    expect(tree(setup.serverDir)).toEqual(before);
    expect(readdirSync(setup.serverDir)).toEqual(['worlds']);
  });
});

describe('an update', () => {
  // What the user owns and an update has to keep. The ports already match five players and the
  // transport is set, so even `server.properties` stays identical. The ZIP's name resembles that
  // of a downloaded release, which a clean-up by prefix alone would delete.
  const own = {
    'worlds/a/level.dat': 'level',
    'server.properties': 'max-players=5\ntransport=nethernet\nserver-udp-ports=19132-19136',
    'permissions.json': '[{"permission":"operator","xuid":"1"}]',
    'allowlist.json': '[{"name":"Mara"}]',
    'config/default/permissions.json': '{"allowed_modules":["@minecraft/server-net"]}',
    'behavior_packs/mine/manifest.json': 'my pack',
    'bedrock-server-backup.zip': 'my archive',
  };
  beforeEach(async () => {
    await prepare({ skipServerProperties: true });
    put(setup.serverDir, own);
    vendor.current.version = '1.26.60.2';
  });

  test("replaces the program and its packs, and keeps the user's files", async () => {
    expect(await updateBedrockServer(setup.serverDir)).toBe(true);
    expect(tree(setup.serverDir)).toMatchObject({
      ...own,
      'bedrock-version.json': JSON.stringify({ version: '1.26.60.2' }, null, 2),
      'behavior_packs/vanilla/manifest.json': expect.stringContaining('1.26.60.2'),
    });
    expect(await updateBedrockServer(setup.serverDir)).toBe(false);

    vendor.current.version = '1.26.50.3'; // the newer release was withdrawn
    expect(await updateBedrockServer(setup.serverDir)).toBe(false);

    rmSync(join(setup.serverDir, 'bedrock_server'));
    expect(await updateBedrockServer(setup.serverDir)).toBe(true);
    expect(readdirSync(setup.serverDir).filter((name) => /^__|^bedrock-server/.test(name))).toEqual([
      'bedrock-server-backup.zip',
    ]);
  });

  test.each([
    ['before games changed their way to connect', '1.26.40.1', 'transport=raknet', 'transport=raknet'],
    [
      'with more room than ports',
      '1.26.60.2',
      'transport=raknet\nserver-port=19140\nmax-players=3\nserver-udp-ports=20000-20001',
      'transport=nethernet\nserver-port=19140\nmax-players=3\nserver-udp-ports=20000-20002',
    ],
    ['of a later year', '1.27.0.5', 'server-udp-ports=1-99', 'server-udp-ports=1-99\ntransport=nethernet'],
    [
      'with ports of the user’s',
      '1.26.60.2',
      'server-udp-ports=20000-20100',
      'server-udp-ports=20000-20100\ntransport=nethernet',
    ],
  ])('to a version %s sets the transport of its games', async (_, version, before, after) => {
    put(setup.serverDir, { 'server.properties': before });
    rmSync(join(setup.serverDir, 'bedrock-version.json')); // any release is then newer
    vendor.current.version = version;
    await updateBedrockServer(setup.serverDir);
    expect(read('server.properties')).toBe(after);
    expect(await updateBedrockServer(setup.serverDir)).toBe(false);
  });

  test.each([
    ['is refused', 'HTTP 503', () => vendor.behave({ refuse: 503, route: ARCHIVE })],
    ['breaks off', 'The connection broke off', () => vendor.behave({ cutAfter: 2000, route: ARCHIVE })],
    [
      'cannot be put in its place',
      'ENOTDIR',
      () => {
        // A file where the packs' folder belongs lets the download succeed and makes the update
        // fail only while the new files are moved in, so it has to take back what it already did.
        rmSync(join(setup.serverDir, 'resource_packs'), { recursive: true });
        put(setup.serverDir, { resource_packs: 'a file' });
      },
    ],
  ])('that %s keeps the old server', async (_, message, disturb) => {
    disturb();
    // Taken after the disturbance, so the file in place of `resource_packs` has to survive as
    // well.
    const before = tree(setup.serverDir);
    await expect(updateBedrockServer(setup.serverDir)).rejects.toThrow(message);
    expect(tree(setup.serverDir)).toEqual(before);
    expect(readdirSync(setup.serverDir).filter((name) => name.startsWith('__'))).toEqual([]);
  });

  test('that was interrupted is undone, even without the vendor', async () => {
    const before = tree(setup.serverDir);
    const work = '__bedrock_temp_update_1.26.60.2_1700000000000';
    // The state after a stop halfway: `old` holds a file that was already replaced, `new` one that
    // was not yet moved, and the download is incomplete. Undoing it restores the release notes
    // from `old` and removes the rest.
    put(setup.serverDir, {
      [`${work}/old/release-notes.txt`]: read('release-notes.txt'),
      [`${work}/new/definitions/x.json`]: 'new',
      'release-notes.txt': 'new',
      'bedrock-server-1.26.60.2.zip': 'half',
    });
    vendor.behave({ refuse: 503 });
    // The update itself still fails at the link request, yet the folder is already restored, so
    // the recovery cannot depend on an answer from the vendor.
    await expect(updateBedrockServer(setup.serverDir)).rejects.toThrow('Bedrock links API 503');
    expect(tree(setup.serverDir)).toEqual(before);
  });
});

/**
 * The failure cases above read this inside callbacks that run after the module has loaded, so it
 * may be declared below them.
 */
const ARCHIVE = 'GET /bedrockdedicatedserver/bin-:system/bedrock-server-:version.zip';

describe('the link', () => {
  test.each([
    ['win32', 'bin-win'],
    ['darwin', 'bin-linux'],
    ['linux', 'bin-linux'],
  ] as const)('for %s leads to %s', async (platform, folder) => {
    const { url, version } = await fetchBedrockDownloadLink(platform);
    expect([url, version]).toEqual([expect.stringContaining(`/${folder}/`), '1.26.50.3']);
  });

  // The last number is how many requests are made. An answer that parses but lacks the link fails
  // at once, while invalid JSON is thrown inside the retried call and asked for again, five times
  // in total.
  test.each([
    ['no links', { json: { result: {} } }, 'Malformed Bedrock server links API response', 1],
    [
      'none for this system',
      { json: { result: { links: [{ downloadType: 'serverBedrockMoon' }] } } },
      'No Bedrock download link for type: serverBedrockLinux',
      1,
    ],
    ['a web page', { body: '<html>' }, 'Bedrock links API returned invalid JSON', 5],
  ])('fails with a clear message for %s', async (_, answer, message, requests) => {
    vendor.current.answer = answer;
    await expect(fetchBedrockDownloadLink('linux')).rejects.toThrow(message);
    expect(vendor.requests).toHaveLength(requests);
  });
});
