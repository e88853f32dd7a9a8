/*
 * Tests which files count as server packs, which projects match the filters, which version is
 * proposed and how the results of both catalogues are merged. The rules are called directly with
 * small records, most of them built by helpers that fill in the required fields. The tests that
 * load data replace window.hostBridge with fixed answers, so the code runs up to the host without
 * a network. The last test depends on its order, because each read of the results moves the search
 * forward.
 */
import { afterEach, expect, it, vi } from 'vitest';
import type { CfMappedFile, CfProjectRow } from '#shared/types/contract/content/curseforge';
import { SearchResults } from '../shared/search-results';
import { proposedVersion, versionsFor } from './pack-choice';
import { matchesFilters, PAGE_SIZE, type PackSearch, searchPacks } from './pack-search';
import { loadPackVersions, serverPacksAmong } from './pack-versions';

// Without this, the host bridge of one test would remain for the next.
afterEach(() => vi.unstubAllGlobals());

const ANY: PackSearch = { query: '', gameVersions: [], loaders: [] };
/**
 * The game versions also contain the name of a loader, as the code expects of CurseForge files. A
 * file without changes therefore gives the loader forge and the game version 1.20.1.
 */
const file = (id: number, more: Partial<CfMappedFile> = {}): CfMappedFile => ({
  id,
  fileName: `pack-${id}.zip`,
  displayName: `Pack ${id}`,
  downloadUrl: null,
  gameVersions: ['1.20.1', 'Forge'],
  ...more,
});

it.each<[what: string, files: readonly CfMappedFile[], expected: readonly object[]]>([
  ['nothing if there are only files for players', [file(1)], []],
  [
    'the server pack that the file for players refers to, with the name of that file',
    [file(1, { serverPackFileId: 9 })],
    [
      {
        versionId: '9',
        clientFileId: '1',
        versionName: 'Pack 1',
        loaders: ['forge'],
        gameVersions: ['1.20.1'],
      },
    ],
  ],
  [
    'the download address of a server pack that is listed itself',
    [file(1, { serverPackFileId: 9 }), file(9, { isServerPack: true, downloadUrl: 'https://a.b/9' })],
    [{ versionId: '9', clientFileId: '1', url: 'https://a.b/9' }],
  ],
  [
    'server packs without a file for players, and does not take "Server" for a loader',
    [file(9, { isServerPack: true, gameVersions: ['Server', 'Java 17'] })],
    [{ versionId: '9', clientFileId: undefined, loaders: ['neoforge'], gameVersions: [] }],
  ],
])('finds among the files of a project %s', (_what, files, expected) => {
  // The project's own loader is neoforge, which differs from the Forge in the files. It appears
  // only in the last case, where "Server" and "Java 17" name no loader. toMatchObject ignores
  // fields that are not listed, but the number of versions must be equal.
  expect(serverPacksAmong(files, { loaders: ['neoforge'] })).toMatchObject(expected);
});

const row = (more: Partial<CfProjectRow>): CfProjectRow => ({ id: 1, name: 'Pack', summary: '', ...more });
const index = (gameVersion: string, modLoader: number) => ({
  gameVersion,
  modLoader,
  fileId: 1,
  filename: '',
});

// The last two cases have the same index entry and differ only in the name, so they show that the
// word Quilt in the text decides.
it.each<[search: Partial<PackSearch>, project: Partial<CfProjectRow>, expected: boolean]>([
  [{ gameVersions: ['1.20.1', '1.19.2'] }, { latestFilesIndexes: [index('1.19.2', 1)] }, true],
  [{ gameVersions: ['1.20.1'] }, { latestFilesIndexes: [index('1.19.2', 1)] }, false],
  // The version must match the loader.
  [
    { gameVersions: ['1.20.1'], loaders: ['fabric'] },
    { latestFilesIndexes: [index('1.20.1', 1), index('1.19.2', 4)] },
    false,
  ],
  [{ loaders: ['forge'] }, { latestFilesIndexes: [index('1.12.2', 0)] }, true],
  [{ loaders: ['quilt'] }, { latestFilesIndexes: [index('1.20.1', 4)] }, false],
  [{ loaders: ['quilt'] }, { name: 'Quilted Hills', latestFilesIndexes: [index('1.20.1', 4)] }, true],
])('the search %j accepts a pack with %j: %s', (search, project, expected) => {
  expect(matchesFilters(row(project), { ...ANY, ...search })).toBe(expected);
});

it('proposes the newest matching release, or else the newest version', () => {
  // Each row has an id, a stability, a time and a game version. These replace the fields of one
  // real server pack, which supplies the rest.
  const versions = [
    ['3', 'beta', 30, '1.21.1'],
    ['2', 'release', 20, '1.20.1'],
    ['1', 'release', 10, '1.20.1'],
  ].map(([versionId, stability, publishedAt, game]) => ({
    ...serverPacksAmong([file(1, { serverPackFileId: 9 })], { loaders: [] })[0],
    versionId,
    fileName: versionId,
    stability,
    publishedAt,
    gameVersions: [game],
  })) as Parameters<typeof versionsFor>[0];
  const proposed = (gameVersions: readonly string[]) =>
    proposedVersion(versionsFor(versions, { gameVersions, loaders: [] }))?.versionId;
  // Version 3 is the newest but a beta, so the newer of the two releases wins.
  expect(proposed([])).toBe('2');
  // Only the beta supports this game version, so it is proposed although it is not stable.
  expect(proposed(['1.21.1'])).toBe('3');
  expect(proposed(['1.18'])).toBeUndefined();
});

it('refuses the versions of another project', async () => {
  // The loader is one that servers can use, so only the different project id can be the reason for
  // the refusal.
  const version = { id: 'v', project_id: 'other', files: [{ filename: 'a.mrpack', url: 'https://a.b' }] };
  vi.stubGlobal('window', {
    hostBridge: { getModpackVersions: async () => [{ ...version, loaders: ['fabric'], game_versions: [] }] },
  });
  const pack = { source: 'modrinth', id: 'mine' } as Parameters<typeof loadPackVersions>[0];
  expect(await loadPackVersions(pack)).toEqual([]);
});

it('merges the server packs of both catalogues by downloads', async () => {
  // The downloads fall by 10 from 1000 to 880, so the CurseForge rows below fall between them.
  const hits = Array.from({ length: 13 }, (_, place) => ({
    project_id: `m${place}`,
    title: `M${place}`,
    downloads: 1000 - place * 10,
  }));
  const serverFile = [{ ...file(1), serverPackFileId: 9 }];
  // Rows 1 and 3 show a server pack at once. Rows 2 and 6 have files but no server pack, so they
  // are put off; rows 4 and 5 have no files and need a request.
  const rows = [
    row({ id: 1, downloadCount: 1000, latestFiles: serverFile }),
    row({ id: 2, downloadCount: 995, latestFiles: [file(2)] }),
    row({ id: 3, downloadCount: 985, latestFiles: serverFile }),
    row({ id: 4, downloadCount: 975 }),
    row({ id: 5, downloadCount: 965 }),
    row({ id: 6, downloadCount: 955, latestFiles: [file(6)] }),
  ];
  const asked: number[] = [];
  vi.stubGlobal('window', {
    hostBridge: {
      modrinthSearch: async () => ({ success: true, data: { hits, total_hits: 13 } }),
      // The 6 rows received are fewer than a batch of 50, so the next read turns to the projects
      // that were put off.
      curseforgeSearch: async () => ({
        success: true,
        data: { data: rows, received: 6, pagination: { totalCount: 6 } },
      }),
      // Project 2 turns out to have a server pack among all its files, and project 6 has none. The
      // request for project 5 fails.
      getCfModFiles: async (id: number) => {
        asked.push(id);
        if (id === 5) return { success: false, error: 'offline' };
        return { success: true, data: id === 6 ? [file(6)] : serverFile };
      },
    },
  });
  const results = new SearchResults(searchPacks(ANY, 'all', new AbortController().signal), PAGE_SIZE);
  const names = (await results.page(1)).map(({ project }) => project.id);
  // Downloads of 1000, 1000, 990, 985, 980 and 975. Project 2 with 995 would come third, but it
  // has not been confirmed yet.
  expect(names).toEqual(['m0', '1', 'm1', '3', 'm2', '4']);
  // Only these had no files in the search results. A modpack that cannot be checked stays in the list.
  expect(asked).toEqual([4, 5]);
  // 13 modpacks from Modrinth, 4 confirmed from CurseForge and 2 put off make 19, which need 4
  // pages of 6.
  expect(results.pageCount).toBe(4);
  await results.countPages();
  // Now project 2 is confirmed and project 6 dropped, so 18 modpacks remain.
  expect(results.pageCount).toBe(3);
  // The newest version has no server pack yet, but an older one does.
  expect((await results.page(2)).map(({ project }) => project.id)).toContain('2');
  // 18 modpacks fill the third page exactly.
  expect(await results.page(3)).toHaveLength(6);
  // The projects put off are asked for last, and 4 and 5 are not asked for again.
  expect(asked).toEqual([4, 5, 2, 6]);
});
