/*
 * Reads projects and versions from Modrinth and offers them as a Catalogue, the form in which
 * dependencies are resolved. fetchVersions reads a page directly, while recentVersions keeps the
 * first page for each combination of project and filter, so repeated searches cost no further
 * requests. The catalogue builds on both the cached lists and single versions, and converts what
 * it receives into the common file and project records.
 */
import { messageOf } from '#node/errors';
import { HttpError } from '#node/http';
import {
  catalogueVersion,
  chooseFile,
  fileOfModrinth,
  fits,
  loadersFor,
  projectOfModrinth,
} from '#shared/rules/catalogue-records';
import type { ModrinthProject, ModrinthVersion } from '#shared/types/contract/content/modrinth';
import type { Catalogue } from './dependencies';
import { ExpiringCache } from './expiring-cache';
import { modrinthGet, pathSegment } from './modrinth-client';

/**
 * Callers compare the length of a page with this number to tell whether more versions may follow.
 */
export const VERSIONS_PER_PAGE = 100;

const lists = new ExpiringCache<readonly ModrinthVersion[]>(5 * 60_000, 500);

interface VersionFilter {
  readonly loaders?: readonly string[];
  readonly game_versions?: readonly string[];
}

/**
 * Undefined values are left out of the URL. An empty list would be sent as "[]", a filter instead
 * of none.
 */
const unlessEmpty = <Value>(list: readonly Value[] | undefined) => (list?.length ? list : undefined);

/** Fetches a page of a project's versions, newest first, without the long changelogs. */
export async function fetchVersions(
  projectIdOrSlug: string,
  { loaders, game_versions }: VersionFilter,
  offset?: number,
): Promise<readonly ModrinthVersion[]> {
  const answer = await modrinthGet(`project/${pathSegment(projectIdOrSlug)}/version`, {
    loaders: unlessEmpty(loaders),
    game_versions: unlessEmpty(game_versions),
    limit: VERSIONS_PER_PAGE,
    offset,
    include_changelog: 'false',
  });
  // Any answer other than a list reads as no versions.
  return Array.isArray(answer) ? (answer as readonly ModrinthVersion[]) : [];
}

/** The newest versions of a project, cached for a short time. */
export const recentVersions = (projectId: string, filter: VersionFilter) =>
  lists.get(JSON.stringify([projectId, filter.loaders, filter.game_versions]), () =>
    fetchVersions(projectId, filter),
  );

const fetchVersion = async (id: string) =>
  (await modrinthGet(`version/${pathSegment(id)}`)) as ModrinthVersion | undefined;

/** Returns undefined for what Modrinth does not have, and throws if Modrinth does not answer. */
async function unlessDeleted<Value>(answer: Promise<Value>): Promise<Value | undefined> {
  try {
    return await answer;
  } catch (error) {
    if (error instanceof HttpError && error.status === 404) return undefined;
    throw error;
  }
}

/**
 * Its methods refer to the constant by name and not through "this", so they also work when passed
 * on separately.
 */
export const modrinthCatalogue: Catalogue = {
  async file(versionId) {
    const version = await fetchVersion(versionId);
    return version && fileOfModrinth(version);
  },

  // A dependency that names an exact version gets that file, whatever its game version or loader.
  // Otherwise the newest versions that match the filter are candidates, and a project that
  // Modrinth does not have yields no candidates instead of an error.
  async choose({ projectId, versionId }, { gameVersion, loader }) {
    if (versionId) return unlessDeleted(modrinthCatalogue.file(versionId));
    const version = catalogueVersion(gameVersion);
    const filter = { game_versions: version ? [version] : [], loaders: loadersFor(loader) };
    const versions = (await unlessDeleted(recentVersions(projectId, filter))) ?? [];
    // Versions for which fileOfModrinth returns nothing drop out here.
    const files = versions.flatMap((version) => fileOfModrinth(version) ?? []);
    return chooseFile(
      files.filter((file) => fits(file, { loader })),
      { loader },
    );
  },

  async project(id) {
    // A failure is only logged, because a file remains usable without the details of its project;
    // the caller gets undefined.
    const project = await modrinthGet(`project/${pathSegment(id)}`).catch((error) => {
      console.warn(`[Modrinth] The details of ${id} could not be read:`, messageOf(error));
    });
    return project ? projectOfModrinth(project as ModrinthProject) : undefined;
  },
};
