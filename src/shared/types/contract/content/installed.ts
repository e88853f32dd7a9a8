import type { ContentSide } from '../../../rules/content-fit';
import type { Failure } from '../../../texts/failures';
import type { ContentToAdd } from '../../content';
import type { Deletion } from '../../control/content';
import type { PlainResult } from '../../result';
import type { RequiredModRow, SelectedPlugin } from '../../server-record';
import type { Request } from '../request';
import type { ModDependencyReport } from './jars';

/** Identifies an entry of a server's lists. */
export interface ContentKey {
  /** "modrinth", "curseforge", "custom" or "local". */
  readonly source: string;
  readonly id: string;
}

/** A mod or plugin in the format of a server's lists, with all known fields. */
export type ListedContent = Partial<Omit<RequiredModRow, 'fileID'>> &
  Partial<SelectedPlugin> & { readonly fileID?: string | number };

/** The file name of a jar. With type "modpack": all mods of the server's pack. */
export interface ListedFile {
  readonly fileName?: string;
  readonly type?: string;
}

/** The server's content after the change. */
interface ServerLists {
  readonly mods: readonly RequiredModRow[];
  readonly plugins: readonly SelectedPlugin[];
}

/** Why a backup is offered before a mod or plugin is enabled or disabled. */
export type BackupReason =
  | 'has-dependents'
  | 'server-running'
  | 'no-recent-backup'
  | 'server-started-after-backup'
  | 'server-active-after-backup';

export type BackupAdvice =
  | { readonly canSkip: true }
  | {
      readonly canSkip: false;
      readonly reason: BackupReason;
      /** The enabled mods that require it, if they are the reason. */
      readonly dependents?: ModDependencyReport['dependents'];
    };

/**
 * The content of a server and of its players. Each request changes single entries of the current record; the window
 * receives the change through the list of servers.
 */
export interface InstalledContentRequests {
  /** The mods of the server and of its players. With a `failure`, the content is unknown and must not be stored. */
  GET_REQUIRED_CLIENT_MODS: Request<
    [{ readonly serverId: string }],
    { readonly success: true; readonly mods: readonly RequiredModRow[]; readonly failure?: Failure }
  >;
  /**
   * Replaces the whole list. Use the other requests to add, switch or remove one entry, since the list may have
   * changed meanwhile.
   */
  SET_REQUIRED_CLIENT_MODS: Request<
    [{ readonly serverId: string; readonly mods: readonly RequiredModRow[] }],
    PlainResult
  >;
  /** Updates the record to match the existing jars. */
  SYNC_SERVER_MOD_FILES: Request<
    [{ readonly serverId: string }],
    PlainResult<
      ServerLists & {
        /** File names of jars from the server's modpack, which do not belong to the user. */
        readonly packJars: readonly string[];
      }
    >
  >;
  /**
   * Installs files in the given order, so required ones come first, and stops at the first failure. `warnings`
   * contains problems of installed files. Files for players are only listed. Without a side, each file is for the
   * server itself and may have the format of its lists.
   */
  INSTALL_SERVER_MOD: Request<
    [
      | { readonly serverId: string; readonly mods: readonly ContentToAdd[]; readonly side: ContentSide }
      | { readonly serverId: string; readonly mods: readonly ListedContent[]; readonly side?: undefined },
    ],
    PlainResult<{ readonly warnings: readonly Failure[] }> & {
      /** The id of the entry in the failure log. */
      readonly correlationId?: string;
    }
  >;
  /** With the side of the players, a mod that the server also runs stays on the server. */
  REMOVE_SERVER_MOD_FILE: Request<
    [
      | { readonly serverId: string; readonly mod: ContentKey; readonly side: ContentSide }
      | { readonly serverId: string; readonly mod: ListedFile; readonly side?: undefined },
    ],
    PlainResult & Deletion
  >;
  TOGGLE_SERVER_MOD_ENABLED: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly enable: boolean }],
    PlainResult
  >;
  /** Copies the user's ".jar" files to the server. */
  IMPORT_SERVER_MOD_FILES: Request<
    [{ readonly serverId: string; readonly filePaths: readonly string[] }],
    PlainResult<ServerLists>
  >;
  CHECK_CAN_SKIP_MOD_BACKUP: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly action: 'enable' | 'disable' }],
    PlainResult<BackupAdvice> & { readonly canSkip: boolean }
  >;
}
