import { once } from 'node:events';
import { existsSync, mkdirSync, readdirSync, readFileSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { findInstalledJava } from '#node/java/managed-folder';
import { setUpJava } from '#node/java/testing/setup';
import { endGroup, startProgram } from '#node/processes';
import { formatStage } from '#shared/texts/stages';
import { JAVA, writeJdk } from '../../../sandbox/stand-ins/java-vendor';
import { ManagedJavaUpdater } from './updater';

const setup = setUpJava();
const NEWEST = '21.0.9+10-LTS';
const FAILURE =
  'Could not check or install Java 21 updates; checking startup protection with the existing runtime';

let updater: ManagedJavaUpdater;
let javaPath: string;

beforeEach(async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  updater = new ManagedJavaUpdater(() => setup.root);
  javaPath = join(setup.root, `jdk-21/${JAVA}`);
  await writeJdk(join(setup.root, 'jdk-21'), '21.0.3+9');
});

/** Creates an update that an earlier start has downloaded. */
async function leaveUpdate(id: string, version: string, isCurrent = false): Promise<string> {
  // The id must be one hexadecimal digit, so that the name has the form of a real update folder:
  // "a" gives sixteen and then eight times "a".
  const directory = `jdk-21-quorl-${id.repeat(16)}-${id.repeat(8)}`;
  await writeJdk(join(setup.root, directory), version);
  // Without this pointer the folder is merely a leftover; with it, the updater prefers the runtime
  // if it is at least as new as the given one.
  if (isCurrent) writeFileSync(join(setup.root, 'current-21.json'), JSON.stringify({ directory, version }));
  return join(setup.root, directory, JAVA);
}

const downloads = () => setup.vendor.requests.filter(({ path }) => /^\/assets\/.*gz$/.test(path)).length;

test('a start installs the newest patch, and the next start finds it', async () => {
  const texts: string[] = [];
  const update = await updater.ensureLatest(javaPath, (stage) => texts.push(formatStage(stage)));
  expect(update).toMatchObject({
    status: 'updated',
    major: 21,
    version: NEWEST,
    previousVersion: '21.0.3+9',
  });
  expect(texts).toEqual(['Checking for Java 21 patch updates', `Updating Java 21 to ${NEWEST}`]);
  expect(await findInstalledJava(setup.root, 21)).toBe(update.javaPath);
  const pointer = JSON.parse(readFileSync(join(setup.root, 'current-21.json'), 'utf8'));
  expect(pointer).toEqual({
    directory: expect.stringMatching(/^jdk-21-quorl-[0-9a-f]{16}-[0-9a-f]{8}$/),
    version: NEWEST,
    releaseName: `jdk-${NEWEST}`,
  });
  expect(readdirSync(setup.root).sort()).toEqual(['current-21.json', 'jdk-21', pointer.directory]);
  // The server still names the old path, but the pointer leads to the new runtime, so nothing is
  // downloaded again.
  const again = await updater.ensureLatest(javaPath);
  expect(again).toEqual({ status: 'current', javaPath: update.javaPath, major: 21, version: NEWEST });
  expect(downloads()).toBe(1);
});

test('parallel starts share one download, even with different runtimes', async () => {
  await writeJdk(join(setup.root, 'jdk-21.0.4+7'), '21.0.4+7');
  // The two equal paths share one run inside the updater. The third starts a run of its own, and
  // the update lock keeps that from downloading a second time.
  const paths = [javaPath, javaPath, join(setup.root, `jdk-21.0.4+7/${JAVA}`)];
  const updates = await Promise.all(paths.map((path) => updater.ensureLatest(path)));
  expect(new Set(updates.map((update) => update.javaPath)).size).toBe(1);
  expect(updates[0]?.javaPath).toContain('-quorl-');
  expect(downloads()).toBe(1);
});

test('a runtime that is not managed stays unchanged', async () => {
  const path = join(setup.dataDir, `jdk-21/${JAVA}`);
  mkdirSync(join(path, '..'), { recursive: true });
  // This fake Java would leave a ".ran" file beside itself if anyone executed it. A foreign
  // runtime must be recognised by its path alone.
  writeFileSync(path, '#!/bin/sh\ntouch "$0.ran"\n', { mode: 0o755 });
  expect(await updater.ensureLatest(path)).toEqual({ status: 'external', javaPath: path });
  expect(existsSync(`${path}.ran`)).toBe(false);
  expect(setup.vendor.requests).toEqual([]);
});

test.each<[string, () => unknown, { version?: string; current?: boolean }]>([
  ['the machine is offline', () => setup.vendor.stop(), { version: '21.0.5+11', current: true }],
  ['the vendor refuses', () => setup.vendor.behave({ refuse: 503 }), { version: '21.0.5+11', current: true }],
  [
    'the download breaks off',
    () => setup.vendor.behave({ cutAfter: 0, route: 'GET /assets/:name' }),
    { version: '21.0.5+11', current: true },
  ],
  ['the runtime is of another major', () => writeJdk(join(setup.root, 'jdk-21'), '17.0.1+1'), {}],
])('when %s, the start uses the best available runtime', async (_case, disturb, { version, current }) => {
  // The updater switches from 21.0.3+9 to this newer runtime before it asks the vendor, so the
  // first three cases fall back to 21.0.5+11. In the last case the check of the given runtime
  // already fails, so its own path comes back without a version.
  const best = await leaveUpdate('a', '21.0.5+11', true);
  await disturb();
  const texts: string[] = [];
  const result = await updater.ensureLatest(javaPath, (stage) => texts.push(formatStage(stage)));
  expect(result).toEqual({ status: 'failed', javaPath: current ? best : javaPath, major: 21, version });
  expect(texts.at(-1)).toBe(FAILURE);
  // A failed update must not leave its hidden working folders behind.
  expect(readdirSync(setup.root).filter((name) => name.startsWith('.'))).toEqual([]);
  expect(await findInstalledJava(setup.root, 21)).toBe(best);
});

test('a slow download does not delay a start, and serves the next one', async () => {
  setup.vendor.behave({ delayMs: 3000, route: 'GET /assets/:name', times: 1 });
  // The wait ends after 800 ms while the archive is held back for 3000 ms, so this start gets the
  // old runtime.
  const hurried = new ManagedJavaUpdater(() => setup.root, 800);
  expect(await hurried.ensureLatest(javaPath)).toMatchObject({ status: 'failed', javaPath });
  expect(await findInstalledJava(setup.root, 21)).toBe(javaPath);
  // Giving up the wait doesn't cancel the update: it goes on in the background and sets the
  // runtime for the next start.
  await expect.poll(() => findInstalledJava(setup.root, 21), { timeout: 25_000 }).toContain('-quorl-');
});

test('an update removes only unused runtimes', async () => {
  const unused = await leaveUpdate('a', '21.0.4+7');
  const running = await leaveUpdate('b', '21.0.5+11');
  const current = await leaveUpdate('c', '21.0.6+7', true);
  // bash passes the runtime's path as $0, and exec -a makes it the name of the sleeping process.
  // The runtime thus looks as if it were in use, with no real Java needed.
  const game = startProgram('bash', ['-c', 'exec -a "$0" sleep 60', running]);
  await once(game, 'spawn');
  const [old, young] = ['.java-update-aaaaaa', '.java-update-bbbbbb'].map((name) =>
    join(setup.root, name),
  ) as [string, string];
  for (const folder of [old, young]) mkdirSync(folder);
  // A modification time of 0 is the year 1970, so this working folder counts as abandoned. The
  // other one is new and could belong to an update in progress.
  utimesSync(old, 0, 0);
  try {
    // The given path is 21.0.4+7, but the pointer leads to 21.0.6+7, which is therefore the
    // version that gets replaced. Being named by the caller doesn't protect a runtime from
    // removal.
    expect(await updater.ensureLatest(unused)).toMatchObject({
      status: 'updated',
      previousVersion: '21.0.6+7',
    });
    const left = [unused, running, current, javaPath, old, young].filter((path) => existsSync(path));
    expect(left).toEqual([running, current, javaPath, young]);
    // A server whose record still names the removed runtime starts nevertheless.
    expect(await updater.ensureLatest(unused)).toMatchObject({ status: 'current', version: NEWEST });
  } finally {
    // Runs even after a failed expectation; the process would otherwise sleep on for up to a
    // minute.
    await endGroup(game, { graceMs: 0 });
  }
});
