import type { MissingContent } from '../../content';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** A file of a version, as Modrinth describes it. */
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
    /** Only "required" ones have to be there. */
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

/** A project that players are to be warned of, on either catalogue. */
export interface FlagFields {
  readonly vezorivarive_is_flagged?: true;
  /** What was searched for. */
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
  /** Of the game. */
  readonly versions?: readonly string[];
}

export interface ModrinthSearchAnswer<Hit extends ModrinthHit = ModrinthHit> {
  readonly hits: readonly Hit[];
  readonly offset?: number;
  readonly limit?: number;
  readonly total_hits: number;
}

/** A hit with what its files tell: for which games and loaders they are, and which one fits the search. */
export interface ModrinthModHit extends ModrinthHit {
  readonly searchCardMcVersions?: readonly string[];
  readonly searchCardLoaders?: readonly string[];
  readonly latestCompatibleVersion:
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
  /** Any of these, in place of the one. */
  readonly mcVersions?: readonly string[];
  readonly loader: string;
  readonly projectType?: 'mod' | 'modpack' | 'plugin';
  /** Mods that run only at the players' are left out, unless it is "any". */
  readonly sideFilter?: 'server' | 'any';
}

/** Something that a chosen mod needs, with the file that fits. */
export interface ModrinthDependencyRow {
  readonly source: 'modrinth';
  /** Of the project. */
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
  /** All of them. While they are read, the window hears of each page. */
  MODRINTH_PROJECT_VERSIONS: Request<
    [
      projectIdOrSlug: string,
      options?: {
        readonly loaders?: readonly string[];
        readonly game_versions?: readonly string[];
      } | null,
    ],
    readonly ModrinthVersion[] | { readonly error: string }
  >;
  /** What a version needs comes before what needs it. `missing` is needed too, and no file of it fits. */
  RESOLVE_MOD_DEPENDENCIES: Request<
    [{ readonly versionId: string; readonly mcVersion?: string; readonly loader?: string }],
    PlainResult<{
      readonly deps: readonly ModrinthDependencyRow[];
      readonly missing: readonly MissingContent[];
    }>
  >;
}

export interface ModrinthEvents {
  MODRINTH_PROJECT_VERSIONS_LOAD_PROGRESS: [
    {
      readonly projectIdOrSlug: string;
      readonly pageVersions: readonly ModrinthVersion[];
      /** Read so far, with this page. */
      readonly loaded: number;
    },
  ];
}
