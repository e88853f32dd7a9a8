/*
 * Extends the shared project record with the fields for a details view, converting a search row of
 * either catalogue into one shape. Values that a catalogue does not supply become undefined or an
 * empty list.
 */
import { projectOfCurseForge, projectOfHit } from '#shared/rules/catalogue-records';
import type { ContentProject } from '#shared/types/content';
import type { CfProjectRow } from '#shared/types/contract/content/curseforge';
import type { ModrinthModHit } from '#shared/types/contract/content/modrinth';

/** A project with what only its details show. */
export interface FoundContent extends ContentProject {
  /** CurseForge does not count them. */
  readonly follows?: number;
  readonly updatedAt?: string;
  readonly categories: readonly string[];
  readonly pictures: readonly { readonly url: string; readonly title?: string }[];
  readonly links: { readonly wiki?: string; readonly issues?: string; readonly website?: string };
}

/**
 * Zero follows become undefined, just like an unknown number. `display_categories` is preferred to
 * `categories`.
 */
export const foundOnModrinth = (hit: ModrinthModHit): FoundContent => ({
  ...projectOfHit(hit),
  follows: hit.follows || undefined,
  updatedAt: hit.date_modified,
  categories: hit.display_categories ?? hit.categories ?? [],
  pictures: [],
  links: {},
});

/**
 * Without a modification date, the release date is used. Empty link texts become undefined, so a
 * link is either usable text or absent.
 */
export const foundOnCurseForge = (row: CfProjectRow): FoundContent => ({
  ...projectOfCurseForge(row),
  updatedAt: row.dateModified ?? row.dateReleased,
  categories: (row.categories ?? []).map(({ name }) => name),
  pictures: row.screenshots ?? [],
  links: {
    wiki: row.links?.wikiUrl || undefined,
    issues: row.links?.issuesUrl || undefined,
    website: row.links?.websiteUrl || undefined,
  },
});
