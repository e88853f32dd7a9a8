/*
 * Translates a search from the page into CurseForge's parameters, sends it, and applies the
 * blocklist to the rows that come back. The parameters are built by a function without side
 * effects. The type of project decides which filters may be sent, and the same type later labels
 * the flagged rows.
 */
import { catalogueVersion, hasOnlyForge } from '#shared/rules/catalogue-records';
import type { CfProjectRow, CfSearch, CfSearchAnswer } from '#shared/types/contract/content/curseforge';
import { getModSearchBlocklist, withoutBlocked } from './blocklist';
import { askCurseForge, CF_SEARCH_API_MAX_PAGE_SIZE, rowsOf } from './curseforge-client';

const CF_MINECRAFT_GAME_ID = 432;
/** CurseForge's numbers for types of projects. */
const CLASSES = { mod: 6, modpack: 4471, bukkit_plugin: 5 } as const;
const POPULARITY = 2;
const MAX_GAME_VERSIONS = 4;

export type CfProjectType = keyof typeof CLASSES;

export const cfProjectTypeOf = (type: unknown): CfProjectType =>
  type === 'modpack' || type === 'bukkit_plugin' ? type : 'mod';

/** Without Quilt, because it also runs most Fabric mods and a filter would hide them. */
const LOADER_NUMBERS: Readonly<Record<string, number>> = { forge: 1, fabric: 4, neoforge: 6 };

export function buildCurseForgeSearchParams(input: CfSearch): Readonly<Record<string, string | number>> {
  const type = cfProjectTypeOf(input.projectType);
  const query = (input.query ?? '').trim();
  // Accepts a single version as well as a list, because `flat` turns both into one list.
  const named = [input.mcVersions ?? []].flat().map((version) => catalogueVersion(String(version ?? '')));
  const several = named.filter((version) => version !== '').slice(0, MAX_GAME_VERSIONS);
  // The single `mcVersion` counts only if the list has no usable version.
  const versions = several.length > 0 ? several : [catalogueVersion(input.mcVersion)].filter(Boolean);
  // The loader is also sent only with a game version, so a search by loader alone is not filtered.
  const isFiltered = input.applyApiMcLoaderFilter === true && type !== 'modpack' && versions.length > 0;
  const loader = type === 'mod' ? (input.loader ?? '').trim().toLowerCase() : '';
  // Most mods of that time name no loader, and a filter would hide them.
  const isOldForge = loader === 'forge' && versions.some(hasOnlyForge);
  // Undefined for loaders without a number, which leaves the parameter out of the request below.
  const modLoaderType = isOldForge ? undefined : LOADER_NUMBERS[loader];
  // A missing limit becomes 20, while 0 or text that is not a number becomes 1. A limit of 500 is
  // cut to 50 below.
  const limit = Math.trunc(Number(input.limit ?? 20)) || 1;
  return {
    gameId: CF_MINECRAFT_GAME_ID,
    classId: CLASSES[type],
    sortField: input.sortField ?? POPULARITY,
    sortOrder: input.sortOrder === 'asc' ? 'asc' : 'desc',
    pageSize: Math.min(CF_SEARCH_API_MAX_PAGE_SIZE, Math.max(1, limit)),
    index: input.offset ?? 0,
    ...(query && { searchFilter: query }),
    ...(isFiltered && { gameVersions: JSON.stringify(versions), gameVersion: versions[0] }),
    ...(isFiltered && modLoaderType && { modLoaderType }),
  };
}

export async function searchCurseForge(search: CfSearch): Promise<CfSearchAnswer> {
  const query = buildCurseForgeSearchParams(search);
  // Both run at the same time, so waiting for the blocklist adds little or nothing to the time of
  // the search.
  const [answer, { curseforge }] = await Promise.all([
    askCurseForge('search', { query, timeoutMs: 15_000 }),
    getModSearchBlocklist(),
  ]);
  const rows = rowsOf<CfProjectRow>(answer);
  const { totalCount = 0, index = 0, pageSize = Number(query.pageSize) } = answer.pagination ?? {};
  // `received` is counted before hidden projects are removed: 50 rows with one hidden give 49 in
  // `data` but 50 here. A caller can add it to the offset to find the next page.
  return {
    data: withoutBlocked(
      rows.filter(({ id }) => Boolean(id)),
      curseforge,
      ({ id }) => String(id),
      cfProjectTypeOf(search.projectType),
    ),
    pagination: { totalCount, index, pageSize },
    received: rows.length,
  };
}
