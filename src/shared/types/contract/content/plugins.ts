import type { ContentSource } from '../../content';
import type { PlainResult } from '../../result';
import type { SelectedPlugin } from '../../server-record';
import type { Request } from '../request';

/** A search result with the file to install. */
export interface PluginSearchRow {
  readonly pluginSource: ContentSource;
  readonly projectId: string;
  readonly slug: string;
  readonly name: string;
  readonly description: string;
  readonly iconUrl?: string;
  readonly author: string;
  readonly downloadCount: number;
  /** The supported platforms, such as "paper" and "velocity". */
  readonly platforms: readonly string[];
  readonly gameVersions: readonly string[];
  readonly latestFile?: {
    readonly versionId: string;
    readonly fileName: string;
    readonly fileUrl?: string;
    readonly gameVersion?: string;
  };
  /** Players must be warned about this plugin. */
  readonly isFlagged?: true;
  readonly screenshots?: readonly { readonly url: string; readonly title?: string }[];
  readonly links?: { readonly wiki?: string; readonly issues?: string; readonly website?: string };
  readonly dateModified?: string;
}

export interface PluginVersionRow {
  readonly id: string;
  readonly versionNumber: string;
  readonly gameVersions: readonly string[];
  readonly releaseType: 'release' | 'beta' | 'alpha';
  readonly fileName: string;
  readonly fileUrl: string;
}

/** Searches both catalogues for Paper plugins, and lists the installed ones. */
export interface PluginRequests {
  /** Each catalogue returns half of `limit` (by default 20, at most 50), after its first `offset` results. */
  PLUGIN_SEARCH: Request<
    [
      {
        readonly query?: string;
        readonly mcVersion?: string;
        readonly offset?: number;
        readonly limit?: number;
      },
    ],
    PlainResult<{ readonly data: readonly PluginSearchRow[]; readonly totalPages: number }>
  >;
  GET_PLUGIN_VERSIONS: Request<
    [{ readonly projectId: string; readonly source: ContentSource; readonly mcVersion?: string }],
    PlainResult & { readonly data: readonly PluginVersionRow[] }
  >;
  ADD_SERVER_PLUGIN: Request<[{ readonly serverId: string; readonly plugin: SelectedPlugin }], PlainResult>;
  REMOVE_SERVER_PLUGIN: Request<
    [{ readonly serverId: string; readonly projectId: string | number }],
    PlainResult
  >;
}
