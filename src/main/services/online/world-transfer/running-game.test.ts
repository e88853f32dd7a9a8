import {
  appendFileSync,
  promises as disk,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, vi } from 'vitest';
import { HostedBackend } from '../../../../../sandbox/backend';
import { addSharedWorld } from '../../../../../sandbox/backend/shared-world';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { minecraft } from '../../../../../sandbox/stand-ins/minecraft';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { openHost, type TestHost } from '../invitations/testing/host';

vi.setConfig({ testTimeout: 60_000 });

/** Called once before the database folder of a Bedrock world is listed. */
let beforeListing: (() => void) | undefined;
/**
 * Keeps the real function, because the replacement below would otherwise call itself.
 */
const readFolder = disk.readdir as (path: string, ...more: unknown[]) => Promise<unknown>;
Object.assign(disk, {
  readdir: (path: string, ...more: unknown[]) => {
    // Matches a path that ends in a folder named `db`, with either kind of slash and with or
    // without one at the end.
    if (/[/\\]db[/\\]?$/.test(String(path))) {
      beforeListing?.();
      // Cleared after the first use, so later listings run undisturbed, and a test can tell from
      // the empty variable that its hook ran.
      beforeListing = undefined;
    }
    return readFolder(path, ...more);
  },
});
/** Called once before the file with this ending is copied. */
let beforeCopy: { readonly ending: string; readonly run: () => void } | undefined;
const { copyFile } = disk;
Object.assign(disk, {
  copyFile: (...args: Parameters<typeof copyFile>) => {
    if (beforeCopy && String(args[0]).endsWith(beforeCopy.ending)) {
      beforeCopy.run();
      beforeCopy = undefined;
    }
    return copyFile(...args);
  },
});
// Without this, modules that import `readdir` or `copyFile` by name from the built-in module would
// keep the real functions.
syncBuiltinESMExports();

const cloud = new HostedBackend();
const web = webApi(undefined, cloud);
const standIns = [cloud, web, connectivity(), minecraft()];
let mara: TestHost;
let transfer: typeof import('.');
let files: typeof import('../world-files');

beforeAll(() => startStandIns(...standIns));
beforeAll(async () => {
  mara = await openHost(cloud, 'Mara');
  transfer = await import('.');
  files = await import('../world-files');
});
afterAll(async () => {
  // The host is missing when the setup failed, and a second error here would only distract from
  // the first.
  await mara?.leave();
});

const addWorld = () => addSharedWorld(cloud, 'mara@example.org');

/**
 * Lists the file names of each request that announces an upload, one array per request. Requests
 * pile up over all tests, so a test that counts them has to be the first or empty the list before.
 */
const uploaded = () =>
  web.requests
    .filter(({ path }) => path.endsWith('postsign-upload'))
    .map(({ body }) =>
      JSON.parse(body.toString()).uploaded_files.map((file: { filename: string }) => file.filename),
    );

it('uploads a world during play, and later changes with the next upload', async () => {
  const id = await addWorld();
  const folder = await mara.addServer('cove');
  const house = join(folder, 'world', 'house.txt');
  mkdirSync(join(folder, 'world'), { recursive: true });
  writeFileSync(house, 'built');
  await mara.runtime.startExistingServer('cove');

  // Reads from the log, in order, when the game stopped saving, saved, and went on. The first
  // alternative captures the state, such as `disabled`. The second captures nothing, so its whole
  // text is taken.
  const savings = () =>
    Array.from(
      readFileSync(join(folder, 'logs', 'latest.log'), 'utf8').matchAll(
        /saving is now (\w+)|Saved the game/gi,
      ),
      ([text, state]) => state ?? text,
    );
  const world = {
    serverId: 'cove',
    cloudServerId: id,
    folder,
    isSharedFile: files.sharedFilesOf({ serverType: 'vanilla' }),
    note: new files.WorldNotes(mara.folder).of('cove'),
  };
  const { signal } = new AbortController();
  const whenSent: string[][] = [];
  const confirmRole = async () => {
    // The role is confirmed during the upload, and by then the game must be allowed to save again:
    // the pause covers the copying, not the sending.
    await vi.waitFor(() => expect(savings().at(-1)).toBe('enabled'));
    whenSent.push(savings());
    // Changes the house only in the first upload, after the pause has ended. That upload no longer
    // sees the change, so the next one has to send the file again.
    if (whenSent.length === 1) writeFileSync(house, 'burnt');
  };

  await transfer.uploadWorld(world, { signal, confirmRole });
  // One entry means that the role was confirmed once, and its three steps mean that the game was
  // paused once.
  expect(whenSent).toEqual([['disabled', 'Saved the game', 'enabled']]);
  await transfer.uploadWorld(world, { signal, confirmRole });
  expect(uploaded().map((names) => names.includes('world/house.txt'))).toEqual([true, true]);
  // Expects milliseconds and a numeric offset: a time that ends in `.123+00:00` passes, one that
  // ends in `.123Z` does not.
  expect((await mara.list.getServerRecord('cove'))?.lastUploaded).toMatch(/^20.*\.\d{3}\+00:00$/);
});

it('deletes a file for all members that disappears while its last change is copied', async () => {
  const id = await addWorld();
  const folder = await mara.addServer('dune');
  const diary = join(folder, 'diary.txt');
  writeFileSync(diary, 'Monday');
  await mara.runtime.startExistingServer('dune');
  const world = {
    serverId: 'dune',
    cloudServerId: id,
    folder,
    isSharedFile: files.sharedFilesOf({ serverType: 'vanilla' }),
    note: new files.WorldNotes(mara.folder).of('dune'),
  };
  const options = { signal: new AbortController().signal, confirmRole: async () => {} };
  // Brings the diary into the cloud first, so that there is something to delete for the others.
  await transfer.uploadWorld(world, options);
  writeFileSync(diary, 'Tuesday');
  // Removes the diary right before the real copy, which then finds no source although the file was
  // there when the upload chose it.
  beforeCopy = { ending: 'diary.txt', run: () => rmSync(diary) };
  await transfer.uploadWorld(world, options);
  // Shows that a copy of the diary was really attempted. Without that, the test would only cover
  // an ordinary deletion.
  expect(beforeCopy).toBeUndefined();
  await transfer.uploadWorld(world, options);
  const paths = [...(await transfer.fetchCloudWorld(id)).files.keys()];
  // A file that must still be there proves that the diary is not missing merely because the list
  // is empty.
  expect(paths).toContain('eula.txt');
  expect(paths).not.toContain('diary.txt');
});

it('repeats the copy when the game saves meanwhile', async () => {
  const { withPausedWorld } = await import('./paused-world');
  const { sendCommand } = await import('../../servers/live');
  const log = join((await mara.list.getServersPath('cove')) ?? '', 'logs', 'latest.log');
  const timesSaved = () => readFileSync(log, 'utf8').match(/Saved the game/g)?.length ?? 0;
  let copies = 0;
  await withPausedWorld('cove', async () => {
    // Only the first pass makes the game save. The second stays quiet, so the repetition can end
    // there.
    if (++copies > 1) return;
    const before = timesSaved();
    await sendCommand('cove', 'save-all');
    // Waits for the save to appear in the log, so that it surely falls within the first pass.
    await vi.waitFor(() => expect(timesSaved()).toBe(before + 1));
  });
  expect(copies).toBe(2);
});

it('shares the pause of a game with a backup', async () => {
  const { withPausedWorld } = await import('./paused-world');
  const { performBackup } = await import('../../servers/backups/archives');
  const log = join((await mara.list.getServersPath('cove')) ?? '', 'logs', 'latest.log');
  const timesEnabled = () => readFileSync(log, 'utf8').match(/saving is now enabled/g)?.length ?? 0;
  const before = timesEnabled();
  await withPausedWorld('cove', async (paused) => {
    expect(paused).toBeDefined();
    await performBackup('cove', 'manual');
    // The backup is done, but the outer pause still holds: had the backup let the game go on, the
    // count would have risen here.
    expect(timesEnabled()).toBe(before);
  });
  // The log line can appear a little after the pause has ended, hence the wait.
  await vi.waitFor(() => expect(timesEnabled()).toBe(before + 1), 5000);
});

it('uploads a Bedrock file again that grew between its save and its upload', async () => {
  const id = await addWorld();
  const folder = await mara.addServer('cave', { serverType: 'bedrock' }, { edition: 'bedrock' });
  await mara.runtime.startExistingServer('cave');
  // The game names the folder of its world itself, so the name is read from the disk.
  const [level = ''] = readdirSync(join(folder, 'worlds'));
  const manifest = `worlds/${level}/db/MANIFEST-000001`;
  writeFileSync(join(folder, manifest), 'tables: 3 4 5\n');
  const world = {
    serverId: 'cave',
    cloudServerId: id,
    folder,
    isSharedFile: files.sharedFilesOf({ serverType: 'bedrock' }),
    note: new files.WorldNotes(mara.folder).of('cave'),
  };
  const options = { signal: new AbortController().signal, confirmRole: async () => {} };
  // Forgets the requests of the earlier tests, which would otherwise count as uploads of this
  // world.
  web.requests.length = 0;
  // Appends 8 bytes to the 14 that were there when the game was started and the file written, just
  // as the upload lists the database folder.
  beforeListing = () => appendFileSync(join(folder, manifest), 'added 6\n');
  await transfer.uploadWorld(world, options);
  expect(beforeListing).toBeUndefined();
  // With the game stopped, the file counts at its full length, including the part that was added.
  await mara.runtime.stopExistingServer('cave', { waitForFullState: true });
  await transfer.uploadWorld(world, options);
  await transfer.uploadWorld(world, options);
  // Three uploads, but only two announcements: the third finds nothing changed and sends no files.
  expect(uploaded().map((names) => names.includes(manifest))).toEqual([true, true]);
});
