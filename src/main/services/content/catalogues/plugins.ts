/*
 * Finds plugins for the window in Modrinth and CurseForge together, and lists the files of a
 * single plugin. A search is cleaned of unusable values, split in half between the catalogues and
 * run in both at once; each side converts its hits to the same kind of row before the two lists
 * are merged. Modrinth's rows need a further request for the versions of each project, while
 * CurseForge's hits already contain their latest files. A version list comes from one catalogue
 * only, the one that the request names.
 */
import { messageOf } from '#node/errors';
import { refusalOf } from '#node/failure';
import {
  catalogueVersion,
  fileOfCurseForge,
  fileOfModrinth,
  primaryFileOf,
} from '#shared/rules/catalogue-records';
import { filterSemverMcTags } from '#shared/rules/content-compatibility';
import type { ContentFile, ContentSource } from '#shared/types/content';
import type { CfProjectRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthHit } from '#shared/types/contract/content/modrinth';
import type { PluginSearchRow, PluginVersionRow } from '#shared/types/contract/content/plugins';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { getCfModFilesMerged } from './curseforge';
import { searchCurseForge } from './curseforge-search';
import { recentVersions, VERSIONS_PER_PAGE } from './modrinth';
import { searchModrinth } from './modrinth-search';

/**
 * The platform names that may appear on a row. The shorter list below is what Modrinth is asked
 * for.
 */
const PLUGIN_LOADERS = ['paper', 'spigot', 'bukkit', 'folia', 'waterfall', 'velocity'];
const PLUGIN_LOADERS_PAPER = ['paper'];
/**
 * Applies to both catalogues together, so each is asked for 25 at most.
 */
const MAX_RESULTS = 50;
const DEFAULT_RESULTS = 20;

interface PluginSearch {
  readonly query: string;
  readonly mcVersion: string;
  readonly offset: number;
  readonly limit: number;
}

interface FoundPlugins {
  readonly plugins: readonly PluginSearchRow[];
  readonly totalPages: number;
}

/**
 * Categories mix platforms with topics, so only known platform names remain: ["Paper", "Economy"]
 * gives ["paper"].
 */
const platformsAmong = (names: readonly string[] = []): readonly string[] =>
  names.map((name) => name.toLowerCase()).filter((name) => PLUGIN_LOADERS.includes(name));

/**
 * Rounds up, so 51 results at ten per page make six pages. No results still count as one page.
 */
const pagesOf = (total: number, limit: number): number => Math.max(1, Math.ceil(total / limit));

/** The newest file for the searched game version, or else the newest of all. */
async function latestFileOf(projectId: string, mcVersion: string): Promise<PluginSearchRow['latestFile']> {
  // A failure is logged and reads as no versions, so the plugin stays in the results and merely
  // lacks a file.
  const read = (game_versions?: readonly string[]) =>
    recentVersions(projectId, { loaders: PLUGIN_LOADERS_PAPER, game_versions }).catch((error) => {
      console.warn(`[Modrinth] The versions of ${projectId} could not be loaded:`, messageOf(error));
      return [];
    });
  // Read without a game version, so one cached list serves searches for different games and also
  // contains the fallback.
  const versions = await read();
  // Without a searched version this finds nothing, and the newest file is taken below.
  let fitting = versions.find(({ game_versions }) => game_versions.includes(mcVersion));
  // Files for older games may not be among the newest hundred.
  if (!fitting && mcVersion && versions.length === VERSIONS_PER_PAGE) [fitting] = await read([mcVersion]);
  // The fallback may be for another game version, which is why the row also states the version of
  // its file.
  const version = fitting ?? versions[0];
  if (!version) return undefined;
  // A version without a file keeps its entry, with an empty file name and no address.
  const { filename = '', url } = primaryFileOf(version) ?? {};
  return { versionId: version.id, fileName: filename, fileUrl: url, gameVersion: version.game_versions[0] };
}

/**
 * Fields that Modrinth leaves out get empty values. An empty icon address becomes undefined, so
 * that it does not count as an icon.
 */
const rowOfHit = async (hit: ModrinthHit, mcVersion: string): Promise<PluginSearchRow> => ({
  pluginSource: 'modrinth',
  projectId: hit.project_id,
  slug: hit.slug,
  name: hit.title,
  description: hit.description,
  iconUrl: hit.icon_url || undefined,
  author: hit.author ?? '',
  downloadCount: hit.downloads ?? 0,
  platforms: platformsAmong(hit.categories),
  gameVersions: hit.versions ?? [],
  latestFile: await latestFileOf(hit.project_id, mcVersion),
  isFlagged: hit.vezorivarive_is_flagged,
});

async function searchModrinthPlugins(search: PluginSearch): Promise<FoundPlugins> {
  const { query, offset, limit } = search;
  const mcVersion = catalogueVersion(search.mcVersion);
  // Each group must match: the project type, the loader and, if one is searched, the game version.
  // Without a version the third group is left out entirely.
  const facets = [
    ['project_type:plugin'],
    PLUGIN_LOADERS_PAPER.map((loader) => `categories:${loader}`),
    ...(mcVersion ? [[`versions:${mcVersion}`]] : []),
  ];
  const answer = await searchModrinth({ query, index: 'relevance', offset, limit }, facets, 'plugin');
  // The files of all hits are read in parallel and the order of the hits is kept. latestFileOf
  // handles failed requests itself, so a single project does not fail the page.
  return {
    plugins: await Promise.all(answer.hits.map((hit) => rowOfHit(hit, mcVersion))),
    totalPages: pagesOf(answer.total_hits || answer.hits.length, limit),
  };
}

/**
 * CurseForge lists these words among the game versions of a file. They are compared in lower case.
 */
const NO_GAME_VERSIONS = ['client', 'server', 'universal'];

/**
 * Takes the first of the latest files as the file of the row. The numeric ids become text, as in
 * Modrinth's rows; getPluginVersions turns the project id back into a number.
 */
function rowOfProject(project: CfProjectRow): PluginSearchRow {
  const { links = {}, latestFiles = [], screenshots = [] } = project;
  const [latest] = latestFiles;
  // Collects the versions of all latest files, with repeats that the set below removes: ["1.21",
  // "Server"] and ["1.21"] end as ["1.21"].
  const versions = latestFiles.flatMap(({ gameVersions }) => gameVersions ?? []);
  return {
    pluginSource: 'curseforge',
    projectId: String(project.id),
    slug: project.slug ?? '',
    name: project.name ?? '',
    description: project.summary ?? '',
    iconUrl: project.logo?.url || undefined,
    author: project.authors?.[0]?.name ?? '',
    downloadCount: project.downloadCount ?? 0,
    platforms: platformsAmong(project.categories?.map(({ name }) => name)),
    gameVersions: [...new Set(versions)].filter((name) => !NO_GAME_VERSIONS.includes(name.toLowerCase())),
    latestFile: latest && {
      versionId: String(latest.id),
      fileName: latest.fileName ?? '',
      fileUrl: latest.downloadUrl || undefined,
      gameVersion: latest.gameVersions?.[0],
    },
    isFlagged: project.vezorivarive_is_flagged,
    screenshots: screenshots.map(({ url = '', title }) => ({ url, title: title || undefined })),
    links: {
      wiki: links.wikiUrl || undefined,
      issues: links.issuesUrl || undefined,
      website: links.websiteUrl || undefined,
    },
    dateModified: project.dateModified ?? project.dateReleased,
  };
}

async function searchCurseForgePlugins(search: PluginSearch): Promise<FoundPlugins> {
  const { data, pagination } = await searchCurseForge({
    ...search,
    projectType: 'bukkit_plugin',
    applyApiMcLoaderFilter: true,
  });
  return {
    plugins: data.map(rowOfProject),
    totalPages: pagesOf(pagination.totalCount || data.length, search.limit),
  };
}

/** Alternates between two lists, followed by the rest of the longer one. */
const interleave = <Value>(one: readonly Value[], other: readonly Value[]): readonly Value[] =>
  Array.from({ length: Math.max(one.length, other.length) }).flatMap((_, index) => [
    ...one.slice(index, index + 1),
    ...other.slice(index, index + 1),
  ]);

/** Searches both catalogues. If one fails, returns the results of the other. */
async function searchPlugins(search: PluginSearch): Promise<FoundPlugins> {
  // Rounds up, so an odd limit can return one more than requested: 5 asks each side for 3. The
  // offset is not divided and counts within each catalogue.
  const half = { ...search, limit: Math.ceil(search.limit / 2) };
  // Waits for both sides even if one fails; Promise.all would discard the results of the other.
  const [modrinth, curseForge] = await Promise.allSettled([
    searchModrinthPlugins(half),
    searchCurseForgePlugins(half),
  ]);
  // If both fail, the window learns Modrinth's reason.
  if (modrinth.status === 'rejected' && curseForge.status === 'rejected') throw modrinth.reason;
  // A failed side becomes an empty result with one page, the smallest count, so it does not affect
  // the maximum below.
  const [one, other] = [modrinth, curseForge].map((end): FoundPlugins => {
    if (end.status === 'fulfilled') return end.value;
    console.warn('[Plugins] The search in one catalogue failed:', messageOf(end.reason));
    return { plugins: [], totalPages: 1 };
  }) as [FoundPlugins, FoundPlugins];
  // Both catalogues are paged in step, so the one with more pages sets the total. The other runs
  // out earlier and adds no more rows.
  return {
    plugins: interleave(one.plugins, other.plugins),
    totalPages: Math.max(one.totalPages, other.totalPages),
  };
}

/**
 * Falls back from the version name to the file name and then to the id, also when a name is empty,
 * so the row has something to show.
 */
const versionRow = (file: ContentFile): PluginVersionRow => ({
  id: file.versionId,
  versionNumber: file.versionName || file.name || file.versionId,
  gameVersions: filterSemverMcTags(file.gameVersions),
  releaseType: file.stability,
  fileName: file.fileName,
  fileUrl: file.url ?? '',
});

/** The files of a plugin that can be downloaded without a browser. */
async function getPluginVersions(
  projectId: string,
  source: ContentSource,
  mcVersion: string,
): Promise<readonly PluginVersionRow[]> {
  // An empty version leads to files for all games, since fetchVersions leaves out an empty list.
  const gameVersion = catalogueVersion(mcVersion);
  if (source === 'modrinth') {
    const filter = { loaders: PLUGIN_LOADERS_PAPER, game_versions: gameVersion ? [gameVersion] : [] };
    // Errors are not caught here, unlike in latestFileOf: the list is the whole answer, so the
    // window must learn that it failed. It holds at most the newest hundred versions.
    const versions = await recentVersions(projectId, filter);
    return versions.flatMap((version) => fileOfModrinth(version) ?? []).map(versionRow);
  }
  const files = await getCfModFilesMerged(Number(projectId), { gameVersion });
  return files
    .map(fileOfCurseForge)
    .filter(({ url }) => url)
    .map(versionRow);
}

/**
 * Anything but text counts as empty, which means no search term or no game version, so a malformed
 * field does not stop the request.
 */
const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');
/**
 * NaN, infinity and numbers sent as text give the default. Fractions are cut off, so 2.9 becomes
 * 2.
 */
const numberOf = (value: unknown, otherwise: number): number =>
  typeof value === 'number' && Number.isFinite(value) ? Math.trunc(value) : otherwise;

export function registerPluginCatalogue(): void {
  handlePlain(IPC_CHANNELS.PLUGIN_SEARCH, async (_event, request) => {
    // Out-of-range numbers are adjusted, not refused: a limit of 80 becomes 50, a limit of 0
    // becomes 1, and an offset of -5 becomes 0.
    const { plugins, totalPages } = await searchPlugins({
      query: textOf(request?.query),
      mcVersion: textOf(request?.mcVersion),
      offset: Math.max(0, numberOf(request?.offset, 0)),
      limit: Math.min(MAX_RESULTS, Math.max(1, numberOf(request?.limit, DEFAULT_RESULTS))),
    });
    return { data: plugins, totalPages };
  });
  handle(IPC_CHANNELS.GET_PLUGIN_VERSIONS, async (_event, { projectId, source, mcVersion }) => {
    try {
      return { success: true, data: await getPluginVersions(projectId, source, textOf(mcVersion)) };
    } catch (error) {
      // Adds an empty list to the refusal, so the window finds data in both outcomes.
      return { ...refusalOf(error), data: [] };
    }
  });
}
