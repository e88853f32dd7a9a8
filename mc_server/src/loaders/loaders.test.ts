import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { failureOf } from '#node/failure';
import { hasOtherLoader } from '#node/installed-loader';
import { findLaunchFileIn } from '#node/launch-file';
import { isAlive } from '#node/processes';
import { withoutWaitingForNetwork } from '#node/retry';
import { ZipReader } from '#node/zip-reader';
import { writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { fabric, forge, neoForge, quilt } from '../../../sandbox/stand-ins/loaders';
import { minecraft } from '../../../sandbox/stand-ins/minecraft';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { resolveVanillaServerUrl } from '../jars';
import { put, setUpJars } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { installLoader, prepareFabric, prepareForge, prepareNeoForge, prepareQuilt, runInstaller } from '.';
import { createAndStart } from './testing/creation';

const standIns = { fabric: fabric(), quilt: quilt(), forge: forge(), neoforge: neoForge() };
const vendor = minecraft();
const setup = setUpJars(...Object.values(standIns), modrinth(), vendor);
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
  standIns.forge.tampered.clear();
});

const PREPARATIONS = {
  fabric: prepareFabric,
  quilt: prepareQuilt,
  forge: prepareForge,
  neoforge: prepareNeoForge,
};

const read = (path: string) => readFileSync(join(setup.serverDir, path), 'utf8');

/** Writes a program that replaces Java. */
function program(script: string): string {
  // Written outside the server folder, whose exact contents several tests compare.
  const path = join(setup.folder, 'java');
  writeFileSync(path, `#!/bin/sh\n${script}\n`, { mode: 0o755 });
  return path;
}

// The manifest has to contain the first 32 hexadecimal digits of the source's SHA-256, so an edit
// of the source without a new build fails here. The paths are relative to the working directory.
test('the packed installer was made from the source beside it', async () => {
  const jar = await ZipReader.open('sandbox/installer/installer.jar');
  const manifest = jar.entries.find(({ path }) => path === 'META-INF/MANIFEST.MF');
  const text = manifest ? String(await jar.read(manifest)) : '';
  jar.close();
  const source = createHash('sha256').update(readFileSync('sandbox/installer/Installer.java')).digest('hex');
  expect(text, 'Run `node sandbox/installer/build.mjs` after a change').toContain(source.slice(0, 32));
});

describe('a new server', () => {
  // The columns are the server type, the game version, a stage text that must be reported and the
  // exact contents of the mods folder. Forge appears twice because 1.20.1 is started by a script
  // and 1.12.2 by a jar.
  test.each([
    ['fabric', '1.21.1', 'Installing Fabric server', ['fabric-api-0.116.7+1.21.1.jar']],
    ['quilt', '1.20.1', 'Running Quilt server installer...', ['fabric-api-0.92.6+1.20.1.jar']],
    ['forge', '1.20.1', 'Running forge server installer...', []],
    ['forge', '1.12.2', 'Running forge server installer...', []],
    ['neoforge', '26.1', 'Running neoforge server installer...', []],
  ])("of %s for %s starts without the user's agreement", async (serverType, minecraftVersion, text, mods) => {
    const stages = await createAndStart(setup.serverDir, { serverType, minecraftVersion });
    expect(stages).toContain(text);
    expect(readdirSync(setup.serverDir)).not.toContain('.orvane-setup-staging');
    const jars = existsSync(join(setup.serverDir, 'mods')) ? readdirSync(join(setup.serverDir, 'mods')) : [];
    expect(jars).toEqual(mods);
    // Servers started by a jar have no `run.sh`; for the others, the memory limit has to be in the
    // file of JVM arguments.
    const hasScript = existsSync(join(setup.serverDir, 'run.sh'));
    if (hasScript) expect(read('user_jvm_args.txt')).toContain('-Xmx300M');
  });

  test("keeps a world with the name of the installer's folder", async () => {
    const worldPath = put(join(setup.folder, 'saves'), { 'level.dat': 'level' });
    // The world is named "server", like the folder that Quilt's installer creates. If the
    // installer ran in the server folder itself, the two would mix.
    const request = { minecraftVersion: '1.21.1', isImportedWorld: true, worldPath, worldName: 'server' };
    await prepareQuilt(request, () => {}, new AbortController().signal);
    expect(read('server/level.dat')).toBe('level');
    expect(readdirSync(setup.serverDir)).toContain('quilt-server-launch.jar');
  });

  test('of Quilt contains the right game beside the launcher, or fails', async () => {
    const prepare = () =>
      prepareQuilt({ minecraftVersion: '1.21.1' }, () => {}, new AbortController().signal);
    // Refuses just the game's jar, so the installer has already made its launcher when the
    // preparation fails. The launcher must not have reached the server folder by then.
    vendor.behave({ refuse: 404, route: 'GET /v1/objects/:id/server.jar' });
    await expect(prepare()).rejects.toThrow('Quilt installer failed: Failed to download vanilla-1.21.1');
    expect(existsSync(join(setup.serverDir, 'quilt-server-launch.jar'))).toBe(false);
    vendor.behave();
    await prepare();
    // SHA-1 is the digest that the resolved download carries, so equality proves that the jar is
    // the game of the requested version.
    const game = createHash('sha1')
      .update(readFileSync(join(setup.serverDir, 'server.jar')))
      .digest('hex');
    expect({ sha1: game }).toEqual((await resolveVanillaServerUrl('1.21.1')).digests);
  });

  test.each([
    ['fabric', 'Fabric'],
    ['quilt', 'Quilt'],
    ['forge', 'Forge'],
    ['neoforge', 'NeoForge'],
  ] as const)(
    'of %s names the service that does not respond to a query of versions',
    async (serverType, service) => {
      const standIn = standIns[serverType];
      await standIn.stop();
      onTestFinished(async () => {
        await standIn.start();
      });
      // Without a loader version, the preparation has to ask the loader's service for one, and
      // that service is stopped.
      const request = { minecraftVersion: '1.21.1' };
      const preparing = withoutWaitingForNetwork(() =>
        PREPARATIONS[serverType](request, () => {}, new AbortController().signal),
      );
      const failure = { code: 'serviceSilent', values: { service } };
      // Turns the error into its structured failure before comparing, so the test does not depend
      // on the message.
      await expect(preparing.catch((error) => Promise.reject(failureOf(error)))).rejects.toEqual(failure);
    },
  );

  test('of known versions names the service that refuses the connection', async () => {
    // With both versions given, there is no query for versions and the download itself fails. The
    // failure then names the host instead of "Fabric".
    const service = new URL(standIns.fabric.url).host;
    await standIns.fabric.stop();
    onTestFinished(async () => {
      await standIns.fabric.start();
    });
    const request = { minecraftVersion: '1.21.1', loaderVersion: '0.16.14', installerVersion: '1.0.3' };
    const preparing = prepareFabric(request, () => {}, new AbortController().signal);
    const failure = { code: 'serviceSilent', values: { service } };
    await expect(preparing.catch((error) => Promise.reject(failureOf(error)))).rejects.toEqual(failure);
  });

  test('whose installer fails reports the reason, and keeps existing files', async () => {
    // Prints ten numbered lines with a blank one in the middle. The blank line is dropped and the
    // last eight are kept, so the message runs from 3 to 10.
    const javaPath = program('seq 1 5; echo " "; seq 6 10; exit 1');
    const request = { minecraftVersion: '1.21.1', javaPath };
    await expect(prepareNeoForge(request, () => {}, new AbortController().signal)).rejects.toThrow(
      'NeoForge installer failed: neoforge installer exited with code 1: 3 | 4 | 5 | 6 | 7 | 8 | 9 | 10',
    );
    // Neither the staging folder nor the downloaded installer may remain.
    expect(readdirSync(setup.serverDir)).toEqual(['eula.txt', 'server.properties']);
  });
});

describe('a loader', () => {
  // The default Java exits with 0 and does nothing, which is enough for Forge and NeoForge, whose
  // installation goes by the exit code. Quilt's cases pass a real `java`, because its launcher
  // must exist afterwards. Options come last and replace the defaults.
  const install = (loader: string, options = {}) =>
    installLoader({
      loader,
      minecraftVersion: '1.21.1',
      destDir: setup.serverDir,
      javaPath: program('exit 0'),
      ...options,
    });

  // Expected values may be partial, because they are compared with `toMatchObject`. Both spellings
  // of Forge's 1.7.10 version must lead to the same full one. NeoForge versions follow the game's
  // without its leading "1.": 1.21.1 gives 21.1.200 and 1.21 gives 21.0.167, while 26.1 gives
  // 26.1.0.5.
  test.each([
    ['fabric', {}, { loaderVersion: '0.18.4', filename: 'server.jar' }],
    ['fabric', { loaderVersion: '0.16.14', installerVersion: '1.0.3' }, { loaderVersion: '0.16.14' }],
    ['forge', {}, { loaderVersion: '1.21.1-52.1.10', filename: 'forge-1.21.1-52.1.10-installer.jar' }],
    [
      'forge',
      { minecraftVersion: '1.7.10', loaderVersion: '10.13.4.1614' },
      { loaderVersion: '1.7.10-10.13.4.1614-1.7.10' },
    ],
    [
      'forge',
      { minecraftVersion: '1.7.10', loaderVersion: '1.7.10-10.13.4.1614' },
      { loaderVersion: '1.7.10-10.13.4.1614-1.7.10' },
    ],
    ['neoforge', {}, { loaderVersion: '21.1.200' }],
    ['neoforge', { loaderVersion: '21.1.5' }, { filename: 'neoforge-21.1.5-installer.jar' }],
    ['neoforge', { minecraftVersion: '1.21' }, { loaderVersion: '21.0.167' }],
    ['neoforge', { minecraftVersion: '1.21.10' }, { loaderVersion: '21.10.44-beta' }],
    ['neoforge', { minecraftVersion: '26.1' }, { loaderVersion: '26.1.0.5' }],
    [
      'neoforge',
      { minecraftVersion: '1.20.1' },
      { loaderVersion: '1.20.1-47.1.106', filename: 'forge-1.20.1-47.1.106-installer.jar' },
    ],
    [
      'quilt',
      { installerVersion: '0.12.0', javaPath: 'java' },
      { loaderVersion: '0.29.2', filename: 'quilt-installer-0.12.0.jar' },
    ],
  ])('%s with %j is the requested version or the newest', async (loader, options, chosen) => {
    expect(await install(loader, options)).toMatchObject({ success: true, chosen });
  });

  test.each([
    [
      'neoforge',
      { minecraftVersion: '1.19.4' },
      'neoforge installer version required and could not be inferred',
    ],
    ['forge', { loaderVersion: '../../secret' }, '"../../secret" is not a version'],
    ['fabric', { minecraftVersion: '..', loaderVersion: '0.18.4' }, '".." is not a version'],
    ['forge', { loaderVersion: '1.21.1-52.0.1' }, /^The file's sha1 is/],
    ['fabric', { loaderVersion: '0.1' }, '400'],
    [
      'quilt',
      { loaderVersion: '0.1', javaPath: 'java' },
      /^Quilt installer left no server behind: .* loader version 0\.1 was not found$/,
    ],
    ['spigot', {}, 'Unsupported loader: spigot'],
  ])('%s with %j is refused', async (loader, options, message) => {
    // Affects the one case that requests this Forge version, where the downloaded file no longer
    // has the published digest.
    standIns.forge.tampered.add('1.21.1-52.0.1');
    const result = await install(loader, options);
    // `stringMatching` also takes plain strings as patterns, so "400" may stand anywhere in the
    // message.
    expect(result).toMatchObject({ success: false, message: expect.stringMatching(message) });
    // A refusal must leave nothing behind, not even the staging folder.
    expect(readdirSync(setup.serverDir)).toEqual([]);
  });

  test.each([
    ['fabric', 'GET /v2/versions/loader/:game/:loader/:installer/server/jar'],
    ['neoforge', undefined],
  ] as const)('%s refuses the sign-in page of a network', async (loader, route) => {
    // Fixed versions avoid the lookup of the newest one, so the test reaches the download.
    const options = { loaderVersion: loader === 'fabric' ? '0.18.4' : '21.1.200', installerVersion: '1.0.3' };
    // The answer has status 200, so the status alone does not reveal that the content is not the
    // requested jar.
    standIns[loader].behave({ refuse: 200, route });
    const result = await install(loader, options);
    // `cause` exists on failed results alone; after an unexpected success, `failureOf` would get
    // false and the comparison would fail.
    expect(failureOf('cause' in result && result.cause)).toMatchObject({ code: 'downloadIsOther' });
    expect(readdirSync(setup.serverDir)).toEqual([]);
  });

  // The columns are the former loader and its game, the new loader and its game, the file that
  // must start the server and a text in it. The cases cover a change from jar to script and back,
  // a new game version for the same loader, and a Quilt launcher that must go before Fabric's
  // `server.jar` is found.
  test.each([
    ['fabric', '1.21.1', 'neoforge', '1.21.1', 'run.sh', /^# VezorIvarive/m],
    ['forge', '1.12.2', 'forge', '1.20.1', 'run.sh', /^# VezorIvarive/m],
    ['quilt', '1.21.1', 'fabric', '1.21.1', 'server.jar', /fabric 1.21.1 0.18.4$/],
    ['fabric', '1.21.1', 'forge', '1.12.2', 'server.jar', /from an installer$/],
  ] as const)('%s for %s is replaced by %s for %s', async (former, itsGame, loader, version, file, text) => {
    await install(former, { minecraftVersion: itsGame, javaPath: 'java' });
    // Checked before the replacement too; otherwise the later "false" could come from a check that
    // does not notice the former loader.
    expect(await hasOtherLoader(setup.serverDir, loader, { version })).toBe(true);
    await install(loader, { minecraftVersion: version, javaPath: 'java' });
    expect(await hasOtherLoader(setup.serverDir, loader, { version })).toBe(false);
    expect(await findLaunchFileIn(setup.serverDir)).toBe(file);
    expect(read(file)).toMatch(text);
  });

  test("of Quilt is installed with a newer Java than the game's", async () => {
    // Reports Java 8 and fails on any other call, so success proves that the installer ran with a
    // different Java. The JDK 21 placed below satisfies the minimum of 17.
    const javaPath = program(`[ "$*" = -version ] && echo 'openjdk version "1.8.0_412"' || exit 1`);
    await writeJdk(join(setup.folder, 'data/java/jdk-21'), '21.0.5+11');
    const wanted = { loader: 'quilt', minecraftVersion: '1.21.1', destDir: setup.serverDir, javaPath };
    expect(await installLoader(wanted)).toMatchObject({ success: true });
  });
});

describe('an installer', () => {
  // Starts a child in the background, writes its process id to a file in the working directory and
  // waits. Ending the shell alone would leave the child alive.
  const BACKGROUND = 'sleep 60 & echo $! > pid; wait';
  const pid = () => Number(read('pid'));

  test('ends with its service, together with all of its processes', async () => {
    const service = await TestService.start(setup.serverDir);
    const request = { serverType: 'forge', minecraftVersion: '1.21.1', javaPath: program(BACKGROUND) };
    await service.post('/create', request);
    // The file does not exist until the installer has started; reading it throws until then, and
    // `waitFor` tries again.
    await vi.waitFor(() => expect(isAlive(pid())).toBe(true), 60_000);
    expect(await service.end()).toBe(0);
    expect(isAlive(pid())).toBe(false);
    expect(readdirSync(setup.serverDir)).not.toContain('.orvane-setup-staging');
  });

  test('has a time limit, and none of its processes continue afterwards', async () => {
    const run = (script: string, timeoutMs: number) =>
      runInstaller(program(script), [], { cwd: setup.serverDir, timeoutMs, onLine: () => {} });
    await expect(run(BACKGROUND, 300)).rejects.toThrow('Timed out after 0.3 s');
    expect(isAlive(pid())).toBe(false);
    // Here the shell exits with 3 while its child still runs and holds the output open. The code
    // must arrive long before the limit of 5000 ms, and the child must be ended all the same.
    expect(await run(BACKGROUND.replace('wait', 'exit 3'), 5000)).toBe(3);
    expect(isAlive(pid())).toBe(false);
  });
});
