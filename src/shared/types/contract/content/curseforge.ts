import type { Failure } from '../../../texts/failures';
import type { MissingDependencies } from '../../content';
import type { PlainRefusal, PlainResult } from '../../result';
import type { Request } from '../request';
import type { FlagFields } from './modrinth';

interface FileRelation {
  readonly modId: number;
  /** 3 means required. */
  readonly relationType: number;
}

/** A file in CurseForge's format. */
export interface CfFileRecord {
  readonly id: number;
  readonly modId?: number;
  readonly fileName?: string;
  readonly displayName?: string;
  /** Null when the author allows downloads only in browsers. */
  readonly downloadUrl?: string | null;
  readonly fileLength?: number;
  /** `algo` 1 is SHA-1. */
  readonly hashes?: readonly { readonly algo: number; readonly value: string }[];
  readonly gameVersions?: readonly string[];
  readonly sortableGameVersions?: readonly Readonly<Record<string, unknown>>[];
  readonly releaseType?: number;
  readonly fileDate?: string;
  readonly dateModified?: string;
  readonly dateCreated?: string;
  readonly downloadCount?: number;
  readonly totalDownloads?: number;
  readonly dependencies?: readonly FileRelation[];
  readonly isServerPack?: boolean;
  readonly serverPackFileId?: number | null;
}

/** A file as the lists in the window use it, made from a `CfFileRecord`. */
export interface CfMappedFile {
  readonly id: number;
  readonly modId?: number;
  readonly fileName: string;
  readonly displayName: string;
  readonly downloadUrl: string | null;
  readonly fileLength?: number;
  readonly sha1?: string;
  /** Game versions mixed with loaders and sides such as "Forge" or "Client". */
  readonly gameVersions: readonly string[];
  readonly sortableGameVersions?: readonly Readonly<Record<string, unknown>>[];
  /** 1: release, 2: beta, 3: alpha. */
  readonly releaseType?: number;
  readonly fileDate?: string;
  readonly downloadCount?: number;
  readonly dependencies?: readonly FileRelation[];
  readonly isServerPack?: boolean;
  readonly serverPackFileId?: number;
}

export interface CfProjectRow extends FlagFields {
  readonly id: number;
  readonly slug?: string;
  readonly name?: string;
  readonly summary?: string;
  readonly downloadCount?: number;
  readonly logo?: { readonly thumbnailUrl?: string; readonly url?: string } | null;
  readonly links?: {
    readonly websiteUrl?: string | null;
    readonly wikiUrl?: string | null;
    readonly issuesUrl?: string | null;
  };
  readonly categories?: readonly { readonly name: string }[];
  readonly authors?: readonly { readonly name: string }[];
  readonly screenshots?: readonly { readonly url: string; readonly title?: string }[];
  readonly dateModified?: string;
  readonly dateReleased?: string;
  readonly latestFiles?: readonly CfFileRecord[];
  readonly latestFilesIndexes?: readonly {
    readonly gameVersion: string;
    readonly fileId: number;
    readonly filename: string;
    readonly modLoader?: number | null;
  }[];
}

export interface CfSearch {
  readonly query?: string;
  readonly projectType?: string;
  readonly offset?: number;
  readonly limit?: number;
  /** 1: featured, 2: popularity, 3: last updated, 4: name, 5: author, 6: downloads. */
  readonly sortField?: number;
  readonly sortOrder?: string;
  readonly mcVersion?: string;
  readonly mcVersions?: readonly string[];
  readonly loader?: string;
  /** Uses CurseForge's own filter by version and loader, which is unreliable. */
  readonly applyApiMcLoaderFilter?: boolean;
}

export interface CfSearchAnswer {
  readonly data: readonly CfProjectRow[];
  readonly pagination: { readonly totalCount: number; readonly index: number; readonly pageSize: number };
  /** The number of results including hidden ones. The next search begins after them. */
  readonly received: number;
}

/** A required project of a chosen mod, with its suitable file. */
export interface CfDependencyRow {
  readonly projectId: number;
  readonly slug: string;
  readonly modName: string;
  readonly fileId: number;
  readonly fileName: string;
  readonly downloadUrl: string | null;
  readonly gameVersions: readonly string[];
  readonly icon_url?: string;
}

/** The first of `latestFiles` is downloaded. */
export interface CfDownloadRequest {
  readonly slug: string;
  readonly modName: string;
  /** "cache" for a server that does not exist yet; any other value refers to `serverId`. */
  readonly context?: string;
  readonly serverId?: string;
  readonly mcVersion?: string;
  readonly loader?: string;
  readonly projectId?: number;
  readonly projectType?: string;
  readonly latestFiles?: readonly {
    readonly id: number;
    readonly fileName?: string;
    readonly downloadUrl?: string | null;
  }[];
}

/** A downloaded file for a server that does not exist yet. */
export interface CfCacheEntry {
  /** 0 when unknown. */
  readonly projectId: number;
  readonly fileID: number;
  readonly slug: string;
  readonly modName: string;
  readonly fileName: string;
  readonly mcVersion?: string;
  readonly loader?: string;
  readonly source: 'curseforge';
  readonly projectType: 'mod' | 'modpack';
}

type CfDownload<Method extends string> = PlainResult<{
  readonly fileName: string;
  readonly filePath: string;
  readonly fileID: number;
  readonly method: Method;
}>;

export interface CurseForgeRequests {
  CURSEFORGE_SEARCH: Request<[CfSearch], PlainResult<{ readonly data: CfSearchAnswer }>>;
  GET_CF_MOD: Request<[{ readonly modId: number }], PlainResult<{ readonly data?: CfProjectRow }>>;
  GET_CF_MOD_FILES: Request<
    [{ readonly modId: number; readonly gameVersion?: string; readonly loader?: string }],
    | { readonly success: true; readonly data: readonly CfMappedFile[] }
    | (PlainRefusal & { readonly data: readonly [] })
  >;
  GET_CF_FILE: Request<[{ readonly fileId: number }], CfFileRecord | null>;
  GET_CF_FILES: Request<[{ readonly fileIds: readonly number[] }], readonly CfFileRecord[]>;
  /** Required mods come before the mods that need them. */
  RESOLVE_CF_MOD_DEPENDENCIES: Request<
    [
      {
        readonly fileId: number;
        readonly mcVersion?: string;
        readonly loader?: string;
        readonly maxDepth?: number;
      },
    ],
    PlainResult<{ readonly deps: readonly CfDependencyRow[] } & MissingDependencies>
  >;

  /**
   * For files that only browsers may download, returns the request for the other channel, which the window sends
   * after asking the user.
   */
  OPEN_CURSEFORGE_DOWNLOAD: Request<
    [CfDownloadRequest],
    | CfDownload<'direct'>
    | {
        readonly success: false;
        readonly needsManualBrowser: true;
        readonly browserParams: CfDownloadRequest;
      }
  >;
  /** Returns no error when the user has closed the window. */
  OPEN_CURSEFORGE_DOWNLOAD_BROWSER: Request<
    [CfDownloadRequest],
    CfDownload<'browser'> | { readonly success: false; readonly fileID: number }
  >;
  /** Closes one page on which the user downloads a file, or all pages for the server in the wizard. */
  CANCEL_CF_BROWSER_DOWNLOADS: Request<
    [{ readonly downloadId: number } | { readonly context: 'cache' }],
    PlainResult
  >;
  GET_CF_CACHED_MODS: Request<
    [],
    | { readonly success: true; readonly mods: readonly CfCacheEntry[] }
    | { readonly success: false; readonly mods: readonly []; readonly error: string }
  >;
  CLEAR_CF_CACHE: Request<[], PlainResult>;
  DELETE_CF_CACHED_FILE: Request<[{ readonly fileName: string }], PlainResult>;
  /**
   * Installs a modpack on an existing server. `usedPlainExtractFallback`: that failed, and the archive was only unpacked.
   */
  CF_EXTRACT_PACK_TO_SERVER: Request<
    [{ readonly serverId: string; readonly zipPath: string }],
    PlainResult<{ readonly usedPlainExtractFallback?: true }>
  >;
}

/** A file that the user downloads in a separate window. */
export interface CfBrowserDownloadStatus {
  readonly phase: 'waiting' | 'downloading' | 'complete' | 'failed' | 'cancelled';
  /** The same in all messages about one window. */
  readonly downloadId: number;
  /** The name of the mod or modpack. */
  readonly label: string;
  readonly fileName?: string;
  /** Missing when the size is unknown. */
  readonly percent?: number;
  /** Why the download has failed or, while the page stays open, why the downloaded file was refused. */
  readonly failure?: Failure;
}

export interface CurseForgeEvents {
  /** Sent for each page of a list of files. */
  CF_MOD_FILES_LOAD_PROGRESS: [
    {
      readonly modId: number;
      readonly pageFiles: readonly CfMappedFile[];
      readonly loaded: number;
      /** `total` and `totalCount` are equal; missing while unknown. */
      readonly total?: number;
      readonly totalCount?: number;
      readonly pageIndex: number;
    },
  ];
  CF_BROWSER_DOWNLOAD_STATUS: [CfBrowserDownloadStatus];
}
