/*
 * One format for the content of both catalogues, used by wizard, dashboard and host. `rules/catalogue-records`
 * converts the catalogues' own records.
 */

import type { Failure } from '../texts/failures';

export type ContentSource = 'modrinth' | 'curseforge';

/** A mod, plugin or pack with the data of its card. */
export interface ContentProject {
  readonly source: ContentSource;
  readonly id: string;
  /** The name in web addresses. */
  readonly slug: string;
  readonly name: string;
  readonly summary: string;
  readonly iconUrl?: string;
  readonly author?: string;
  readonly downloads: number;
  /** Only for Modrinth. */
  readonly followers?: number;
  /** The known game versions, the newest first, and loaders with a file. */
  readonly gameVersions: readonly string[];
  readonly loaders: readonly string[];
  /** Players must be warned about this project. */
  readonly isFlagged: boolean;
}

/** A required project of a file. */
export interface ContentNeed {
  readonly projectId: string;
  /** Set when only one file of the project is suitable. */
  readonly versionId?: string;
}

/** An installable file of a project. */
export interface ContentFile {
  readonly source: ContentSource;
  readonly projectId: string;
  /** For CurseForge, the file id. */
  readonly versionId: string;
  readonly name: string;
  readonly versionName: string;
  readonly fileName: string;
  /** Missing when the author allows downloads only in browsers. */
  readonly url?: string;
  readonly size?: number;
  readonly digests: { readonly sha1?: string; readonly sha512?: string };
  readonly stability: 'release' | 'beta' | 'alpha';
  /** In milliseconds; 0 when unknown. */
  readonly publishedAt: number;
  readonly downloads: number;
  readonly gameVersions: readonly string[];
  /** Empty when unknown. */
  readonly loaders: readonly string[];
  readonly needs: readonly ContentNeed[];
}

/** The server that content must match. Missing fields match everything. */
export interface ContentFit {
  readonly gameVersion?: string;
  /** The version is fixed: "1.21" means only that release. Otherwise it stands for its whole line. */
  readonly isExact?: boolean;
  readonly loader?: string;
}

/** Required content without a suitable file in any catalogue. */
export interface MissingContent {
  readonly projectId: string;
  readonly name: string;
}

/** The dependencies of a file that were not found. */
export interface MissingDependencies {
  readonly missing: readonly MissingContent[];
  /** Why there may be more: the catalogue has stopped answering. */
  readonly failure?: Failure;
}

/** A file to install on a server, in one format for both catalogues. */
export interface ContentToAdd {
  readonly source: ContentSource;
  readonly projectId: string;
  /** For CurseForge, the file id. */
  readonly versionId: string;
  /** The version for display, such as "1.0.0". */
  readonly versionName?: string;
  readonly name: string;
  readonly slug: string;
  readonly fileName: string;
  /** Missing when the author allows downloads only in browsers. */
  readonly url?: string;
  readonly sha512?: string;
  /** The game version that the file was chosen for, out of all that it supports. */
  readonly gameVersion: string;
  readonly gameVersions: readonly string[];
  readonly loader: string;
  readonly iconUrl?: string;
  readonly description?: string;
}
