import { cfProjectFits, cfProjectMatchesSide } from '#shared/rules/content-fit';
import type { ContentSource } from '#shared/types/content';
import type { PlainResult } from '#shared/types/result';
import { host } from '../../../lib/host';
import { foundOnCurseForge, foundOnModrinth } from '../shared/found-project';
import { type Batch, ResultStream } from '../shared/result-stream';
import { MAX_PAGES, PAGE_SIZE } from '../shared/search-results';
import type { ContentOwner } from './content-owner';

export type SearchedSource = ContentSource | 'all';

/** A search text and the requirements for the results. */
export interface ContentSearch extends Pick<ContentOwner, 'content' | 'side' | 'loader' | 'isVersionOpen'> {
  readonly query: string;
  /** Empty for any. */
  readonly gameVersion: string;
  readonly source: SearchedSource;
}

async function dataOf<Data>(asked: Promise<PlainResult<{ readonly data: Data }>>): Promise<Data> {
  const answer = await asked;
  if (!answer.success) throw answer;
  return answer.data;
}

const NOTHING_MORE: Batch = { found: [], remaining: 0 };

/** The host looks up the matching file of each result, so only the displayed results are requested. */
function searchModrinth(search: ContentSearch, signal: AbortSignal): ResultStream {
  const { query, gameVersion, isVersionOpen, loader, content, side } = search;
  const isPlugin = content === 'plugins';
  let offset = 0;
  return new ResultStream(async (): Promise<Batch> => {
    if (signal.aborted) return NOTHING_MORE;
    const { hits, total_hits } = await dataOf(
      host().modrinthSearchMods({
        query,
        mcVersion: gameVersion,
        // With `mcVersion` alone, the host also accepts files for its version line.
        mcVersions: isVersionOpen || gameVersion === '' ? undefined : [gameVersion],
        loader,
        index: 'downloads',
        offset,
        limit: PAGE_SIZE,
        projectType: isPlugin ? 'plugin' : 'mod',
        sideFilter: side === 'client' ? 'any' : 'server',
      }),
    );
    offset += PAGE_SIZE;
    return {
      found: hits
        .filter((hit) => hit.latestCompatibleVersion !== null)
        .map((hit) => foundOnModrinth(hit, isPlugin)),
      remaining: Math.min(total_hits, PAGE_SIZE * MAX_PAGES) - offset,
    };
  });
}

/** CurseForge's number for sorting by downloads. */
const DOWNLOADS = 6;
const CF_BATCH = 50;
/** Most results do not match the requirements. Beyond this limit, the results are hardly ever downloaded. */
const MAX_CF_ROWS = 200;

function searchCurseForge(search: ContentSearch, signal: AbortSignal): ResultStream {
  const { query, gameVersion, isVersionOpen, loader, content, side } = search;
  const isPlugin = content === 'plugins';
  const fit = { gameVersion, isExact: !isVersionOpen, loader: isPlugin ? undefined : loader };
  let offset = 0;
  return new ResultStream(async (): Promise<Batch> => {
    if (signal.aborted) return NOTHING_MORE;
    const { data, received, pagination } = await dataOf(
      host().curseforgeSearch({
        query,
        projectType: isPlugin ? 'bukkit_plugin' : 'mod',
        offset,
        limit: CF_BATCH,
        sortField: DOWNLOADS,
        mcVersion: gameVersion,
        loader: fit.loader,
        applyApiMcLoaderFilter: true,
      }),
    );
    offset += received;
    return {
      found: data
        .filter((row) => cfProjectMatchesSide(row, side) && cfProjectFits(row, fit))
        .map(foundOnCurseForge),
      remaining: received < CF_BATCH ? 0 : Math.min(pagination.totalCount, MAX_CF_ROWS) - offset,
    };
  }, true);
}

const SEARCHES = { modrinth: searchModrinth, curseforge: searchCurseForge } as const;

/** Searches one catalogue or all. Requests stop with the signal. */
export const searchContent = (search: ContentSearch, signal: AbortSignal): readonly ResultStream[] =>
  (search.source === 'all' ? (['modrinth', 'curseforge'] as const) : [search.source]).map((name) =>
    SEARCHES[name](search, signal),
  );
