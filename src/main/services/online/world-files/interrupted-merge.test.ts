/*
 * Kills a simulated download at one file system change after another and checks what the recovery
 * leaves on disk. The changing functions of `fs.promises` are wrapped with a shared countdown,
 * `changesLeft`, which `run` sets just before the merge and lifts again before the final recovery.
 * Each run builds its own world folder, merges, recovers as a new process would, and returns the
 * files, the noted version and the copies found. The tests raise the limit by one per run until a
 * run is no longer cut. Since countdown and `onKill` are shared, runs must follow one another.
 */
import { existsSync, promises as files, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, expect, it } from 'vitest';
import { filesIn, putFiles } from '#node/folders/testing/files';
import {
  listWorld,
  mergeWorld,
  planDownload,
  readCloudWorld,
  resolveInterruptedMerge,
  sharedFilesOf,
  WorldNotes,
} from '.';
import { runningMerges } from './interrupted-merge';

/** Simulates a crash: from this file system change on, no call has an effect or returns. */
let changesLeft = Number.POSITIVE_INFINITY;
/**
 * Called for the change that is cut and for each later one. Every run sets its own callback.
 */
let onKill = () => {};

const CHANGES = [
  'mkdir',
  'open',
  'writeFile',
  'copyFile',
  'chmod',
  'utimes',
  'rename',
  'rmdir',
  'rm',
  'unlink',
] as const;
for (const name of CHANGES) {
  const original = files[name] as (...given: unknown[]) => Promise<unknown>;
  Object.assign(files, {
    [name]: (...given: unknown[]) => {
      // Opening a file to read neither counts nor gets blocked. The countdown drops before the
      // comparison, so a limit of 3 lets two changes through and cuts the third. It then stays at
      // zero or below, which blocks all later changes too.
      if ((name === 'open' && (given[1] ?? 'r') === 'r') || --changesLeft > 0) return original(...given);
      onKill();
      // A promise that never settles also keeps `catch` and `finally` blocks from running, as a
      // real kill would. A rejection would let the merge clean up.
      return new Promise(() => {});
    },
  });
}
// Modules that import these functions by name see the wrappers only after this call.
syncBuiltinESMExports();

const root = mkdtempSync(join(tmpdir(), 'vezorivarive-merge-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));

const isSharedFile = sharedFilesOf({ serverType: 'paper' });
/**
 * Together with `NEW`, this covers a file that becomes a folder (`prices`) and a folder that
 * becomes a file (`old`).
 */
const OLD = {
  'server.properties': 'level-name=world',
  'logs/latest.log': 'log',
  'world/level.dat': 'old',
  'world/region/r.0.0.mca': 'old chunks',
  'world/region/r.7.7.mca': 'never sent',
  'world/data/raids.dat': 'the same',
  'plugins/Shop/prices': 'was a file',
  'plugins/Shop/old/deep.yml': 'deleted elsewhere',
  'plugins/mine.jar': 'of the user',
};
const NEW = {
  'world/level.dat': 'new',
  'world/region/r.0.0.mca': 'new chunks',
  'world/playerdata/ann.dat': 'diamonds',
  'world/data/raids.dat': 'the same',
  'plugins/Shop/prices/wood.yml': 'now a folder',
  'plugins/Shop/old': 'now a file',
  'plugins/Shop/lock': '',
};
/**
 * The milliseconds are not zero, so a merge that rounds modification times fails the test.
 */
const BATCH = Date.UTC(2026, 0, 2, 3, 4, 5, 678);
const VERSION = BATCH - 1000;

let runs = 0;

/** Downloads until a crash at the given change. Returns the state after the recovery at the next start. */
async function run(changes = Number.POSITIVE_INFINITY, damage?: string) {
  const home = join(root, String(++runs));
  const folder = join(home, 'castle');
  putFiles(folder, OLD);
  await files.chmod(join(folder, 'world/level.dat'), 0o600);
  const note = new WorldNotes(home).of('server-1');
  const local = await listWorld(folder, isSharedFile);
  const timeOf = (path: string) => local.files.get(path)?.ms ?? 0;
  // Left out of the note, so these two count as files that the cloud never had.
  const neverSent = ['world/region/r.7.7.mca', 'plugins/mine.jar'];
  const noted = [...local.files]
    .filter(([path]) => !neverSent.includes(path))
    .map(([path, { ms }]) => [path, ms]);
  await note.update(() => ({ version: VERSION, files: Object.fromEntries(noted) }));
  const cloud = readCloudWorld(
    Object.entries(NEW).map(([path, content]) => {
      // This file keeps its local time in the cloud, so its version is the noted one while the
      // other files get the new batch.
      const ms = path === 'world/data/raids.dat' ? timeOf(path) : BATCH;
      return { file_name: path, last_uploaded: new Date(ms).toISOString(), size: content.length };
    }),
  );
  const lists = { cloud, local, note: await note.read(), isSharedFile };
  const plan = planDownload(lists);

  let isCut = false;
  const killed = new Promise<void>((resolve) => {
    onKill = () => {
      isCut = true;
      resolve();
    };
  });
  // Writes through the wrapped functions, so a crash can also happen in the middle of the
  // transfer.
  const fetch = async (target: string, wanted = plan.fetch) => {
    for (const { path, isEmpty } of wanted) {
      if (isEmpty) continue;
      await files.mkdir(dirname(join(target, path)), { recursive: true });
      await files.writeFile(join(target, path), NEW[path as keyof typeof NEW]);
    }
    return undefined;
  };
  // Set only now, so that the preparation above does not use up the countdown.
  changesLeft = changes;
  await Promise.race([mergeWorld({ lists, plan, note, fetch }), killed]);
  if (isCut) await sleep(15); // lets parallel operations finish
  runningMerges.clear(); // as in a new process
  changesLeft = Number.POSITIVE_INFINITY;

  const next = new WorldNotes(home).of('server-1');
  const journal = join(folder, '.vezorivarive/download/journal.json');
  // A run cut before the journal exists, or after its removal, has nothing to damage.
  const isDamaged = damage !== undefined && existsSync(journal);
  if (isDamaged) putFiles(folder, { '.vezorivarive/download/journal.json': damage });
  // In every second run, the first recovery crashes too.
  if (isCut && changes % 2) {
    // Gives limits from 1 to 11: for `changes` 13 it is 3, so the third change of the recovery is
    // cut. A recovery with fewer changes simply completes.
    changesLeft = 1 + (changes % 11);
    const again = new Promise<void>((resolve) => {
      onKill = resolve;
    });
    await Promise.race([resolveInterruptedMerge(folder, new WorldNotes(home).of('server-1')), again]);
    await sleep(15);
    changesLeft = Number.POSITIVE_INFINITY;
  }
  await resolveInterruptedMerge(folder, next);
  const copies = readdirSync(home).filter((name) => name.startsWith('castle-unsent-'));
  return {
    isCut,
    isDamaged,
    // Plans from the recovered folder and note. It runs only when called, so `found` still shows
    // the state before it.
    async fetchAnew() {
      const again = {
        cloud,
        local: await listWorld(folder, isSharedFile),
        note: await next.read(),
        isSharedFile,
      };
      const wanted = planDownload(again);
      const bring = (target: string) => fetch(target, wanted.fetch);
      await mergeWorld({ lists: again, plan: wanted, note: next, fetch: bring });
      return { files: filesIn(folder), version: (await next.read()).version };
    },
    found: { files: filesIn(folder), version: (await next.read()).version },
    copies: copies.map((name) => filesIn(join(home, name))),
    isClean: !existsSync(join(folder, '.vezorivarive/download')),
  };
}

it('installs a download completely or not at all, even if the application is killed', async () => {
  // A limit of 1 cuts the very first change, which gives the old state to compare with.
  const { found: before } = await run(1);
  const { found: after, copies } = await run();
  // Removes the mode and time at the end, so that 'new 600 1767' becomes 'new'.
  const textsOf = (found: Readonly<Record<string, string>>) =>
    Object.fromEntries(Object.entries(found).map(([path, text]) => [path, text.replace(/ ?\d+ \d+$/, '')]));
  expect(textsOf(before.files)).toEqual(OLD);
  const { 'server.properties': settings, 'logs/latest.log': log, 'plugins/mine.jar': own } = OLD;
  expect(textsOf(after.files)).toEqual({
    ...NEW,
    'server.properties': settings,
    'logs/latest.log': log,
    'plugins/mine.jar': own,
  });
  expect([before.version, after.version]).toEqual([VERSION, BATCH]);
  expect(after.files['world/level.dat']).toBe(`new 600 ${BATCH}`);
  expect(copies.map(textsOf)).toMatchObject([
    { 'world/region/r.7.7.mca': 'never sent', 'world/level.dat': 'old' },
  ]);

  const ends = new Set<number | undefined>();
  // The number of changes need not be known: the loop ends after the first run that completes
  // without a cut.
  for (let changes = 2, isCut = true; isCut; changes++) {
    const outcome = await run(changes);
    isCut = outcome.isCut;
    // Files and version are compared together, so old files with the new version would fail as
    // well.
    expect([before, after], `before change ${changes}`).toContainEqual(outcome.found);
    expect(outcome.isClean).toBe(true);
    // World changes that were never uploaded are in the folder, or in a complete copy beside it.
    if (outcome.found.version === BATCH) expect(outcome.copies).toEqual(copies);
    ends.add(outcome.found.version);
  }
  // A set keeps the order of insertion: the earliest cut must end in the old version, and a later
  // run in the new one.
  expect([...ends]).toEqual([VERSION, BATCH]);
}, 120_000);

it('recovers from a damaged journal: the next download restores the complete version', async () => {
  const { found: after } = await run();
  let damaged = 0;
  for (let changes = 2, isCut = true; isCut; changes++) {
    // Two kinds of damage take turns: an empty journal, and for every third limit one that parses
    // but names a path outside the folder.
    const outcome = await run(changes, changes % 3 ? '' : '{"id":"1","brought":["../../x"]}');
    isCut = outcome.isCut;
    if (!outcome.isDamaged) continue;
    damaged += 1;
    // Without a usable journal the state of the folder is unknown, so the note must not claim any
    // version.
    expect(outcome.found.version).toBeUndefined();
    expect(outcome.isClean).toBe(true);
    // The damaged journal is kept under a numbered name. The number is cut off so that this entry
    // can be left out of the comparison.
    const { '.vezorivarive/download-journal.damaged': _, ...files } = Object.fromEntries(
      Object.entries((await outcome.fetchAnew()).files).map(([path, text]) => [
        path.replace(/(damaged)-\d+$/, '$1'),
        text,
      ]),
    );
    expect(files, `before change ${changes}`).toEqual(after.files);
  }
  // Runs without a damaged journal are skipped above, so this makes sure that enough of them were
  // really checked.
  expect(damaged).toBeGreaterThan(20);
}, 120_000);
