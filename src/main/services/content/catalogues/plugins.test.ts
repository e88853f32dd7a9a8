import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { PluginSearchRow, PluginVersionRow } from '#shared/types/contract/content/plugins';
import { startStandIns } from '../../../../../sandbox/services-file';
import { StandIn } from '../../../../../sandbox/stand-in';
import { connectivity } from '../../../../../sandbox/stand-ins/connectivity';
import { receiveFromPage } from '../../../channels';
import { WatchingWindow } from '../../servers/running/testing/window';
import { registerCatalogueHandlers } from '.';

/**
 * All versions have the same date, so their order in the answer alone decides which one counts as
 * the newest.
 */
const version = (project: string, game: string, type = 'release') => ({
  id: `${project}-${game}`,
  project_id: project,
  name: `${project} for ${game}`,
  version_number: game,
  version_type: type,
  date_published: '2024-01-01',
  game_versions: [game],
  loaders: ['paper'],
  files: [{ filename: `${project}-${game}.jar`, url: `https://files/${project}-${game}.jar`, primary: true }],
});
/**
 * The versions route ignores its filters and puts the beta for 1.21.4 first, so a test can tell a
 * file chosen by game version from the first in the list.
 */
const catalogue = new StandIn(
  'modrinth',
  {
    'GET /v2/search': {
      json: {
        hits: ['m1', 'm2', 'm3', 'm4', 'm5'].map((id) => ({
          project_id: id,
          slug: id,
          title: id,
          description: '',
        })),
        total_hits: 51,
      },
    },
    'GET /v2/project/:id/version': (_request, { id = '' }) => ({
      json: [version(id, '1.21.4', 'beta'), version(id, '1.21')],
    }),
  },
  (url) => ({ modrinth: url }),
);
/**
 * The tag "Server" must not appear among the game versions, and the second file has no download
 * address, so it must be missing from the version list.
 */
const files = [
  {
    id: 7,
    modId: 1,
    fileName: 'a.jar',
    displayName: 'A',
    downloadUrl: 'https://files/a',
    gameVersions: ['1.21', 'Server'],
    releaseType: 2,
  },
  { id: 8, modId: 1, fileName: 'b.jar', downloadUrl: null, gameVersions: ['1.21'] },
];
const curseForge = new StandIn(
  'web-api',
  {
    'GET /api/curseforge/search': {
      json: {
        data: [1, 2].map((id) => ({ id, name: `c${id}`, latestFiles: files })),
        pagination: { totalCount: 2 },
      },
    },
    'GET /api/curseforge/mod-files': { json: { data: files, pagination: { totalCount: 2 } } },
  },
  (url) => ({ webApi: url }),
);
const standIns = [catalogue, curseForge, connectivity()];
const page = new WatchingWindow(receiveFromPage);

beforeAll(() => {
  registerCatalogueHandlers();
  return startStandIns(...standIns);
});
// Calling behave without arguments removes the refusals that an earlier test has set.
beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  vi.spyOn(Math, 'random').mockReturnValue(0); // no pauses between tries
  for (const standIn of standIns) standIn.behave();
});

interface Found {
  readonly success: boolean;
  readonly data: readonly PluginSearchRow[];
  readonly totalPages: number;
}
const search = (request: object) => page.ask('plugin-search', request) as Promise<Found>;
const lastSearch = ({ requests }: StandIn) =>
  requests.findLast(({ path }) => path.endsWith('/search'))?.query;

test('alternates between the plugins of both catalogues, each with its compatible file', async () => {
  const { data, totalPages } = await search({ query: 'map', mcVersion: '1.21.0' });
  // CurseForge has only two plugins, so the rest of Modrinth's follow without a partner.
  expect(data.map(({ name }) => name)).toEqual(['m1', 'c1', 'm2', 'c2', 'm3', 'm4', 'm5']);
  // The default of 20 results is halved for each catalogue: 51 hits at ten per page make six
  // pages, and CurseForge's single page does not reduce that.
  expect(totalPages).toBe(6); // with ten results per page
  // "1.21.0" is searched as "1.21", so the second version in the list is chosen although the beta
  // stands first.
  expect(data.slice(0, 2)).toMatchObject([
    { pluginSource: 'modrinth', latestFile: { versionId: 'm1-1.21', fileName: 'm1-1.21.jar' } },
    { projectId: '1', gameVersions: ['1.21'], latestFile: { versionId: '7', fileUrl: 'https://files/a' } },
  ]);
  // The limit of 80 is cut to 50 and halved to 25, while the offset reaches both catalogues
  // unchanged.
  const other = await search({ mcVersion: '1.20.1', limit: 80, offset: 5 });
  expect(other.data[0]?.latestFile?.versionId).toBe('m1-1.21.4'); // the newest file, because none is compatible
  expect(lastSearch(catalogue)?.get('limit')).toBe('25');
  expect(lastSearch(curseForge)?.get('pageSize')).toBe('25');
  expect(lastSearch(curseForge)?.get('index')).toBe('5');
});

test('returns the results of one catalogue if the other fails, and fails only if both do', async () => {
  curseForge.behave({ refuse: 404 });
  expect((await search({})).data.map(({ name }) => name)).toEqual(['m1', 'm2', 'm3', 'm4', 'm5']);
  // The first refusal is still in force, so now neither catalogue answers.
  catalogue.behave({ refuse: 404 });
  expect(await search({})).toMatchObject({ success: false, error: expect.any(String) });
});

// Each row holds the source, the project and the expected id, version name and release type.
test.each([
  [
    'modrinth',
    'm9',
    [
      ['m9-1.21.4', '1.21.4', 'beta'],
      ['m9-1.21', '1.21', 'release'],
    ],
  ],
  ['curseforge', '1', [['7', 'A', 'beta']]], // the other file requires a browser
] as const)(
  'lists the versions of a plugin on %s that can be downloaded without a browser',
  async (source, projectId, expected) => {
    const ask = () =>
      page.ask('get-plugin-versions', { projectId, source }) as Promise<{
        readonly data: readonly PluginVersionRow[];
      }>;
    const { data } = await ask();
    expect(data.map(({ id, versionNumber, releaseType }) => [id, versionNumber, releaseType])).toEqual(
      expected,
    );
    for (const standIn of [catalogue, curseForge]) standIn.behave({ refuse: 404 });
    // Asks for a project not requested before, because the list of m9 is cached by now and would
    // hide the refusal.
    const unknown = await page.ask('get-plugin-versions', { projectId: '99', source });
    // The empty list comes with the failure, so the page can read data in either case.
    expect(unknown).toMatchObject({ success: false, data: [] });
  },
);
