import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { afterAll, afterEach, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { mockMachine, stubTemporaryFolder } from '#node/testing/machine';
import { formatStage, type Stage } from '#shared/texts/stages';
import type { CachedJavaEntry } from '#shared/types/contract/servers/java';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { type JavaVendorEntry, javaVendor, writeJdk } from '../../../../../sandbox/stand-ins/java-vendor';
import { minecraft } from '../../../../../sandbox/stand-ins/minecraft';
import { WatchingWindow } from '../running/testing/window';

const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-java-host-'));
const place = (...path: readonly string[]) => join(folder, ...path);
/** The folder of other Java installations. */
const others = place('others');
const root = place('user-data', 'java');

/**
 * These are types only and load nothing. The modules themselves must wait for `beforeAll`, because
 * `index.ts` creates its `JavaRuntimes` as soon as it is loaded.
 */
let vendor: Awaited<ReturnType<typeof javaVendor>>;
let java: typeof import('.');
let list: typeof import('../list');
let receiveFromPage: typeof import('../../../channels').receiveFromPage;
/** The user's choice in the file dialog. */
let picked: string[] = [];

/**
 * Call this only inside a test: `receiveFromPage` has no value until `beforeAll` has run.
 */
const openWindow = () => new WatchingWindow(receiveFromPage);

beforeAll(async () => {
  vendor = await javaVendor();
  const stop = await startStandIns(vendor, minecraft(), connectivity());
  vi.stubEnv('SANDBOX_HOSTS', vendor.environment().SANDBOX_HOSTS);
  // `commonPaths` includes `JAVA_HOME`, which brings this folder into the search for installed
  // runtimes.
  vi.stubEnv('JAVA_HOME', others);
  // From here on `tmpdir()` means this folder, so a test can check that nothing was left in it.
  // The enclosing folder was created before, in the real temporary folder.
  stubTemporaryFolder(place('temporary'));
  mkdirSync(place('temporary'));
  await import(pathToFileURL('sandbox/https-transport.mjs').href);
  // Must come before the imports below, since the user data folder is read while `index.ts` loads.
  process.argv.push(`--user-data=${place('user-data')}`);
  ({ receiveFromPage } = await import('../../../channels'));
  list = await import('../list');
  java = await import('.');
  // Reads `picked` when the dialog opens, not now, so a test can set its choice later.
  java.registerJavaHandlers({ chooseFiles: async () => picked });
  return stop;
});
beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vendor.behave();
  // Empties the same array instead of replacing it, so that `downloads` counts from zero in every
  // test.
  vendor.requests.length = 0;
});
afterEach(() => {
  // `root` can also be a plain file, left by the test in which nothing can be written. `rmSync`
  // removes either kind, and `force` accepts a missing path.
  for (const path of [others, root]) rmSync(path, { recursive: true, force: true });
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Changes only the announced checksum. The archive itself still arrives whole, so the comparison
 * is what has to fail.
 */
const withOtherChecksum = (entry: JavaVendorEntry) => ({
  ...entry,
  binary: { ...entry.binary, package: { ...entry.binary.package, checksum: 'a'.repeat(64) } },
});
/**
 * Counts requests for archives only. Requests for descriptions of releases do not end in `gz` and
 * are left out.
 */
const downloads = () => vendor.requests.filter(({ path }) => /^\/assets\/.*gz$/.test(path)).length;

describe('a server without a Java', () => {
  it('gets one, with a single download for all callers', async () => {
    const [one, other] = [openWindow(), openWindow()];
    expect(await other.ask('java-list-subscribe')).toEqual({ success: true });
    const wanted = { javaPath: 'jdk-21', majorVersion: 21 };
    // The three requests start before any of them can finish. Two come from the same window for
    // different servers, and one comes from another window without a server.
    const checks = await Promise.all([
      one.ask('check-and-download-java', { ...wanted, serverId: 'a' }),
      one.ask('check-and-download-java', { ...wanted, serverId: 'b' }),
      other.ask('check-and-download-java', wanted),
    ]);
    const javaPath = join(root, 'jdk-21/bin/java');
    // Callers that joined the running download are also told `downloaded: true`, although only one
    // archive was fetched.
    expect(checks).toEqual(Array(3).fill({ success: true, javaPath, downloaded: true }));
    expect(downloads()).toBe(1);
    // Progress carries the id of the server that asked, so one window can tell its two requests
    // apart. Each server gets both stages in this order, even though they share a download.
    for (const serverId of ['a', 'b']) {
      const stages = ['Downloading Java', 'Extracting Java'];
      expect(
        one
          .received<{ serverId: string }>('java-download-progress')
          .filter((told) => told.serverId === serverId),
      ).toMatchObject(stages.map((stage) => ({ majorVersion: 21, stage, serverId })));
    }
    const entry = { path: javaPath, version: '21.0.9', majorVersion: 21, isQuorlJava: true };
    // Looks for one matching message among several, because subscribing has already sent the list
    // as it was before.
    expect(other.received('java-list-updated')).toContainEqual({
      list: [{ ...entry, updatedAt: expect.any(String) }],
    });

    expect(await java.checkAndDownloadJava(wanted)).toEqual({ success: true, javaPath, downloaded: false });
    expect(await other.ask('wait-for-java-download', wanted)).toBe(javaPath);
    expect(await other.ask('is-java-version-installed', 21)).toMatchObject({ value: { isInstalled: true } });
    expect(downloads()).toBe(1);
  });

  it.each<[when: string, find: (javaPath: string) => Promise<unknown>]>([
    ['it is created', () => java.checkAndDownloadJava({ javaPath: 'jdk-21', majorVersion: 21 })],
    ['it starts', (javaPath) => java.checkAndFixJavaPath(javaPath, 'a')],
  ])('gets a new one if the old one is damaged when %s', async (_when, find) => {
    const path = join(root, 'jdk-21/bin/java');
    mkdirSync(dirname(path), { recursive: true });
    // The file exists and may be executed but ends with an error, so a check for mere existence
    // would wrongly accept it.
    writeFileSync(path, '#!/bin/sh\nexit 1\n', { mode: 0o755 });
    const check = await find(path);
    expect(downloads()).toBe(1);
    // The new runtime may be beside the damaged one, which may still be in use. Only working ones are listed.
    const present = await java.getInstalledJavaPath(21);
    expect(check).toMatchObject({ javaPath: present });
    expect(await java.findInstalledJavas()).toContainEqual({ path: present, version: '21.0.9' });
  });

  // The faults strike at different steps: connecting, receiving, comparing the checksum and
  // writing. For the last one, a plain file takes the place of the folder for runtimes.
  it.each<[reason: string, spoil: () => unknown]>([
    ['the vendor is unreachable', () => vendor.behave({ refuse: 'connection' })],
    ['the download breaks off', () => vendor.behave({ route: 'GET /assets/:name', cutAfter: 0 })],
    ['the archive is another one', () => Object.assign(vendor.options, { describe: withOtherChecksum })],
    ['nothing can be written', () => writeFileSync(root, '')],
  ])('gets an error message when %s, and no incomplete files stay', async (_reason, spoil) => {
    await spoil();
    const page = openWindow();
    const wanted = { javaPath: 'jdk-17', majorVersion: 17 };
    // This request has to be first. It starts the download, and the same request below then finds
    // it running and is answered at once.
    const downloaded = page.ask('download-java-version', 17);
    const answers = [
      page.ask('download-java-version', 17),
      downloaded,
      java.checkAndDownloadJava(wanted),
      page.ask('wait-for-java-download', wanted),
    ];
    const failed = { success: false, error: 'Java download failed' };
    // The answers follow the order of the array above, not the order of the calls. The waiting
    // page gets null because no runtime is found after the failure.
    expect(await Promise.all(answers)).toEqual([
      { success: true, message: 'Already downloading.' },
      failed,
      failed,
      null,
    ]);
    // The description function was changed on the shared vendor, so it must be put back for later
    // tests.
    vendor.options.describe = (entry) => entry;
    expect(readdirSync(tmpdir())).toEqual([]);
    // In the case where nothing can be written, `root` is a file and cannot be listed.
    if (statSync(root).isDirectory()) expect(readdirSync(root)).toEqual([]);
  });
});

it.runIf(process.platform === 'linux')('tells what a Mac lacks to run Java 8', async () => {
  mockMachine({ platform: 'darwin', arch: 'arm64' });
  const told = { failure: { code: 'rosettaMissing', values: { java: 8 } } };
  const wanted = { javaPath: 'jdk-8', majorVersion: 8 };
  // The same failure arrives in two ways: a check for a new server resolves with it, while a check
  // for a starting server rejects. Both stop before a download.
  expect(await java.checkAndDownloadJava(wanted)).toMatchObject({ success: false, ...told });
  await expect(java.checkAndFixJavaPath('jdk-8', 'a')).rejects.toMatchObject(told);
  expect(downloads()).toBe(0);
});

it.runIf(process.platform === 'linux')('replaces a Java that was moved here from an older Mac', async () => {
  mockMachine({ platform: 'darwin', arch: 'arm64' });
  mkdirSync(place('bin'));
  onTestFinished(() => rmSync(place('bin'), { recursive: true }));
  writeFileSync(place('bin', 'uname'), '#!/bin/sh\necho arm64\n', { mode: 0o755 });
  vi.stubEnv('PATH', `${place('bin')}:${process.env.PATH}`);
  const moved = (major: number) => {
    const path = join(root, `jdk-${major}/Contents/Home/bin/java`);
    mkdirSync(dirname(path), { recursive: true });
    // Shells use exit code 126 for a command that was found but cannot be executed.
    writeFileSync(path, '#!/bin/sh\nexit 126\n', { mode: 0o755 });
    return path;
  };
  // Java 21 can be replaced by a download. Java 8 below cannot, so its check rejects and names
  // what is lacking.
  const found = await java.checkAndFixJavaPath(moved(21), 'a');
  expect(await java.findInstalledJavas()).toEqual([{ path: found.javaPath, version: '21.0.9' }]);
  expect(downloads()).toBe(1);
  const told = { failure: { code: 'rosettaMissing', values: { java: 8 } } };
  await expect(java.checkAndFixJavaPath(moved(8), 'a')).rejects.toMatchObject(told);
});

it('searches the real folders of Homebrew instead of its links', async () => {
  const { commonPaths, findJavaExecutables } = await import('./discovery');
  const formula = '/opt/homebrew/opt/openjdk@17/libexec';
  // The empty environment leaves `JAVA_HOME` undefined, and `commonPaths` filters it out.
  expect(commonPaths('darwin', {})).toContain(formula);
  // This layout uses up the search depth exactly: `openjdk.jdk`, `Contents`, `Home` and `bin` are
  // the four levels below the start.
  const javaPath = writeJava(join(others, 'openjdk.jdk/Contents/Home/bin/java'), 'version "17.0.9"');
  expect(await findJavaExecutables(others)).toEqual([javaPath]);
});

it('removes incomplete downloads of an earlier run', async () => {
  // The names contain a process id. 2 ** 22 + 1 is above the highest id that Linux gives out, so
  // its owner cannot be running. The other folder belongs to this very process and must stay.
  const [gone, running] = [2 ** 22 + 1, process.pid].map((pid) => join(root, `.java-update-${pid}-abcdef`));
  for (const path of [gone, running]) mkdirSync(path as string, { recursive: true });
  await java.cleanupTempFiles();
  expect(readdirSync(root)).toEqual([basename(running as string)]);
});

/** Creates a runtime that prints this version. */
function writeJava(path: string, says: string): string {
  // Writes to the error stream, where `java -version` prints too. The text stands in single quotes
  // in the script, so it must not contain one itself.
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\necho '${says}' >&2\n`, { mode: 0o755 });
  return path;
}

describe('a server whose Java is missing', () => {
  // A substitute must have the same major version: 21 does not replace 17. Among several, 17.0.10
  // wins over 17.0.2, so the parts are compared as numbers. `java-8` and `jdk1.8.0_202` both mean
  // 8, and a path without a version, such as `some/bin/java`, gets no substitute.
  it.each<[gone: string, there: string[], instead: string | undefined]>([
    ['jdk-17/bin/java', ['jdk-21/bin/java'], undefined],
    ['jdk-17/bin/java', ['jdk-17.0.2/bin/java', 'jdk-17.0.10/bin/java'], 'jdk-17.0.10/bin/java'],
    [
      'jdk-17.0.2+8/Contents/Home/bin/java',
      ['jdk-17.0.8+7/Contents/Home/bin/java'],
      'jdk-17.0.8+7/Contents/Home/bin/java',
    ],
    ['java-8-openjdk-amd64/bin/java', ['jdk1.8.0_202/bin/java'], 'jdk1.8.0_202/bin/java'],
    ['some/bin/java', ['jdk-17/bin/java'], undefined],
  ])('with the path %s, and with %j on the computer, runs with %s', async (gone, there, instead) => {
    // The version in the parent folder's name must not count.
    const installed = (path: string) => join(others, 'java-99', path);
    // The scripts report version 0, so a match can only come from the names of the folders.
    for (const path of there) writeJava(installed(path), 'version "0"');
    // The saved path must equal the missing one, because `saveJavaPath` leaves a record alone that
    // has changed in the meantime.
    await list.upsertServerInList({ id: 'a', name: 'A', javaPath: installed(gone) });
    const javaPath = installed(instead ?? gone);
    expect(await java.checkAndFixJavaPath(installed(gone), 'a')).toEqual({
      ok: instead !== undefined,
      javaPath,
    });
    expect(await list.getServerRecord('a')).toMatchObject({ javaPath });
  });

  it("gets the application's own again, from its updated folder or by a download", async () => {
    const update = 'jdk-21-quorl-aaaaaaaaaaaaaaaa-12345678/bin/java';
    // Taking `dirname` twice removes `bin/java` and leaves the folder of the runtime.
    await writeJdk(join(root, dirname(dirname(update))), '21.0.5+11');
    const gone = join(root, 'jdk-21/bin/java');
    expect(await java.checkAndFixJavaPath(gone, 'a')).toEqual({ ok: true, javaPath: join(root, update) });
    // A runtime that was chosen before its download has only a name.
    expect(await java.checkAndFixJavaPath('jdk-21', 'a')).toEqual({ ok: true, javaPath: join(root, update) });
    expect(downloads()).toBe(0);

    // The game version of the server has changed since.
    const needs21 = { fitting: [21] };
    const old = join(root, 'jdk-17/bin/java');
    // The missing Java 17 belonged to the application and no longer fits, so the installed 21
    // takes its place without a download.
    expect(await java.checkAndFixJavaPath(old, 'a', needs21)).toEqual({
      ok: true,
      javaPath: join(root, update),
    });
    const byHand = writeJava(join(others, 'java'), 'version "17.0.9"');
    // A working runtime outside the application's folder is kept, although 17 is not among the
    // fitting versions.
    expect(await java.checkAndFixJavaPath(byHand, 'a', needs21)).toEqual({ ok: true, javaPath: byHand });
    expect(downloads()).toBe(0);

    const stages: string[] = [];
    const lost = join(root, 'jdk-17/bin/java');
    const onStage = (stage: Stage) => void stages.push(formatStage(stage));
    // The name asks for 25 but only 17 fits, so 17 is downloaded and ends up at the path in
    // `lost`.
    const fetched = await java.checkAndFixJavaPath('jdk-25', 'a', { onStage, fitting: [17] });
    expect(fetched).toEqual({ ok: true, javaPath: lost });
    expect(stages[0]).toBe('Downloading Java');
    vendor.behave({ refuse: 503 });
    const other = join(root, 'jdk-25/bin/java');
    // A failed download does not throw here. The answer is `ok: false` with the path unchanged.
    expect(await java.checkAndFixJavaPath(other, 'a')).toEqual({ ok: false, javaPath: other });
  });

  it('keeps an existing path, and a command in the PATH', async () => {
    // The first folder holds no `java` itself, so the command has to be found in the second one.
    vi.stubEnv('PATH', `${place()}:${others}`);
    const javaPath = writeJava(join(others, 'java'), 'version "17.0.9"');
    expect(await java.checkAndFixJavaPath(javaPath, 'a')).toEqual({ ok: true, javaPath });
    // A working command stays a command and is not turned into a full path. `getDefaultJava` below
    // does return the full path.
    expect(await java.checkAndFixJavaPath('java', 'a')).toEqual({ ok: true, javaPath: 'java' });
    expect(await java.checkAndFixJavaPath('java21', 'a')).toEqual({ ok: false, javaPath: 'java21' });
    expect(await java.getDefaultJava()).toEqual({ path: javaPath, version: '17.0.9' });
    vi.stubEnv('PATH', place()); // without any Java
    await writeJdk(join(root, 'jdk-21'), '21.0.5+11');
    const own = { ok: true, javaPath: join(root, 'jdk-21/bin/java') };
    expect(await java.checkAndFixJavaPath('java', 'a', { fitting: [21] })).toEqual(own);
  });
});

describe('the list of runtimes', () => {
  it('contains found runtimes, without deleted ones', async () => {
    const page = openWindow();
    const lists = () => page.received('java-list-updated');
    const own = join(root, 'jdk-21/bin/java');
    await writeJdk(join(root, 'jdk-21'), '21.0.5+11');
    // Lies four folders deep, the last level that the search reads. `too/far/away/from/it` is one
    // level deeper and must not be found.
    const small = writeJava(join(others, 'a/b/c/bin/java'), 'version "1.8.0_392" sun.arch.data.model = 32');
    // None of these may appear in the result: version 7 is below the oldest supported one, 8, and
    // `Hello` contains no version.
    for (const [name, says] of [
      ['preview', 'version "26-ea"'],
      ['old', 'version "1.7.0_80"'],
      ['none', 'Hello'],
      ['too/far/away/from/it', 'version "17"'],
    ] as const) {
      writeJava(join(others, name, 'java'), says);
    }
    writeFileSync(join(others, 'java.txt'), '');
    const found = (await page.ask('java-get-all-versions')) as { installations: CachedJavaEntry[] };
    // The search also covers the usual folders of the computer, so runtimes that are really
    // installed there are left out of the comparison.
    const known = found.installations.filter(({ path }) => path.startsWith(folder));
    const updatedAt = expect.stringMatching(/^\d{4}-.*Z$/);
    expect(known).toEqual([
      { path: own, version: '21.0.5', majorVersion: 21, isQuorlJava: true, updatedAt },
      { path: small, version: '1.8.0_392', majorVersion: 8, is32Bit: true, updatedAt },
    ]);

    // Nothing announces the deletion. Subscribing reads the list, which checks that the files
    // exist, drops the missing one and saves the rest.
    rmSync(others, { recursive: true });
    await page.ask('java-list-subscribe');
    const left = found.installations.filter(({ path }) => path !== small);
    expect(lists()).toEqual([{ list: left }]);
    expect(JSON.parse(readFileSync(place('user-data/java-paths.json'), 'utf8'))).toEqual(left);
    await page.ask('java-list-unsubscribe');
    await page.ask('java-get-all-versions');
    // The count stays at one because the search after unsubscribing must not reach this window.
    expect(lists()).toHaveLength(1);
  });

  // The choices are functions, so their files are created inside the test and not while the table
  // is read, when an earlier clean-up would still remove them. `index.ts` stands for a file that
  // cannot be run, and the last row picks a folder whose executable is further down.
  it.each<[pick: () => string[], answer: object]>([
    [() => [], { success: false, message: 'No Java executable or folder selected', isCancelled: true }],
    [() => [place('nowhere')], { success: false, message: 'Selected path is not accessible' }],
    [() => [place('user-data')], { success: false, message: 'No java found in selected folder' }],
    [
      () => [writeJava(join(others, 'java'), 'Hello')],
      { success: false, message: 'Invalid Java executable' },
    ],
    [
      () => [writeJava(join(others, 'java'), 'version "1.7.0_80"')],
      {
        success: false,
        message: 'Java version 1.7.0_80 is not compatible. Java 8, 11, 16, 17, 21, or 25 is required.',
      },
    ],
    [
      () => [join(import.meta.dirname, 'index.ts')],
      { success: false, message: 'Failed to validate Java executable' },
    ],
    [
      () => [dirname(dirname(writeJava(join(others, 'mine/bin/java'), 'version "16.0.2"')))],
      { success: true, path: join(others, 'mine/bin/java'), version: '16.0.2', majorVersion: 16 },
    ],
  ])('accepts the selected runtime or says why not (%#)', async (pick, answer) => {
    const page = openWindow();
    // Subscribing first guarantees at least one message, so the last one shows the list after the
    // choice. Only the accepted runtime may have changed it.
    await page.ask('java-list-subscribe');
    picked = pick();
    expect(await page.ask('java-select-manual')).toMatchObject(answer);
    const told = JSON.stringify(page.received('java-list-updated').at(-1));
    expect(told.includes('16.0.2')).toBe('path' in answer);
  });
});

// Covers the different sources of an answer. The unknown version 1.99 falls back to Java 21 as the
// lowest, and Bedrock accepts even Java 8 for a version number that needs 21 on a Fabric server.
it.each<[versionId: string, major: number, serverType: string | undefined, answer: object]>([
  ['1.21.4', 17, 'fabric', { isCompatible: false, message: 'Compatible with Java 21 only.' }],
  [
    '1.20.4',
    17,
    undefined,
    { isCompatible: true, highestCompatibleVersion: 21, lowestCompatibleVersion: 17 },
  ],
  // Only the vendor knows the Java for these versions.
  ['24w33a', 17, 'vanilla', { isCompatible: false, lowestCompatibleVersion: 21 }],
  ['1.20.2', 17, 'neoforge', { isCompatible: true }],
  ['latest', 25, 'vanilla', { isCompatible: true, lowestCompatibleVersion: 21 }],
  ['1.99', 8, 'vanilla', { isCompatible: false, lowestCompatibleVersion: 21 }],
  ['1.21.4', 8, 'bedrock', { isCompatible: true }],
])('version %s with Java %i on a %s server: %j', async (versionId, javaMajorVersion, serverType, answer) => {
  const checked = await openWindow().ask('check-java-compatibility', {
    versionId,
    javaMajorVersion,
    serverType,
  });
  // Compares only the listed fields, so a row can leave out the limits or the message when they
  // are not its point.
  expect(checked).toMatchObject({
    success: true,
    value: { ...answer, currentJavaVersion: javaMajorVersion },
  });
});
