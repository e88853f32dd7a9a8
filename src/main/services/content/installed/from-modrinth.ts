/*
 * Turns Modrinth slugs into builds that fit a game version and loader, then hands them to
 * `installMods` with their dependencies. All lookups run in parallel and must finish before the
 * first installation, so a failed lookup leaves the server unchanged. The lists keep one order
 * throughout, dependencies first and the chosen project last, because `installMods` treats its
 * last item as the chosen one.
 */
import { errorOf, FailureError } from '#node/failure';
import type { ContentSide } from '#shared/rules/content-fit';
import type { Failure } from '#shared/texts/failures';
import type { ContentFile, ContentProject, ContentToAdd } from '#shared/types/content';
import { modrinthCatalogue, resolveDependencies } from '../catalogues';
import { installMods } from './install';

interface Fit {
  readonly gameVersion: string;
  readonly loader: string;
}

const contentOf = (file: ContentFile, project: ContentProject | undefined, fit: Fit): ContentToAdd => ({
  source: 'modrinth',
  projectId: file.projectId,
  versionId: file.versionId,
  versionName: file.versionName,
  name: project?.name ?? file.name,
  slug: project?.slug ?? '',
  fileName: file.fileName,
  url: file.url,
  sha512: file.digests.sha512,
  ...fit,
  gameVersions: file.gameVersions,
  iconUrl: project?.iconUrl,
  description: project?.summary || undefined,
});

/** Finds a project and its dependencies, which come first. */
async function findContent(name: string, slug: string, fit: Fit): Promise<readonly ContentToAdd[]> {
  const exactFit = { ...fit, isExact: true };
  const file = await modrinthCatalogue.choose({ projectId: slug }, exactFit);
  const dependencies = file && (await resolveDependencies(modrinthCatalogue, file, exactFit));
  // A failed lookup is thrown with its own cause. Only a missing file or dependency becomes
  // `noCompatibleBuild` below.
  if (dependencies?.failure) throw errorOf(dependencies.failure);
  if (!dependencies || dependencies.missing.length > 0) {
    throw new FailureError('noCompatibleBuild', { name, version: fit.gameVersion, loader: fit.loader });
  }
  const project = await modrinthCatalogue.project(slug);
  return [
    ...dependencies.needed.map((need) => contentOf(need.file, need.project, fit)),
    { ...contentOf(file, project, fit), name: project?.name ?? name, slug },
  ];
}

/** Installs Modrinth projects by slug with their dependencies. Installs nothing unless all have a compatible build. */
export async function installFromModrinth(
  serverId: string,
  projects: Readonly<Record<string, string>>,
  fit: Fit,
  side: ContentSide,
): Promise<readonly Failure[]> {
  const contents = await Promise.all(
    Object.entries(projects).map(([slug, name]) => findContent(name, slug, fit)),
  );
  const warnings: Failure[] = [];
  // Projects are installed one after another, so those before a failing one stay installed. For
  // players only the chosen mod is listed: `[api, mod]` becomes `[mod]`.
  for (const mods of contents) {
    warnings.push(...(await installMods(serverId, side === 'client' ? mods.slice(-1) : mods, side)));
  }
  return warnings;
}
