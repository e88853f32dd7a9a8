import { spawn } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { GAME_NOTE } from '#node/game-process';
import type { CfBrowserDownloadStatus, CfCacheEntry } from '#shared/types/contract/content/curseforge';
import type { PrepareRequest } from '#shared/types/prepare-request';
import { startStandIns } from '../../../../../sandbox/services-file';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../../../sandbox/zip';
import { receiveFromPage } from '../../../channels';
import { openTestWindow } from '../../../shell/window/testing/setup';
import { setBroadcastRendererWindow } from '../../app/broadcast';
import { upsertServerInList } from '../../servers/list';
import { WatchingWindow } from '../../servers/running/testing/window';

/**
 * Hoisted above the imports, because by-hand.ts derives its cache folder from the user data folder
 * while it loads. Set later, the argument would come too late. The path is put together as plain
 * text, since the imported join is not available yet at this point.
 */
const userData = vi.hoisted(() => {
  const folder = `${process.env.TMPDIR ?? '/tmp'}/vezorivarive-curseforge-${process.pid}`;
  process.argv.push(`--user-data=${folder}`);
  return folder;
});

import { enrichCurseForgeModEntriesForMcServer, registerCurseForgeHandlers, withCurseForgeFiles } from '.';
import { safeFileNameOf, throttleProgress } from './browser-download';
import { CreationCache } from './creation-cache';
import { extractServerPackZipToDirectory } from './pack-to-server';

/**
 * Must equal the folder that by-hand.ts builds, as the tests look for the files there directly.
 */
const CACHE = join(userData, 'curseforge-server-creation-cache');
const folder = mkdtempSync(join(tmpdir(), 'vezorivarive-by-hand-'));
const curseForge = webApi();
const standIns = [curseForge, connectivity()];
const page = new WatchingWindow(receiveFromPage);
const ask = (channel: string, ...args: unknown[]) => page.ask(channel, ...args);
const statuses = () => page.received<CfBrowserDownloadStatus>('cf-browser-download-status');
/**
 * Neighbouring repeats are merged, because the number of progress messages depends on timing:
 * waiting, downloading, downloading, complete becomes waiting, downloading, complete.
 */
const phases = () =>
  statuses()
    .map(({ phase }) => phase)
    .filter((phase, index, all) => phase !== all[index - 1]);
/**
 * Counts how often a download page was opened, which shows whether the user was asked for a file
 * again.
 */
const pagesAsked = () => curseForge.requests.filter(({ path }) => path.startsWith('/minecraft/'));

/**
 * The tests expect this file to come directly, and the next one to need a browser window.
 */
const open = { id: 5_100_001, fileName: 'deep-caves-1.4.0.jar' };
const closed = { id: 5_100_002, fileName: 'guarded-gates-0.9.jar' };
/**
 * The context "cache" makes this a request of the wizard, for a server that does not exist yet.
 * Tests for a present server override it.
 */
const gates = { slug: 'guarded-gates', modName: 'Gates', context: 'cache', projectId: 510_002 };

let setup: Awaited<ReturnType<typeof openTestWindow>>;
beforeAll(() => startStandIns(...standIns));
// The status messages need a broadcast window, so it is set before any test can start a download.
beforeAll(async () => {
  registerCurseForgeHandlers();
  setBroadcastRendererWindow(page.window);
  setup = await openTestWindow({ 'index.html': '<!doctype html><p>Hello' });
});
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
  curseForge.behave();
  curseForge.requests.length = 0;
  page.messages.length = 0;
  rmSync(CACHE, { recursive: true, force: true });
});
afterAll(async () => {
  await setup.end();
  for (const path of [folder, userData]) rmSync(path, { recursive: true, force: true });
});

// Covers the three outcomes of the direct way: a finished download that is listed in the cache, a
// file that must be fetched by hand, and a failure of the service.
test('downloads a file for a new server, or asks the user to download it', async () => {
  const caves = { slug: 'deep-caves', modName: 'Caves', context: 'cache', projectId: 510_000 };
  const filePath = join(CACHE, open.fileName);
  expect(await ask('open-curseforge-download', { ...caves, latestFiles: [open] })).toEqual({
    success: true,
    fileName: open.fileName,
    filePath,
    fileID: open.id,
    method: 'direct',
  });
  expect(existsSync(filePath)).toBe(true);
  expect(await ask('get-cf-cached-mods')).toMatchObject({ mods: [{ fileID: open.id, modName: 'Caves' }] });

  // The answer returns the whole request with the project type filled in, so that the window can
  // pass it on to the browser download.
  const wanted = { ...gates, latestFiles: [closed] };
  const byHand = {
    success: false,
    needsManualBrowser: true,
    browserParams: { ...wanted, projectType: 'mod' },
  };
  expect(await ask('open-curseforge-download', wanted)).toEqual(byHand);
  // A 503 concerns the service and not this file, so the handler reports a failure instead of
  // proposing the browser. The request brings its own address, because a failed lookup is
  // swallowed and without an address the answer would be the manual way.
  curseForge.behave({ refuse: 503 });
  const failed = await ask('open-curseforge-download', {
    ...wanted,
    latestFiles: [{ ...open, downloadUrl: `${curseForge.url}/files/1/2/a.jar` }],
  });
  expect(failed).toMatchObject({ success: false, failure: { code: 'serviceRefuses' } });
});

test('saves a browser download in the folder of the server', async () => {
  const serverPath = join(folder, 'server');
  mkdirSync(serverPath);
  // The server must be in the list, since the handler finds the target folder by its id. The type
  // paper leads to the plugins folder rather than mods.
  await upsertServerInList({ id: 'shop', name: 'Shop', serverPath, serverType: 'paper' });
  const wanted = { ...gates, context: 'server', serverId: 'shop', latestFiles: [closed] };
  expect(await ask('open-curseforge-download-browser', wanted)).toMatchObject({
    success: true,
    filePath: join(serverPath, 'plugins', closed.fileName),
    method: 'browser',
    fileID: closed.id,
  });
  // The browser writes to a scratch folder and only the verified file is copied, so nothing else
  // may appear here.
  expect(readdirSync(join(serverPath, 'plugins'))).toEqual([closed.fileName]);
  expect(phases()).toEqual(['waiting', 'downloading', 'complete']);
});

/** Closes the window like the user. */
async function closePage() {
  // The page is closed through the debugging protocol, so the application learns of it only by the
  // window's closed event, as with a user.
  const targets = await setup.command<{ targetInfos: { targetId: string; url: string }[] }>(
    'Target.getTargets',
  );
  // Picked by address, because the list can hold other targets such as the window of the test
  // setup.
  const shown = targets.targetInfos.find(({ url }) => url.startsWith(curseForge.url));
  await setup.command('Target.closeTarget', { targetId: shown?.targetId });
}

// Each row completes the test title and gives one way to end a download whose window stays open
// after a wrong file: closing the page, cancelling by download id, or aborting the signal that the
// wizard's downloads share.
test.each<[string, () => Promise<unknown>]>([
  ['closes the page', closePage],
  [
    'cancels the download',
    () => ask('cancel-cf-browser-downloads', { downloadId: statuses().at(-1)?.downloadId }),
  ],
  ['leaves the wizard', () => ask('cancel-cf-browser-downloads', { context: 'cache' })],
])('reports and deletes an unexpected file until the player %s', async (_how, giveUp) => {
  // Only the id is given, so the file name in the failure can come only from the download itself.
  const tower = { ...gates, latestFiles: [{ id: 5_100_003 }] };
  const answer = ask('open-curseforge-download-browser', tower);
  // The first status is also "waiting", so its presence alone proves nothing. More than one phase
  // means that a download ran in between and the window went back to waiting, as in waiting,
  // downloading, waiting.
  await page.until(() => phases().at(-1) === 'waiting' && phases().length > 1);
  // A wrong file is told as a note on the waiting phase, not as the phase "failed", because the
  // user can still choose the correct one.
  expect(statuses().at(-1)?.failure).toEqual({
    code: 'curseForgeOtherFile',
    values: { file: 'crooked-tower-1.0.jar', name: 'Gates' },
  });
  await giveUp();
  // Giving up is not an error, so the answer holds no failure.
  expect(await answer).toEqual({ success: false, fileID: 5_100_003 });
  expect(phases().at(-1)).toBe('cancelled');
  expect(await ask('get-cf-cached-mods')).toEqual({ success: true, mods: [] });
});

// Starts one download for the wizard and one for a server, then leaves the wizard at once. Only
// the first may end, although no window has been shown for it yet.
test('leaving the wizard cancels only its own downloads, including those whose window is not open yet', async () => {
  const wanted = { ...gates, latestFiles: [{ id: 5_100_003 }] };
  const ofWizard = ask('open-curseforge-download-browser', wanted);
  const ofServer = enrichCurseForgeModEntriesForMcServer([
    { source: 'curseforge', name: 'Tower', versionId: '5100003' },
  ]);
  // Marks the promise as handled, because its rejection is checked only at the end and could
  // otherwise count as unhandled in the meantime.
  ofServer.catch(() => {});
  await ask('cancel-cf-browser-downloads', { context: 'cache' });
  expect(await ofWizard).toEqual({ success: false, fileID: 5_100_003 });
  // The server's download goes on until its unexpected file is reported, which shows that the
  // cancelling did not reach it.
  await page.until(() => statuses().some(({ failure }) => failure));
  // No status bears the label Gates: the wizard's download ended before it could say that it was
  // waiting.
  expect(new Set(statuses().map(({ label }) => label))).toEqual(new Set(['Tower']));
  await closePage();
  await expect(ofServer).rejects.toMatchObject({
    failure: { code: 'curseForgeNotFetched', values: { name: 'Tower' } },
  });
});

// One file has a dead address and the other has none. The first must get a working address from
// the catalogue, the second a local path from a single browser download.
test('finds a working source for every file of a new server, without repeated browser downloads', async () => {
  const requests: PrepareRequest[] = [];
  const request = {
    curseForgeAdditionalMods: [
      { modName: 'Caves', fileID: open.id, downloadUrl: `${curseForge.url}/files/gone.jar` },
      { modName: 'Gates', fileID: closed.id },
    ],
  };
  // Plays the part that builds the server: it records each request and fails until the addresses
  // for the pack's own files are supplied. This forces a second call.
  const fill = async (ready: PrepareRequest) => {
    requests.push(ready);
    if (!ready.resolvedCfModUrls) {
      throw new Error(
        `CF_REQUIRES_BROWSER_RESOLUTION: modpack files missing CDN URLs (fileIds=${closed.id})`,
      );
    }
  };
  await withCurseForgeFiles(request, fill, () => {});
  const path = join(CACHE, 'by-hand', String(closed.id), closed.fileName);
  // On the first call the additional mods are already settled: the dead address is replaced and
  // the file downloaded by hand is given as a path.
  expect(requests[0]?.curseForgeAdditionalMods?.map(({ downloadUrl }) => downloadUrl)).toEqual([
    expect.stringContaining('/files/5100/1/deep-caves'),
    path,
  ]);
  // On the second call the file named in the error is mapped to the same path. One page request in
  // total shows that it was found in the cache and not asked for again.
  expect(requests[1]?.resolvedCfModUrls).toEqual({ [closed.id]: path });
  expect(pagesAsked()).toHaveLength(1);
});

// Each rejection must name the mod or the cause, since these texts are what remains of a failed
// creation.
test('fails for a missing file, and opens no browser window while CurseForge is unreachable', async () => {
  const mod = { source: 'curseforge', name: 'Old', versionId: '77' };
  const others = [{ source: 'modrinth', name: 'Lamp' }];
  // Mods of other catalogues are returned unchanged and cause no request to CurseForge.
  expect(await enrichCurseForgeModEntriesForMcServer(others)).toEqual(others);
  expect(curseForge.requests).toEqual([]);
  await expect(enrichCurseForgeModEntriesForMcServer([mod])).rejects.toThrow(
    'CurseForge mod "Old" has no working download URL from the API for file 77. Try another version',
  );
  await expect(enrichCurseForgeModEntriesForMcServer([{ ...mod, versionId: 'x' }])).rejects.toThrow(
    'CurseForge mod Old has no valid file id',
  );
  // This file would normally need the browser. While the service answers 502 the error is passed
  // on instead, and no page is opened.
  curseForge.behave({ refuse: 502 });
  await expect(enrichCurseForgeModEntriesForMcServer([{ ...mod, fileID: closed.id }])).rejects.toThrow('502');
  expect(pagesAsked()).toEqual([]);
});

// The first three names are stopped by the handler: a path, an empty name and a wrong ending. The
// last one passes these checks and fails in the cache, where stat finds no such file.
test.each([
  ['../x.jar', 'Invalid file name'],
  ['', 'Invalid file name'],
  ['x.txt', 'Invalid file type'],
  ['x.jar', 'ENOENT'],
])('refuses to delete the cached file %j', async (fileName, error) => {
  expect(await ask('delete-cf-cached-file', { fileName })).toMatchObject({
    success: false,
    error: expect.stringContaining(error),
  });
});

// Follows one cache through replacing, clearing while it is held, and the sweep after the release.
test('keeps the files for a new server until its creation has ended', async () => {
  const cache = new CreationCache(join(folder, 'cache'));
  // The file is written before the entry is added, as add expects it in the folder. The cast
  // allows an entry with just the fields that the cache compares.
  const add = async (fileID: number, fileName: string, projectId = 7) => {
    mkdirSync(cache.folder, { recursive: true });
    writeFileSync(join(cache.folder, fileName), 'jar');
    await cache.add({ projectId, fileID, fileName } as CfCacheEntry);
  };
  const names = async () => (await cache.list()).map(({ fileName }) => fileName);
  await add(1, 'one.jar');
  await add(2, 'two.jar'); // replaces the first file
  // Project id 0 means unknown, so these two do not replace each other. They are added at the same
  // time to show that neither entry is lost.
  await Promise.all([add(3, 'three.jar', 0), add(4, 'four.jar', 0)]); // files of unknown projects
  expect(await names()).toEqual(['two.jar', 'three.jar', 'four.jar']);
  expect(existsSync(join(cache.folder, 'one.jar'))).toBe(false);

  // While held, clear only marks two.jar, three.jar and four.jar. They vanish from the list at
  // once, yet find still returns the path that a running creation needs.
  const release = cache.hold();
  await cache.clear();
  expect(await names()).toEqual([]);
  expect(await cache.find(2)).toBe(join(cache.folder, 'two.jar'));
  await add(5, 'five.jar'); // for the next server
  release();
  // The release does not wait for its sweep, so the folder is polled. five.jar was added after the
  // clearing and was not marked, so it stays.
  await vi.waitFor(() => expect(readdirSync(cache.folder).sort()).toEqual(['five.jar', 'metadata.json']));
  expect(await names()).toEqual(['five.jar']);
});

// Folders named by digits hold finished files and are deleted. The name window-a has the form of a
// running download's scratch folder and must be left alone.
test('deletes downloaded files, but not the folder of a running download', async () => {
  const cache = new CreationCache(join(folder, 'busy-cache'));
  const running = join(cache.folder, 'by-hand', 'window-a');
  for (const place of [running, cache.folderByHand(7)]) mkdirSync(place, { recursive: true });
  await cache.clear();
  expect([existsSync(running), existsSync(cache.folderByHand(7))]).toEqual([true, false]);
});

// Covers a path with an upper-case ending, a wrong type, a foreign host that has the right address
// only in its query, and the right host with another protocol.
test('keeps only files from CurseForge, with a safe name', () => {
  const { url } = curseForge;
  expect(safeFileNameOf({ url: `${url}/a`, suggestedName: '../lamp.JAR' })).toBe('lamp.jar');
  expect(safeFileNameOf({ url: `${url}/a`, suggestedName: 'setup.exe' })).toBeUndefined();
  expect(safeFileNameOf({ url: `http://evil.net/?${url}`, suggestedName: 'a.jar' })).toBeUndefined();
  expect(safeFileNameOf({ url: url.replace('http:', 'https:'), suggestedName: 'a.jar' })).toBeUndefined();
});

// The clock is passed in, so the test needs no waiting.
test('limits the number of progress messages', () => {
  const told: (number | undefined)[] = [];
  let now = 0;
  const follow = throttleProgress(
    (percent) => told.push(percent),
    () => now,
  );
  // At time 0, 3 percent is told as the first report. 4 and 6 are less than 5 points further and
  // are dropped, while 8 is exactly 5 further and is told.
  for (const receivedBytes of [3, 4, 6, 8]) follow({ receivedBytes, totalBytes: 100 });
  // After 500 ms the interval of 400 ms is over, so a single point is enough for 9. A total of 0
  // gives no percentage and is told as undefined.
  now = 500;
  follow({ receivedBytes: 9, totalBytes: 100 });
  follow({ receivedBytes: 10, totalBytes: 0 });
  expect(told).toEqual([3, 8, 9, undefined]);
});

// Both outer folders are removed, as each only wraps the next. The __MACOSX folder beside them
// must neither prevent this nor be unpacked.
test('unpacks a server pack without its wrapper folders', async () => {
  const zip = join(folder, 'pack.zip');
  const target = join(folder, 'unpacked');
  const files = { 'Pack/Inner/mods/a.jar': 'a', 'Pack/Inner/config/b.toml': 'b', '__MACOSX/Pack/._x': 'x' };
  writeFileSync(zip, await zipOf(files));
  await extractServerPackZipToDirectory(zip, target);
  expect(readdirSync(target).sort()).toEqual(['config', 'mods']);
  expect(readFileSync(join(target, 'mods/a.jar'), 'utf8')).toBe('a');
});

test('refuses a server pack while the game runs, also one started outside the application', async () => {
  const serverPath = join(folder, 'busy');
  mkdirSync(serverPath);
  await upsertServerInList({ id: 'busy', name: 'Busy', serverPath, serverType: 'forge' });
  const zipPath = join(folder, 'for-busy.zip');
  writeFileSync(zipPath, await zipOf({ 'mods/a.jar': 'a' }));
  // A real process gives the note a living pid. It was not started through the application, so the
  // note is the only trace of it that the test supplies.
  const game = spawn('sleep', ['60'], { cwd: serverPath, detached: true });
  try {
    const note = { status: 'online', pid: game.pid, ts: Date.now() };
    writeFileSync(join(serverPath, GAME_NOTE), JSON.stringify(note));
    expect(await ask('cf-extract-pack-to-server', { serverId: 'busy', zipPath })).toMatchObject({
      failure: { code: 'serverMustStop', values: { server: 'Busy' } },
    });
  } finally {
    game.kill();
  }
  // Only the note is left in the folder, so nothing was unpacked before the refusal.
  expect(readdirSync(serverPath)).toEqual([GAME_NOTE]);
});

test('a server pack changes neither world, operators and settings nor the records of the application', async () => {
  const target = join(folder, 'played');
  // The level name makes Home the world folder, so the protection has to follow the settings and
  // not a fixed folder name.
  const own = { 'server.properties': 'level-name=Home\n', 'ops.json': 'mine', 'Home/level.dat': 'mine' };
  for (const [path, content] of Object.entries(own)) {
    mkdirSync(dirname(join(target, path)), { recursive: true });
    writeFileSync(join(target, path), content);
  }
  const zip = join(folder, 'with-world.zip');
  // None of these exist in the target, so they must be left out even where nothing would be
  // overwritten. The leading "./" checks that another spelling of a path is recognised too.
  const refused = ['./whitelist.json', 'vezorivarive/scheduled-tasks.json', '.mc_server-restored-links.json'];
  const files = [...Object.keys(own), ...refused, 'Home/region/r.0.0.mca', 'mods/a.jar'];
  // Every entry has the same content, which differs from the present files, so an overwritten file
  // would show.
  writeFileSync(zip, await zipOf(Object.fromEntries(files.map((path) => [path, 'of the pack']))));
  await extractServerPackZipToDirectory(zip, target);
  for (const [path, content] of Object.entries(own)) {
    expect(readFileSync(join(target, path), 'utf8')).toBe(content);
  }
  // The region file is new to the world, but the pack may not add to a present world either.
  expect(readdirSync(join(target, 'Home'))).toEqual(['level.dat']);
  expect(readdirSync(target).sort()).toEqual(['Home', 'mods', 'ops.json', 'server.properties']);
});
