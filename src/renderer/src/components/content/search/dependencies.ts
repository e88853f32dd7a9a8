/*
 * Turns a picked file into the record that is stored, and asks the host which other files it
 * needs. `withDependencies` first builds the record of the chosen file, then uses that record's
 * game version to look up the dependencies in the same catalogue. The rows of either catalogue are
 * converted to the same `ContentToAdd` shape, so callers need not tell them apart. A failed lookup
 * is returned as `problem` and not thrown.
 */
import { filterSemverMcTags, mcVersionStringsCompatible } from '#shared/rules/content-compatibility';
import { compareNewestFirst } from '#shared/rules/loader-versions';
import type { ContentFile, ContentToAdd, MissingContent, MissingDependencies } from '#shared/types/content';
import type { CfDependencyRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthDependencyRow } from '#shared/types/contract/content/modrinth';
import { host } from '../../../lib/host';
import type { ContentPick } from './content-owner';

export type { ContentToAdd };

interface WithDependencies {
  readonly chosen: ContentToAdd;
  /** The dependencies of the chosen file. */
  readonly needed: readonly ContentToAdd[];
  /** Dependencies without a matching file. */
  readonly missing: readonly MissingContent[];
  /** Why the dependencies could not be determined. */
  readonly problem?: unknown;
}

/** The wanted version if the file supports it or, without one, the newest supported version. */
export function gameVersionFor(supported: readonly string[], chosenVersion: string): string {
  // `toSorted` returns a copy, and the order matters: each `find` below takes the newest version
  // that qualifies.
  const versions = filterSemverMcTags(supported).toSorted(compareNewestFirst);
  // An exact match wins over a newer version: with "1.21" and "1.20.4" supported and "1.20.4"
  // wanted, the result is "1.20.4". Next comes a compatible version, then the newest one. The
  // wanted version is returned unchanged only if no supported version is left after filtering.
  return (
    versions.find((version) => version === chosenVersion) ??
    versions.find((version) => mcVersionStringsCompatible(chosenVersion, version)) ??
    versions[0] ??
    chosenVersion
  );
}

/**
 * A file for "forge" and "neoforge" gives "forge" when "fabric" is wanted. A file that names no
 * loader gets the wanted one.
 */
const loaderFor = ({ loaders }: Pick<ContentFile, 'loaders'>, loader: string): string =>
  loaders.includes(loader) ? loader : (loaders[0] ?? loader);

const chosenOf = ({ project, file, gameVersion, loader }: ContentPick): ContentToAdd => ({
  source: project.source,
  projectId: project.id,
  versionId: file.versionId,
  versionName: file.versionName,
  name: project.name,
  slug: project.slug,
  fileName: file.fileName,
  url: file.url,
  sha512: file.digests.sha512,
  gameVersion: gameVersionFor(file.gameVersions, gameVersion),
  gameVersions: filterSemverMcTags(file.gameVersions),
  loader: loaderFor(file, loader),
  iconUrl: project.iconUrl,
  description: project.summary || undefined,
});

/**
 * A row without supported versions takes over the game version of the chosen file.
 */
const ofModrinth = (row: ModrinthDependencyRow, gameVersion: string): ContentToAdd => ({
  source: 'modrinth',
  projectId: row.id,
  versionId: row.versionId,
  versionName: row.modVersion,
  name: row.name,
  slug: row.slug,
  fileName: row.fileName,
  url: row.fileUrl,
  sha512: row.sha512,
  gameVersion: gameVersionFor(row.supportedMcVersions ?? [], gameVersion),
  gameVersions: row.supportedMcVersions ?? [],
  loader: row.loader,
  iconUrl: row.icon_url,
  description: row.description,
});

/**
 * The numeric ids become strings, because stored content is compared with `===` on string ids. The
 * loader comes from the caller, and a null download address becomes undefined.
 */
const ofCurseForge = (row: CfDependencyRow, gameVersion: string, loader: string): ContentToAdd => ({
  source: 'curseforge',
  projectId: String(row.projectId),
  versionId: String(row.fileId),
  name: row.modName,
  slug: row.slug,
  fileName: row.fileName,
  url: row.downloadUrl ?? undefined,
  gameVersion: gameVersionFor(row.gameVersions, gameVersion),
  gameVersions: filterSemverMcTags(row.gameVersions),
  loader,
  iconUrl: row.icon_url,
});

/**
 * An answer can succeed and still carry a failure, so found dependencies and a `problem` may be
 * returned together.
 */
const problemsOf = ({ missing, failure }: MissingDependencies) => ({
  missing,
  problem: failure && { failure },
});

/** Finds the dependencies of a chosen file. If that fails, the file is added without them. */
export async function withDependencies(pick: ContentPick): Promise<WithDependencies> {
  const chosen = chosenOf(pick);
  const { source, versionId, gameVersion } = chosen;
  // The loader is the one from the pick, not `chosen.loader`, which may have fallen back to
  // another loader of the file.
  const fit = { mcVersion: gameVersion, loader: pick.loader };
  try {
    if (source === 'modrinth') {
      const answer = await host().resolveModDependencies({ versionId, ...fit });
      // Throwing the answer leads to the `catch` below, so a refused request and a rejected call
      // end in the same way.
      if (!answer.success) throw answer;
      const needed = answer.deps.map((row) => ofModrinth(row, gameVersion));
      return { chosen, needed, ...problemsOf(answer) };
    }
    // On CurseForge, `versionId` holds the id of the file as text, and the host expects a number.
    const answer = await host().resolveCfModDependencies({ fileId: Number(versionId), ...fit });
    if (!answer.success) throw answer;
    const needed = answer.deps.map((row) => ofCurseForge(row, gameVersion, pick.loader));
    return { chosen, needed, ...problemsOf(answer) };
  } catch (problem) {
    // The chosen file is still returned, so the caller can add it and tell the user why its
    // dependencies are unknown.
    return { chosen, needed: [], missing: [], problem };
  }
}
