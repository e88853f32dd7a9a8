import { cfLoadersOf, mapCfApiFileRowToLatestFile, projectOfHit } from '#shared/rules/catalogue-records';
import { cfProjectFits } from '#shared/rules/content-fit';
import type { ContentSource } from '#shared/types/content';
import type { CfProjectRow } from '#shared/types/contract/content/curseforge';
import { host } from '../../../lib/host';
import { detailsOfCurseForge } from '../shared/project-details';
import { type Batch, ResultStream } from '../shared/result-stream';
import type { Fit } from './pack-choice';
import { serverPacksAmong } from './pack-versions';

export interface PackSearch extends Fit {
  readonly query: string;
}

export const PAGE_SIZE = 6;
const MAX_PAGES = 10;
const MAX_PACKS = PAGE_SIZE * MAX_PAGES;

/** The search facets: the modpack supports servers, and at least one entry of each list. */
const facetsOf = ({ gameVersions, loaders }: PackSearch): readonly (readonly string[])[] => [
  ['server_side!=unsupported'],
  ['project_type:modpack'],
  ...(gameVersions.length > 0 ? [gameVersions.map((version) => `versions:${version}`)] : []),
  ...(loaders.length > 0 ? [loaders.map((loader) => `categories:${loader}`)] : []),
];

function searchModrinth(search: PackSearch): ResultStream {
  let offset = 0;
  return new ResultStream(async (): Promise<Batch> => {
    const answer = await host().modrinthSearch({
      query: search.query,
      facets: facetsOf(search),
      index: 'downloads',
      offset,
      limit: MAX_PACKS,
    });
    if (!answer.success) throw answer;
    offset += MAX_PACKS;
    const { hits, total_hits } = answer.data;
    return {
      found: hits.map((hit) => ({
        project: projectOfHit(hit),
        categories: [],
        pictures: [],
        links: [],
      })),
      // A full answer fills all pages. The host removes blocked modpacks, so an answer may not be full.
      remaining: hits.length >= MAX_PACKS ? 0 : Math.max(0, total_hits - offset),
      total: total_hits,
    };
  });
}

/**
 * Most modpacks for Quilt are tagged as Fabric, because Quilt is compatible with it. Only their text mentions
 * Quilt.
 */
const isForQuilt = (row: CfProjectRow) =>
  /quilt/i.test(`${row.name} ${row.summary}`) ||
  detailsOfCurseForge(row).project.loaders.includes('quilt') ||
  (row.latestFiles ?? []).some((file) => cfLoadersOf(mapCfApiFileRowToLatestFile(file)).includes('quilt'));

/** Whether a modpack supports one of the game versions and one of the loaders. */
export const matchesFilters = (row: CfProjectRow, { gameVersions, loaders }: PackSearch): boolean =>
  (loaders.length > 0 ? loaders : [undefined]).some(
    (loader) =>
      (loader !== 'quilt' || isForQuilt(row)) &&
      (gameVersions.length > 0 ? gameVersions : [undefined]).some((gameVersion) =>
        cfProjectFits(row, { gameVersion, loader }),
      ),
  );

/**
 * Whether a modpack has a server pack, judged by its newest files. If the catalogue omits them, all files are
 * requested.
 */
async function hasServerPack(row: CfProjectRow): Promise<boolean> {
  const { project } = detailsOfCurseForge(row);
  if (row.latestFiles?.length) {
    return serverPacksAmong(row.latestFiles.map(mapCfApiFileRowToLatestFile), project).length > 0;
  }
  const answer = await host().getCfModFiles(row.id);
  // If this is unknown, the details of the modpack check again.
  return !answer.success || serverPacksAmong(answer.data, project).length > 0;
}

/** CurseForge's number for sorting by downloads. */
const DOWNLOADS = 6;
const CF_BATCH = 50;
const MAX_CF_ROWS = 1200;
const MAX_PARALLEL = 6;
/** Reading all files of a project is slow, so only this many projects are checked. */
const MAX_UNCERTAIN = 30;

function searchCurseForge(search: PackSearch, signal: AbortSignal): ResultStream {
  let offset = 0;
  let count = 0;
  let isAtEnd = false;
  /**
   * Server packs often appear days after a new version. Projects whose latest files have none are checked
   * last.
   */
  const uncertain: CfProjectRow[] = [];

  async function forServers(rows: readonly CfProjectRow[]): Promise<readonly CfProjectRow[]> {
    const serverRows: CfProjectRow[] = [];
    for (let first = 0; first < rows.length && !signal.aborted; first += MAX_PARALLEL) {
      const batch = rows.slice(first, first + MAX_PARALLEL);
      const areForServers = await Promise.all(batch.map(hasServerPack));
      serverRows.push(...batch.filter((_row, index) => areForServers[index]));
    }
    return serverRows;
  }

  return new ResultStream(async (): Promise<Batch> => {
    if (signal.aborted) return { found: [], remaining: 0 };
    if (isAtEnd) {
      const serverRows = await forServers(uncertain.map((row) => ({ ...row, latestFiles: undefined })));
      return { found: serverRows.map(detailsOfCurseForge), remaining: 0 };
    }
    const answer = await host().curseforgeSearch({
      query: search.query,
      projectType: 'modpack',
      offset,
      limit: CF_BATCH,
      sortField: DOWNLOADS,
      sortOrder: 'desc',
    });
    if (!answer.success) throw answer;
    const { data, received, pagination } = answer.data;
    offset += received;
    const matchingRows = data.filter((row) => matchesFilters(row, search));
    const serverRows = await forServers(matchingRows);
    const others = matchingRows.filter((row) => row.latestFiles?.length && !serverRows.includes(row));
    uncertain.push(...others.slice(0, MAX_UNCERTAIN - uncertain.length));
    count += serverRows.length;
    if (count >= MAX_PACKS) return { found: serverRows.map(detailsOfCurseForge), remaining: 0 };
    const most = Math.min(pagination.totalCount || MAX_CF_ROWS, MAX_CF_ROWS);
    isAtEnd = received < CF_BATCH || offset >= most;
    return {
      found: serverRows.map(detailsOfCurseForge),
      remaining: isAtEnd ? uncertain.length : most - offset,
    };
  }, true);
}

const SEARCHES: Readonly<Record<ContentSource, (search: PackSearch, signal: AbortSignal) => ResultStream>> = {
  modrinth: searchModrinth,
  curseforge: searchCurseForge,
};

/** Searches one catalogue or both. Requests start only when results are read, and stop with the signal. */
export const searchPacks = (
  search: PackSearch,
  source: ContentSource | 'all',
  signal: AbortSignal,
): readonly ResultStream[] =>
  (source === 'all' ? (['modrinth', 'curseforge'] as const) : [source]).map((name) =>
    SEARCHES[name](search, signal),
  );
