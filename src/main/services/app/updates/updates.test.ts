/*
 * Drives the updater against real files, child processes and a local feed. install() builds
 * version 0 in a temporary folder, packs and serves another version, and returns an Updater
 * together with a window that records messages. The tests check, download, install and start, then
 * compare three things: the messages, the version the program prints, and the starts it has
 * recorded. The folder and the list of clean-up steps are shared and renewed for each test. The
 * updater's own modules are imported inside the tests, because they must load after the user data
 * folder and the feed are set up.
 */
import { execFileSync, spawn } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { once } from 'node:events';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { create } from 'tar';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { isAlive } from '#node/processes';
import { canMount, smallDisk } from '#node/testing/small-disk';
import type { Failure } from '#shared/texts/failures';
import type { DownloadedUpdate, UpdateInfo } from '#shared/types/contract/app/updates';
import { startStandIns } from '../../../../../sandbox/services-file';
import { createUpdateFeed } from '../../../../../sandbox/stand-ins/updates';
import { START_SCRIPT } from '../../../../../scripts/packaging/application.mjs';
import { feedName, writeFeed } from '../../../../../scripts/packaging/feed.mjs';
import { WatchingWindow } from '../../servers/running/testing/window';

// The first test compiles half of the host, which can take long on a busy machine.
vi.setConfig({ testTimeout: 120_000 });

let folder: string;
/**
 * Helpers and tests push a step here for whatever they start; afterEach runs them, so a failed
 * expectation leaves no server or process behind.
 */
const after: (() => unknown)[] = [];

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'updates-'));
  // This has to stay the last argument until the test ends, because afterEach removes it with a
  // plain pop().
  process.argv.push(`--user-data=${join(folder, 'user-data')}`);
  // Gives each test fresh modules, so no preferences or update state carry over from the test
  // before.
  vi.resetModules();
});
afterEach(async () => {
  // splice(0) empties the list, so no step runs twice. In reverse order, the proxy closes before
  // the feed it redirects to, and the folder is deleted only after all of them.
  for (const end of after.splice(0).reverse()) await end();
  process.argv.pop();
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

/** An application with the real start script. Instead of Node, a script prints the version and records each start. */
function writeApplication(place: string, version: string, start = 'exec sleep 0.1'): void {
  mkdirSync(join(place, 'node'), { recursive: true });
  // The first shift drops the argument that the start script puts before the user's own. A
  // --version call prints and leaves without a record, so asking for the version never counts as a
  // start. Another call appends a line such as "99.0.0 --again" and then runs the given command,
  // whose exit code decides whether the start succeeds.
  const node = `#!/bin/sh
shift
[ "$1" = --version ] && echo ${version} && exit
echo "${version} $*" >> '${join(folder, 'starts')}'
${start}
`;
  writeFileSync(join(place, 'node', 'node'), node, { mode: 0o755 });
  writeFileSync(join(place, 'vezorivarive'), START_SCRIPT, { mode: 0o755 });
  writeFileSync(join(place, 'package.json'), '{"installation":"folder"}');
}

/**
 * One line for each start, oldest first. As long as nothing has started there is no file, which
 * counts as an empty list.
 */
function starts(): readonly string[] {
  const file = join(folder, 'starts');
  return existsSync(file) ? readFileSync(file, 'utf8').trim().split('\n') : [];
}

/**
 * An empty offer is the good case: version 99.0.0, signed, able to run, with nothing to interrupt
 * and default preferences.
 */
interface Offer {
  readonly version?: string;
  /** What the new version does when it starts. */
  readonly start?: string;
  /** The version that the new version reports. */
  readonly says?: string;
  /**
   * Signed unless this is exactly false.
   */
  readonly isSigned?: boolean;
  /** Changes the text of the feed. */
  readonly damage?: (feed: string) => string;
  /**
   * The answer to whether an update would interrupt something; true puts the installation off
   * until the application quits.
   */
  readonly isBusy?: boolean;
  readonly preferences?: object;
  /** Answers requests for such a file instead of the feed. */
  readonly instead?: { readonly of: string; readonly answer: (response: ServerResponse) => void };
}

/** Sends zeros until the connection is closed. */
function sendWithoutEnd(response: ServerResponse): void {
  const zeros = Buffer.alloc(1024 * 1024);
  const more = () => {
    // write() returns false once the buffer is full, which ends the loop until "drain" calls it
    // again. Without that pause the zeros would pile up in memory and block the event loop.
    while (!response.destroyed && response.write(zeros));
  };
  response.on('drain', more);
  more();
}

/** Starts a proxy that answers some requests itself, and returns its address. */
async function startBefore(address: string, { of, answer }: NonNullable<Offer['instead']>): Promise<string> {
  const server = createServer(({ url = '' }, response) => {
    if (url.endsWith(of)) answer(response);
    else response.writeHead(302, { location: address + url }).end();
  }).listen(0, '127.0.0.1');
  // Port 0 lets the system pick a free port, which is known only once the server listens.
  await once(server, 'listening');
  after.push(() => {
    // An endless answer would otherwise hold its connection open, and close() would never finish.
    server.closeAllConnections();
    server.close();
  });
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

/** Installs version 0 and a feed that offers another one. */
async function install({ version = '99.0.0', damage = (feed) => feed, ...offer }: Offer) {
  const place = join(folder, 'app');
  writeApplication(place, '0');
  const shop = join(folder, 'shop');
  // The version inside the archive may differ from the one the feed names: with says set to
  // "Segmentation fault", the feed still offers 99.0.0.
  writeApplication(join(shop, 'app'), offer.says ?? version, offer.start);
  const archive = join(shop, 'app.tar.gz');
  await create({ file: archive, gzip: true, cwd: shop }, ['app']);
  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const key = join(folder, 'key.pem');
  writeFileSync(key, privateKey.export({ type: 'pkcs8', format: 'pem' }));
  // Has to be set before writeFeed runs, which gets no key as an argument.
  vi.stubEnv('VEZORIVARIVE_SIGNING_KEY', offer.isSigned === false ? '' : key);
  const name = feedName(`linux-${process.arch}`, version);
  writeFeed(shop, { name, version, files: [archive] });
  // The feed is changed only after writeFeed is done, so a signature in it still belongs to the
  // values before the change.
  writeFileSync(join(shop, name), damage(readFileSync(join(shop, name), 'utf8')));
  const signingKey = publicKey.export({ type: 'spki', format: 'pem' }).toString();
  after.push(await startStandIns(createUpdateFeed(shop, signingKey)));
  if (offer.instead) {
    const services = process.env.VEZORIVARIVE_SERVICES ?? '';
    const settings = JSON.parse(readFileSync(services, 'utf8'));
    settings.updates.feed = await startBefore(settings.updates.feed, offer.instead);
    writeFileSync(services, JSON.stringify(settings));
  }
  mkdirSync(join(folder, 'user-data'), { recursive: true });
  writeFileSync(join(folder, 'user-data/user-preferences.json'), JSON.stringify(offer.preferences ?? {}));

  // These imports share one module cache, so the preferences, the broadcast window and the
  // workflow are the same objects that the updater uses. Moved to the top of the file, they would
  // load before this test's settings exist.
  const { receiveFromPage } = await import('../../../channels');
  const { setBroadcastRendererWindow } = await import('../broadcast');
  const { userPreferencesService } = await import('../preferences');
  const { InPlaceInstaller } = await import('./installers');
  const { Updater } = await import('./updater');
  const { updateWorkflow: workflow } = await import('../../../workflows/update');
  await userPreferencesService.initialize();
  const page = new WatchingWindow(receiveFromPage);
  setBroadcastRendererWindow(page.window);
  const quit = vi.fn();
  const wouldInterrupt = async () => offer.isBusy ?? false;
  const parts = { workflow, wouldInterrupt, quit, startArguments: () => ['--again'] };
  const program = join(place, 'vezorivarive');
  const renewal = new InPlaceInstaller(program, '.tar.gz');
  // A further call stands for the next run of the application: the new Updater starts without the
  // memory of the first one but finds the same files, window and quit function.
  const run = () => new Updater(renewal, parts);
  // Asks the installed program itself, through its start script, so the result shows what a user
  // would get and not what the updater believes.
  const present = () => execFileSync(program, ['--version'], { encoding: 'utf8' }).trim();
  return { updater: run(), run, page, quit, present, program, renewal, archive };
}

/**
 * Takes the first error since the messages were last cleared. Before waiting for a second one,
 * empty page.messages, or the old one is returned at once.
 */
const failureOf = (page: WatchingWindow) => page.until(() => page.received<Failure>('UPDATE_ERROR')[0]);

it('installs and starts an update at once when nothing would be interrupted', async () => {
  const { updater, page, quit, present } = await install({});
  await updater.runAutoUpdateCheck('startup');
  const downloaded = await page.until(() => page.received<DownloadedUpdate>('UPDATE_DOWNLOADED')[0]);
  expect(downloaded).toEqual({ version: '99.0.0', installs: 'now' });
  // The download alone must not touch the installed program.
  expect(present()).toBe('0');
  await vi.waitUntil(() => quit.mock.calls.length > 0, { timeout: 5000 });
  // quit is only a mock, so the test itself does the step that belongs to quitting.
  await updater.install();
  expect(present()).toBe('99.0.0');
  await vi.waitUntil(() => starts().length > 0, { timeout: 5000 });
  expect(starts()).toEqual(['99.0.0 --again']);
});

it('lets a server keep running, and installs the update when the application quits', async () => {
  const { updater, page, quit, present } = await install({ isBusy: true });
  expect(await updater.checkForUser()).toMatchObject({ updateState: 'downloading' });
  expect(await updater.startUpdate()).toEqual({ success: true });
  const later = { version: '99.0.0', installs: 'later' };
  expect(page.received('UPDATE_DOWNLOADED')).toEqual([later]);
  // Asking again after the download finds the update ready and announces it a second time, which
  // the next line waits for.
  expect(await updater.checkForUser()).toMatchObject({ hasUpdate: true, updateState: 'ready' });
  await page.until(() => page.received('UPDATE_DOWNLOADED')[1]);
  // That something does not happen can only be seen by waiting: an update that wrongly installs at
  // once would call quit in this time.
  await new Promise((resolve) => setTimeout(resolve, 1200));
  expect(quit).not.toHaveBeenCalled();
  await updater.install();
  expect(present()).toBe('99.0.0');
  expect(existsSync(join(folder, 'starts')), 'the user has closed it').toBe(false);
});

// Each row gives the offered version, the preferences changed after the download, whether the user
// then asks for the update, and the version present after quitting.
it.each<[string, string, object, boolean, string]>([
  [
    'keeps the old version after automatic updates were switched off',
    '99.0.0',
    { autoUpdatesEnabled: false },
    false,
    '0',
  ],
  [
    'installs an update that the user has asked for although they are off',
    '99.0.0',
    { autoUpdatesEnabled: false },
    true,
    '99.0.0',
  ],
  [
    'keeps the old version after the user has left the beta channel',
    '99.0.0-beta.1',
    { updateChannel: 'latest' },
    false,
    '0',
  ],
])('when the application quits, it %s', async (_what, version, now, isAsked, installed) => {
  const preferences = { updateChannel: 'beta' };
  const { updater, page, present } = await install({ version, isBusy: true, preferences });
  await updater.runAutoUpdateCheck('interval');
  await page.until(() => page.received('UPDATE_DOWNLOADED')[0]);
  const { userPreferencesService } = await import('../preferences');
  // The update is already downloaded here, so the old version can only stay if install() looks at
  // the preferences again. The beta row starts on the beta channel for the same reason: otherwise
  // nothing would be downloaded.
  for (const [key, value] of Object.entries(now)) await userPreferencesService.set(key, value);
  if (isAsked) expect(await updater.startUpdate()).toEqual({ success: true });
  await updater.install();
  expect(present()).toBe(installed);
});

it('does not offer an update again that the user has already asked for', async () => {
  const { updater, page } = await install({ isBusy: true, preferences: { autoUpdatesEnabled: false } });
  expect(await updater.startUpdate()).toEqual({ success: true });
  expect(await updater.checkForUser()).toMatchObject({ updateState: 'ready' });
  expect(page.received('UPDATE_AVAILABLE_MANUAL')).toEqual([]);
});

/**
 * Replaces the first character of the digest by one that surely differs: "A" becomes "B", anything
 * else becomes "A". The length stays the same, so only the value is wrong.
 */
const other = (text: string) =>
  text.replace(/sha512: ./, (start) => `${start.slice(0, -1)}${start.endsWith('A') ? 'B' : 'A'}`);

// Each row spoils one thing and names the expected failure code. The size row puts a 1 before the
// digits, so 500 would become 1500.
it.each<[string, Offer, string]>([
  ['was not signed', { isSigned: false }, 'updateUntrusted'],
  [
    'has another version than the signed one',
    { damage: (feed) => feed.replace('99.0.0', '99.0.1') },
    'updateUntrusted',
  ],
  ['has another digest than the signed one', { damage: other }, 'updateUntrusted'],
  ['has another size', { damage: (feed) => feed.replace(/size: /, 'size: 1') }, 'unexpected'],
  ['does not run here', { says: 'Segmentation fault' }, 'updateDoesNotRun'],
  [
    'is not for this installation',
    { damage: (feed) => feed.replace('.tar.gz', '.deb') },
    'updateWithoutFile',
  ],
])('keeps the current version when the new one %s', async (_what, offer, code) => {
  const { updater, page, quit, present } = await install(offer);
  await updater.runAutoUpdateCheck('interval');
  expect((await failureOf(page)).code).toBe(code);
  // Quitting after a failed update must not install what was rejected.
  await updater.install();
  expect(present()).toBe('0');
  expect(quit).not.toHaveBeenCalled();
  expect(readdirSync(folder).filter((name) => name.startsWith('app'))).toEqual(['app']);
});

/** Like a click on the program. */
async function startByHand(program: string): Promise<void> {
  // Returns only when the start script has ended, so whatever it does after a failed start is done
  // too.
  await once(spawn(program, ['--again'], { stdio: 'ignore' }), 'exit');
}

it.each([
  ['at once', false],
  ['when the application quits', true],
])(
  'restores the old version, and reports that once, if the new version, installed %s, does not start',
  async (_when, isBusy) => {
    // Exit code 3 right after the start is recorded stands for a version that cannot start.
    const { updater, run, page, quit, present, program } = await install({ start: 'exit 3', isBusy });
    await updater.runAutoUpdateCheck('startup');
    if (isBusy) await page.until(() => page.received('UPDATE_DOWNLOADED')[0]);
    else await vi.waitUntil(() => quit.mock.calls.length > 0, { timeout: 5000 });
    await updater.install();
    // An update installed on quitting does not start by itself, so the user's next click is its
    // first start.
    if (isBusy) await startByHand(program);
    await vi.waitUntil(() => starts().length === 2, { timeout: 5000 });
    // The old version gets the same arguments as the failed one, so the user's start is not lost.
    expect(starts()).toEqual(['99.0.0 --again', '0 --again']);
    expect(present()).toBe('0');

    // The start script has already put the old version back; the next run only finds out about it,
    // reports it and tidies up.
    const later = run();
    await later.finishEarlierUpdate();
    expect(await failureOf(page)).toEqual({
      code: 'updateEndedAtStart',
      values: { version: '99.0.0' },
    });
    expect(readdirSync(join(folder, 'app')).sort()).toEqual(['node', 'package.json', 'vezorivarive']);
    // From here on only new messages count: neither an automatic check nor another run may bring
    // up the failed version again.
    page.messages.length = 0;
    await later.runAutoUpdateCheck('startup');
    await run().finishEarlierUpdate();
    expect(page.messages).toEqual([]);
    // A check by the user does offer the failed version, marked as such, and it is downloaded
    // again only on request.
    await later.checkForUser();
    const info = await page.until(() => page.received<UpdateInfo>('UPDATE_AVAILABLE_MANUAL')[0]);
    expect(info).toMatchObject({ latestVersion: '99.0.0', hasFailedHere: true });
    expect(await later.startUpdate()).toEqual({ success: true });
    expect(page.received('UPDATE_DOWNLOADED')).toMatchObject([{ version: '99.0.0' }]);
  },
);

it('restores the old version after a power cut during the first start of the new one', async () => {
  // Sleeping for a minute keeps the first start undecided, so the processes can be killed in the
  // middle of it.
  const { renewal, archive, program, present } = await install({ start: 'exec sleep 60' });
  await renewal.prepare(archive, '99.0.0');
  await renewal.install('99.0.0', undefined);
  // A second click during the first start changes nothing.
  for (const number of [1, 2]) {
    // A detached process leads its own process group, so the negative pid below kills the start
    // script together with its children.
    const { pid = 0 } = spawn(program, { stdio: 'ignore', detached: true });
    after.push(() => isAlive(pid) && process.kill(-pid, 'SIGKILL'));
    // Waiting for the recorded start as well makes sure that the second click has really got as
    // far as the program, since the trial file exists from the first.
    await vi.waitUntil(() => existsSync(`${program}.trial`) && starts().length === number);
  }
  expect(present()).toBe('99.0.0');
  // Runs the two kill steps just added, and takes them off the list; the steps from install() stay
  // for afterEach. The trial file remains, as after a power cut, and the next start has to notice
  // it.
  for (const end of after.splice(-2)) await end();
  await startByHand(program);
  expect(present()).toBe('0');
});

it('an update never leaves the user without a program, and deletes the old version once the new one has started', async () => {
  const { renewal, archive, program, present } = await install({});
  await renewal.prepare(archive, '99.0.0');
  // A file of the user inside the program's folder has to survive both the update and the
  // clean-up.
  writeFileSync(join(folder, 'app', 'mine.txt'), 'of the user');
  let isInstalling = true;
  const watch = (async () => {
    while (isInstalling) {
      expect(existsSync(program)).toBe(true);
      // Gives way to the installation between two looks; without it this loop would never let the
      // installation go on.
      await new Promise(setImmediate);
    }
  })();
  await renewal.install('99.0.0', undefined);
  isInstalling = false;
  // Makes the test fail if the program was absent at one of the looks.
  await watch;
  expect(execFileSync(`${program}.old`, ['--version'], { encoding: 'utf8' })).toBe('0\n');
  // The running application does not have the new version's number yet, so this call has to leave
  // the old version alone.
  await renewal.confirm();
  expect(existsSync(`${program}.old`), 'another version runs').toBe(true);
  const { application } = await import('../../../application');
  application.version = '99.0.0';
  const node = join(folder, 'app/node/node');
  // The copied binary gives a process whose executable lies in the old version's folder. A process
  // of the script that was here would count as /bin/sh instead.
  copyFileSync('/bin/sleep', node);
  const otherRun = spawn(node, ['60']);
  after.push(() => otherRun.kill());
  await once(otherRun, 'spawn');
  await renewal.confirm();
  expect(existsSync(node), 'another run still uses the old version').toBe(true);
  otherRun.kill();
  await once(otherRun, 'exit');
  await renewal.confirm();
  // The old node folder and package.json are gone, while the file of the user is still there.
  expect(readdirSync(join(folder, 'app')).sort()).toEqual([
    'mine.txt',
    'vezorivarive',
    'vezorivarive.versions',
  ]);
  expect(present()).toBe('99.0.0');
});

it.each([
  ['stays when it starts', 'exec sleep 0.1', '99.0.0'],
  ['is replaced by the old one when it does not start', 'exit 3', '0'],
])('replaces an AppImage; the new one %s', async (_what, start, expected) => {
  const { InPlaceInstaller } = await import('./installers');
  const program = join(folder, 'My.AppImage');
  /** A real AppImage unpacks itself before it starts. */
  const write = (path: string, version: string) => {
    // The unpacked content lies outside the names starting with "My", so the last check sees only
    // what the installer leaves beside the program.
    const image = join(folder, `image-${version}`);
    writeApplication(image, version, version === '0' ? undefined : start);
    const script = `#!/bin/sh\nAPPDIR='${image}' APPIMAGE='${program}' exec '${image}/vezorivarive' "$@"\n`;
    writeFileSync(path, script, { mode: 0o755 });
  };
  write(program, '0');
  write(join(folder, 'download'), '99.0.0');
  const renewal = new InPlaceInstaller(program, '.AppImage');
  await renewal.prepare(join(folder, 'download'), '99.0.0');
  await renewal.install('99.0.0', undefined);
  // This is the first start after the installation, which decides whether the new version stays or
  // the old one returns.
  await startByHand(program);
  expect(execFileSync(program, ['--version'], { encoding: 'utf8' }).trim()).toBe(expected);
  await renewal.clear(() => false);
  await renewal.confirm();
  expect(readdirSync(folder).filter((name) => name.startsWith('My'))).toEqual(['My.AppImage']);
});

it('lets two runs with different user data prepare the same version', async () => {
  const { renewal, archive, program } = await install({});
  // Neither call may fail because the other one has already put the version in place, and no
  // half-finished folder may remain beside it.
  await Promise.all([renewal.prepare(archive, '99.0.0'), renewal.prepare(archive, '99.0.0')]);
  expect(readdirSync(`${program}.versions`)).toEqual(['99.0.0']);
});

it('downloads a version that does not run only once, and deletes its files', async () => {
  const { updater, run, page } = await install({ says: 'Segmentation fault' });
  await updater.runAutoUpdateCheck('startup');
  await failureOf(page);
  // The archive is deleted, but the notes stay for the next run.
  expect(readdirSync(join(folder, 'user-data/updates'))).toEqual(['notes.json']);
  page.messages.length = 0;
  const next = run();
  await next.finishEarlierUpdate();
  await next.runAutoUpdateCheck('startup');
  // Leaves time for a late message before the check that there is none.
  await new Promise((resolve) => setTimeout(resolve, 200));
  expect(page.messages).toEqual([]);
});

// Needs the right to mount a small disk, and is skipped elsewhere. The second row announces 2 **
// 31 bytes, which is 2 GiB and about four times the disk; the first announces nothing, so the
// limit has to be noticed while data arrives.
it.runIf(canMount).each<[string, number | undefined, string]>([
  ['never ends', undefined, 'diskFull'],
  ['is far too large', 2 ** 31, 'unexpected'],
])('keeps disk space free when the download %s', async (_what, length, code) => {
  const disk = join(folder, 'user-data');
  // The disk must be mounted before install() writes the preferences into this folder. "using"
  // releases it when the test function ends, before afterEach deletes the folder.
  using _mounted = smallDisk(disk, '520m');
  const answer = (response: ServerResponse) => {
    if (length) response.setHeader('content-length', length);
    sendWithoutEnd(response);
  };
  // Takes the size line out of the feed, so the downloader cannot stop merely because the size
  // differs from the stated one.
  const damage = (feed: string) => feed.replace(/ +size: .*\n/, '');
  const { updater, page } = await install({ damage, instead: { of: '.tar.gz', answer } });
  await updater.runAutoUpdateCheck('startup');
  expect((await failureOf(page)).code).toBe(code);
  expect(readdirSync(join(disk, 'updates'))).toEqual(['notes.json']);
});

it('stops reading a feed that never ends', async () => {
  const { updater } = await install({ instead: { of: '.yml', answer: sendWithoutEnd } });
  // The check has to come back with an error although the answer never ends.
  expect(await updater.checkForUser()).toMatchObject({
    error: expect.stringContaining('above the size limit'),
  });
});

it('reports a damaged feed only when the user started the check', async () => {
  const { updater, page } = await install({ damage: () => 'sorry: true' });
  // Nobody waits for the result of this check, so the failure stays silent; the same feed gives an
  // error to a user who asks.
  await updater.runAutoUpdateCheck('interval');
  expect(page.messages).toEqual([]);
  expect(await updater.checkForUser()).toMatchObject({
    isUpToDate: false,
    error: 'Invalid response from update server',
  });
});

it('offers the update when automatic updates are off', async () => {
  const { updater, page } = await install({ preferences: { autoUpdatesEnabled: false } });
  expect(await updater.checkForUser()).toMatchObject({
    updateState: 'offered',
    hasUpdate: true,
    latestVersion: '99.0.0',
  });
  const info = await page.until(() => page.received<UpdateInfo>('UPDATE_AVAILABLE_MANUAL')[0]);
  expect(info).toMatchObject({
    latestVersion: '99.0.0',
    detectedManager: 'direct',
    updateCommand: '',
    hasFailedHere: false,
  });
  // With automatic updates off, an offer must not start a download.
  expect(page.received('UPDATE_DOWNLOADED')).toEqual([]);
});

// The running version lies between 0.0.1 and 99.0.0. Forcing reports an update even when there is
// none newer, while isUpToDate keeps telling the truth. A version that cannot be parsed ends up as
// an error in the result instead of being thrown.
it.each<[string, boolean, object]>([
  ['99.0.0', false, { hasUpdate: true, isUpToDate: false }],
  ['0.0.1', false, { hasUpdate: false, isUpToDate: true }],
  ['0.0.1', true, { hasUpdate: true, isUpToDate: true }],
  ['soon', false, { hasUpdate: false, isUpToDate: false, error: 'Invalid Version: soon' }],
])('a manual check that finds %s, forced: %s', async (version, force, expected) => {
  await install({ version });
  const { checkForManualUpdate } = await import('./manual-check');
  expect(await checkForManualUpdate(force)).toMatchObject(expected);
});

// 0.13.0-beta.1 beats 0.12.0 because 13 is greater than 12 before the beta part is looked at.
// 0.12.0 and 0.12.0-beta.3 have equal numbers, and then the one without a beta part is newer.
it.each<[string, readonly string[], string]>([
  ['a newer beta version', ['0.12.0', '0.13.0-beta.1'], '0.13.0-beta.1'],
  ['a stable version after its beta', ['0.12.0', '0.12.0-beta.3'], '0.12.0'],
  ['no beta version', ['0.12.0'], '0.12.0'],
  ['only a beta version', ['0.13.0-beta.1'], '0.13.0-beta.1'],
])('offers the newest version on the beta channel: %s', async (_what, published, newest) => {
  const shop = join(folder, 'feeds');
  mkdirSync(shop);
  for (const version of published) {
    writeFeed(shop, { name: feedName(`linux-${process.arch}`, version), version, files: [] });
  }
  after.push(await startStandIns(createUpdateFeed(shop)));
  const { readFeed } = await import('./feed');
  expect((await readFeed('beta')).version).toBe(newest);
});
