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
import { modrinthGet, segment } from './modrinth-client';
import { Recent } from './recent';

export const MOST_VERSIONS = 100;

const lists = new Recent<readonly ModrinthVersion[]>(5 * 60_000, 500);

interface VersionFilter {
  readonly loaders?: readonly string[];
  readonly game_versions?: readonly string[];
}

const unlessEmpty = <Value>(list: readonly Value[] | undefined) => (list?.length ? list : undefined);

/** A part of a project's versions, the newest first. What has changed in them is left out: it is long. */
export async function fetchVersions(
  projectIdOrSlug: string,
  { loaders, game_versions }: VersionFilter,
  offset?: number,
): Promise<readonly ModrinthVersion[]> {
  const answer = await modrinthGet(`project/${segment(projectIdOrSlug)}/version`, {
    loaders: unlessEmpty(loaders),
    game_versions: unlessEmpty(game_versions),
    limit: MOST_VERSIONS,
    offset,
    include_changelog: 'false',
  });
  return Array.isArray(answer) ? (answer as readonly ModrinthVersion[]) : [];
}

/** The newest versions of a project, as they were a moment ago. */
export const recentVersions = (projectId: string, filter: VersionFilter) =>
  lists.get(JSON.stringify([projectId, filter.loaders, filter.game_versions]), () =>
    fetchVersions(projectId, filter),
  );

const fetchVersion = async (id: string) =>
  (await modrinthGet(`version/${segment(id)}`)) as ModrinthVersion | undefined;

/** What cannot be had is told as missing, whatever the reason. */
const unlessFailed = <Value>(answer: Promise<Value>): Promise<Value | undefined> =>
  answer.catch((error) => {
    console.warn('[Modrinth]', error instanceof Error ? error.message : error);
    return undefined;
  });

export const modrinthCatalogue: Catalogue = {
  async file(versionId) {
    const version = await fetchVersion(versionId);
    return version && fileOfModrinth(version);
  },

  async choose({ projectId, versionId }, { gameVersion, loader }) {
    if (versionId) return unlessFailed(modrinthCatalogue.file(versionId));
    const wanted = catalogueVersion(gameVersion);
    const filter = { game_versions: wanted ? [wanted] : [], loaders: loadersFor(loader) };
    const versions = (await unlessFailed(recentVersions(projectId, filter))) ?? [];
    const files = versions.flatMap((version) => fileOfModrinth(version) ?? []);
    return chooseFile(
      files.filter((file) => fits(file, { loader })),
      { loader },
    );
  },

  async project(id) {
    const project = await unlessFailed(modrinthGet(`project/${segment(id)}`));
    return project ? projectOfModrinth(project as ModrinthProject) : undefined;
  },
};
