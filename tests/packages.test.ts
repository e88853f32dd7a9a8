/*
 * Builds a real package of the application, repacks it as a newer version, and checks how an
 * unpacked copy runs and updates itself. The packages and the signed feed are made once and shared
 * by the tests, while each test gets a fresh user, a fresh unpacked copy and its own services. One
 * test follows an update from start to finish; the other checks a failed update and one that has
 * to wait for servers. A test that changes the shared packages must restore them.
 */
import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { create, extract } from 'tar';
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { isAlive, runProgram } from '#node/processes';
import { installGame } from '../sandbox/game';
import { createUpdateFeed } from '../sandbox/stand-ins/updates';
import { makePackages } from '../scripts/package.mjs';
import { feedName, writeFeed } from '../scripts/packaging/feed.mjs';
import { ownSystem, SYSTEMS } from '../scripts/packaging/systems.mjs';
import { freePort, RunningApplication, TestUser } from './application';
import { OutsideWorld } from './outside-world';

/**
 * Must count as newer than the version in package.json, or the application would see no update.
 */
const NEXT = '99.0.0';
const NAME = 'VezorIvarive';
/**
 * The path is relative, so the tests must run from the folder that holds package.json.
 */
const { version } = JSON.parse(readFileSync('package.json', 'utf8')) as { version: string };

/** All files in a folder, with forward slashes. */
const filesIn = (folder: string): readonly string[] =>
  readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1));

/** Repacks the application with another version. */
async function makeNext(archive: string, folder: string): Promise<string> {
  await extract({ file: archive, cwd: folder });
  const application = join(folder, NAME);
  // Only the application's own scripts and its package.json are rewritten. Its dependencies stay
  // as they are, even where they contain the same version number.
  for (const name of filesIn(application).filter((file) => /^(dist\/.*\.js|package\.json)$/.test(file))) {
    const text = readFileSync(join(application, name), 'utf8');
    if (text.includes(version)) writeFileSync(join(application, name), text.replaceAll(version, NEXT));
  }
  const file = archive.replace(version, NEXT);
  // With `cwd`, the archive holds the application's folder at its top, just as the first package
  // does. The low compression level saves time.
  await create({ file, gzip: { level: 1 }, cwd: folder }, [NAME]);
  rmSync(application, { recursive: true });
  return file;
}

/** The folder with the packages: one of this version and a newer one. */
let shop: string;
let present: string;
let next: string;
let signingKey: string;
beforeAll(async () => {
  mkdirSync('dist/test-users', { recursive: true });
  shop = mkdtempSync(join(process.cwd(), 'dist/test-users', `user-${process.pid}-shop-`));
  // The packager takes the launcher from the folder in VEZORIVARIVE_PROGRAMS, so the files must be
  // there before `makePackages` runs. The first test expects exactly these two files in the
  // package.
  const launcher = join(shop, 'programs/portablemc', SYSTEMS[ownSystem() as keyof typeof SYSTEMS].programs);
  mkdirSync(launcher, { recursive: true });
  writeFileSync(join(launcher, 'portablemc'), '');
  writeFileSync(join(launcher, 'LICENSE.txt'), 'Its terms');
  vi.stubEnv('VEZORIVARIVE_PROGRAMS', join(shop, 'programs'));
  const made = { systems: [ownSystem()], out: shop, kinds: ['folder'], usesOwnNode: true, say: () => {} };
  expect(await makePackages(made)).toBe(true);
  present = join(shop, `${NAME}-${version}-${ownSystem()}.tar.gz`);
  // A new key pair for each run: the private key goes into a file for signing the feed, and the
  // public key is handed to the update service that each test starts.
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  signingKey = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  const keyFile = join(shop, 'key.pem');
  writeFileSync(keyFile, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  vi.stubEnv('VEZORIVARIVE_SIGNING_KEY', keyFile);
  // The newer package must be complete before the feed is written, because the feed describes this
  // file.
  next = await makeNext(present, shop);
  writeFeed(shop, { name: feedName(ownSystem(), NEXT), version: NEXT, files: [next] });
}, 300_000);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(shop, { recursive: true, force: true, maxRetries: 20, retryDelay: 50 });
});

let user: TestUser;
/** The folder where the user keeps the application, and the application itself. */
let place: string;
let application: string;
let world: OutsideWorld;
/**
 * Steps that a test adds for its own cleanup. They run last to first, before the user leaves, and
 * also when the test fails. `splice(0)` empties the list, so the next test does not run them
 * again.
 */
const after: (() => unknown)[] = [];
beforeEach(async () => {
  user = new TestUser();
  place = join(user.home, 'My apps');
  application = join(place, NAME);
  mkdirSync(user.userData, { recursive: true });
  mkdirSync(place);
  // Every test starts from the old version, because an update replaces the files in this folder.
  await extract({ file: present, cwd: place });
  world = await OutsideWorld.start(user, [createUpdateFeed(shop, signingKey)]);
});
afterEach(async () => {
  for (const end of after.splice(0).reverse()) await end();
  await user.leave();
  await world.stop();
});

/**
 * Asks the program on disk, not the running application. The two can differ: a waiting update
 * leaves this at the old version until the application ends.
 */
const installed = () =>
  execFileSync(join(application, 'vezorivarive'), ['--version'], { encoding: 'utf8' }).trim();

const list = () => join(user.userData, 'servers.json');
/**
 * Puts one server into the user's list, before the application starts. Fields in `server` replace
 * the defaults of the same name, because they are spread last.
 */
async function writeServer(server: object): Promise<string> {
  const serverPath = join(user.home, 'servers', 'Old world');
  await installGame(serverPath, { saveMs: 500 });
  const servers = [{ id: 'one', name: 'Old world', serverPath, serverType: 'vanilla', ram: 256, ...server }];
  writeFileSync(list(), JSON.stringify(servers));
  return serverPath;
}

/** The process id of the host that uses a user-data folder. */
const hostOf = (userData: string): number | undefined =>
  readdirSync('/proc')
    .filter((name) => /^\d+$/.test(name))
    .map(Number)
    .find((pid) => {
      // A process can end between the listing and this read. The read then throws, and the process
      // counts as no match.
      try {
        // The kernel separates the arguments with NUL characters. For example,
        // `node\0/a/dist/main.js\0--user-data=/u\0` gives the script `/a/dist/main.js` and the
        // arguments `--user-data=/u` and an empty one.
        const [, script, ...args] = readFileSync(`/proc/${pid}/cmdline`, 'utf8').split('\0');
        return script?.endsWith('/dist/main.js') && args.includes(`--user-data=${userData}`);
      } catch {
        return false;
      }
    });

/**
 * Asks the running application through its page, so the answers before and after an update can be
 * compared as a whole.
 */
const seen = (page: Page) =>
  page.evaluate(async () => {
    // `lastSeenVersion` changes with the release notes, so it is not compared.
    const { lastSeenVersion, ...preferences } = await window.hostBridge.getUserPreferences();
    return { version: await window.hostBridge.getAppVersion(), preferences };
  });

test('a package runs where it is unpacked, and updates itself without changing servers or settings', async () => {
  expect(readdirSync(application).sort()).toEqual(
    ['LICENSES.txt', 'dist', 'node', 'node_modules', 'package.json', 'resources', 'vezorivarive'].sort(),
  );
  expect(readFileSync(join(application, 'LICENSES.txt'), 'utf8')).toMatch(
    /SIL OPEN FONT LICENSE[\s\S]*GNU LESSER GENERAL PUBLIC LICENSE/,
  );
  expect(readdirSync(join(application, 'resources/portablemc'))).toEqual(['LICENSE.txt', 'portablemc']);
  expect(filesIn(application).filter((file) => /\.(tsx?|map)$/.test(file))).toEqual([]);
  const native =
    "import('@napi-rs/keyring').then(() => import('node-datachannel')).then(() => console.log('fine'))";
  // Runs the package's own Node in the package's folder, so that the modules come from there. The
  // imports are chained, and `fine` appears only if both native modules load on this system.
  const loaded = await runProgram(join(application, 'node/node'), ['-e', native], { cwd: application });
  expect(loaded).toMatchObject({ stdout: 'fine\n', stderr: '' });

  await writeServer({});
  const preferences = {
    initialSetupCompleted: true,
    lastSeenVersion: version,
    discordPresenceEnabled: false,
  };
  writeFileSync(join(user.userData, 'user-preferences.json'), JSON.stringify(preferences));
  // The port is chosen here because the new version takes over the same argument, which lets the
  // test attach to it as well.
  const port = await freePort();
  const first = user.start({
    program: join(application, 'vezorivarive'),
    args: [`--remote-debugging-port=${port}`],
    env: world.env,
  });
  const before = await seen(await first.attach(port));
  expect(before).toMatchObject({ version, preferences: { discordPresenceEnabled: false } });
  // Nothing in the test closes the first application. It ends by itself to make room for the new
  // version.
  expect(await first.exited, first.output).toBe(0);

  // The old version has started the new one.
  const pid = await vi.waitUntil(() => hostOf(user.userData), { timeout: 20_000 });
  // The new version is not a child of this test, so its exit cannot be awaited directly. `tail`
  // ends when that process does, and so gives `RunningApplication` a child to watch.
  const second = new RunningApplication(spawn('tail', [`--pid=${pid}`, '-f', '/dev/null']));
  after.push(async () => {
    // The process is normally gone by now, and `process.kill` throws for a process that does not
    // exist.
    if (isAlive(pid)) process.kill(pid);
    await second.exited;
  });
  const now = await seen(await second.attach(port));
  // Only the version may differ from the state before the update.
  expect(now).toEqual({ ...before, version: NEXT });
  const [kept] = JSON.parse(readFileSync(list(), 'utf8'));
  expect(kept).toMatchObject({ id: 'one', name: 'Old world' });
  // The old version is deleted, and the program is still at the place that the user and the desktop know.
  const left = () => readdirSync(application).sort().join();
  await vi.waitUntil(() => left() === 'vezorivarive,vezorivarive.versions', { timeout: 20_000 });
  expect(readdirSync(place)).toEqual([NAME]);
  const entries = join(user.home, '.local/share/applications');
  const [entry = ''] = readdirSync(entries).filter((name) => name.endsWith('.desktop'));
  expect(readFileSync(join(entries, entry), 'utf8')).toContain(`/${NAME}/vezorivarive`);

  // Without the application's files, the window cannot ask what closing should do, and closes at once.
  const page = await second.attach(port);
  rmSync(application, { recursive: true });
  await page.close({ runBeforeUnload: true });
  await vi.waitUntil(() => !isAlive(pid), { timeout: 20_000 });
});

test('a failed update is reported, and a downloaded one waits for running servers', async () => {
  const serverPath = await writeServer({ startOnAppLaunch: true });
  mkdirSync(join(user.userData, 'updates'));
  const failure = { code: 'updateEndedAtStart', values: { version: '98.0.0' } };
  // Written before the start, so the application finds an earlier attempt at 98.0.0 and reports
  // it.
  const tried = { tried: '98.0.0', failure };
  writeFileSync(join(user.userData, 'updates', 'notes.json'), JSON.stringify(tried));
  const whole = readFileSync(next);
  // Half of the package no longer matches the feed, so the first download must fail.
  writeFileSync(next, whole.subarray(0, whole.length / 2));
  // The other test uses the same file, so it is made whole again even if this test stops early.
  after.push(() => writeFileSync(next, whole));

  const program = join(application, 'vezorivarive');
  // New servers are created in the home, whose path must not contain spaces. The checkout's path may.
  const home = mkdtempSync(join(tmpdir(), 'home-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true, maxRetries: 5 }));
  const { application: running, page } = await user.open({ program, env: { ...world.env, HOME: home } });
  const says = (text: string | RegExp) => page.getByText(text).first().waitFor();
  await says(/Update failed: Version 98\.0\.0/);
  // The lookahead skips the message about version 98.0.0, so this finds the second failure, that
  // of the broken download.
  await says(/Update failed: (?!Version)/);
  await says('Online');

  writeFileSync(next, whole);
  const look = () => page.evaluate(() => window.hostBridge.checkForUpdates());
  expect(await look()).toMatchObject({ type: 'auto', hasUpdate: true, latestVersion: NEXT });
  await says(`VezorIvarive v${NEXT} is ready`);
  // A restart that must not happen cannot be awaited, so the test gives it two seconds and then
  // looks again.
  await new Promise((resolve) => setTimeout(resolve, 2000));
  await says('Online');
  expect(installed()).toBe(version);

  await page.getByRole('button', { name: 'Stop', exact: true }).click();
  await says('Offline');
  /** Checks for updates, and verifies that the application does not close for one. */
  const staysAt = async (heading: string) => {
    await page.getByRole('heading', { name: heading, level: 1 }).waitFor();
    await look();
    await new Promise((resolve) => setTimeout(resolve, 2000));
    await page.getByRole('heading', { name: heading, level: 1 }).waitFor();
  };
  await page.keyboard.press('Control+n');
  await staysAt('Server Type Setup');
  const go = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await go('Next');
  await go('Next');
  await page.getByLabel('Name Your Server').fill('New world');
  await go('Next');
  // The download takes 8 seconds, longer than the 2 seconds in `staysAt`, so the setup is still
  // running during the whole check.
  world.vendor.behave({ route: 'GET /v1/objects/:id/server.jar', delayMs: 8000 });
  await go('Launch Server');
  await staysAt('Setting Up Your Server');
  // The setup must be finished before the signal: the list then holds the old server and the new
  // one.
  await expect.poll(() => JSON.parse(readFileSync(list(), 'utf8')).length, { timeout: 60_000 }).toBe(2);

  running.process.kill('SIGTERM');
  expect(await running.exited, running.output).toBe(0);
  // The waiting update is installed when the application ends, but the next line checks that the
  // new version is not started.
  expect(installed()).toBe(NEXT);
  expect(hostOf(user.userData), 'the user has closed it').toBeUndefined();
  expect(readdirSync(join(serverPath, 'world'))).toContain('level.dat');
});
