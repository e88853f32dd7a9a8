/*
 * Searches Modrinth for projects and, for mods, modpacks and plugins of a server, adds to each hit
 * its newest compatible file. searchModrinthMods turns the request into facets, lets
 * searchModrinth fetch one page without blocked projects, and then reads the recent versions of
 * all its hits in parallel. The game versions are used twice: as facets to find projects, and
 * again to choose among their files, because a matching project also has files for other games.
 */
import { messageOf } from '#node/errors';
import { catalogueVersion, loadersAmong, primaryFileOf } from '#shared/rules/catalogue-records';
import { filterSemverMcTags, mcVersionStringsCompatible } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type {
  ModrinthHit,
  ModrinthModHit,
  ModrinthModSearch,
  ModrinthSearchAnswer,
  ModrinthVersion,
} from '#shared/types/contract/content/modrinth';
import { getModSearchBlocklist, withoutBlocked } from './blocklist';
import { recentVersions, VERSIONS_PER_PAGE } from './modrinth';
import { modrinthGet } from './modrinth-client';

/** A project must match one facet of each group. */
type Facets = readonly (readonly string[])[];

interface Page {
  readonly query: string;
  readonly index: string;
  readonly offset: number;
  readonly limit: number;
}

/** Limits the length of the URL. Further hidden projects are removed from the response. */
const MAX_HIDDEN_FACETS = 100;

/** Converts "1.21.0" to "1.21", as the catalogues name it. */
const asCatalogued = (facet: string) =>
  facet.replace(/^(versions:)(.*)$/, (_, name: string, version: string) => name + catalogueVersion(version));

/**
 * The blocklist works twice: the first hidden projects are excluded in the request, so they take
 * no places on the page, and withoutBlocked then handles the hits that arrive.
 */
export async function searchModrinth(
  { query, index, offset, limit }: Page,
  facets: Facets,
  kind = 'modpack',
): Promise<ModrinthSearchAnswer> {
  const { modrinth: blocked } = await getModSearchBlocklist();
  // Each id needs a group of its own. Within a single group one match is enough, so "not A or not
  // B" would let every project through.
  const hidden = blocked.hidden.slice(0, MAX_HIDDEN_FACETS).map((id) => [`project_id!=${id}`]);
  const cataloguedFacets = facets.map((group) => group.map(asCatalogued));
  const answer = (await modrinthGet('search', {
    query,
    facets: [...cataloguedFacets, ...hidden],
    index,
    offset,
    limit,
  })) as Partial<ModrinthSearchAnswer> | undefined;
  const hits = Array.isArray(answer?.hits) ? (answer.hits as readonly ModrinthHit[]) : [];
  // The zero stands only if the answer brings no total of its own; the order of the spreads
  // decides this.
  return {
    total_hits: 0,
    ...answer,
    hits: withoutBlocked(hits, blocked, ({ project_id }) => String(project_id).trim(), kind),
  };
}

/** Whether a list of game versions includes one of the searched versions. */
function versionSupportsMcSearch(
  gameVersions: readonly string[] | undefined,
  mcVersion: string,
  searchedVersions: readonly string[],
): boolean {
  // A file that names no game version never counts as compatible.
  if (!gameVersions?.length) return false;
  // With an explicit list of versions only an exact match counts; the looser comparison below
  // serves a search for a single version.
  if (searchedVersions.length > 0) return gameVersions.some((version) => searchedVersions.includes(version));
  // If no tag remains after filtering, nothing speaks against the file and it is accepted.
  const versions = filterSemverMcTags(gameVersions);
  return (
    versions.length === 0 ||
    versions.some(
      (version) =>
        mcVersionStringsCompatible(mcVersion, version) || mcVersionStringsCompatible(version, mcVersion),
    )
  );
}

/**
 * For equal dates the difference is 0, so the second line decides: a release against a beta gives
 * 0 - 1 = -1 and comes first.
 */
const newestFirst = (one: ModrinthVersion, other: ModrinthVersion): number =>
  Date.parse(other.date_published) - Date.parse(one.date_published) ||
  Number(other.version_type === 'release') - Number(one.version_type === 'release');

/**
 * A version without a file still gives a description, with its four file fields undefined.
 */
function describe(version: ModrinthVersion): ModrinthModHit['latestCompatibleVersion'] {
  const { id, version_number, version_type, game_versions, loaders } = version;
  const file = primaryFileOf(version);
  return {
    id,
    version_number,
    version_type,
    game_versions,
    loaders,
    fileName: file?.filename,
    fileUrl: file?.url,
    fileSize: file?.size,
    sha512: file?.hashes?.sha512,
  };
}

/** Searches projects for a server, and finds the compatible file of each. */
export async function searchModrinthMods(
  search: ModrinthModSearch,
): Promise<ModrinthSearchAnswer<ModrinthModHit>> {
  // Any other or absent project type is searched as a mod.
  const kind =
    search.projectType === 'modpack' || search.projectType === 'plugin' ? search.projectType : 'mod';
  const mcVersion = catalogueVersion(search.mcVersion);
  // The request may hold one version or a list; flat makes a list of both. Null entries become
  // empty text and are dropped in the next step.
  const catalogueVersions = [search.mcVersions ?? []]
    .flat()
    .map((version) => catalogueVersion(String(version ?? '')));
  const versions = catalogueVersions.filter((version) => version !== '');
  // Only a plugin search normalizes its loader and falls back to paper; otherwise an empty loader
  // means no loader filter.
  const loader = kind === 'plugin' ? search.loader.trim().toLowerCase() || 'paper' : search.loader;
  // The list takes precedence over the single version: mcVersions ["1.20.1"] with mcVersion "1.21"
  // searches only 1.20.1.
  const games = versions.length > 0 ? versions : [mcVersion].filter((version) => version !== '');

  const isForServers = kind !== 'plugin' && search.sideFilter !== 'any';
  // All game versions share one group, so a project needs just one of them. A mod search for
  // 1.20.1 and 1.21 on fabric gives project_type:mod, server_side!=unsupported, both versions
  // together, and categories:fabric.
  const facets = [
    [`project_type:${kind}`],
    ...(isForServers ? [['server_side!=unsupported']] : []),
    ...(games.length > 0 ? [games.map((version) => `versions:${version}`)] : []),
    ...(loader ? [[`categories:${loader}`]] : []),
  ];
  const answer = await searchModrinth(search, facets, kind);

  // Uses the list from the request and not games, so that a single mcVersion goes through the
  // looser comparison.
  const newestFitting = (all: readonly ModrinthVersion[]) =>
    all
      .filter(({ game_versions }) => versionSupportsMcSearch(game_versions, mcVersion, versions))
      .toSorted(newestFirst)[0];

  // Catches its own errors, so one unreadable project does not fail the page. Such a hit comes
  // back without latestCompatibleVersion, whereas null means that no compatible file was found.
  async function withFiles(hit: ModrinthHit): Promise<ModrinthModHit> {
    try {
      const loaders = loader ? [loader] : [];
      // Asks without a game version first, so the same cached list serves searches for different
      // games and also supplies the versions shown on the card.
      const all = await recentVersions(hit.project_id, { loaders });
      if (all.length === 0) return { ...hit, latestCompatibleVersion: null };
      let newest = newestFitting(all);
      // Only a full page can hide older files; with fewer than a hundred versions a second request
      // would find nothing new.
      if (!newest && all.length === VERSIONS_PER_PAGE && games.length > 0) {
        // Files for older games may not be among the newest hundred.
        newest = newestFitting(await recentVersions(hit.project_id, { loaders, game_versions: games }));
      }
      return {
        ...hit,
        searchCardMcVersions: filterSemverMcTags(all.flatMap(({ game_versions }) => game_versions)).toSorted(
          compareNewestFirst,
        ),
        searchCardLoaders: loadersAmong(all.flatMap(({ loaders }) => loaders)).toSorted(),
        latestCompatibleVersion: newest ? describe(newest) : null,
      };
    } catch (error) {
      console.warn(`[Modrinth] Failed to fetch versions for ${hit.project_id}:`, messageOf(error));
      return hit;
    }
  }
  // Promise.all keeps the order of the hits, and so Modrinth's ranking.
  return { ...answer, hits: await Promise.all(answer.hits.map(withFiles)) };
}
