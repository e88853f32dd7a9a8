/*
 * Simulates a process that is killed at a chosen change to the disk, then settles the leftovers as
 * a new start would and compares the result with the untouched and the completed state. The
 * functions of `fs.promises` that change files are wrapped to count calls, but only for code that
 * runs inside the `life` context, so preparing and settling are not counted. `run` performs one
 * such attempt, and the tests call it with a rising number until the work gets through. The later
 * tests build single situations by hand, replacing `readFile` or `realpath` for a while and
 * restoring them before the second settling.
 */
import { AsyncLocalStorage } from 'node:async_hooks';
import {
  existsSync,
  promises as files,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  statSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { copyTree } from './copy';
import { endInterruptedExchanges, exchangeFolders, isBeingExchanged } from './exchange';
import { FolderJournal, removeFolder } from './journal';
import { moveFolder } from './move';
import { filesIn, putFiles } from './testing/files';

/** Work that stops after this number of changes to the disk, as if its process had been killed. */
interface Life {
  /**
   * Counts the change that is cut off as well: with 3, two changes are carried out and the third
   * never starts.
   */
  changesLeft: number;
  readonly halt: () => void;
  /** Operations that the system completes even after the process is killed. */
  readonly underWay: Set<Promise<unknown>>;
}
/**
 * Follows the work through its awaits, so that calls made deep inside the tested modules still
 * find their own counter.
 */
const life = new AsyncLocalStorage<Life>();

for (const name of [
  'mkdir',
  'open',
  'link',
  'symlink',
  'copyFile',
  'chmod',
  'utimes',
  'rename',
  'rmdir',
  'rm',
  'unlink',
] as const) {
  const original = files[name] as (...given: unknown[]) => Promise<unknown>;
  Object.assign(files, {
    [name]: (...given: unknown[]) => {
      const own = life.getStore();
      // Opening a file for reading changes nothing and is not counted; `open` without flags means
      // `r`.
      if (!own || (name === 'open' && (given[1] ?? 'r') === 'r')) return original(...given);
      own.changesLeft -= 1;
      if (own.changesLeft > 0) {
        const change = original(...given);
        // A change that fails is also over, so its error must not reject the `Promise.all` in
        // `halt`. The work itself still receives the error through `change`.
        own.underWay.add(change.catch(() => {}));
        return change;
      }
      own.halt();
      // A promise that never settles keeps the code after the call from running, including its
      // `catch` and `finally` blocks. An error would let the work clean up, which a killed process
      // cannot do.
      return new Promise(() => {});
    },
  });
}
syncBuiltinESMExports();

const place = mkdtempSync(join(tmpdir(), 'vezorivarive-cut-short-'));
const otherDisk = '/dev/shm';
/**
 * Different device numbers prove that a rename between the two places cannot work, so a move has
 * to copy. Without a second disk, both names mean the same folder and the test for that case is
 * skipped.
 */
const hasOtherDisk = existsSync(otherDisk) && statSync(otherDisk).dev !== statSync(place).dev;
const there = hasOtherDisk ? mkdtempSync(join(otherDisk, 'vezorivarive-cut-short-')) : place;
afterAll(() => {
  for (const folder of [place, there]) rmSync(folder, { recursive: true, force: true });
});

/** A server's folder, a second place, and the list of folders that belong to servers. */
interface Setup {
  readonly journal: FolderJournal;
  readonly folder: string;
  readonly target: string;
  /**
   * Replaced by the work at the moment when the application would store its new list. Settling
   * reads it afterwards, so it decides whether a cut counts as before or after that moment.
   */
  owned: readonly string[];
}

const putNew = async (folder: string) => {
  putFiles(folder, { 'level.dat': 'new' });
};

const WORKS: Readonly<Record<string, (setup: Setup) => Promise<unknown>>> = {
  move: (setup) =>
    moveFolder(setup.journal, setup.folder, setup.target, async () => {
      // Until this line runs, the old path is the owned one and the move has to be undone;
      // afterwards it has to be completed.
      setup.owned = [setup.target];
    }),
  async copy(setup) {
    await setup.journal.begin(setup.target, 'copy');
    await copyTree(setup.folder, setup.target, { outerLinks: 'follow', isNewTarget: true });
    setup.owned = [setup.folder, setup.target];
    await setup.journal.finish(setup.target);
  },
  async creation(setup) {
    await setup.journal.begin(setup.target, 'creation');
    await putNew(setup.target);
    setup.owned = [setup.folder, setup.target];
    await setup.journal.finishCreations(setup.owned);
  },
  async removal(setup) {
    // The mark comes before the release: a cut between the two leaves a marked folder that is
    // still owned, which settling keeps.
    await setup.journal.markForRemoval(setup.folder);
    setup.owned = [];
    await removeFolder(setup.folder);
    await setup.journal.forget(setup.folder);
  },
  exchange: ({ folder }) =>
    exchangeFolders([{ folder, fill: putNew }], { isKept: (path) => path === 'logs/' }),
};

/** Temporary files are removed after their process has ended, so they are ignored here. */
const isLeft = (name: string) => !name.endsWith('.tmp');

let runs = 0;

/** Runs the work up to this change, settles it as the next start does, and returns the resulting files. */
async function run(
  work: string,
  isFar: boolean,
  changes = Number.POSITIVE_INFINITY,
  meanwhile = (_folder: string) => {},
) {
  const home = join(place, String(++runs));
  const beyond = join(isFar ? there : home, `elsewhere-${runs}`);
  mkdirSync(beyond, { recursive: true });
  const folder = join(home, 'servers', 'a');
  const journal = new FolderJournal(join(home, 'journal.json'));
  const setup: Setup = { journal, folder, target: join(beyond, 'a'), owned: [folder] };
  putFiles(folder, { 'level.dat': 'old', 'world/region/r.0.0.mca': 'chunks', 'logs/latest.log': 'log' });
  // These rights differ from the usual defaults, so a copy that forgets to carry them over shows
  // up in `rights`.
  await files.chmod(folder, 0o700);
  await files.chmod(join(folder, 'world'), 0o750);

  let isCut = false;
  const underWay = new Set<Promise<unknown>>();
  await new Promise<void>((resolve, reject) => {
    const halt = () => {
      isCut = true;
      // Changes that had already begun may still reach the disk. Settling before they end would
      // race with them and make the result depend on timing.
      Promise.all(underWay).then(() => resolve());
    };
    life.run({ changesLeft: changes, halt, underWay }, () =>
      WORKS[work]?.(setup).then(() => resolve(), reject),
    );
  });
  meanwhile(folder);

  // A new journal has an empty set of own folders. The one used by the work would skip the folders
  // it began itself, and nothing would be settled.
  const next = new FolderJournal(join(home, 'journal.json'));
  await next.settle({ owned: setup.owned, endWorkers: async () => {} });
  for (const path of setup.owned) await endInterruptedExchanges(path);
  const rights = (path: string) => (existsSync(path) ? (statSync(path).mode & 0o777).toString(8) : 'none');
  const found = {
    // The contents of all folders that belong to servers, and of the places of the work.
    owned: setup.owned.map((path) => [filesIn(path), rights(path), rights(join(path, 'world'))]),
    names: [join(home, 'servers'), beyond].map((path) => readdirSync(path).filter(isLeft)),
    noted: await next.folders(),
  };
  return { isCut, found };
}

it.for([
  ['move', false],
  ['move', true],
  ['copy', false],
  ['creation', false],
  ['removal', false],
  ['exchange', false],
] as const)(
  'a %s (to another disk: %s) that is interrupted anywhere leaves either the old or the new folder, and no other files',
  async ([work, isFar], { skip }) => {
    skip(isFar && !hasOtherDisk);
    // With 1, the work halts before its first change, which gives the old state; without a limit,
    // it gives the new one.
    const { found: before } = await run(work, isFar, 1);
    const { found: after } = await run(work, isFar);
    expect(after).not.toEqual(before);
    // Cuts before the second change, then the third, and so on, until a run is no longer cut.
    for (let changes = 2, isCut = true; isCut; changes++) {
      const outcome = await run(work, isFar, changes);
      isCut = outcome.isCut;
      expect([before, after], `before change ${changes}`).toContainEqual(outcome.found);
      // Guards against wrappers that miss the calls: a run that completes with 7 allowed at least
      // six changes before, while one that completes with 2 to 6 fails here.
      expect(isCut || changes > 6).toBe(true);
    }
  },
);

it('an interrupted move keeps the world when a new folder was created in the old place', async () => {
  const makeAnew = (folder: string) => {
    // Runs between the cut and the settling, and only fills the old place if the move has already
    // vacated it. Settling may then put this new folder aside, so only the owned folder is
    // compared.
    if (!existsSync(folder)) putFiles(folder, { 'whitelist.json': '[]' });
  };
  for (let changes = 1, isCut = true; isCut; changes++) {
    const { isCut: wasCut, found } = await run('move', false, changes, makeAnew);
    isCut = wasCut;
    expect(found.owned, `before change ${changes}`).toMatchObject([
      [{ 'level.dat': expect.stringMatching(/^old/) }, '700', '750'],
    ]);
  }
});

it('does not delete a moved folder while another program keeps its mark from being read', async () => {
  const home = join(place, 'unreadable mark');
  const [folder, target] = [join(home, 'a'), join(home, 'b')];
  putFiles(folder, { 'level.dat': 'old' });
  // `finish` is not called, so the folder stays at `b` with a mark that names `a`, as after a
  // crash before the new path was stored.
  await new FolderJournal(join(home, 'journal.json')).rename(folder, target);
  const settle = () =>
    new FolderJournal(join(home, 'journal.json')).settle({ owned: [folder], endWorkers: async () => {} });

  const { readFile } = files;
  const refuse = async (...given: Parameters<typeof readFile>) => {
    // The mark is visible to `lstat` but cannot be read. Taking that for a missing mark would lose
    // the former path, and the folder could be deleted as unowned.
    if (String(given[0]).startsWith(target))
      throw Object.assign(new Error('The file is busy'), { code: 'EBUSY' });
    return readFile(...given);
  };
  Object.assign(files, { readFile: refuse });
  syncBuiltinESMExports();
  await settle();
  Object.assign(files, { readFile });
  syncBuiltinESMExports();
  expect(readdirSync(home).sort()).toEqual(['b', 'journal.json']);
  // The entry was kept after the failure, so this second attempt can read the mark and move the
  // folder back.
  await settle();
  expect(filesIn(home)).toMatchObject({ 'a/level.dat': expect.stringMatching(/^old/) });
});

it('deletes no unfinished folder while the path of a listed server cannot be resolved', async () => {
  const home = join(place, 'slow link');
  // Both paths lead to the same folder, one of them through a link, so ownership shows only after
  // the link is resolved.
  const [folder, listed] = [join(home, 'drive', 'a'), join(home, 'way', 'a')];
  mkdirSync(join(home, 'drive'), { recursive: true });
  await files.symlink(join(home, 'drive'), join(home, 'way'));
  await new FolderJournal(join(home, 'journal.json')).begin(folder, 'copy');
  putFiles(folder, { 'level.dat': 'new' });
  const settle = () =>
    new FolderJournal(join(home, 'journal.json')).settle({ owned: [listed], endWorkers: async () => {} });

  const { realpath } = files;
  const stall = (...[path]: Parameters<typeof realpath>) =>
    path === listed ? new Promise(() => {}) : realpath(path);
  Object.assign(files, { realpath: stall });
  syncBuiltinESMExports();
  // `setImmediate` stays real because the time limit passes through it after its timer has fired.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  let isSettled = false;
  const settling = settle().then(() => {
    isSettled = true;
  });
  // Small steps let real file operations finish in between, until the 15 seconds allowed for
  // resolving the listed path have passed.
  while (!isSettled) await vi.advanceTimersByTimeAsync(1000);
  await settling;
  vi.useRealTimers();
  Object.assign(files, { realpath });
  syncBuiltinESMExports();
  expect(filesIn(folder)).toMatchObject({ 'level.dat': expect.stringMatching(/^new/) });

  // Now the listed path resolves to the marked folder, so the folder is finished: it loses its
  // mark and keeps its file.
  await settle();
  expect(readdirSync(folder)).toEqual(['level.dat']);
});

it('settling the work of the last run does not undo a move of this run', async () => {
  const home = join(place, 'moved while settling');
  const [folder, target] = [join(home, 'a'), join(home, 'b')];
  putFiles(folder, { 'level.dat': 'old' });
  const journal = new FolderJournal(join(home, 'journal.json'));
  // Settles in the middle of the move, with the old path still listed as owned. Only the journal's
  // record of its own folders keeps it from moving the folder back.
  await moveFolder(journal, folder, target, () =>
    journal.settle({ owned: [folder], endWorkers: async () => {} }),
  );
  expect(readdirSync(home).sort()).toEqual(['b', 'journal.json']);
});

it('finishes an exchange whose process id another program has now', async () => {
  const home = join(place, 'id in use');
  const swap = `vezorivarive-restore-swap-${Date.now()}`;
  // The parent process is certainly running but has nothing to do with the exchange, so a living
  // process id alone must not count as proof that the exchange goes on.
  const note = { folder: 'a', pid: process.ppid, port: 1, state: 'in place', kept: [] };
  putFiles(home, {
    'a/level.dat': 'half restored',
    [`${swap}/level.dat`]: 'restored',
    [`${swap}.json`]: JSON.stringify(note),
  });
  expect(await isBeingExchanged(join(home, 'a'))).toBe(false);
  await endInterruptedExchanges(join(home, 'a'), { isKept: () => false });
  expect(filesIn(home)).toEqual({ 'a/level.dat': expect.stringMatching(/^restored/) });
});
