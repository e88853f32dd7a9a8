/*
 * Checks which files an upload sends or deletes and which files a download fetches, replaces or
 * copies aside first. Each test describes the cloud, the local folder and the note as small
 * tables, `listsOf` turns them into the lists that `planUpload` and `planDownload` take, and the
 * resulting plan or failure is compared. A table of all combinations fixes the basic rules. The
 * tests after it cover the exceptions: replaced worlds, prepared files, names that a system cannot
 * store, first downloads and restores.
 */
import { describe, expect, it } from 'vitest';
import { type CloudFileRow, readCloudWorld } from './cloud-world';
import { parseLedger } from './ledger';
import type { LocalFile, LocalWorld } from './local-world';
import { type DownloadPlanOptions, isWorldReplaced, planDownload, planUpload, type WorldLists } from './plan';
import { sharedFilesOf } from './rules';
import type { WorldNote } from './world-note';

type Times = Readonly<Record<string, number>>;

/**
 * Minute 0 of the tables. Months count from zero in `Date.UTC`, so 11 is December.
 */
const HOUR = Date.UTC(2025, 11, 21, 18);
/**
 * Gives the cloud's times as ISO strings, while `timesOf` gives milliseconds for the folder and
 * the note. Both start from `HOUR`, so the same minute in two tables means the same version of a
 * file.
 */
const rowsOf = (files: Times): CloudFileRow[] =>
  Object.entries(files).map(([file_name, minutes]) => ({
    file_name,
    last_uploaded: new Date(HOUR + minutes * 60_000).toISOString(),
  }));
const timesOf = (files: Times): Times =>
  Object.fromEntries(Object.entries(files).map(([path, minutes]) => [path, HOUR + minutes * 60_000]));

interface Given {
  readonly cloud: Times;
  readonly local: Times;
  readonly noted: Times;
  /**
   * Spread last in `listsOf`, so its fields win over the defaults. A `version` that is explicitly
   * undefined also wins and removes the version, and `files` replaces everything from `noted`.
   */
  readonly note?: WorldNote;
  readonly ledger?: LocalWorld['ledger'];
}

/** The times are minutes after `HOUR`. The local copy is based on the cloud's version. */
function listsOf({ cloud: files, local, noted, note, ledger }: Given): WorldLists {
  const cloud = readCloudWorld(rowsOf(files));
  return {
    cloud,
    local: {
      folder: '/srv/castle',
      levelName: 'world',
      files: new Map(Object.entries(timesOf(local)).map(([path, ms]) => [path, { ms, size: 1 }])),
      skippedFiles: [],
      ledger,
    },
    note: { version: cloud.version, files: timesOf(noted), ...note },
    isSharedFile: sharedFilesOf({ serverType: 'paper' }),
  };
}

// Three states in the cloud, four in the folder and two in the note make 24 rows. The upload
// compares the folder with the cloud, and the note decides whether a missing file was deleted here
// or never arrived. For the "!" the note matters too: with cloud 2, here 1, noted 1 the local file
// is the noted version and is simply replaced, but with here 3 it was never uploaded and is kept
// as a copy.
describe('every combination of cloud, folder and note', () => {
  const none = undefined;
  // Version 1 was the last common one, 2 comes from another member, 3 from this computer.
  const CASES = [
    // cloud, local, noted; upload, download, download in a world. "!": the local file was never uploaded, and a copy is kept.
    // For files of a world the user is asked first.
    [none, none, none, 'keep', 'keep', 'keep'],
    [none, 1, none, 'send', 'keep', 'remove!'],
    [none, 2, none, 'send', 'keep', 'remove!'],
    [none, 3, none, 'send', 'keep', 'remove!'],
    [1, none, none, 'keep', 'fetch', 'fetch'],
    [1, 1, none, 'keep', 'keep', 'keep'],
    [1, 2, none, 'send', 'fetch!', 'fetch!'],
    [1, 3, none, 'send', 'fetch!', 'fetch!'],
    [2, none, none, 'keep', 'fetch', 'fetch'],
    [2, 1, none, 'send', 'fetch!', 'fetch!'],
    [2, 2, none, 'keep', 'keep', 'keep'],
    [2, 3, none, 'send', 'fetch!', 'fetch!'],
    [none, none, 1, 'keep', 'keep', 'keep'],
    [none, 1, 1, 'send', 'remove', 'remove'],
    [none, 2, 1, 'send', 'remove!', 'remove!'],
    [none, 3, 1, 'send', 'remove!', 'remove!'],
    [1, none, 1, 'delete', 'fetch', 'fetch'],
    [1, 1, 1, 'keep', 'keep', 'keep'],
    [1, 2, 1, 'send', 'fetch!', 'fetch!'],
    [1, 3, 1, 'send', 'fetch!', 'fetch!'],
    [2, none, 1, 'delete', 'fetch', 'fetch'],
    [2, 1, 1, 'send', 'fetch', 'fetch'],
    [2, 2, 1, 'keep', 'keep', 'keep'],
    [2, 3, 1, 'send', 'fetch!', 'fetch!'],
  ] as const;
  // Each row runs for both paths. The results differ only where a file exists here but neither in
  // the cloud nor in the note: outside a world it stays, inside a world it is removed, because a
  // world is taken over as a whole.
  const PATHS = { outside: 'plugins/Shop/prices.yml', inside: 'world/region/r.0.0.mca' };

  it.each(CASES)('cloud %s, here %s, noted %s', (cloud, local, noted, upload, download, inWorld) => {
    const found = Object.values(PATHS).map((path) => {
      // An unchanged `level.dat` is in all three lists, so the upload is not refused for an empty
      // folder or a missing world, and the row tests only `path`.
      const list = (minutes: number | undefined) => ({
        'world/level.dat': 0,
        ...(minutes === undefined ? {} : { [path]: minutes }),
      });
      const lists = listsOf({ cloud: list(cloud), local: list(local), noted: list(noted) });
      const up = planUpload(lists);
      const down = planDownload(lists);
      // A change that was never uploaded counts here only if it lies inside the world. The same
      // change in the plugin file must leave the flag false.
      expect(down.hasWorldChanges).toBe(path === PATHS.inside && down.unsent.length > 0);
      const isFetched = down.fetch.some((file) => file.path === path);
      // Fetching is checked first, because a file that gets a new version is in `replaced` as
      // well. Only a replaced path without a new version is a removal.
      const action = isFetched ? 'fetch' : down.replaced.has(path) ? 'remove' : 'keep';
      return [
        up.send.has(path)
          ? 'send'
          : up.deletions.some((file) => file.relative_path === path)
            ? 'delete'
            : 'keep',
        action + (down.unsent.includes(path) ? '!' : ''),
      ];
    });
    expect(found).toEqual([
      [upload, download],
      [upload, inWorld],
    ]);
  });
});

const WORLD = { 'world/level.dat': 0, 'world/region/r.0.0.mca': 0 };

it('keeps local changes outside of worlds for the next upload', () => {
  const before = { ...WORLD, 'server-icon.png': 0, 'config/shop.toml': 0 };
  const cloud = { ...before, 'world/level.dat': 9, 'config/shop.toml': 9 };
  const local = { ...before, 'server-icon.png': 5, 'config/shop.toml': 5, 'world/region/r.0.0.mca': 5 };
  const plan = (files: Times) =>
    planDownload(listsOf({ cloud, local: files, noted: before }), { keepsLocalChanges: true });
  // Takes the played region file out, so that the first plan can have it at minute 0, as noted.
  // The second plan uses `local` with minute 5, and that alone must set `hasWorldChanges`.
  const { 'world/region/r.0.0.mca': _played, ...unplayed } = local;
  // The icon has minute 5 here and 0 in the cloud and the note. It is not fetched, but the plan's
  // `files` list it with the cloud's minute 0, so it still counts as not sent. The shop file
  // changed on both sides, so the cloud's version wins and the local one is reported as unsent.
  expect(plan({ ...unplayed, 'world/region/r.0.0.mca': 0 })).toMatchObject({
    fetch: [{ path: 'world/level.dat' }, { path: 'config/shop.toml' }],
    unsent: ['config/shop.toml'],
    hasWorldChanges: false,
    files: timesOf(cloud),
  });
  expect(plan(local)).toMatchObject({ hasWorldChanges: true });
});

it('never overwrites a version that the local copy is not based on, and never empties the cloud', () => {
  const same = { cloud: WORLD, noted: WORLD };
  const failureOf = (given: Given) => {
    try {
      planUpload(listsOf(given));
      return undefined;
    } catch (error) {
      return (error as { failure?: { code: string } }).failure?.code;
    }
  };
  expect(failureOf({ ...same, local: WORLD })).toBeUndefined();
  // A missing version, one a millisecond too old and one a millisecond too new are all refused.
  // The noted version must be equal to the cloud's, not just recent enough.
  for (const version of [undefined, HOUR - 1, HOUR + 1]) {
    expect(failureOf({ ...same, local: WORLD, note: { version } })).toBe('sharedWorldMovedOn');
  }
  expect(failureOf({ ...same, local: {} })).toBe('sharedFolderEmpty');
  expect(failureOf({ ...same, local: { 'eula.txt': 1 } })).toBe('sharedWorldGone'); // the world's drive is disconnected
});

describe('a world with new progress, and a different world in the same folder', () => {
  const levels = ['world/level.dat', 'arena/level.dat'];
  // Exactly 100 files, so an index limit of 60 in the cases below means 60 percent. Indexes 0 and
  // 1 are the two `level.dat` files.
  const paths = [...levels, ...Array.from({ length: 98 }, (_, index) => `world/region/${index}`)];
  const noted = Object.fromEntries(paths.map((path) => [path, 0]));
  const known = Object.fromEntries(
    paths.map((path) => [path, { ms: HOUR, size: 200_000, id: `id of ${path}`, changedMs: HOUR }]),
  );
  // These are milliseconds, not minutes as in the tables above. Five of them are enough to make a
  // file newer or older than its noted time.
  const later = HOUR + 5;
  const earlier = HOUR - 5;
  type Find = (path: string, index: number) => Partial<LocalFile> | undefined;
  // Differs from the noted world in every respect: 40 files are missing, and the other 60 have a
  // new time, a new id and, by the default below, another size. The other cases take away some of
  // these signs.
  const another: Find = (_, index) => (index < 60 ? { ms: later, id: `new ${index}` } : undefined);
  const played: Find = (path) => ({ ms: later, id: `id of ${path}` });
  const withLevel =
    (ms: number, level = 'world/level.dat'): Find =>
    (path) => ({ ms: path === level ? ms : HOUR, id: `id of ${path}` });

  // `refuses` means that the upload throws, `asks` that `isWorldReplaced` is true. They can
  // differ: a world whose files were all rewritten may be uploaded, but only after a question. New
  // ids with the old times are a copy to another drive and raise neither. In the last case
  // `level.dat` is at `HOUR - 5`, older than its noted `ms` but newer than its `changedMs` of
  // `HOUR - 60`, so it is no old copy.
  it.each<[string, { refuses: boolean; asks: boolean }, Find, WorldNote?]>([
    ['a new world', { refuses: true, asks: true }, another],
    ['the world that the user has chosen', { refuses: false, asks: false }, played, { chosen: known }],
    ['a new world after that choice', { refuses: true, asks: true }, another, { chosen: known }],
    [
      'all remaining files have changed, and 40 percent were deleted',
      { refuses: false, asks: false },
      (path, index) => (index < 60 ? played(path, index) : undefined),
    ],
    [
      'copied to another drive',
      { refuses: false, asks: false },
      (_, index) => (index < 60 ? { ms: HOUR, id: `new ${index}` } : undefined),
    ],
    [
      'restored from an old backup, in which half of the files have the same size',
      { refuses: false, asks: false },
      (_, index) =>
        index < 60 ? { ms: later, id: `new ${index}`, size: index % 2 ? 200_000 : 150_000 } : undefined,
    ],
    [
      'all files exist, but were rewritten',
      { refuses: false, asks: true },
      (_, index) => ({ ms: later, id: `new ${index}` }),
    ],
    ['deleted', { refuses: true, asks: true }, () => undefined],
    ['an old copy, in which most files are the same', { refuses: true, asks: true }, withLevel(earlier)],
    [
      'another world that a plugin has reset from an old template',
      { refuses: false, asks: false },
      withLevel(earlier, 'arena/level.dat'),
    ],
    [
      'played while the clock was set back',
      { refuses: false, asks: false },
      withLevel(earlier),
      { isPlayed: true },
    ],
    [
      "played while this computer's clock was behind",
      { refuses: false, asks: false },
      withLevel(earlier),
      { known: { ...known, 'world/level.dat': { ms: HOUR, size: 1, changedMs: HOUR - 60 } } },
    ],
  ])('%s', (_name, expected, find, note) => {
    const lists = listsOf({ cloud: noted, noted, local: {}, note: { known, ...note } });
    const files = new Map(
      paths.flatMap((path, index) => {
        const file = find(path, index);
        // A file that `find` does not return is missing from the folder. The others are as noted
        // in time but have size 1 instead of 200,000, unless the case says otherwise.
        return file ? [[path, { size: 1, ms: HOUR, ...file }] as const] : [];
      }),
    );
    const local = { ...lists.local, files };
    const plan = () => planUpload({ ...lists, local });
    if (expected.refuses) expect(plan).toThrow();
    else expect(plan).not.toThrow();
    expect(isWorldReplaced(local, lists.note)).toBe(expected.asks);
  });

  it('a small world is recognised by its folder, because all its files change in one session', () => {
    // The time and the id change together, as after a session in which every file was rewritten.
    // Only `worldId` can then tell the same world from another one.
    const level = (worldId: string, ms: number) => ({
      'world/level.dat': { ms, size: 1, id: `${ms}`, worldId },
    });
    const { local, note } = listsOf({ cloud: {}, noted: {}, local: {}, note: { known: level('a', HOUR) } });
    const asks = (worldId: string) =>
      isWorldReplaced({ ...local, files: new Map(Object.entries(level(worldId, later))) }, note);
    expect([asks('a'), asks('b')]).toEqual([false, true]);
  });
});

it('asks before the last local world is deleted, even if it was uploaded', () => {
  const cloud = { 'eula.txt': 1 };
  // Both files are exactly as noted, which normally means that no copy is needed. They are still
  // listed as unsent here, because the cloud's version contains no world at all.
  expect(planDownload(listsOf({ cloud, noted: WORLD, local: WORLD })).unsent).toEqual(Object.keys(WORLD));
});

it('does not share prepared files until a member edits them', () => {
  const ledger = parseLedger(
    `{"schemaVersion":1,"prepareBaselineMs":${HOUR}}\n{"relPath":"eula.txt"}\n{"relPath":"bukkit.yml"}\n`,
  );
  const local = { ...WORLD, 'eula.txt': -5, 'bukkit.yml': 7, 'help.yml': 3, 'commands.yml': 4 };
  const note = { made: timesOf({ 'help.yml': 3, 'commands.yml': 3 }) };
  const lists = listsOf({ cloud: WORLD, noted: WORLD, local, note, ledger });
  // `eula.txt` is in the ledger and older than its baseline, so it counts as prepared, while
  // `bukkit.yml` at minute 7 was edited later. The other two are known only from `made`:
  // `help.yml` still has its noted minute 3, but `commands.yml` has 4 and is sent.
  expect([...planUpload(lists).send.keys()]).toEqual(['bukkit.yml', 'commands.yml']);
  expect(planDownload(lists)).toMatchObject({ fetch: [], replaced: new Map() });
  // Another member has edited and uploaded one of them.
  const edited = listsOf({ cloud: { ...WORLD, 'help.yml': 9 }, noted: WORLD, local, note, ledger });
  expect(planDownload(edited)).toMatchObject({ fetch: [{ path: 'help.yml' }], unsent: [] });
});

it('deletes prepared files that another member has deleted, and keeps those of the user', () => {
  const ledgerOf = (...paths: readonly string[]) => ({ baselineMs: HOUR, paths: new Set(paths) });
  const all = ['mods/lantern.jar', 'mods/crashes.jar', 'eula.txt'];
  const local = { ...WORLD, 'mods/own.jar': 3, ...Object.fromEntries(all.map((path) => [path, -5])) };
  const ledger = ledgerOf('mods/lantern.jar', 'eula.txt');
  // The `ledger` in the options belongs to the new version, the one in `given` to the local
  // folder. A file must be missing from the first to be removed.
  const removedFrom = (given: Partial<Given>) => [
    ...planDownload(listsOf({ cloud: WORLD, noted: WORLD, local, ...given }), { ledger }).replaced.keys(),
  ];
  expect(removedFrom({ ledger: ledgerOf(...all) })).toEqual(['mods/crashes.jar']);
  // A computer that has just prepared the same modpack for the first time, with a start script of its own.
  const made = timesOf({ ...Object.fromEntries(all.map((path) => [path, -5])), 'run.sh': -5 });
  const first = removedFrom({ local: { ...local, 'run.sh': -5 }, note: { made } });
  // `run.sh` is also in `made` and missing from the new ledger, yet it stays. Unlike the removed
  // file, it is not in a folder that a modpack fills.
  expect(first).toEqual(['mods/crashes.jar']);
});

describe('names that this system cannot distinguish or store', () => {
  const cloud = {
    ...WORLD,
    'plugins/a/Menu.yml': 1,
    'plugins/a/menu.yml': 2,
    'plugins/a/con.yml': 1,
    'plugins/a/b?.yml': 1,
  };
  const all = Object.keys(cloud).sort();
  const noted = {};
  // The platform is passed in, so the rules of all three systems are tested on any computer.
  const plan = (platform: NodeJS.Platform, local: Times = WORLD) =>
    planDownload(listsOf({ cloud, noted, local }), { platform });

  it('stay in the cloud and are reported', () => {
    expect(plan('linux').skippedFiles).toEqual([]);
    expect(plan('darwin').skippedFiles).toEqual(['plugins/a/Menu.yml']);
    const onWindows = plan('win32');
    // Windows reserves the name `con` even with an extension and forbids the question mark. Of the
    // two spellings of the menu file, the one with minute 2 is kept.
    expect(onWindows.skippedFiles).toEqual(['plugins/a/Menu.yml', 'plugins/a/b?.yml', 'plugins/a/con.yml']);
    const { files } = onWindows;
    // The next upload does not report them as deleted.
    const next = listsOf({ cloud, noted, local: { ...WORLD, 'plugins/a/menu.yml': 2 }, note: { files } });
    // A file that is noted but not in the folder would be deleted from the cloud. The skipped
    // names must therefore be missing from the plan's `files`.
    expect(planUpload(next).deletions).toEqual([]);
    expect(Object.keys(files).sort()).toEqual(all.filter((path) => !onWindows.skippedFiles.includes(path)));
  });

  it('do not overwrite a file of the user', () => {
    // `MENU.yml` is the same file as the cloud's `menu.yml` on Windows, and the file `plugins/A`
    // is where the folder `plugins/a` must be. Both have to give way there and were never
    // uploaded, so both are reported as unsent. On Linux nothing collides.
    const local = { ...WORLD, 'plugins/a/MENU.yml': 5, 'plugins/A': 5 };
    const { replaced, unsent } = plan('win32', local);
    expect([...replaced.keys()]).toEqual(['plugins/a/MENU.yml', 'plugins/A']);
    expect(unsent).toEqual(['plugins/a/MENU.yml', 'plugins/A']);
    expect(plan('linux', local).replaced.size).toBe(0);
  });
});

it.each<[string, DownloadPlanOptions, WorldNote, Partial<ReturnType<typeof planDownload>>]>([
  [
    'the first download replaces prepared files without asking',
    {},
    { made: timesOf({ 'world/level.dat': 5, 'world/poi/r.9.9.mca': 1 }) },
    { unsent: [] },
  ],
  ['a restore keeps older files outside of worlds', { restoredMs: HOUR + 2 * 60_000 }, {}, {}],
])('%s', (_name, options, note, expected) => {
  const local = {
    'world/level.dat': 5,
    'world/poi/r.9.9.mca': 1,
    'plugins/old.jar': 1,
    'plugins/new.jar': 3,
  };
  const noted = { 'plugins/old.jar': 1, 'plugins/new.jar': 3 };
  const lists = listsOf({ cloud: WORLD, noted, local });
  const plan = planDownload({ ...lists, note: { ...lists.note, ...note } }, options);
  expect(plan).toMatchObject(expected);
  const gone = ['world/level.dat', 'world/poi/r.9.9.mca', 'plugins/old.jar', 'plugins/new.jar'];
  // The restored time is minute 2, so `old.jar` from minute 1 stays and `new.jar` from minute 3
  // goes. The `poi` file is also from minute 1 but goes in both cases, because it belongs to the
  // world.
  expect([...plan.replaced.keys()]).toEqual(
    gone.filter((path) => !options.restoredMs || path !== 'plugins/old.jar'),
  );
});
