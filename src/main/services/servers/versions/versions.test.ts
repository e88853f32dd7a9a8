/*
 * Checks the Minecraft version list, the details and Java version of single releases, the Log4j
 * settings for old servers and the versions that the content mod supports. Requests go through a
 * simulated window to freshly loaded modules, and the simulated vendor records what reaches it, so
 * tests can prove that an answer came without a request. The host folder outlives each run, which
 * lets a second startRun show what was saved. Because of this, the order of steps within a test
 * matters: a service has to answer once before it is made to refuse or stall.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, describe, expect, it, vi } from 'vitest';
import type { VersionManifest } from '#shared/types/contract/servers/versions';
import { StandIn } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { minecraft } from '../../../../../sandbox/stand-ins/minecraft';
import { setUpHost } from '../../../testing/host';
import { WatchingWindow } from '../running/testing/window';

/**
 * Set in beforeAll; the Log4j test creates its server folder in it.
 */
let folder: string;
const vendor = minecraft();
/**
 * Rows as people might enter them: a trailing space, other column names, a missing upper limit and
 * an empty row. Only the first two can become complete ranges, which the last test expects.
 */
const table = [
  { loader: 'paper ', min: '1.20', max: '1.21.11' },
  { Loader: 'fabric', min_mc: '1.20.1', max_version: '1.21.4' },
  { loader: 'forge', min: '1.20' },
  null,
];
const backend = new StandIn('backend', { 'GET /rest/v1/mod_supported_versions': { json: table } }, (url) => ({
  backend: { url, anonymousKey: 'key' },
  contentModProject: 'Lantern',
}));
const standIns = [vendor, backend, connectivity()];

/** Starts a new run of the application, and returns a function for requests of the window. */
async function startRun() {
  vi.resetModules();
  const { receiveFromPage } = await import('../../../channels');
  const versions = await import('.');
  versions.registerMinecraftVersionHandlers();
  const page = new WatchingWindow(receiveFromPage);
  const ask = page.ask.bind(page);
  // Gives the version ids, or the refusal text as it is, so a test can compare either one
  // directly.
  const ids = async () => {
    const answer = (await ask('get-minecraft-versions')) as VersionManifest | string;
    return typeof answer === 'string' ? answer : answer.versions.map(({ id }) => id);
  };
  // Tests can call the module's own functions next to ask, and both use the state of the same run.
  return { ...versions, ask, ids };
}

beforeAll(async () => {
  const host = await setUpHost(...standIns);
  folder = host.folder;
  return host.leave;
});
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
  vendor.behave();
  // Empties the array in place, so that each test counts only its own requests.
  vendor.requests.length = 0;
});

describe('the list of versions', () => {
  it('is fetched once, works offline, and is updated later', async () => {
    vendor.behave({ refuse: 503 });
    const first = await startRun();
    expect(await first.ids()).toBe('refused: Failed to fetch version manifest: 503 Service Unavailable');

    vendor.behave();
    // Drops the refused tries above; otherwise they would count towards the single request
    // expected below.
    vendor.requests.length = 0;
    const ids = await first.ids();
    expect(ids).toEqual(
      expect.arrayContaining(['26.1-snapshot-1', '1.21.11-rc3', '24w33a', '1.7.10', '1.7']),
    );
    expect(ids.at(-1)).toBe('1.7'); // older versions are not supported
    // The second question in the same run must be answered from memory, as the request count
    // confirms.
    expect(await first.ids()).toEqual(ids);
    expect(vendor.requests).toHaveLength(1);

    vendor.behave({ refuse: 'connection' });
    expect(await (await startRun()).ids()).toEqual(ids);
    // The saved list must be returned without waiting for the update, or the test would run out of
    // time.
    vendor.behave({ delayMs: 60_000, times: 1 }); // longer than this test may take
    expect(await (await startRun()).ids()).toEqual(ids);
  });

  it('fetches details only from addresses in the list', async () => {
    const { ask } = await startRun();
    const { versions } = (await ask('get-minecraft-versions')) as VersionManifest;
    // Any entry would do; its release time identifies the details that come back.
    const { url, releaseTime } = versions[3] as VersionManifest['versions'][number];
    expect(await ask('get-version-details', url)).toMatchObject({ releaseTime });
    vendor.requests.length = 0;
    // The host is the right one and only the path differs, so a check of the host alone would let
    // this through.
    expect(await ask('get-version-details', `${vendor.url}/elsewhere`)).toMatch(
      /^refused: .*not in the version list/,
    );
    // The address is refused before anything is sent.
    expect(vendor.requests).toEqual([]);
  });
});

it('asks only once which Java a version needs', async () => {
  expect(await (await startRun()).getRequiredJavaMajor('24w33a')).toBe(21);
  vendor.requests.length = 0;
  // A new run that still asked the vendor would stall here, so the answer 21 has to come from what
  // the first run saved.
  vendor.behave({ delayMs: 60_000 });
  expect(await (await startRun()).getRequiredJavaMajor('24w33a')).toBe(21);
  expect(vendor.requests).toEqual([]);
});

describe('the Log4j vulnerability of old servers', () => {
  // The expected patch for versions that need a settings file: the Java argument names the file,
  // and the file's address contains a hash of 40 hexadecimal digits.
  const settings = (name: string) => ({
    jvmArgs: [`-Dlog4j.configurationFile=${name}`],
    requiredFiles: [{ name, url: expect.stringMatching(new RegExp(`/objects/[0-9a-f]{40}/${name}$`)) }],
  });
  // The rows sit on the borders of the ranges: 1.7 to 1.11.2 and 1.12 to 21w19a each need their
  // own file, 1.17 up to 1.18.1-rc2 needs only an argument, and 1.18.1 and later need nothing.
  // Versions before 1.7 and an unknown version get no arguments either.
  it.each([
    ['1.7', settings('log4j2_17-111.xml')],
    ['1.11.2', settings('log4j2_17-111.xml')],
    ['1.12', settings('log4j2_112-116.xml')],
    ['21w19a', settings('log4j2_112-116.xml')],
    ['1.17', { jvmArgs: ['-Dlog4j2.formatMsgNoLookups=true'] }],
    ['1.18', { jvmArgs: ['-Dlog4j2.formatMsgNoLookups=true'] }],
    ['1.18.1', { jvmArgs: [] }],
    ['1.6.4', { jvmArgs: [] }],
    [undefined, { jvmArgs: [] }],
    ['1.18.1-rc2', { jvmArgs: ['-Dlog4j2.formatMsgNoLookups=true'] }],
    ['22w03a', { jvmArgs: [] }],
    ['26.1-snapshot-1', { jvmArgs: [] }],
  ])('has a fix for version %s, also without internet', async (versionId, patch) => {
    const { ask } = await startRun();
    vendor.behave({ refuse: 'connection' });
    expect(await ask('get-log4j-patch-info', { versionId })).toEqual(patch);
    // Both requests must agree: a version counts as vulnerable exactly when it gets an argument.
    expect(await ask('is-log4j-vulnerable', versionId)).toBe(patch.jvmArgs.length > 0);
  });

  it('is fixed by verified settings or those of the user', async () => {
    const { getLog4jPatchInfo, placeLog4jSettings } = await startRun();
    const server = join(folder, 'server');
    const file = join(server, 'log4j2_112-116.xml');
    mkdirSync(server);
    const { jvmArgs } = await getLog4jPatchInfo('1.12.2');

    // Breaks off the download early. The start has to fail then, and no partial file may stay
    // behind, since a later call would take it for the user's own.
    vendor.behave({ cutAfter: 10 });
    await expect(placeLog4jSettings(server, jvmArgs)).rejects.toMatchObject({
      failure: { code: 'logProtectionMissing' },
    });
    expect(readdirSync(server)).toEqual([]);
    vendor.behave();
    // The file to place is found among the other Java arguments.
    await placeLog4jSettings(server, ['-Xmx1G', ...jvmArgs]);
    expect(readdirSync(server)).toEqual(['log4j2_112-116.xml']);
    expect(readFileSync(file, 'utf8')).toContain('<Configuration');

    writeFileSync(file, 'mine');
    // With the vendor refusing, this succeeds only if an existing file is accepted without a
    // download, whatever it contains.
    vendor.behave({ refuse: 503 });
    await placeLog4jSettings(server, jvmArgs);
    expect(readFileSync(file, 'utf8')).toBe('mine');
    // This argument names no file, so not even the folder is created.
    await placeLog4jSettings(join(folder, 'other'), ['-Dlog4j2.formatMsgNoLookups=true']);
    expect(existsSync(join(folder, 'other'))).toBe(false);
  });
});

it('returns the versions that the content mod supports, or why they are unknown', async () => {
  const { ask } = await startRun();
  // The failure has to come first: after one success, the same run keeps answering with the rows
  // it got, as the last step shows.
  backend.behave({ refuse: 400 });
  expect(await ask('get-mod-supported-versions')).toEqual({
    success: false,
    rows: [],
    isPublished: true,
    error: expect.any(String),
  });
  backend.behave();
  const rows = [
    { loader: 'paper', min: '1.20', max: '1.21.11' },
    { loader: 'fabric', min: '1.20.1', max: '1.21.4' },
  ];
  expect(await ask('get-mod-supported-versions')).toEqual({ success: true, rows, isPublished: true });
  backend.behave({ refuse: 400 });
  expect(await ask('get-mod-supported-versions')).toEqual({ success: true, rows, isPublished: true });
});
