/*
 * Turns the project records of both catalogues into one shape, so that what displays them need not
 * know the source. Each converter leaves the core project to the shared catalogue rules and passes
 * dates, pictures and links through the same small helpers. These drop missing or unusable values,
 * so that the lists may be empty but never undefined.
 */
import { projectOfCurseForge, projectOfModrinth } from '#shared/rules/catalogue-records';
import type { ContentProject } from '#shared/types/content';
import type { CfProjectRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthProject } from '#shared/types/contract/content/modrinth';
import type { GalleryPicture } from './Gallery';

export interface ProjectLink {
  readonly kind: 'discord' | 'wiki' | 'issues' | 'support' | 'website';
  readonly url: string;
}

/** The details of a project in a common form for both catalogues. */
export interface ProjectDetails {
  readonly project: ContentProject;
  /** In milliseconds since the epoch. */
  readonly updatedAt?: number;
  /** The author's description, as Markdown. */
  readonly body?: string;
  readonly categories: readonly string[];
  readonly pictures: readonly GalleryPicture[];
  readonly links: readonly ProjectLink[];
}

/**
 * A missing date is parsed as '', which gives NaN, and `||` turns NaN into undefined. The same
 * operator also turns 0, the epoch itself, into undefined.
 */
const timeOf = (date: string | undefined): number | undefined => Date.parse(date ?? '') || undefined;

/** The links with a valid web address. */
const linksAmong = (links: readonly (readonly [ProjectLink['kind'], string | null | undefined])[]) =>
  links.flatMap(([kind, url]): ProjectLink[] => (url && /^https?:/i.test(url) ? [{ kind, url }] : []));

/**
 * Entries with an empty address are dropped, a missing list counts as empty, and a null title
 * becomes undefined to fit `GalleryPicture`.
 */
const picturesAmong = (pictures: readonly { readonly url: string; readonly title?: string | null }[] = []) =>
  pictures.flatMap(({ url, title }): GalleryPicture[] => (url ? [{ url, title: title ?? undefined }] : []));

export const detailsOfModrinth = (project: ModrinthProject): ProjectDetails => ({
  project: projectOfModrinth(project),
  updatedAt: timeOf(project.updated),
  body: project.body?.trim() || undefined,
  categories: project.categories ?? [],
  pictures: picturesAmong(project.gallery),
  links: linksAmong([
    ['discord', project.discord_url],
    ['wiki', project.wiki_url],
    ['support', project.issues_url],
  ]),
});

/**
 * Leaves `body` unset, because the row is not asked for a description. The release date counts
 * only if the modification date is missing or cannot be parsed.
 */
export const detailsOfCurseForge = (row: CfProjectRow): ProjectDetails => ({
  project: projectOfCurseForge(row),
  updatedAt: timeOf(row.dateModified) ?? timeOf(row.dateReleased),
  categories: (row.categories ?? []).map(({ name }) => name),
  pictures: picturesAmong(row.screenshots),
  links: linksAmong([
    ['wiki', row.links?.wikiUrl],
    ['issues', row.links?.issuesUrl],
    ['website', row.links?.websiteUrl],
  ]),
});
