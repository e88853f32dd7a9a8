import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CfMappedFile, CfSearchAnswer } from '#shared/types/contract/content/curseforge';
import type { ModrinthModHit, ModrinthVersion } from '#shared/types/contract/content/modrinth';
import { startStandIns } from '../../../../../sandbox/services-file';
import { StandIn } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { modrinth } from '../../../../../sandbox/stand-ins/modrinth';
import { webApi } from '../../../../../sandbox/stand-ins/web-api';
import { receiveFromPage } from '../../../channels';
import { WatchingWindow } from '../../servers/running/testing/window';
import { registerCatalogueHandlers } from '.';
import { buildCurseForgeSearchParams } from './curseforge-search';
import { modrinthGet, modrinthRetryDelayMs } from './modrinth-client';

/**
 * The capital letter in the first source and the spaces around its id check that both are
 * normalised. Each catalogue has one hidden and one flagged project.
 */
const blocked = [
  { source: 'Modrinth', external_project_id: ' Pebble03 ', is_hidden: true },
  { source: 'modrinth', external_project_id: 'Pebble04', is_hidden: false },
  { source: 'curseforge', external_project_id: '510000', is_hidden: true },
  { source: 'curseforge', external_project_id: '543000', is_hidden: false },
];
const backend = new StandIn('backend', { 'GET /rest/v1/mod_search_blocklist': { json: blocked } }, (url) => ({
  backend: { url, anonymousKey: 'key' },
}));
const [catalogue, curseForge] = [modrinth(), webApi()];
const standIns = [catalogue, curseForge, backend, connectivity()];

const page = new WatchingWindow(receiveFromPage);
interface Answer<Data> {
  readonly success: boolean;
  readonly error?: string;
  readonly data: Data;
  readonly deps: readonly Readonly<Record<string, unknown>>[];
  readonly missing: readonly unknown[];
}
/**
 * The cast is not checked at run time. One shape serves several channels, so `deps` and `missing`
 * are undefined in the answer to a search.
 */
const ask = <Data>(channel: string, ...args: unknown[]) =>
  page.ask(channel, ...args) as Promise<Answer<Data>>;

beforeAll(() => {
  registerCatalogueHandlers();
  return startStandIns(...standIns);
});
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
  for (const standIn of standIns) standIn.behave();
  catalogue.requests.length = 0;
  curseForge.requests.length = 0;
  page.messages.length = 0;
});

const modSearch = {
  query: 'pebble',
  mcVersion: '1.21.1',
  loader: 'fabric',
  index: 'relevance',
  offset: 0,
  limit: 20,
};

test('a search returns pages of mods with compatible files, without hidden projects, and marks flagged ones', async () => {
  const { data } = await ask<{ hits: ModrinthModHit[]; total_hits: number }>(
    'modrinth-search-mods',
    modSearch,
  );
  expect(data.total_hits).toBe(44);
  expect(data.hits).toHaveLength(20);
  expect(data.hits.some(({ project_id }) => project_id === 'Pebble03')).toBe(false);
  // A flagged project stays in the results and still gets its compatible file.
  expect(data.hits[3]).toMatchObject({
    project_id: 'Pebble04',
    vezorivarive_is_flagged: true,
    vezorivarive_flagged_kind: 'mod',
    searchCardMcVersions: ['1.21.1'],
    searchCardLoaders: ['fabric'],
    latestCompatibleVersion: { id: 'Pebble04V1', fileName: 'pebble-5-1.0.0.jar' },
  });
  // Of 44 matches, an offset of 40 leaves 4 for the last page.
  const last = await ask<{ hits: ModrinthModHit[] }>('modrinth-search-mods', { ...modSearch, offset: 40 });
  expect(last.data.hits).toHaveLength(4);

  // The game's version list has 1.21.0, but the catalogues have 1.21.
  await ask('modrinth-search-mods', { ...modSearch, mcVersions: ['1.21.0', '1.21.1'], sideFilter: 'any' });
  // Modrinth combines the outer lists with "and" and the entries within a list with "or", so a mod
  // for either version matches. The hidden project is excluded in the query itself, so Modrinth
  // already leaves it out when it counts and pages.
  expect(catalogue.requests.at(-1)?.query.get('facets')).toBe(
    JSON.stringify([
      ['project_type:mod'],
      ['versions:1.21', 'versions:1.21.1'],
      ['categories:fabric'],
      ['project_id!=Pebble03'],
    ]),
  );
});

test('finds the file for an older game after a hundred newer files', async () => {
  const older = { query: 'almanac', mcVersion: '1.20.1', mcVersions: ['1.20.1'], sideFilter: 'any' };
  const { data } = await ask<{ hits: ModrinthModHit[] }>('modrinth-search-mods', { ...modSearch, ...older });
  // An array pattern also checks the length, so there must be exactly one hit.
  expect(data.hits).toMatchObject([{ latestCompatibleVersion: { version_number: '1.10' } }]);
});

// Each change is laid over a valid search, so the field named in the error is the cause of the
// refusal. An empty change is enough where the search lacks a required field, such as `facets`.
test.each([
  ['modrinth-search-mods', { query: 'a'.repeat(129) }, 'Invalid query'],
  ['modrinth-search-mods', { limit: 101 }, 'Invalid limit'],
  ['modrinth-search-mods', { offset: -1 }, 'Invalid offset'],
  ['modrinth-search', {}, 'Invalid facets'],
  ['modrinth-project-details', {}, 'Invalid projectIdOrSlug'],
  ['resolve-mod-dependencies', { versionId: ' ' }, 'Invalid versionId'],
  ['resolve-cf-mod-dependencies', { fileId: 0 }, 'Invalid fileId'],
  ['get-cf-mod-files', { modId: 'x' }, 'Invalid modId'],
])('%s refuses %j without a request to the catalogue', async (channel, change, error) => {
  expect(await ask(channel, { ...modSearch, ...change })).toMatchObject({ success: false, error });
  // Empty request lists show that the input is checked before anything is sent.
  expect([...catalogue.requests, ...curseForge.requests]).toEqual([]);
});

test('reads all versions of a project page by page, and reports its progress', async () => {
  // This channel answers with a bare array, so the test does not use `ask`, which expects an
  // object with `data`.
  const listed = (await page.ask('modrinth-project-versions', 'almanac', null)) as ModrinthVersion[];
  expect(listed).toHaveLength(250);
  const progressEvents = page.received<{ loaded: number }>('modrinth-project-versions-load-progress');
  // The numbers are running totals: two pages of 100 and a last one of 50.
  expect(progressEvents.map(({ loaded }) => loaded)).toEqual([100, 200, 250]);
  // An unknown project leads to an answer with an error text, not to a rejected promise.
  expect(await page.ask('modrinth-project-versions', 'nothing')).toMatchObject({
    error: expect.stringContaining('404'),
  });
});

test('returns each dependency once before the mod, and reports missing ones', async () => {
  const wanted = { versionId: 'MillMod1V1', mcVersion: '1.21.1', loader: 'quilt' };
  const { deps, missing } = await ask('resolve-mod-dependencies', wanted);
  // The order matters: the resolver adds a project only after the projects that it needs itself,
  // so the list can be installed from front to back.
  expect(deps.map(({ name }) => name)).toEqual(['Axles', 'Cogs', 'Gears']);
  // A SHA-512 hash has 512 bits, which are 128 hexadecimal digits.
  expect(deps[0]).toMatchObject({
    id: 'AxlesMod',
    versionId: 'AxlesModV1',
    mcVersion: '1.21.1',
    sha512: expect.stringMatching(/^[0-9a-f]{128}$/),
  });
  // No file was found for this project, but its name could still be looked up for the message.
  expect(missing).toEqual([{ projectId: 'SteamMod', name: 'Steam' }]);

  const ships = await ask('resolve-cf-mod-dependencies', {
    fileId: 5_400_001,
    mcVersion: '1.20.1',
    loader: 'forge',
  });
  expect(ships.deps.map(({ modName, fileId }) => [modName, fileId])).toEqual([
    ['Deep Caves', 5_100_001],
    ['Sails', 5_400_002],
  ]);
  // The resolver uses text ids for both catalogues, so the numeric CurseForge id arrives as a
  // string.
  expect(ships.missing).toEqual([{ projectId: '540003', name: 'Wind' }]);
  expect(await ask('resolve-mod-dependencies', { versionId: 'none' })).toMatchObject({
    success: false,
    error: 'Could not load root version',
  });
});

test('a dependency that cannot be looked up does not count as missing', async () => {
  // The first version request, which loads the root mod, still succeeds. The connection fails from
  // the next one on, while the dependencies are looked up.
  catalogue.behave({ refuse: 'connection', route: 'GET /v2/version/:id', after: 1 });
  const wanted = { versionId: 'MillMod1V1', mcVersion: '1.21.1', loader: 'fabric' };
  // The resolver catches the error and returns what it has found so far together with `failure`.
  // `missing` stays empty, because the error comes before the project can be recorded there.
  expect(await ask('resolve-mod-dependencies', wanted)).toMatchObject({
    success: true,
    deps: [],
    missing: [],
    failure: { code: 'serviceSilent', values: { service: 'Modrinth' } },
  });
});

test('a search keeps the mods whose files could not be looked up', async () => {
  // Each of the two refused requests costs one hit its file, but the hits themselves stay in the
  // answer.
  catalogue.behave({ refuse: 503, route: 'GET /v2/project/:id/version', times: 2 });
  const search = { ...modSearch, query: 'pebble 4', mcVersion: '1.21.1' };
  const { data } = await ask<{ hits: ModrinthModHit[] }>('modrinth-search-mods', search);
  expect(
    data.hits.filter(({ latestCompatibleVersion }) => latestCompatibleVersion === undefined),
  ).toHaveLength(2);
});

test('waits as long as the rate limit of Modrinth requires', async () => {
  // The header is in seconds, so each wait is only about 20 ms. Two refusals and the final success
  // make three requests.
  catalogue.behave({ refuse: 429, headers: { 'x-ratelimit-reset': '0.02' }, times: 2 });
  expect(await modrinthGet('project/gears')).toMatchObject({ title: 'Gears' });
  expect(catalogue.requests).toHaveLength(3);
  // 3000 seconds would be a wait of 50 minutes, so the call fails with the 429 instead of waiting.
  catalogue.behave({ refuse: 429, headers: { 'retry-after': '3000' } });
  await expect(modrinthGet('project/gears')).rejects.toThrow('429');
});

// A wait named in the body is used even if the header value is 0 or larger: 3 seconds become 3000
// ms, and 250 ms win over 60,000. Without any hint the wait starts at 30,000 ms and doubles for
// the second attempt. At attempt 5 it is held at 120,000, less than five times the first wait.
test.each([
  [{ retryAfterMs: 1500, body: '' }, 1, 1500],
  [{ retryAfterMs: 0, body: '{"retry_after":3}' }, 1, 3000],
  [{ retryAfterMs: 60_000, body: 'You are being rate-limited. Please wait 250 milliseconds.' }, 1, 250],
  [{ body: 'busy' }, 1, 30_000],
  [{ body: '' }, 2, 60_000],
  [{ body: '' }, 5, 120_000],
])('after %j at attempt %i the wait is %i ms', (error, attempt, ms) => {
  expect(modrinthRetryDelayMs(error, attempt)).toBe(ms);
});

test('sends at most five concurrent requests to Modrinth', async () => {
  // The delay keeps the first requests open long enough to count them.
  catalogue.behave({ delayMs: 50 });
  const all = Promise.all(Array.from({ length: 8 }, () => modrinthGet('project/gears')));
  await vi.waitFor(() => expect(catalogue.requests.length).toBeGreaterThanOrEqual(5), { interval: 1 });
  // Exactly five requests have arrived, while the other three wait for a free place.
  expect(catalogue.requests).toHaveLength(5);
  await all;
  // All eight arrive in the end, so equal requests are not merged into one.
  expect(catalogue.requests).toHaveLength(8);
});

test('a CurseForge search removes hidden projects, marks flagged ones, and returns how many it has searched', async () => {
  const { data } = await ask<CfSearchAnswer>('curseforge-search', { limit: 500 });
  expect(data.data.some(({ id }) => id === 510_000)).toBe(false);
  expect(data.data.find(({ id }) => id === 543_000)).toMatchObject({ vezorivarive_flagged_kind: 'mod' });
  // `received` still counts the one hidden project that was removed from `data`.
  expect(data.received).toBe(data.data.length + 1);
});

// Without a game version no filter is sent, not even the loader. 1.21.0 becomes 1.21, the name
// that the catalogues use. Forge for 1.12.2 sends the version but no loader number, and Quilt has
// no number at all. Of five versions only the first four are sent. Plugins ignore the loader, and
// modpacks ignore both filters. A limit of 0 becomes a page size of 1, and an unknown sort order
// falls back to descending.
test.each([
  [{ loader: 'forge' }, {}],
  [
    { loader: 'forge', mcVersion: '1.21.0' },
    { modLoaderType: 1, gameVersion: '1.21', gameVersions: '["1.21"]' },
  ],
  [
    { loader: 'forge', mcVersion: '1.12.2' },
    { gameVersion: '1.12.2', gameVersions: '["1.12.2"]' },
  ],
  [
    { loader: 'Quilt', mcVersions: ['1', '2', '3', '4', '5'] },
    { gameVersion: '1', gameVersions: '["1","2","3","4"]' },
  ],
  [
    { projectType: 'bukkit_plugin', loader: 'forge', mcVersion: '1.20' },
    { classId: 5, gameVersion: '1.20', gameVersions: '["1.20"]' },
  ],
  [{ projectType: 'modpack', loader: 'forge', mcVersion: '1.20' }, { classId: 4471 }],
  [
    { limit: 0, sortOrder: 'up', query: ' a ' },
    { pageSize: 1, searchFilter: 'a' },
  ],
])('the search %j becomes a request to CurseForge with %j', (search, sent) => {
  // `sent` comes last and overrides the defaults. The comparison covers the whole object, so an
  // unexpected filter fails the test too.
  expect(buildCurseForgeSearchParams({ applyApiMcLoaderFilter: true, ...search })).toEqual({
    gameId: 432,
    classId: 6,
    sortField: 2,
    sortOrder: 'desc',
    pageSize: 20,
    index: 0,
    ...sent,
  });
});

test('reads the files of a project page by page and caches them', async () => {
  const list = (gameVersion?: string) =>
    ask<CfMappedFile[]>('get-cf-mod-files', { modId: 530_000, gameVersion, loader: 'ANY' });
  expect((await list()).data).toHaveLength(120);
  const progressEvents = page.received<{ loaded: number; total: number }>('cf-mod-files-load-progress');
  // 120 files in pages of 50 give the running totals 50, 100 and 120.
  expect(progressEvents.map(({ loaded, total }) => [loaded, total])).toEqual([
    [50, 120],
    [100, 120],
    [120, 120],
  ]);
  // A game version has its own cache entry, so this call does not use the full list read before.
  expect((await list('1.19.2')).data).toHaveLength(60);
  const asked = curseForge.requests.length;
  expect((await list()).data).toHaveLength(120);
  // The second call for the full list is answered from the cache without a new request.
  expect(curseForge.requests).toHaveLength(asked);
  // No file is listed for this version, so the full list is searched as well, and nothing in it
  // fits.
  expect((await list('1.7.10')).data).toEqual([]);
});

test('reports a failure of a catalogue', async () => {
  for (const standIn of [curseForge, catalogue]) standIn.behave({ refuse: 503 });
  const refusal = { success: false, failure: { code: 'serviceRefuses' } };
  expect(await ask('curseforge-search', {})).toMatchObject(refusal);
  expect(await ask('get-cf-mod-files', { modId: 510_000 })).toMatchObject({ ...refusal, data: [] });
  expect(await ask('modrinth-project-versions', 'almanac')).toMatchObject(refusal);
  // This channel answers null for a failed request as well as for an unknown file.
  expect(await page.ask('get-cf-file', { fileId: 1 })).toBeNull();
});
