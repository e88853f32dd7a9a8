/*
 * Checks how server jars are resolved, downloaded, updated and recorded by running the real
 * functions against servers that answer in a scripted way. Tests set the behaviour of those
 * servers first, for example a refused route, a slow rate or a cut connection, then call a
 * function and judge it by its result or error, the files left in the folder, the requests
 * received and the stage texts. The folders and the Minecraft and Paper servers come from the
 * shared setup, while the download tests run a file server of their own. Its request log and the
 * list of stages are shared between those tests and must be emptied before each one.
 */
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { canMount, smallDisk } from '#node/testing/small-disk';
import { formatStage, type Stage, stageOf } from '#shared/texts/stages';
import { GeneratedFile } from '../../../sandbox/generated-file';
import { StandIn } from '../../../sandbox/stand-in';
import { serverJar } from '../../../sandbox/stand-ins/server-jar';
import { zipOf } from '../../../sandbox/zip';
import {
  downloadServerJar,
  downloadToFolder,
  downloadWithProgress,
  readInstalledJars,
  resolvePaperBuild,
  resolveVanillaServerUrl,
  updateServerJar,
} from '.';
import { put, setUpJars } from './testing/setup';

const setup = setUpJars();
beforeEach(() => {
  vi.spyOn(Math, 'random').mockReturnValue(0); // makes retries wait as short as possible
});

/**
 * Sorting makes the result independent of the order in which the file system lists names.
 * Comparing the whole list also reveals partial downloads or records that were left behind.
 */
const inFolder = () => readdirSync(setup.serverDir).sort();
const jarInPlace = () => readFileSync(join(setup.serverDir, 'server.jar'));

test('a record from another computer cannot name files outside the server folder', async () => {
  // Both entries carry the true digest of their file, so a matching digest cannot be what protects
  // the outer one. If the path were accepted, the unfinished change would look complete, because
  // server.jar has the recorded digest, and settling it would delete ../Cove/server.jar as a
  // replaced jar. The record therefore has to lose the outer jar and the whole change that names
  // it.
  const sha512 = createHash('sha512').update('public').digest('hex');
  const [jar, outside] = ['server.jar', '../Cove/server.jar'].map((path) => ({ path, sha512 }));
  const record = { jars: [jar, outside], changing: [{ path: 'server.jar', jar, leaving: [outside] }] };
  put(setup.folder, {
    'Cove/server.jar': 'public',
    'My server/server.jar': 'public',
    'My server/.vezorivarive/installed-content.json': JSON.stringify(record),
  });
  // The first read of a record also settles its unfinished changes and waits for that, so a wrong
  // deletion would already have happened when the next line looks at the other folder.
  expect(await readInstalledJars()).toEqual([jar]);
  expect(readFileSync(join(setup.folder, 'Cove/server.jar'), 'utf8')).toBe('public');
});

describe('a vanilla version', () => {
  test('has a jar and a digest, and "latest" is the newest release', async () => {
    const { downloadUrl, digests, size } = await resolveVanillaServerUrl('latest');
    expect(downloadUrl).toBe((await resolveVanillaServerUrl('1.21.11')).downloadUrl);
    const jar = await serverJar('vanilla 1.21.11');
    const sha1 = createHash('sha1').update(jar).digest('hex');
    expect({ digests, size }).toEqual({ digests: { sha1 }, size: jar.length });
  });

  test.each([
    ['1.99', undefined, 'Version 1.99 not found in manifest'],
    ['1.0', undefined, 'No server download URL for version 1.0'],
    ['1.21', 'GET /mc/game/version_manifest_v2.json', 'Manifest 503'],
    ['1.21', 'GET /v1/packages/:id.json', 'Version details 503'],
  ])('%s fails with a clear message (%s refused)', async (version, route, message) => {
    // Rows without a route leave the servers answering normally, so their failure comes from the
    // version itself and not from a refused request.
    if (route) setup.minecraft.behave({ refuse: 503, route });
    await expect(resolveVanillaServerUrl(version)).rejects.toThrow(message);
  });
});

describe('a Paper build', () => {
  // The columns are the title, the version, the build asked for and the build expected. For
  // example, build 999 of 1.21.10 does not exist, so 129 is expected, the same as when no build is
  // named.
  test.each([
    ['the one asked for', '1.21.4', 230, 230],
    ['the newest stable one when that one does not exist', '1.21.10', 999, 129],
    ['never the jar for developers', '1.18.2', undefined, 388],
    ['the newest stable one when none was named', '1.21.10', undefined, 129],
    ['the newest while none is stable', '1.21.11', null, 17],
  ])('is %s', async (_, version, wanted, build) => {
    const found = await resolvePaperBuild(version, wanted);
    expect(found).toMatchObject({ build, version, digests: { sha256: expect.stringMatching(/^\w{64}$/) } });
    // The build number alone would not tell apart two files of one build, so the file name in the
    // address is compared as well.
    expect(found.downloadUrl).toContain(`paper-${version}-${build}.jar`);
  });

  test('of an unknown version does not exist', async () => {
    await expect(resolvePaperBuild('1.99')).rejects.toThrow(
      /^Paper API 404: http.*\/versions\/1\.99\/builds$/,
    );
  });
});

describe('an update', () => {
  test('replaces the old jar, and downloads nothing when the right one exists', async () => {
    writeFileSync(join(setup.serverDir, 'server.jar'), 'old');
    const update = { serverType: 'paper', version: '1.12.2', paperBuild: 1619 };
    expect(await updateServerJar(update)).toEqual({ updated: true, version: '1.12.2', build: 1619 });
    expect(jarInPlace().equals(await serverJar('paper-1.12.2-1619.jar'))).toBe(true);
    const vanilla = readFileSync(join(setup.serverDir, 'cache/mojang_1.12.2.jar'));
    expect(vanilla.equals(await serverJar('vanilla 1.12.2'))).toBe(true);
    expect(inFolder()).toEqual(['.vezorivarive', 'cache', 'server.jar']);

    // The request log covers both updates, so a single jar request in total means that the second
    // update fetched nothing from the Paper server.
    await updateServerJar(update);
    expect(setup.paper.requests.filter(({ path }) => path.endsWith('.jar'))).toHaveLength(1);
  });

  test('keeps a jar that the player has added since, until they choose another build', async () => {
    const path = join(setup.serverDir, 'server.jar');
    const update = { serverType: 'paper', version: '1.21.4', paperBuild: 230 };
    await updateServerJar(update);
    // This is a readable archive with a manifest, unlike the plain text "damaged" further down.
    // The same build leaves the archive alone, whereas the damaged file is replaced although the
    // version asked for has not changed.
    const own = await zipOf({ 'META-INF/MANIFEST.MF': 'Main-Class: Mine' });
    writeFileSync(path, own);
    await updateServerJar(update);
    expect(jarInPlace().equals(own)).toBe(true);
    await updateServerJar({ ...update, paperBuild: 231 });
    expect(jarInPlace().equals(own)).toBe(false);

    const vanilla = { serverType: 'vanilla', version: '1.21' };
    await updateServerJar(vanilla);
    writeFileSync(path, 'damaged');
    await updateServerJar(vanilla);
    expect(jarInPlace().equals(await serverJar('vanilla 1.21'))).toBe(true);
  });

  test('reports a missing jar that old versions of Paper need', async () => {
    setup.minecraft.behave({ refuse: 404, route: 'GET /v1/objects/:id/server.jar' });
    await expect(updateServerJar({ serverType: 'paper', version: '1.8.8' })).rejects.toThrow(
      'Failed to prepare Paperclip cache for Minecraft 1.8.8: Minecraft server download HTTP 404',
    );
  });
});

describe('a download', () => {
  const file = new GeneratedFile(1_500_000);
  const files = new StandIn('files', {
    'GET /file.jar': { body: file },
    'GET /unmeasured.jar': { body: file, withoutLength: true },
    'GET /empty.jar': { body: '' },
    'GET /page.jar': { body: '<html>Sign in</html>' },
  });
  const stages: string[] = [];
  const onStage = (stage: Stage) => stages.push(formatStage(stage));
  // The digest defaults to that of the generated file, so a test that serves other content must
  // override it. Version 1.21 and build 7 give the name paper-1.21-7 that the error messages
  // contain.
  const jar = (name: string, sha1 = file.digest('sha1')) => ({
    downloadUrl: `${files.url}/${name}`,
    digests: { sha1 },
    serverType: 'paper',
    version: '1.21',
    build: 7,
  });
  beforeEach(async () => {
    // The array is emptied in place because onStage keeps adding to this same one.
    stages.length = 0;
    files.behave();
    files.requests.length = 0;
    await files.start();
  });
  afterEach(() => files.stop());

  test('reports its progress in percent', async () => {
    // At this rate 1,500,000 bytes take about 0.4 seconds, so the file arrives in several pieces
    // and more than one percentage can be reported.
    files.behave({ bytesPerSecond: 4_000_000 });
    await downloadServerJar(jar('file.jar'), setup.serverDir, onStage);
    expect(jarInPlace().equals(Buffer.concat([...file.read()]))).toBe(true);
    expect(stages[0]).toBe('Downloading server');
    expect(stages.at(-1)).toBe('Downloading server 100%');
    expect(stages.length).toBeGreaterThan(3);
    // The first stage has no percentage. After it no text may occur twice, which holds because
    // reportProgress skips a step equal to the last one.
    expect(stages.slice(1)).toEqual([...new Set(stages.slice(1))]);
  });

  test('reports megabytes while the size is unknown', async () => {
    await downloadServerJar(jar('unmeasured.jar'), setup.serverDir, onStage);
    expect(stages[1]).toMatch(/^Downloading server \(0\.\d MB\)$/);
    // With blocks of 256 KiB, 1,500,000 / 262,144 is 5.7, so the last new step is 5. It begins at
    // 1.25 MB and the whole file is 1.43 MB, hence 1.3 or 1.4.
    expect(stages.at(-1)).toMatch(/^Downloading server \(1\.[34] MB\)$/); // the last report is within the last block
  });

  test('resumes after two interruptions', async () => {
    // Two responses of at most 700,000 bytes cannot complete 1,500,000, so a third request is
    // needed. The pattern demands a start other than zero, which shows that the later requests
    // continue the file instead of starting again.
    files.behave({ cutAfter: 700_000, times: 2 });
    await downloadServerJar(jar('file.jar'), setup.serverDir, onStage);
    const rest = expect.stringMatching(/^bytes=[1-9]\d+-$/);
    expect(files.requests.map(({ headers }) => headers.range)).toEqual([undefined, rest, rest]);
    expect(jarInPlace()).toHaveLength(file.size);
  });

  test('fails after three attempts when the file stays incomplete, and at once when it is another one; the old jar stays', async () => {
    writeFileSync(join(setup.serverDir, 'server.jar'), 'old');
    setup.minecraft.behave({ cutAfter: 1000, route: 'GET /v1/objects/:id/server.jar' });
    const elsewhere = join(setup.folder, 'Another server');
    // The two downloads use different servers and folders, so they can run together without mixing
    // their results. The request count below belongs to the second one alone: a complete file with
    // the wrong digest is not requested again.
    await Promise.all([
      expect(updateServerJar({ serverType: 'vanilla', version: '1.21' })).rejects.toThrow(
        'Download failed after 3 attempts: The connection broke off',
      ),
      expect(downloadServerJar(jar('file.jar', 'ab12'), elsewhere, onStage)).rejects.toThrow(
        /^Failed to download paper-1\.21-7: The file's sha1 is \w+ instead of ab12$/,
      ),
    ]);
    expect(files.requests).toHaveLength(1);
    expect(readdirSync(elsewhere)).toEqual([]);
    expect(inFolder()).toEqual(['server.jar']);
    expect(jarInPlace().toString()).toBe('old');
  });

  // The first file is sent without a length, so its excess shows only as the bytes arrive. The
  // second row removes the digests, because a known digest would make the page fail as a mismatch
  // before its content is examined as a jar.
  test.each([
    ['is longer than its source says', 'unmeasured.jar', { size: 1000 }, 'larger than 1000 bytes'],
    ['turns out to be a page', 'page.jar', { digests: {} }, 'and something else came'],
  ])('that %s does not replace the old jar', async (_, name, source, message) => {
    writeFileSync(join(setup.serverDir, 'server.jar'), 'old');
    const fetching = downloadServerJar({ ...jar(name), ...source }, setup.serverDir, onStage);
    await expect(fetching).rejects.toThrow(message);
    expect(inFolder()).toEqual(['server.jar']);
    expect(jarInPlace().toString()).toBe('old');
  });

  test.runIf(canMount)('ends at once when the disk is full, and the old jar stays', async () => {
    const { serverDir } = setup;
    // The old jar is written after this line so that it lies on the small disk. The using
    // declaration releases the disk when the test ends, even if an expectation fails.
    using _disk = smallDisk(serverDir, '64k');
    writeFileSync(join(serverDir, 'server.jar'), 'old');
    await expect(downloadServerJar(jar('file.jar'), serverDir, onStage)).rejects.toThrow(
      /^Failed to download paper-1\.21-7: ENOSPC: no space left/,
    );
    expect(files.requests).toHaveLength(1);
    expect(inFolder()).toEqual(['server.jar']);
    expect(jarInPlace().toString()).toBe('old');
  });

  test('ends at once when it is cancelled, and leaves no files', async () => {
    // The whole file would take 15 seconds at this rate, so the download is still running when it
    // is cancelled. Waiting for one entry in the folder ensures that there is a partial file to
    // clean up.
    files.behave({ bytesPerSecond: 100_000 });
    const work = new AbortController();
    const download = downloadServerJar(jar('file.jar'), setup.serverDir, onStage, work.signal);
    await vi.waitFor(() => expect(inFolder()).toHaveLength(1));
    work.abort();
    await expect(download).rejects.toThrow(/^Aborted$/);
    expect(inFolder()).toEqual([]);
  });

  test('into a folder uses the plain file name, and the older file stays until it is complete', async () => {
    writeFileSync(join(setup.serverDir, 'mod.jar'), 'old');
    // The default name climbs out of the folder, and only its last part, mod.jar, may be used. The
    // name ".." has no usable last part and is refused before any request.
    const fetchMod = (name: string, as = 'some/../../mod.jar') =>
      downloadToFolder(`${files.url}/${name}`, as, setup.serverDir, onStage);
    await expect(fetchMod('missing.jar')).rejects.toThrow('HTTP 404 downloading mod.jar');
    await expect(fetchMod('empty.jar')).rejects.toThrow('Empty response body downloading mod.jar');
    await expect(fetchMod('file.jar', '..')).rejects.toThrow('".." is not a file name');
    expect(readFileSync(join(setup.serverDir, 'mod.jar'), 'utf8')).toBe('old');

    // The failed attempts above have already reported stages, which would otherwise come before
    // those of the successful download.
    stages.length = 0;
    const path = await fetchMod('file.jar');
    expect(path).toBe(join(setup.serverDir, 'mod.jar'));
    expect(readFileSync(path)).toHaveLength(file.size);
    expect(stages).toContain('Downloading mod.jar 100%');
    expect([stages[0], stages.at(-1)]).toEqual(['Downloading: mod.jar', 'Downloaded: mod.jar']);
  });

  test('of an installer fails with only the status', async () => {
    const target = join(setup.serverDir, 'file');
    await expect(
      downloadWithProgress(
        `${files.url}/none`,
        target,
        stageOf('downloadingInstaller', { loader: 'Quilt' }),
        onStage,
      ),
    ).rejects.toThrow(/^404$/);
    // The 0% is reported before the request is made, and the refused request adds no further
    // progress.
    expect(stages).toEqual(['Downloading Quilt installer 0%']);
  });
});
