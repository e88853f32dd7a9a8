import type { MissingDependencies } from '../../content';
import type { PlainRefusal, PlainResult } from '../../result';
import type { Request } from '../request';

/** A file of a version in Modrinth's format. */
export interface ModrinthFile {
  readonly filename: string;
  readonly url: string;
  readonly primary?: boolean;
  readonly size?: number;
  readonly hashes?: { readonly sha1?: string; readonly sha512?: string };
}

export interface ModrinthVersion {
  readonly id: string;
  readonly project_id: string;
  readonly name: string;
  readonly version_number: string;
  /** "release", "beta" or "alpha". */
  readonly version_type: string;
  readonly date_published: string;
  readonly downloads?: number;
  readonly game_versions: readonly string[];
  readonly loaders: readonly string[];
  readonly files: readonly ModrinthFile[];
  readonly dependencies?: readonly {
    readonly project_id?: string | null;
    readonly version_id?: string | null;
    /** Only "required" dependencies must be installed. */
    readonly dependency_type: string;
  }[];
}

export interface ModrinthProject {
  readonly id: string;
  readonly slug: string;
  readonly title: string;
  readonly description: string;
  readonly body?: string;
  readonly icon_url?: string | null;
  readonly downloads?: number;
  readonly followers?: number;
  readonly updated?: string;
  readonly categories?: readonly string[];
  readonly loaders?: readonly string[];
  readonly game_versions?: readonly string[];
  readonly gallery?: readonly { readonly url: string; readonly title?: string | null }[];
  readonly discord_url?: string | null;
  readonly wiki_url?: string | null;
  readonly issues_url?: string | null;
}

/** Marks a project on either catalogue that players must be warned about. */
export interface FlagFields {
  readonly vezorivarive_is_flagged?: true;
  /** The kind of project that the search was for. */
  readonly vezorivarive_flagged_kind?: string;
}

export interface ModrinthHit extends FlagFields {
  readonly project_id: string;
  readonly slug: string;
  readonly title: string;
  readonly description: string;
  readonly icon_url?: string | null;
  readonly author?: string;
  readonly author_id?: string;
  readonly downloads?: number;
  readonly follows?: number;
  readonly date_modified?: string;
  readonly categories?: readonly string[];
  readonly display_categories?: readonly string[];
  /** Game versions. */
  readonly versions?: readonly string[];
}

export interface ModrinthSearchAnswer<Hit extends ModrinthHit = ModrinthHit> {
  readonly hits: readonly Hit[];
  readonly offset?: number;
  readonly limit?: number;
  readonly total_hits: number;
}

/** A search result with the game versions and loaders of its files, and the file that matches the search. */
export interface ModrinthModHit extends ModrinthHit {
  readonly searchCardMcVersions?: readonly string[];
  readonly searchCardLoaders?: readonly string[];
  /** Null if there is none, and undefined if it could not be looked up. */
  readonly latestCompatibleVersion?:
    | (Pick<ModrinthVersion, 'id' | 'version_number' | 'version_type' | 'game_versions' | 'loaders'> & {
        readonly fileName?: string;
        readonly fileUrl?: string;
        readonly fileSize?: number;
        readonly sha512?: string;
      })
    | null;
}

interface ModrinthPage {
  /** At most 128 characters. */
  readonly query: string;
  /** "relevance", "downloads", "follows", "newest" or "updated". */
  readonly index: string;
  readonly offset: number;
  /** From 1 to 100. */
  readonly limit: number;
}

export interface ModrinthModSearch extends ModrinthPage {
  readonly mcVersion: string;
  /** Any of these, instead of `mcVersion`. */
  readonly mcVersions?: readonly string[];
  readonly loader: string;
  readonly projectType?: 'mod' | 'modpack' | 'plugin';
  /** Excludes client-only mods, unless it is "any". */
  readonly sideFilter?: 'server' | 'any';
}

/** A required project of a chosen mod, with its suitable file. */
export interface ModrinthDependencyRow {
  readonly source: 'modrinth';
  /** The project id. */
  readonly id: string;
  readonly versionId: string;
  readonly name: string;
  readonly slug: string;
  readonly modVersion: string;
  readonly mcVersion: string;
  readonly supportedMcVersions?: readonly string[];
  readonly fileName: string;
  readonly fileUrl: string;
  readonly sha512?: string;
  readonly icon_url?: string;
  readonly description?: string;
  readonly loader: string;
}

export interface ModrinthRequests {
  MODRINTH_SEARCH: Request<
    [ModrinthPage & { readonly facets: readonly (readonly string[])[] }],
    PlainResult<{ readonly data: ModrinthSearchAnswer }>
  >;
  MODRINTH_SEARCH_MODS: Request<
    [ModrinthModSearch],
    PlainResult<{ readonly data: ModrinthSearchAnswer<ModrinthModHit> }>
  >;
  MODRINTH_PROJECT_DETAILS: Request<
    [{ readonly projectIdOrSlug: string }],
    PlainResult<{ readonly data: ModrinthProject }>
  >;
  GET_AUTHOR_DETAILS: Request<
    [idOrUsername: string],
    PlainResult<{ readonly data: { readonly username: string } }>
  >;
  /** Returns all versions. Each page that was read is reported to the window. */
  MODRINTH_PROJECT_VERSIONS: Request<
    [
      projectIdOrSlug: string,
      options?: {
        readonly loaders?: readonly string[];
        readonly game_versions?: readonly string[];
      } | null,
    ],
    readonly ModrinthVersion[] | PlainRefusal
  >;
  /** Required mods come before the mods that need them. */
  RESOLVE_MOD_DEPENDENCIES: Request<
    [{ readonly versionId: string; readonly mcVersion?: string; readonly loader?: string }],
    PlainResult<{ readonly deps: readonly ModrinthDependencyRow[] } & MissingDependencies>
  >;
}

export interface ModrinthEvents {
  MODRINTH_PROJECT_VERSIONS_LOAD_PROGRESS: [
    {
      readonly projectIdOrSlug: string;
      readonly pageVersions: readonly ModrinthVersion[];
      /** The total so far, including this page. */
      readonly loaded: number;
    },
  ];
}
