/*
 * Tests the modpack handlers through their channels, and the helpers that read an index, file
 * names and start scripts directly. Each test gets a fresh temporary folder and newly registered
 * handlers, whose file dialog returns whatever the test has put in picked. Leaving picked empty
 * therefore means that the user closed the dialog. put writes a ZIP into the folder, and ask sends
 * a request over a channel and gives its answer. The catalogue tests talk to local servers that
 * take the place of the web services.
 */
import { randomBytes } from 'node:crypto';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, onTestFinished } from 'vitest';
import { readVariables } from '#shared/rules/loader-of-scripts';
import type { PackInCatalogue } from '#shared/types/contract/content/packs';
import { startStandIns } from '../../../../../sandbox/services-file';
import { StandIn } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../../../sandbox/zip';
import { receiveFromPage } from '../../../channels';
import { WatchingWindow } from '../../servers/running/testing/window';
import { folderNameOf, registerModpackHandlers } from '.';
import { readPackIndex } from './modrinth-pack';
import { readRemoteEntry } from './remote-entry';
import { guessFromNames } from './server-pack';
import { segmentsOf } from './wrapper-folders';

let folder: string;
/**
 * The paths that the file dialog returns; they have to be set before the request that opens it.
 */
let picked: readonly string[];
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'packs-'));
  picked = [];
  // The function reads picked only when the dialog opens, so a test can assign it after this
  // registration.
  registerModpackHandlers({ chooseFiles: async () => picked });
});
afterEach(() => rmSync(folder, { recursive: true }));

const ask = (channel: string, ...args: readonly unknown[]) =>
  new WatchingWindow(receiveFromPage).ask(channel, ...args);

/**
 * The content is a ZIP whatever the name says, which lets a test pair real content with a
 * misleading extension.
 */
async function put(name: string, files: Readonly<Record<string, string>>): Promise<string> {
  const path = join(folder, name);
  writeFileSync(path, await zipOf(files));
  return path;
}

/**
 * Meant for toMatchObject, which ignores the error message that the answer carries as well.
 */
const refusal = (code: string) => ({ canceled: false, failure: { code } });

describe('the file of a modpack', () => {
  it('determines the server type', async () => {
    // The index has no files field, which the analysis accepts, although the check for picked
    // files requires it.
    const index = { name: 'Deep Caves', dependencies: { minecraft: '1.21.1', neoforge: '21.1.77' } };
    // The capital extension must be accepted. In the folder name, the space and the opening
    // bracket form one run and the closing bracket another, which gives deep_caves_1_.
    picked = [await put('deep caves (1).MRPACK', { 'modrinth.index.json': JSON.stringify(index) })];
    expect(await ask('process-modpack-selection')).toEqual({
      canceled: false,
      analysis: {
        path: picked[0],
        name: 'deep_caves_1_',
        title: 'Deep Caves',
        minecraftVersion: '1.21.1',
        loader: 'neoforge',
        loaderVersion: '21.1.77',
        duplicateDir: false,
        isModrinth: true,
      },
    });
    const manifest = {
      name: 'Gates',
      minecraft: { version: '1.20.1', modLoaders: [{ id: 'forge-47.2.0' }] },
    };
    // The jar's name points to Fabric and 1.19, and the manifest to Forge and 1.20.1. The manifest
    // has to win, even though it lies in an outer folder.
    const path = await put('Gates.zip', {
      'Gates/manifest.json': JSON.stringify(manifest),
      'Gates/mods/fabric-1.19.jar': '',
    });
    const analysis = { title: 'Gates', minecraftVersion: '1.20.1', loader: 'forge', loaderVersion: '47.2.0' };
    expect(await ask('process-modpack-selection', { path })).toMatchObject({ analysis });
    expect(await ask('validate-server-pack-zip', { path })).toMatchObject({ ok: true, analysis });
  });

  // The second column is the folder in front of the index; undefined stands for a server pack
  // without an index. In that row, the extension .mrpack must not prevent the reading as a server
  // pack.
  it.each([
    ['caves.zip', '', { isModrinth: true, title: 'Deep Caves', loader: 'fabric' }],
    ['caves.zip', 'Caves/', { isModrinth: true, title: 'Deep Caves', loader: 'fabric' }],
    ['gates.mrpack', undefined, { hasModsFolder: true, loader: 'neoforge', loaderVersion: '21.1.5' }],
  ])('%s is read as what it contains', async (name, folder, analysis) => {
    const index = JSON.stringify({ name: 'Deep Caves', dependencies: { 'fabric-loader': '0.17.3' } });
    // No jar name tells the loader here, so it has to come from the variable in the start script.
    const server = { 'mods/a.jar': '', 'startserver.sh': 'NEOFORGE_VERSION=21.1.5\n' };
    const path = await put(name, folder === undefined ? server : { [`${folder}modrinth.index.json`]: index });
    expect(await ask('process-modpack-selection', { path })).toMatchObject({ analysis });
  });

  it('is refused with a reason if it is not usable', async () => {
    // picked is still empty, so this is the answer to a closed dialog.
    expect(await ask('process-modpack-selection')).toEqual({ canceled: true });
    const choose = (path: string) => ask('process-modpack-selection', { path });
    expect(await choose(await put('a.mrpack', { 'x.txt': '' }))).toMatchObject(refusal('packWithoutIndex'));
    expect(await choose(await put('a.zip', { 'config/x': '' }))).toMatchObject(refusal('packWithoutServer'));
    // The pack gets only the script for another system: the shell script on Windows and the batch
    // file elsewhere. The expected reason is the missing mods, not a missing server.
    const script = process.platform === 'win32' ? 'start.sh' : 'start.bat';
    expect(await choose(await put('c.zip', { [script]: '' }))).toMatchObject(refusal('packWithoutMods'));
    // The extension is refused before the content is looked at, so it does not matter that this
    // file is really a ZIP.
    expect(await choose(await put('a.rar', {}))).toMatchObject(refusal('packOfOtherKind'));
    expect(await choose(join(folder, 'gone.zip'))).toMatchObject(refusal('packNotThere'));
    // Five million lists inside each other make about 10 MB of text. Whatever error this causes
    // while reading has to arrive as packDamaged in a normal answer.
    const nested = '['.repeat(5_000_000) + ']'.repeat(5_000_000);
    const index = { 'modrinth.index.json': `{"files":${nested}}` };
    expect(await choose(await put('nested.mrpack', index))).toMatchObject(refusal('packDamaged'));
    // null is not replaced by the default for a missing list, so it reaches the check for a list.
    const filesless = await put('b.mrpack', { 'modrinth.index.json': '{"files":null}' });
    expect(await choose(filesless)).toMatchObject(refusal('packDamaged'));
    const half = join(folder, 'half.zip');
    // A ZIP ends with a record that leads to its list of entries. The first 60 bytes no longer
    // contain it, so the file cannot be opened as a ZIP.
    writeFileSync(half, (await zipOf({ 'mods/a.jar': 'a' })).subarray(0, 60));
    expect(await choose(half)).toMatchObject(refusal('packDamaged'));
    const renamed = join(folder, 'renamed.zip');
    // The name passes the check of the extension, so the first four bytes, 52 61 72 21 in hex,
    // have to reveal the RAR file.
    writeFileSync(renamed, 'Rar!\x1a\x07\x01');
    expect(await choose(renamed)).toMatchObject(refusal('packOfOtherArchive'));
    // The path is trimmed first, so a blank one counts as missing.
    expect(await ask('validate-server-pack-zip', { path: ' ' })).toMatchObject({
      error: 'Missing zip path.',
    });
    // No such file exists. The answer is about the extension because that is checked before
    // anything is opened.
    expect(await ask('validate-server-pack-zip', { path: 'a.mrpack' })).toMatchObject({
      ok: false,
      error: 'File must be a .zip archive.',
    });
  });
});

describe('a picked file', () => {
  // A valid index with all required fields. The refusal tests below spread it and change one field
  // at a time, so the error can only come from that field.
  const index = {
    formatVersion: 1,
    game: 'minecraft',
    versionId: '2',
    name: 'Deep Caves',
    files: [{ path: 'mods/a.jar' }],
    dependencies: { minecraft: '1.21.1' },
  };
  const pick = async (name: string, files: Readonly<Record<string, string>>) => {
    picked = [await put(name, files)];
    return ask('select-modpack-file');
  };

  // The ZIP files have no index and pass for different reasons: a config folder in capitals, a
  // script in an outer folder, and a mods folder in an outer folder. toEqual also proves that they
  // state no Minecraft version.
  it.each<[name: string, files: Readonly<Record<string, string>>, answer: object]>([
    [
      'a.MRPACK',
      { 'modrinth.index.json': JSON.stringify(index) },
      { name: 'Deep Caves', minecraftVersion: '1.21.1' },
    ],
    ['Gates.zip', { 'Config/a.toml': '' }, { name: 'Gates' }],
    ['Gates.zip', { 'Gates/run.sh': '' }, { name: 'Gates' }],
    ['Gates.zip', { 'Gates/readme.txt': '', 'Gates/Mods/a.jar': '' }, { name: 'Gates' }],
  ])('%s is accepted with the files %j', async (name, files, answer) => {
    expect(await pick(name, files)).toEqual({ valid: true, path: picked[0], ...answer });
  });

  // dependencies is not among the required fields, so its absence has a message of its own. C:\a
  // is absolute only by the rules of Windows, but it has to be refused on every system.
  it.each<[change: object, error: string]>([
    [{ game: undefined }, 'Missing required field: game'],
    [{ formatVersion: '1' }, 'Unsupported formatVersion'],
    [{ game: 'chess' }, 'Not a Minecraft modpack'],
    [{ files: {} }, 'Invalid files array'],
    [{ dependencies: undefined }, 'Missing dependencies object with Minecraft version'],
    [{ dependencies: {} }, 'Missing or invalid Minecraft version in dependencies'],
    [{ files: [{ path: 'mods/../../a' }] }, 'Invalid file path in files array'],
    [{ files: [{ path: 'C:\\a' }] }, 'Invalid file path in files array'],
  ])('is refused if its index has %j', async (change, error) => {
    // JSON.stringify leaves out undefined fields, so a change to undefined removes the field from
    // the index.
    const content = JSON.stringify({ ...index, ...change });
    expect(await pick('a.mrpack', { 'modrinth.index.json': content })).toMatchObject({ valid: false, error });
  });

  it('is refused with a reason if it is not a modpack', async () => {
    // This channel reports a closed dialog as an error, while process-modpack-selection answers
    // with canceled.
    expect(await ask('select-modpack-file')).toMatchObject({ valid: false, error: 'No file selected' });
    // The last two rows differ in kind: "{" is not JSON at all, while "[]" is valid JSON but not
    // an object. server.properties counts only at the top, so the one in inner is not enough.
    for (const [name, files, error] of [
      ['a.rar', { a: '' }, 'Unsupported file type selected'],
      [
        'a.zip',
        { 'inner/server.properties': '' },
        expect.stringMatching(/^Zip does not look like a server pack/),
      ],
      ['a.mrpack', { 'inner/other.json': '{}' }, 'modrinth.index.json not found'],
      ['a.mrpack', { 'modrinth.index.json': '{' }, 'Invalid modrinth.index.json JSON'],
      ['a.mrpack', { 'modrinth.index.json': '[]' }, 'modrinth.index.json not found or invalid'],
    ] as const) {
      expect(await pick(name, files)).toMatchObject({ valid: false, error });
    }
  });
});

describe('a pack in a catalogue', () => {
  it('is read from its own file, not from the catalogue', async () => {
    // The result is registered as the clean-up, so it also runs if an expectation below fails.
    onTestFinished(await startStandIns(modrinth(), webApi(), connectivity()));
    const read = (pack: PackInCatalogue) => ask('process-modpack-selection', pack);

    // The versions come from the index inside the pack, and the name comes from the file name,
    // where a hyphen is allowed to stay.
    expect(await read({ source: 'modrinth', versionId: 'ValleyV02' })).toMatchObject({
      analysis: { minecraftVersion: '1.20.1', loader: 'fabric', loaderVersion: '0.17.3', name: 'valley-2' },
    });
    expect(await read({ source: 'curseforge', versionId: '5200000' })).toMatchObject({
      analysis: { minecraftVersion: '1.20.1', loader: 'forge', loaderVersion: '47.2.0' },
    });
    expect(await read({ source: 'modrinth', versionId: 'LanternB' })).toMatchObject(
      refusal('packWithoutIndex'),
    );
    // Only the presence of a failure matters here, so its code is left open.
    expect(await read({ source: 'curseforge', versionId: '1' })).toHaveProperty('failure');
  });

  it('is downloaded only partly', async () => {
    // Larger than the 262,144 bytes of the first request, and placed after the manifest in the
    // ZIP. The manifest therefore lies outside that part and needs a request of its own.
    const pictures = randomBytes(1_000_000); // random data cannot be compressed
    // The inner manifest comes first, so a search that ignored the folder would return the wrong
    // text.
    const body = await zipOf({
      'a/manifest.json': 'inner',
      'manifest.json': 'outer',
      'x.png': pictures,
      'y.txt': 'y',
    });
    const host = new StandIn('files', { 'GET /pack': { body }, 'GET /whole': { body, withoutLength: true } });
    await host.start();
    expect(await readRemoteEntry(`${host.url}/pack`, 'manifest.json')).toBe('outer');
    // The first request asks for the end of the file, where a ZIP lists its entries, and the
    // second for the range of the wanted entry. This has to be checked before the next reads,
    // which add further requests.
    expect(host.requests.map(({ headers }) => headers.range)).toEqual([
      'bytes=-262144',
      expect.stringMatching(/^bytes=\d+-\d+$/),
    ]);
    // The entry must also be readable from a server that does not state the length of the file.
    expect(await readRemoteEntry(`${host.url}/whole`, 'manifest.json')).toBe('outer');
    // A missing entry gives undefined and not an error, so callers can choose their own reason.
    expect(await readRemoteEntry(`${host.url}/pack`, 'modrinth.index.json')).toBeUndefined();
    await host.stop();
  });
});

// The rows pin down which name wins. Outer folders are dropped even if __MACOSX lies beside them.
// Among mods, 1.16.5 in two names beats 1.16 in one, but the 1.12.2 of the Forge jar beats 1.12 in
// two mods. 1.2.3 is not taken for a game version, and neither is the 1.20 in server-tabs when two
// mods say 1.20.1. Versions in config do not outvote the one in mods.
it.each<[paths: readonly string[], tells: object]>([
  [['a/b/c/mods/x.jar', 'a/b/c/config/y', '__MACOSX/z'], { hasModsFolder: true, duplicateDir: true }],
  [['mods/x.jar', 'start.sh', 'overrides/mods/y.jar'], { hasModsFolder: true, hasInstallerScript: false }],
  [['mods/x.jar'], { hasModsFolder: true, duplicateDir: false }],
  [['Pack\\overrides\\mods\\x.jar'], { hasModsInOverrides: true, duplicateDir: true }],
  [['install.SH'], { hasInstallerScript: true }],
  [['mods/lamps.jar', 'mods/maps-forge-1.20.1.jar'], { loader: 'forge', minecraftVersion: '1.20.1' }],
  [['mods/neoforge-installer.jar', 'notes-1.21.txt'], { loader: 'neoforge', minecraftVersion: '1.21' }],
  [
    ['mods/architectury-9.2.14-fabric.jar', 'mods/map-1.20.4.jar'],
    { loader: 'fabric', minecraftVersion: '1.20.4' },
  ],
  [['mods/map-1.2.3.jar', 'server-26.1.2.jar'], { minecraftVersion: '26.1.2' }],
  [
    ['fabric-server-mc.1.21.1-loader.0.16.5-launcher.1.0.1.jar', 'mods/a-1.21.jar'],
    { loader: 'fabric', minecraftVersion: '1.21.1' },
  ],
  [
    ['mods/almanac-1.21.1-forge-1.jar', 'mods/b-neoforge-1.21.1.jar', 'neoforge-21.1.77-installer.jar'],
    { loader: 'neoforge', minecraftVersion: '1.21.1' },
  ],
  [['mods/a-1.16.jar', 'mods/b-1.16.5.jar', 'mods/c-1.16.5-2.1.jar'], { minecraftVersion: '1.16.5' }],
  [['mods/a-1.12.jar', 'mods/b-1.12.jar', 'forge-1.12.2-14.23.5.2860.jar'], { minecraftVersion: '1.12.2' }],
  [
    ['mods/server-tabs-2.0.0+1.20.jar', 'mods/a-1.20.1.jar', 'mods/b-1.20.1.jar', 'server.jar'],
    { minecraftVersion: '1.20.1' },
  ],
  [['config/a-1.18.2.zip', 'config/b-1.18.2.zip', 'mods/a-1.19.2.jar'], { minecraftVersion: '1.19.2' }],
])('guesses from the file names %j: %j', (paths, tells) => {
  // Only the fields named in a row are compared, so a row proves nothing about the others.
  expect(guessFromNames(paths.map(segmentsOf))).toMatchObject(tells);
});

it('reads the loader and game version from the variables file of the start scripts', () => {
  // Covers Windows line breaks, a quoted value, a loader in mixed case and a variable that must be
  // ignored.
  const stated =
    'MINECRAFT_VERSION=1.20.1\r\nMODLOADER=NeoForge\r\nMODLOADER_VERSION="47.1.99"\r\nJAVA="java"\r\n';
  expect(readVariables(stated)).toEqual({
    minecraftVersion: '1.20.1',
    loader: 'neoforge',
    loaderVersion: '47.1.99',
  });
  // An empty value has to leave its field out, and not produce an empty version.
  expect(readVariables('MINECRAFT_VERSION=\nMODLOADER=fabric')).toEqual({ loader: 'fabric' });
});

it.each([
  [
    'set "FORGE_VERSION=1.16.5-36.2.39"',
    { loader: 'forge', loaderVersion: '36.2.39', minecraftVersion: '1.16.5' },
  ],
  [
    'curl -O https://files.example.org/maven/net/minecraftforge/forge/1.12.2-14.23.5.2860/forge-1.12.2-14.23.5.2860-installer.jar',
    { loader: 'forge', loaderVersion: '14.23.5.2860', minecraftVersion: '1.12.2' },
  ],
  [
    'java -jar neoforge-21.1.5-installer.jar --installServer',
    { loader: 'neoforge', loaderVersion: '21.1.5', minecraftVersion: '1.21.1' },
  ],
  [
    'install:\n  mcVersion: 1.18.2\n  loaderVersion: 40.2.0\n  installerUrl: "https://example.org/forge-{{version}}.jar"',
    { loaderVersion: '40.2.0', minecraftVersion: '1.18.2' },
  ],
  ['NEOFORGE_VERSION=21.1.77', { loader: 'neoforge', loaderVersion: '21.1.77', minecraftVersion: '1.21.1' }],
  ['NEOFORGE_VERSION=47.1.99', { loader: 'neoforge', loaderVersion: '47.1.99', minecraftVersion: '1.20.1' }],
  ['FABRIC_VERSION=$(latest)\njava -jar server.jar', {}],
])('reads what a start script runs: %s', (script, tells) => {
  // toEqual also fails on additional details, so a script must not yield more than its row states.
  expect(readVariables(script)).toEqual(tells);
});

// The time limit is the point of this test: a pattern that scans the remaining line breaks again
// from each position would need billions of steps.
it('reads a variables file of 100,000 line breaks in a moment', { timeout: 2000 }, () => {
  expect(readVariables('\n'.repeat(100_000))).toEqual({});
});

// This is stricter than the check for picked files, which accepts a config folder alone and a
// script in any folder.
it.each([[['config/a']], [['scripts/start.bat', 'readme.txt']]])('%j are not a server pack', (paths) => {
  expect(() => guessFromNames(paths.map(segmentsOf))).toThrow('does not look like a server pack');
});

// The order of the known loaders decides, so fabric-loader wins over forge. A blank version does
// not count as declared, which leaves the second row to Quilt.
it.each([
  [{ 'fabric-loader': '0.17', forge: '47' }, 'fabric', '0.17'],
  [{ 'fabric-loader': ' ', 'quilt-loader': '0.29' }, 'quilt', '0.29'],
  [{ minecraft: '' }, undefined, undefined],
])('an index with the dependencies %j is for %s', (dependencies, loader, loaderVersion) => {
  expect(readPackIndex(JSON.stringify({ dependencies }))).toMatchObject({ loader, loaderVersion });
});

// Two spaces become one underscore. A name made only of forbidden characters shrinks to a single
// underscore and is replaced by the default name.
it.each([
  ['/x/My  Pack.zip', 'My_Pack'],
  ['/x/(?).zip', 'MyMinecraftServer'],
])('the folder for the pack %s is named %s', (path, name) => {
  expect(folderNameOf(path)).toBe(name);
});
