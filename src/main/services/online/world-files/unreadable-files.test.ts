/*
 * Checks that listing, uploading and downloading a shared world fail as a whole, or give the right
 * file names, when the file system refuses a path or spells names differently. Before the tests
 * run, a few functions of `node:fs` are replaced by wrappers that read `lockedPath`, `isReadable`
 * and `spell` at each call. A test changes these variables to cause trouble at a chosen moment,
 * even in the middle of a merge. They are shared by the whole file, so they are reset after each
 * test, and the tests must not run concurrently.
 */
import fs, { mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, expect, it } from 'vitest';
import { filesIn, putFiles } from '#node/folders/testing/files';
import { mockMachine } from '#node/testing/machine';
import {
  listForUpload,
  listWorld,
  mergeWorld,
  planDownload,
  readCloudWorld,
  sharedFilesOf,
  WorldNotes,
} from '.';

/** A path that another program has locked, or that is on a failing drive. */
let lockedPath: string | undefined;
/**
 * When true, the locked path can still be listed and inspected, and only renaming it fails.
 */
let isReadable = false;
/** How the system lists a name that it finds under every spelling. */
let spell = (name: string) => name;
afterEach(() => {
  lockedPath = undefined;
  isReadable = false;
  spell = (name) => name;
});
const refusal = (name: string) => Object.assign(new Error(`${name} refused`), { code: 'EACCES' });
for (const name of ['readdir', 'rename'] as const) {
  const original = fs.promises[name] as (path: string, ...more: unknown[]) => Promise<unknown>;
  Object.assign(fs.promises, {
    // Only the first argument is compared, so a rename is refused for its source and not for its
    // destination.
    [name]: (path: string, ...more: unknown[]) =>
      path === lockedPath && (name === 'rename' || !isReadable)
        ? Promise.reject(refusal(name))
        : original(path, ...more),
  });
}
/**
 * This is already the refusing wrapper from the loop above, so a locked folder still rejects
 * before any name is respelled.
 */
const { readdir } = fs.promises;
Object.assign(fs.promises, {
  readdir: async (path: string, options: { withFileTypes: true }) => {
    const entries = await readdir(path, options);
    // Calls without `withFileTypes` get plain strings, which keep the spelling on the disk.
    if (options?.withFileTypes) for (const entry of entries) entry.name = spell(entry.name);
    return entries;
  },
});
const { lstat } = fs;
Object.assign(fs, {
  lstat: (path: string, options: object, done: (error: Error | null, found?: unknown) => void) =>
    path === lockedPath && !isReadable ? done(refusal('lstat')) : lstat(path, options, done),
});
// Named imports of built-in modules keep the original functions until this call copies the
// replaced ones into them.
syncBuiltinESMExports();

const root = mkdtempSync(join(tmpdir(), 'vezorivarive-out-of-reach-'));
afterAll(() => rmSync(root, { recursive: true, force: true }));
const isSharedFile = sharedFilesOf({ serverType: 'paper' });

it.each(['world/region', 'world/level.dat'])(
  'does not treat files as deleted when %s cannot be read',
  async (path) => {
    const folder = join(root, 'unreadable');
    putFiles(folder, { 'world/level.dat': '', 'world/region/r.0.0.mca': '' });
    lockedPath = join(folder, path);
    await expect(listWorld(folder, isSharedFile)).rejects.toMatchObject({
      failure: { code: 'sharedFileUnreadable', values: { path: lockedPath } },
    });
  },
);

it('does not treat a file as deleted while the game is saving it', async () => {
  const folder = join(root, 'saving');
  putFiles(folder, { 'world/level.dat_old': 'old' });
  const note = new WorldNotes(join(root, 'saving-notes')).of('server');
  // Neither noted file exists yet. `world/level.dat` appears 40 ms after the listing has begun and
  // must be found, while `world/gone.dat` never appears and must stay out of the result.
  await note.update(() => ({ files: { 'world/level.dat': 1, 'world/gone.dat': 1 } }));
  const listing = listForUpload(folder, isSharedFile, note);
  setTimeout(() => putFiles(folder, { 'world/level.dat': 'new' }), 40);
  expect([...(await listing).files.keys()].sort()).toEqual(['world/level.dat', 'world/level.dat_old']);
});

it("lists a world under the name in the game's settings, however its folder is spelled", async () => {
  const folder = join(root, 'spelling');
  const world = ['Küche/level.dat', 'Küche/region/r.0.0.mca', 'Küche_nether/level.dat'];
  putFiles(folder, { 'server.properties': 'level-name=Küche\n' });
  putFiles(folder, Object.fromEntries(world.map((path) => [path, ''])));
  // The listing now shows `Küche_nether` in lower case, with the ü as two characters, but the
  // result must have the spelling of `level-name`.
  spell = (name) => name.toLowerCase().normalize('NFD');
  expect([...(await listWorld(folder, isSharedFile)).files.keys()].sort()).toEqual(world);
});

it('does not list a file under its old name too after only its spelling has changed', async () => {
  mockMachine({ platform: 'darwin' });
  const folder = join(root, 'respelled');
  putFiles(folder, { 'mods/Lantern.jar': '', 'mods/lantern.jar': '' }); // one file, listed under its new name
  const note = new WorldNotes(join(root, 'respelled-notes')).of('server');
  await note.update(() => ({ files: { 'mods/Lantern.jar': 1 } }));
  // Both entries are now listed as `lantern.jar`, yet the noted `Lantern.jar` can still be opened,
  // so its existence alone does not prove a second file.
  spell = (name) => name.toLowerCase();
  expect([...(await listForUpload(folder, isSharedFile, note)).files.keys()]).toEqual(['mods/lantern.jar']);
});

interface Trouble {
  readonly before?: (folder: string) => void;
  readonly meanwhile?: (folder: string, target: string) => void;
}

/**
 * The first word of each key is the expected failure code. The whole key is the test's title and
 * its folder name, so two cases can share a code.
 */
const CASES: Readonly<Record<string, Trouble>> = {
  sharedFileBusy: {
    meanwhile: (folder) => {
      // Set during the fetch, after the folder was listed and the plan was made, so the refusal
      // first appears when the files are installed.
      lockedPath = join(folder, 'world/region/r.0.0.mca');
      isReadable = true;
    },
  },
  sharedFileNotFetched: { meanwhile: (_folder, target) => rmSync(join(target, 'world/level.dat')) },
  sharedFolderChanged: { meanwhile: (folder) => putFiles(folder, { 'world/level.dat': 'played just now' }) },
  // Other members choose the paths, which must not lead out of the folder.
  sharedPathBlocked: {
    // Writing `PLUGIN~1/mine.txt` through this link would replace `outside/mine.txt`.
    before: (folder) => {
      putFiles(root, { 'outside/mine.txt': 'mine' });
      symlinkSync(join(root, 'outside'), join(folder, 'PLUGIN~1'));
    },
  },
  'sharedPathBlocked by a short name of Windows': {
    // The folder is reachable as `PLUGIN~1` but listed under a long name, so comparing the cloud's
    // path with the listed names finds no conflict.
    before: (folder) => {
      putFiles(folder, { 'PLUGIN~1/other.txt': 'mine' });
      spell = (name) => name.replace('PLUGIN~1', 'plugins of mine');
    },
  },
};

it.each(Object.entries(CASES))('%s: the folder stays as it was', async (name, { before, meanwhile }) => {
  const code = name.split(' ', 1)[0];
  const home = join(root, name);
  const folder = join(home, 'castle');
  putFiles(folder, { 'world/level.dat': 'old', 'world/region/r.0.0.mca': 'old' });
  before?.(folder);
  const local = await listWorld(folder, isSharedFile);
  const note = new WorldNotes(home).of('s');
  // The noted times equal the local ones, so the copy counts as unchanged since version 5000.
  await note.update(() => ({
    version: 5000,
    files: Object.fromEntries([...local.files].map(([path, { ms }]) => [path, ms])),
  }));
  const paths = ['world/level.dat', 'world/region/r.0.0.mca', 'PLUGIN~1/mine.txt'];
  const last_uploaded = '2026-01-02T03:04:05.678Z';
  const cloud = readCloudWorld(paths.map((file_name) => ({ file_name, last_uploaded, size: 3 })));
  const lists = { cloud, local, note: await note.read(), isSharedFile };
  const plan = planDownload(lists);
  // Taken after `before`, so that the files it added are expected to survive too.
  const expected = { ...filesIn(folder) };
  const merging = mergeWorld({
    lists,
    plan,
    note,
    fetch: async (target) => {
      putFiles(target, Object.fromEntries(paths.map((path) => [path, 'new'])));
      meanwhile?.(folder, target);
      // Here the folder changes during the fetch, and that newer content is what must be left.
      if (code === 'sharedFolderChanged') Object.assign(expected, filesIn(folder));
    },
  });
  await expect(merging).rejects.toMatchObject({ failure: { code } });
  const left = Object.entries(filesIn(folder)).filter(([path]) => !path.startsWith('.vezorivarive'));
  const meant = Object.entries(expected).filter(([path]) => !path.startsWith('.vezorivarive'));
  expect(left).toEqual(meant);
  // Still the old version: a failed merge must not be noted as a finished download.
  expect((await note.read()).version).toBe(5000);
  // Nothing but the world and the folder of the notes may remain, so the fetched files must be
  // gone.
  expect(readdirSync(home).sort()).toEqual(['castle', 'shared-worlds']);
  // Compares the whole name, because the Windows case has the same code but creates no link.
  if (name === 'sharedPathBlocked') {
    expect(filesIn(join(root, 'outside'))).toMatchObject({ 'mine.txt': expect.stringMatching(/^mine /) });
  }
});
