import {
  fileOfCurseForge,
  mapCfApiFileRowToLatestFile,
  modLoadersAmong,
  projectOfHit,
} from '#shared/rules/catalogue-records';
import type { ContentFile } from '#shared/types/content';
import type { CfProjectRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthModHit } from '#shared/types/contract/content/modrinth';
import { detailsOfCurseForge, type ProjectDetails } from './project-details';

/** A project found by a search. */
export interface FoundProject extends ProjectDetails {
  /** Used when the list of all files cannot be loaded. */
  readonly latestFiles?: readonly ContentFile[];
}

export function foundOnModrinth(hit: ModrinthModHit, isPlugin = false): FoundProject {
  const project = projectOfHit(hit);
  return {
    // The loaders of a plugin are server types, of which Paper is only one.
    project: { ...project, loaders: isPlugin ? [] : modLoadersAmong(project.loaders) },
    updatedAt: Date.parse(hit.date_modified ?? '') || undefined,
    body: hit.description,
    // Modrinth's categories include the loaders.
    categories: (hit.display_categories ?? hit.categories ?? []).filter(
      (name) => !project.loaders.includes(name),
    ),
    pictures: [],
    links: [],
  };
}

export const foundOnCurseForge = (row: CfProjectRow): FoundProject => ({
  ...detailsOfCurseForge(row),
  latestFiles: row.latestFiles?.map((file) =>
    fileOfCurseForge({ ...mapCfApiFileRowToLatestFile(file), modId: row.id }),
  ),
});
