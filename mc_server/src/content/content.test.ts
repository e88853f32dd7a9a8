import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { knownFailureOf } from '#node/failure';
import { services } from '#node/services';
import { formatStage } from '#shared/texts/stages';
import { StandIn } from '../../../sandbox/stand-in';
import { modrinth } from '../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../sandbox/stand-ins/web-api';
import { zipOf } from '../../../sandbox/zip';
import { put, setUpJars, tree } from '../jars/testing/setup';
import { TestService } from '../testing/service';
import { fetchCurseForgeFile } from '.';

const catalogue = modrinth();
const curseForge = webApi();
const setup = setUpJars(catalogue, curseForge);

beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

const open = () => TestService.startForTest(setup.serverDir);

/**
 * Sorted, because the order in which a folder is read is not guaranteed and the tests compare
 * whole lists.
 */
const names = (folder: string) => readdirSync(join(setup.serverDir, folder)).sort();
const lantern = () => ({
  source: 'modrinth',
  fileName: 'lantern.jar',
  fileUrl: `${catalogue.url}/data/Lantern1/versions/LanternB/lantern-lights-2.1.0.jar`,
});
/**
 * Has no address, only an ID, so the file has to be looked up through the web API. The ID is text
 * here, while the plugin batch below sends it as a number.
 */
const caves = { source: 'curseforge', fileName: 'caves.jar', fileID: '5100001' };

describe('mods and plugins', () => {
  test('are installed one by one, and a failure does not stop the others', async () => {
    const service = await open();
    expect(await service.get('/mods')).toEqual({ status: 200, body: { files: [] } });
    // Five of these seven rows fail, each for a different reason. The good rows stand first and
    // last, so the last one proves that the failures before it did not end the run.
    const answer = await service.post('/mods', {
      mods: [
        lantern(),
        { ...caves, fileName: 'none.jar', fileID: '0' },
        { ...lantern(), fileName: '../evil.jar' },
        { ...lantern(), fileName: 'wrong.jar', sha512: 'ab' },
        { ...caves, fileName: 'gates.jar', fileID: null, versionId: '5100002' },
        null,
        caves,
      ],
    });
    // The status is 500 although two jars were installed. The error text has a heading and then
    // one line per failed row, in the order of the request. The `null` row has no name to show and
    // appears as "undefined". For `gates.jar` the `versionId` stands in for the `fileID` that is
    // null, which is why the message contains 5100002.
    expect(answer.status).toBe(500);
    expect(answer.body.error.split('\n')).toEqual([
      'Failed to install mod(s):',
      'none.jar: Missing or invalid CurseForge fileID',
      '../evil.jar: invalid fileName',
      expect.stringMatching(/^wrong\.jar: The file's sha512 is \w+ instead of ab$/),
      'gates.jar: CF_REQUIRES_BROWSER_RESOLUTION: gates.jar (fileId=5100002)',
      'undefined: invalid fileName',
    ]);
    expect((await service.get('/mods')).body.files.sort()).toEqual(['caves.jar', 'lantern.jar']);
    // If `../evil.jar` had been joined to the mods folder, it would have landed here, beside that
    // folder.
    expect(names('.')).toEqual(['.vezorivarive', 'mods']);

    const { fileName, fileUrl } = lantern();
    const plugin = { pluginSource: 'modrinth', name: 'Lantern', fileName, fileUrl };
    expect(await service.post('/plugins', plugin)).toEqual({ status: 200, body: { success: true } });
    // The first row has no address and fails, and the second must still be installed. The
    // `lantern.jar` found in the folder afterwards comes from the single request above.
    const batch = [
      { ...plugin, fileUrl: '' },
      { pluginSource: 'curseforge', fileName: 'caves.jar', fileID: 5100001 },
    ];
    expect((await service.post('/plugins/batch', { plugins: batch })).body.error).toBe(
      'Failed to install plugin(s):\nlantern.jar: Plugin Lantern has no download URL',
    );
    expect(names('plugins')).toEqual(['caves.jar', 'lantern.jar']);
  });

  test('keep a build that the user or a pack has chosen', async () => {
    const jar = await zipOf({ 'fabric.mod.json': JSON.stringify({ id: 'lantern-lights', version: '1' }) });
    // This creates the folder with an empty file, whose content the next line replaces with the
    // bytes of a real jar. Its name has nothing in common with `lantern.jar`, so only the mod ID
    // inside can show that both are the same mod.
    put(setup.serverDir, { 'mods/from-a-friend.jar': '' });
    writeFileSync(join(setup.serverDir, 'mods/from-a-friend.jar'), jar);
    const service = await open();
    const install = (givesWay: boolean) => service.post('/mods', { mods: [{ ...lantern(), givesWay }] });
    // A row that gives way counts as successful even though nothing is installed, because the mod
    // is already there in another build.
    expect((await install(true)).status).toBe(200);
    expect(names('mods')).toEqual(['from-a-friend.jar']);

    // The chosen mod is not installed beside the user's file either, unless the request replaces that file.
    const refused = { code: 'sameContentThere', values: { name: 'lantern.jar', file: 'from-a-friend.jar' } };
    expect(await install(false)).toMatchObject({ status: 500, body: { failure: refused } });
    expect(names('mods')).toEqual(['from-a-friend.jar']);
    const replaces = ['from-a-friend.jar'];
    expect((await service.post('/mods', { mods: [{ ...lantern(), replaces }] })).status).toBe(200);
    expect(names('mods')).toEqual(['lantern.jar']);
  });

  test('replace a file whose name differs only in upper and lower case, but no other mod with that name', async () => {
    const mod = (id: string) => zipOf({ 'fabric.mod.json': JSON.stringify({ id, version: '1' }) });
    // Both files collide with a requested name, but only the first contains the requested mod. On
    // a disk that distinguishes upper and lower case, `Lantern.jar` and `lantern.jar` could
    // otherwise lie side by side, and the loader would find the mod twice.
    put(setup.serverDir, { 'mods/Lantern.jar': '', 'mods/caves.jar': '' });
    writeFileSync(join(setup.serverDir, 'mods/Lantern.jar'), await mod('lantern-lights'));
    writeFileSync(join(setup.serverDir, 'mods/caves.jar'), await mod('other-caves'));
    const service = await open();
    const answer = await service.post('/mods', { mods: [lantern(), { ...caves, name: 'Deep Caves' }] });
    const values = { name: 'Deep Caves', file: 'caves.jar', other: 'other-caves' };
    expect(answer.body.failure).toEqual({ code: 'fileNameTaken', values });
    expect(names('mods')).toEqual(['caves.jar', 'lantern.jar']);
    // Compares bytes, since the name alone would not show whether the file was overwritten. This
    // relies on `zipOf` producing the same bytes for the same input.
    expect(readFileSync(join(setup.serverDir, 'mods/caves.jar')).equals(await mod('other-caves'))).toBe(true);
  });

  test('that are installed at the same time do not delete each other', async () => {
    const service = await open();
    // The file name contains the version, so two builds do not overwrite each other by name. The
    // service has to recognise them as builds of one project.
    const jar = (versionId: string, more: object = {}) => ({
      ...lantern(),
      projectId: 'Lantern1',
      versionId,
      fileName: `${versionId}.jar`,
      fileUrl: `${catalogue.url}/data/Lantern1/versions/${versionId}/a.jar`,
      ...more,
    });
    // Slow downloads make the two requests overlap. Without the delay, the first could be finished
    // before the second looks into the folder, and the test would prove nothing.
    catalogue.behave({ delayMs: 200, route: 'GET /data/:project/versions/:id/:file' });
    // The second round starts with the jar that the first one left, and one of its requests gives
    // way to an existing build. Only the number of jars is checked, because which build stays can
    // depend on which request gets its turn first.
    for (const second of [jar('LanternB'), jar('LanternB', { givesWay: true })]) {
      const answers = [jar('LanternA'), second].map((mod) => service.post('/mods', { mods: [mod] }));
      expect((await Promise.all(answers)).map(({ status }) => status)).toEqual([200, 200]);
      expect(names('mods')).toHaveLength(1);
    }
  });

  test('replace a disabled jar and stay disabled', async () => {
    put(setup.serverDir, { 'mods-disabled/old.jar': 'old' });
    const service = await open();
    // The old jar lies in the folder for disabled mods, so the new one has to arrive there too. If
    // it went to `mods`, the update would switch on a mod that the user had switched off.
    const row = { ...lantern(), enabled: false, replaces: ['old.jar'] };
    expect((await service.post('/mods', { mods: [row] })).status).toBe(200);
    expect(Object.keys(tree(setup.serverDir)).filter((path) => path.endsWith('.jar'))).toEqual([
      'mods-disabled/lantern.jar',
    ]);
  });

  test('are refused when the download is a web page, and the older file stays', async () => {
    put(setup.serverDir, { 'mods/lantern.jar': 'old' });
    const page = new StandIn('page', { 'GET /a.jar': { body: '<!doctype html><p>Back soon' } });
    await page.start();
    try {
      const service = await open();
      const mods = [{ ...lantern(), fileUrl: `${page.url}/a.jar` }];
      expect(await service.post('/mods', { mods })).toMatchObject({
        status: 500,
        body: { failure: { code: 'contentNotDownloaded' } },
      });
      // Compares the whole tree, so a leftover of the refused download anywhere in the server
      // folder would fail the test as well.
      expect(tree(setup.serverDir)).toEqual({ 'mods/lantern.jar': 'old' });
    } finally {
      await page.stop();
    }
  });

  test('are deleted, even while disabled, and remaining files are reported', async () => {
    // Only `a.jar` is listed as a mod: `b.JAR` has its ending in capitals, `c.jar` is disabled,
    // and the other two lie outside the mods folder. `e.jar` and `b.JAR` are not named in any
    // request and must survive.
    put(setup.serverDir, {
      'mods/a.jar': '',
      'mods/b.JAR': '',
      'mods-disabled/c.jar': '',
      'plugins/d.jar': '',
      'e.jar': '',
    });
    const service = await open();
    const remove = async (path: string, body: object) => (await service.request('DELETE', path, body)).body;
    expect((await service.get('/mods')).body).toEqual({ files: ['a.jar'] });
    for (const fileName of ['a.jar', 'c.jar']) {
      expect(await remove('/mods', { fileName })).toEqual({ deletedFiles: [fileName], warnings: [] });
    }
    // Deleting a missing mod gives a warning in an otherwise normal answer, whereas the plugin
    // route below answers with the system error.
    expect(await remove('/mods', { fileName: 'a.jar' })).toEqual({
      deletedFiles: [],
      warnings: ['Could not delete a.jar from the mods folder'],
    });
    expect(await remove('/plugins', { fileName: 'd.jar' })).toEqual({ success: true });
    expect((await remove('/plugins', { fileName: 'd.jar' })).error).toContain('ENOENT');
    expect(Object.keys(tree(setup.serverDir))).toEqual(['e.jar', 'mods/b.JAR']);
  });

  test('of a pack are deleted from their folder', async () => {
    const service = await open();
    const remove = async () => {
      const answer = await service.request('DELETE', '/mods', { fileName: 'Pack', type: 'modpack' });
      return answer.body;
    };
    const unread = 'Could not parse modpack file list — files in the mods folder may need manual removal';
    // There is no `local.mrpack` yet, so the list cannot be read and nothing may be deleted.
    expect(await remove()).toEqual({ deletedFiles: [], warnings: [unread] });

    put(setup.serverDir, { 'mods/a.jar': '', 'mods/mine.jar': '', 'server.jar': '' });
    // Each path takes a different way through `deletePackMods`. The first is deleted and the
    // second does not exist. The third starts with `mods/` but leads to `server.jar` in the server
    // folder, so it is refused. The last is no mod and is skipped, covered only by the general
    // warning. `mine.jar` is not in the pack's list and therefore is not touched.
    const files = ['mods/a.jar', 'mods/gone.jar', 'mods/../server.jar', 'config/a.toml'].map((path) => ({
      path,
    }));
    const pack = await zipOf({ 'modrinth.index.json': JSON.stringify({ files }) });
    writeFileSync(join(setup.serverDir, 'local.mrpack'), pack);
    expect(await remove()).toEqual({
      deletedFiles: ['mods/a.jar'],
      warnings: [
        'Could not delete mods/gone.jar — may need manual removal',
        'Could not delete mods/../server.jar — may need manual removal',
        'Some files outside the mods folder may require manual removal',
      ],
    });
    expect(names('.')).toEqual(['local.mrpack', 'mods', 'server.jar']);
  });

  test('are refused when the request does not name them', async () => {
    const service = await open();
    // An empty list, a missing body and a value that is no list are all refused before anything is
    // installed. `..` contains no slash, yet it must not pass as a file name either.
    for (const [method, path, body, error] of [
      ['POST', '/mods', { mods: [] }, 'mods array required'],
      ['POST', '/mods', undefined, 'mods array required'],
      ['POST', '/plugins', {}, 'plugin body required'],
      ['POST', '/plugins/batch', { plugins: {} }, 'plugins array required'],
      ['DELETE', '/mods', {}, 'fileName required'],
      ['DELETE', '/mods', { fileName: '../server.jar' }, 'invalid fileName'],
      ['DELETE', '/plugins', { fileName: '..' }, 'invalid fileName'],
    ] as const) {
      expect(await service.request(method, path, body)).toEqual({ status: 400, body: { error } });
    }
  });
});

describe('a file of CurseForge', () => {
  const FILES = 'GET /files/:thousands/:rest/:file';
  // The name contains a folder on purpose. Only its last part is used on disk, giving
  // `mods/caves.jar`, while failure messages repeat the name as it was requested.
  const request = { fileId: 5_100_001, fileName: 'folder/caves.jar' };
  // The path splits the ID at the thousands: 5100001 becomes 5100 and 1.
  const caveFile = () => `${curseForge.url}/files/5100/1/deep-caves-1.4.0.jar`;
  let reportedStages: string[];
  // Starts a new list of stages on each call, so a test sees only those of its latest fetch.
  const fetchFile = (more: object = {}) => {
    reportedStages = [];
    return fetchCurseForgeFile({ ...request, ...more }, join(setup.serverDir, 'mods'), (stage) =>
      reportedStages.push(formatStage(stage)),
    );
  };

  test('is copied from a local path without any request', async () => {
    // An absolute path means that the host has already fetched the file. The source has another
    // name, and the copy must get the requested one.
    const downloadUrl = join(put(setup.folder, { 'downloads/1.tmp': 'fetched' }), 'downloads/1.tmp');
    const path = await fetchFile({ downloadUrl });
    expect([path, readFileSync(path, 'utf8')]).toEqual([join(setup.serverDir, 'mods/caves.jar'), 'fetched']);
    expect(reportedStages).toEqual(['Copied: caves.jar']);
    expect(curseForge.requests).toEqual([]);
  });

  test('is looked up when the request has no address, and the download resumes after an interruption', async () => {
    // Two answers break off after a few bytes, so the third has to complete the file. The address
    // given below is neither an absolute path nor a web address and therefore counts as missing.
    curseForge.behave({ cutAfter: 10, route: FILES, times: 2 });
    await fetchFile({ downloadUrl: 'relative/caves.jar' });
    expect(curseForge.requests.map(({ path }) => path.split('/')[1])).toEqual([
      'api',
      'files', // without an API key
      'api', // with an API key
      'files',
      'api',
      'files',
    ]);
    // The stages in between are left out, because their number depends on the pieces in which the
    // data arrives.
    expect([reportedStages[0], ...reportedStages.slice(-2)]).toEqual([
      'Downloading: caves.jar',
      'Downloading caves.jar 100%',
      'Downloaded: caves.jar',
    ]);
  });

  test('is downloaded from its host with an API key, which is sent to no other host', async () => {
    // `services()` returns an object that is shared with the code under test. The test changes it
    // in place and must restore it in `finally`, or later tests would run with these hosts.
    const { curseForgeFiles, webApi: own } = services();
    const hosts = { hosts: [curseForge.url], apiKey: curseForge.key };
    Object.assign(services(), { curseForgeFiles: hosts, webApi: '' });
    try {
      const downloadUrl = `${curseForge.url}/files/5433/36/river-boats-1.2+1.20.1.jar`;
      await fetchFile({ downloadUrl });
      expect(curseForge.requests).toHaveLength(1);
      await fetchFile({ downloadUrl: lantern().fileUrl });
      expect(catalogue.requests.at(-1)?.headers).not.toHaveProperty('x-api-key');
    } finally {
      Object.assign(services(), { curseForgeFiles, webApi: own });
    }
  });

  test.each([
    ['its address fails', () => ({ downloadUrl: caveFile() }), FILES, 4], // including one retry with the digest from the catalogue
    ['the catalogue fails', () => ({}), 'POST /api/curseforge/batch-files', 1],
    ['the catalogue does not know it', () => ({ fileId: 7 }), 'none', 1],
    ['a copy fails', () => ({ downloadUrl: '/does/not/exist' }), 'none', 0],
  ])('needs a browser when %s, and the older file stays', async (_, more, route, requests) => {
    put(setup.serverDir, { 'mods/caves.jar': 'old' });
    curseForge.behave({ refuse: 503, route });
    // The outer message is the same whatever went wrong, because the host looks for this code. The
    // actual reason is in the `cause`, which the next test examines.
    await expect(fetchFile(more())).rejects.toThrow(
      /^CF_REQUIRES_BROWSER_RESOLUTION: folder\/caves\.jar \(fileId=(5100001|7)\)$/,
    );
    expect(curseForge.requests).toHaveLength(requests);
    expect(tree(setup.serverDir)).toEqual({ 'mods/caves.jar': 'old' });
  });

  // The last column is the failure code found in the chain of causes. A broken connection and a
  // 404 get a text of their own. A file without a download address gets none, because there the
  // message about the browser is accurate.
  test.each<[string, Parameters<typeof curseForge.behave>[0], number, string | undefined]>([
    ['the connection breaks off', { cutAfter: 20, route: FILES }, 5_100_001, 'contentNotDownloaded'],
    ['it was deleted', { refuse: 404, route: FILES }, 5_100_001, 'contentNotDownloaded'],
    ['its author allows only browsers', {}, 5_100_002, undefined],
  ])('blames its author only where that is true: %s', async (_, behaviour, fileId, code) => {
    curseForge.behave(behaviour);
    const error = await fetchFile({ fileId }).catch((thrown: unknown) => thrown);
    expect(knownFailureOf(error)?.code).toBe(code);
  });
});
