/*
 * Exercises the install, update, detection and configuration code of this folder against a server
 * folder, a simulated download vendor and a simulated catalogue. Most cases put jars or settings
 * into the folder, call one function or a route of the service, and then compare the files that
 * remain. The vendor's request log shows whether anything was fetched, so a needless download
 * fails a test even when the files are right. Vendor, catalogue and folder are shared by the whole
 * file, and the expected counts and empty trees rely on each test starting from a fresh state.
 */
import { readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { parse } from 'yaml';
import { requestJson } from '#node/http';
import { formatStage } from '#shared/texts/stages';
import { installGame } from '../../../sandbox/game';
import { geyser, geyserJar } from '../../../sandbox/stand-ins/geyser';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { zipOf } from '../../../sandbox/zip';
import { readJarIdentity } from '../jars';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { preparePaper } from '../new-server';
import { TestService } from '../testing/service';
import {
  detectInstalledGeyser,
  ensureModdedGeyserConfig,
  installPaperGeyserAndFloodgate,
  patchGeyserAuthType,
  updateInstalledGeyser,
} from '.';
import { decideJarUpdate } from './updates';

const vendor = geyser();
const catalogue = modrinth();
const setup = setUpJars(vendor, catalogue);
/**
 * Tests may change or delete entries of the vendor's newest builds, so this deep copy is taken
 * before any of them runs.
 */
const NEWEST = structuredClone(vendor.newest);

beforeEach(() => {
  // Assigning a new clone brings back deleted entries, such as Floodgate, and keeps the copy
  // itself out of reach of later changes.
  Object.assign(vendor.newest, structuredClone(NEWEST));
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

const read = (path: string) => readFileSync(join(setup.serverDir, path), 'utf8');
/**
 * Counts transfers of jars only: looking up the newest build is also a request, but its path has
 * no downloads part.
 */
const downloads = () => vendor.requests.filter(({ path }) => path.includes('/downloads/')).length;
const CONFIG = 'plugins/Geyser-Spigot/config.yml';

async function putJar(path: string, content: Buffer | Promise<Buffer>): Promise<void> {
  // The empty file comes first because writeFileSync creates no folders. The second write then
  // stores the binary content that a string could not carry.
  put(setup.serverDir, { [path]: '' });
  writeFileSync(join(setup.serverDir, path), await content);
}

// Each row gives the jar on disk, our record of it and the verdict. A record counts only if its
// hash equals that of the jar: with hash b against a recorded a, the jar is the user's and stays.
// With equal hashes, a recorded build 599 loses to 600 and is replaced, while a record without a
// build leads to accept.
test.each([
  ['older', { sha256: 'a', version: '2.4.8-SNAPSHOT' }, undefined, 'replace'],
  ['newer', { sha256: 'a', version: '2.5' }, undefined, 'keep'],
  [
    'an older build that we installed',
    { sha256: 'a', version: '2.4.9' },
    { sha256: 'a', build: 599 },
    'replace',
  ],
  ['the build that we installed', { sha256: 'a', version: '2.4.9' }, { sha256: 'a', build: 600 }, 'keep'],
  ['the same build by its name', { sha256: 'a', version: '2.4.9-b600' }, undefined, 'keep'],
  ['an older build by its name', { sha256: 'a', version: '2.4.9-b599' }, undefined, 'accept'],
  ['put there by the user', { sha256: 'b', version: '2.4.9' }, { sha256: 'a', build: 1 }, 'keep'],
  ['accepted before', { sha256: 'a', version: '2.4.9' }, { sha256: 'a' }, 'accept'],
  ['without a version', { sha256: 'a' }, undefined, 'replace'],
])('an installed jar that is %s', (_, local, known, verdict) => {
  const newest = { version: '2.4.9', build: 600 };
  // The row is spread last, so it can override the filled-in fields. Without a record, the
  // argument stays undefined instead of becoming a record with defaults.
  expect(decideJarUpdate(local, newest, known && { version: '2.4.9', updatedAt: 0, ...known })).toBe(verdict);
});

describe('installed jars', () => {
  const OLD = { version: '2.0.0', build: 1 };

  test('on Paper are updated once, with a translator for an older game', async () => {
    const jars = { geyser: 'plugins/Geyser-Spigot.jar', floodgate: 'plugins/floodgate-bukkit-2.jar' };
    for (const [project, path] of Object.entries(jars)) {
      await putJar(path, geyserJar(project, 'spigot', OLD));
    }
    expect(await updateInstalledGeyser('paper', '1.21.11')).toBe(true);
    for (const [project, path] of Object.entries(jars)) {
      const newest = vendor.newest[project];
      if (!newest) throw new Error(project);
      const jar = readFileSync(join(setup.serverDir, path));
      expect(jar).toEqual(await geyserJar(project, 'spigot', newest));
      expect(JSON.parse(read('vezorivarive/geyser-state.json'))[project]).toMatchObject(newest);
    }
    // The second call must find nothing to do, so the count stays at one download for each of the
    // two jars.
    expect(await updateInstalledGeyser('paper', '1.21.11')).toBe(false);
    expect(downloads()).toBe(2);
    expect(readdirSync(join(setup.serverDir, 'plugins'))).not.toContain('ViaVersion.jar');
    // The elements are awaited from left to right: the first call adds the translator because
    // 1.21.4 is older than the newest game, and the second one finds it already there.
    expect([
      await updateInstalledGeyser('paper', '1.21.4'),
      await updateInstalledGeyser('paper', '1.21.4'),
    ]).toEqual([true, false]);
    expect(readdirSync(join(setup.serverDir, 'plugins'))).toContain('ViaVersion.jar');
  });

  test.each([
    ['fabric', 'mods/geyser-fabric-Geyser-Fabric-2.4.0.jar'],
    ['neoforge', 'mods/Geyser-NeoForge.jar'],
  ])('on %s match the game version and change with it', async (serverType, path) => {
    await putJar(path, geyserJar('geyser', serverType, OLD));
    // Returns both the reported result and the version read from the jar itself, so that a call
    // which claims an update without replacing the file is noticed.
    const versionAt = async (game: string) => {
      const isUpdated = await updateInstalledGeyser(serverType, game);
      return [isUpdated, (await readJarIdentity(join(setup.serverDir, path))).version];
    };
    expect(await versionAt('1.20.6')).toEqual([false, '2.0.0-b1']); // there is no build for that version
    expect(await versionAt('1.21.1')).toEqual([true, '2.4.3-b690']);
    expect(await versionAt('1.21.1')).toEqual([false, '2.4.3-b690']);
    expect(await versionAt('26.1')).toEqual([true, '2.9.5-b1010']);
    rmSync(join(setup.serverDir, 'vezorivarive/geyser-state.json')); // as after an installation from a catalogue
    // With the state file gone, the build in the jar's own version, b1010, is enough to recognise
    // it as current.
    expect(await versionAt('26.1')).toEqual([false, '2.9.5-b1010']);
    // Going back to an older game must lower the version from 2.9.5 to 2.4.3: for mods the
    // matching build counts, not the highest.
    expect(await versionAt('1.21.1')).toEqual([true, '2.4.3-b690']);
    // The mod builds come from elsewhere, so the vendor must not have been asked at all.
    expect(vendor.requests).toEqual([]);
  });

  test('stay unchanged when they are newer, unknown, or cannot be replaced completely', async () => {
    await putJar('plugins/Geyser-Spigot.jar', geyserJar('geyser', 'spigot', { version: '3.0', build: 1 }));
    // The name continues with a letter after "Floodgate", and its plugin.yml names another plugin,
    // so neither check may take it for Floodgate itself.
    await putJar(
      'plugins/FloodgateSkins-Spigot.jar',
      zipOf({ 'plugin.yml': 'name: FloodgateSkins\nversion: 1' }),
    );
    expect(await updateInstalledGeyser('paper', '1.21.11')).toBe(false);
    expect(downloads()).toBe(0);

    const old = await geyserJar('geyser', 'spigot', { version: '1.0', build: 1 });
    await putJar('plugins/Geyser-Spigot.jar', old);
    // Breaks the transfer off partway. The old jar must keep its exact bytes, which holds only if
    // the download goes to another file first.
    vendor.behave({
      cutAfter: 10,
      route: 'GET /v2/projects/:project/versions/latest/builds/latest/downloads/:platform',
    });
    await expect(updateInstalledGeyser('paper', '1.21.11')).rejects.toThrow('The connection broke off');
    expect(readFileSync(join(setup.serverDir, 'plugins/Geyser-Spigot.jar'))).toEqual(old);
    // A vendor that refuses requests means no update and no error, unlike the broken transfer
    // above, which rejects.
    vendor.behave({ refuse: 503 });
    expect(await updateInstalledGeyser('paper', '1.21.11')).toBe(false);
  });

  // The type is trimmed and lowercased, so " Paper" works, and the file extension may be in
  // capitals. "GeyserUtils" fails because a letter follows the project name, and a Fabric jar
  // lacks the marks of NeoForge. The "__proto__" row guards the own-property lookup: a plain index
  // would find the object's prototype.
  test.each([
    ['paper', 'plugins/Geyser-Spigot.jar', 'paper'],
    [' Paper', 'plugins/my-geyser-paper.JAR', 'paper'],
    ['paper', 'plugins/floodgate-spigot.jar', undefined],
    ['paper', 'plugins/._Geyser-Spigot.jar', undefined], // attributes that macOS stores beside a jar
    ['fabric', 'mods/GeyserUtils-Fabric.jar', undefined],
    ['quilt', 'mods/Geyser-Fabric.jar', undefined],
    ['neoforge', 'mods/Geyser-Fabric.jar', undefined],
    ['__proto__', 'mods/Geyser-Fabric.jar', undefined],
  ])('on %s are recognised by the name %s', async (serverType, path, flavour) => {
    // An empty file suffices, since detection looks at file names and never opens the jar.
    put(setup.serverDir, { [path]: '' });
    expect(await detectInstalledGeyser(serverType)).toBe(flavour);
  });
});

describe('a Paper server', () => {
  test('is set up for Bedrock players on its port, but not while it runs', async () => {
    await installGame(setup.serverDir, { properties: { 'server-port': 0 } });
    const service = await TestService.startForTest(setup.serverDir);
    const setUp = () => service.post('/paper/geyser-first-setup', { port: null });
    const watch = await service.watch();
    await service.post('/start', { ramMB: 300 });
    // Waits for the end of the start, so that the refusal below comes from a running server.
    await watch.until(/Done/);
    expect(await setUp()).toEqual({
      status: 409,
      body: { error: 'Cannot install Geyser while the Minecraft server is running' },
    });
    await service.post('/stop');
    // The refusal must come before anything is written, so not even the plugins folder may exist.
    expect(readdirSync(setup.serverDir)).not.toContain('plugins');

    // The request sends no port, so 25570 must be read from this file, including the spaces around
    // the equals sign, and end up as the remote port below.
    put(setup.serverDir, { 'server.properties': 'server-port = 25570' });
    expect(await setUp()).toEqual({ status: 200, body: { success: true } });
    expect(parse(read(CONFIG))).toMatchObject({
      bedrock: {
        address: '0.0.0.0',
        port: 19132,
        'clone-remote-port': false,
        transport: 'nethernet',
        signaling: { mode: 'builtin' },
      },
      java: { 'auth-type': 'floodgate' },
      motd: { 'secondary-motd': 'Self host your own server today at vezorivarive.com' },
      remote: { address: 'auto', port: 25570, 'auth-type': 'floodgate' },
      'config-version': 7,
    });
    expect(readdirSync(join(setup.serverDir, 'plugins')).sort()).toEqual([
      'Floodgate-Spigot.jar',
      'Geyser-Spigot',
      'Geyser-Spigot.jar',
    ]);
    // The installation recorded the build and hash of both jars, so an update right afterwards
    // downloads nothing and the count stays at two.
    expect(await service.post('/geyser/update')).toEqual({ status: 200, body: { success: true } });
    expect(downloads()).toBe(2);
  });

  test('gets both plugins at its creation when one of them was chosen', async () => {
    const stages: string[] = [];
    const request = { minecraftVersion: '1.21.4', port: 25580, selectedPlugins: [{ slug: 'geyser' }] };
    await preparePaper(request, (stage) => stages.push(formatStage(stage)), new AbortController().signal);
    // Other stages and a different order are allowed; only the presence of these three matters.
    expect(stages).toEqual(
      expect.arrayContaining([
        'Downloading Geyser 0%',
        'Downloading Floodgate 100%',
        'Writing Geyser config',
      ]),
    );
    expect(parse(read(CONFIG)).remote.port).toBe(25580);
  });

  test('gets no second translator when one exists under any name', async () => {
    // Only the plugin.yml reveals this translator, as the file name says nothing. The installer
    // must therefore look inside other jars before it adds its own.
    await putJar('plugins/translator.jar', zipOf({ 'plugin.yml': 'name: ViaVersion\nversion: 5.6.0' }));
    await installPaperGeyserAndFloodgate(25565, '1.21.4');
    expect(await updateInstalledGeyser('paper', '1.21.4')).toBe(false);
    const jars = readdirSync(join(setup.serverDir, 'plugins')).filter((name) => name.endsWith('.jar'));
    expect(jars.sort()).toEqual(['Floodgate-Spigot.jar', 'Geyser-Spigot.jar', 'translator.jar']);
  });

  test('has the translator only once when it is also chosen from a catalogue', async () => {
    // On 1.21.4 this already installs ViaVersion.jar, which the catalogue's file must replace
    // further down rather than join.
    await installPaperGeyserAndFloodgate(25565, '1.21.4');
    const [newest] = (await requestJson(
      `${catalogue.url}/v2/project/viaversion/version?loaders=["paper"]`,
    )) as readonly { readonly files: readonly { readonly url: string }[] }[];
    const service = await TestService.startForTest(setup.serverDir);
    const plugin = { pluginSource: 'modrinth', projectId: 'P1OZGk5p', name: 'ViaVersion' };
    const file = { fileName: 'ViaVersion-5.6.0.jar', fileUrl: newest?.files[0]?.url };
    expect((await service.post('/plugins', { ...plugin, ...file })).status).toBe(200);
    expect((await service.post('/geyser/update', { version: '1.21.4' })).status).toBe(200);
    const jars = readdirSync(join(setup.serverDir, 'plugins')).filter((name) => name.endsWith('.jar'));
    expect(jars.sort()).toEqual(['Floodgate-Spigot.jar', 'Geyser-Spigot.jar', 'ViaVersion-5.6.0.jar']);
  });

  test('keeps the Floodgate of a proxy, whose file name differs only in upper and lower case', async () => {
    // Paths are compared exactly, so this file counts as another one than Floodgate-Spigot.jar,
    // and its identity stops a second copy from being installed.
    await putJar(
      'plugins/floodgate-spigot.jar',
      geyserJar('floodgate', 'spigot', { version: '9', build: 1 }),
    );
    await installPaperGeyserAndFloodgate(25565, '1.21.11');
    const jars = readdirSync(join(setup.serverDir, 'plugins')).filter((name) => name.endsWith('.jar'));
    expect(jars.sort()).toEqual(['Geyser-Spigot.jar', 'floodgate-spigot.jar']);
  });

  test('never gets only one of the two', async () => {
    // Geyser is first in the list, so its temporary file is already there when Floodgate turns out
    // to be unavailable. The empty tree proves that it was removed again.
    delete vendor.newest.floodgate;
    await expect(installPaperGeyserAndFloodgate(25565, '1.21.11')).rejects.toThrow(
      'Bedrock players need Floodgate',
    );
    expect(tree(setup.serverDir)).toEqual({});
  });

  test('gets none for a version that Geyser does not support', async () => {
    const request = { minecraftVersion: '1.19.4', selectedPlugins: [{ slug: 'geyser' }] };
    await expect(preparePaper(request, () => {}, new AbortController().signal)).rejects.toThrow(
      'Geyser needs 1.20.5 or newer',
    );
    // An update is not a request for Geyser by the user, so the same unsupported version gives
    // false here instead of an error.
    expect(await updateInstalledGeyser('paper', '1.19.4')).toBe(false);
  });

  test.each([
    [20000, 20000],
    [25565, 19132], // both use TCP
  ])("keeps the user's earlier Geyser settings, and changes the port %i to %i", async (port, kept) => {
    // The last key has no value and parses as null, so the port and sign-in cannot simply be set
    // inside an existing map.
    put(setup.serverDir, {
      [CONFIG]: `# mine\nbedrock:\n  port: ${port} # first\nmotd:\n  primary-motd: Mine\nremote:\n`,
    });
    await installPaperGeyserAndFloodgate(25565, '1.21.11');
    // Matches the raw text, because parsing would hide lost comments or reordered lines.
    expect(read(CONFIG)).toMatch(
      new RegExp(`^# mine\\nbedrock:\\n {2}port: ${kept} # first\\n[\\s\\S]*primary-motd: Mine\\n`),
    );
    // An exact comparison: the user's file gets these two keys under remote and no address.
    expect(parse(read(CONFIG)).remote).toEqual({ port: 25565, 'auth-type': 'floodgate' });
  });
});

describe('the configuration on Fabric', () => {
  const path = 'config/Geyser-Fabric/config.yml';

  test('is written before Geyser creates its own, and only once', async () => {
    await ensureModdedGeyserConfig('fabric');
    // No Geyser jar is installed yet, so no configuration may appear.
    expect(tree(setup.serverDir)).toEqual({});
    put(setup.serverDir, { 'mods/Geyser-Fabric.jar': '' });
    await ensureModdedGeyserConfig('fabric');
    expect(parse(read(path))).toMatchObject({
      bedrock: { port: 19132, transport: 'nethernet' },
      remote: {},
      'config-version': 7,
    });
    put(setup.serverDir, { [path]: 'mine: 1' });
    await ensureModdedGeyserConfig('fabric');
    expect(read(path)).toBe('mine: 1');
  });

  // The disabled jar does not count because Fabric reads only its mods folder. The last file
  // counts although its name lacks "fabric": for Floodgate, the name of the project is enough.
  test.each([
    ['nothing', {}, 'online'],
    ['an add-on', { 'mods/floodgateskins-1.jar': '' }, 'online'],
    ['a disabled jar', { 'mods-disabled/Floodgate-2.jar': '' }, 'online'],
    ['a jar that the user has put there', { 'mods/Floodgate-2.jar': '' }, 'floodgate'],
  ])('sets the sign-in of players according to %s', async (_, files, authType) => {
    // Mixes block and flow style, and its comment of about 150 characters exceeds the 80 columns
    // at which the yaml library wraps by default, so a careless rewrite would show.
    const text = (type: string) =>
      `java:   # ${'mine '.repeat(30)}\n    auth-type: "${type}"\nremote: { auth-type: ${type} }\n`;
    // The file starts with floodgate, so the three cases that expect online must really change
    // both places.
    put(setup.serverDir, { ...files, [path]: text('floodgate') });
    await patchGeyserAuthType('fabric');
    expect(parse(read(path))).toEqual({ java: { 'auth-type': authType }, remote: { 'auth-type': authType } });
    expect(read(path)).toContain(`# ${'mine '.repeat(30).trim()}`);
    if (authType === 'floodgate') expect(read(path)).toBe(text('floodgate')); // the setting was right, so the file is unchanged
  });
});
