import type { ContentSide } from '../../../rules/content-fit';
import type { Failure } from '../../../texts/failures';
import type { ContentToAdd } from '../../content';
import type { Deletion } from '../../control/content';
import type { PlainResult } from '../../result';
import type { RequiredModRow, SelectedPlugin } from '../../server-record';
import type { Request } from '../request';
import type { ModDependencyReport } from './jars';

/** Says which entry of a server's lists is meant. */
export interface ContentKey {
  /** "modrinth", "curseforge", "custom" or "local". */
  readonly source: string;
  readonly id: string;
}

/** A mod or plugin as the lists of a server write it, with where its file is: as much of it as is known. */
export type ListedContent = Partial<Omit<RequiredModRow, 'fileID'>> &
  Partial<SelectedPlugin> & { readonly fileID?: string | number };

/** A jar by its name. Of type "modpack", all mods that came with the server's pack. */
export interface ListedFile {
  readonly fileName?: string;
  readonly type?: string;
}

/** What a server has, after the change. */
interface ServerLists {
  readonly mods: readonly RequiredModRow[];
  readonly plugins: readonly SelectedPlugin[];
}

/** Why a backup is to be offered before a mod or plugin is switched. */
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
      /** Those in use that do not run without it, when they are the reason. */
      readonly dependents?: ModDependencyReport['dependents'];
    };

/**
 * What a server has, and what its players need. Each request changes single entries of its record, as it stands at that
 * moment; the window hears of the change through the list of servers.
 */
export interface InstalledContentRequests {
  /** What a server runs and its players need. With a `failure`, nothing is known, and nothing is to be stored. */
  GET_REQUIRED_CLIENT_MODS: Request<
    [{ readonly serverId: string }],
    { readonly success: true; readonly mods: readonly RequiredModRow[]; readonly failure?: Failure }
  >;
  /** Takes the place of the whole list. To add, switch or remove one entry, ask for that: others may change it too. */
  SET_REQUIRED_CLIENT_MODS: Request<
    [{ readonly serverId: string; readonly mods: readonly RequiredModRow[] }],
    PlainResult
  >;
  /** Brings the record in line with the jars that are there. */
  SYNC_SERVER_MOD_FILES: Request<
    [{ readonly serverId: string }],
    PlainResult<
      ServerLists & {
        /** The names of jars that have come with the server's modpack. They are not the user's own. */
        readonly packJars: readonly string[];
      }
    >
  >;
  /**
   * Adds files in the given order, so that what is needed comes first, and ends with the first that cannot be had. Files
   * for players alone are only listed. `warnings`: it is there, and yet there is something to know. Without a side, each
   * file was chosen for the server itself, and may be written as its lists write it.
   */
  INSTALL_SERVER_MOD: Request<
    [
      | { readonly serverId: string; readonly mods: readonly ContentToAdd[]; readonly side: ContentSide }
      | { readonly serverId: string; readonly mods: readonly ListedContent[]; readonly side?: undefined },
    ],
    PlainResult<{ readonly warnings: readonly Failure[] }> & {
      /** Of the entry in the failure log. */
      readonly correlationId?: string;
    }
  >;
  /** For its players, a mod that the server runs as well stays on the server. */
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
  /** Copies ".jar" files of the user's into the server. */
  IMPORT_SERVER_MOD_FILES: Request<
    [{ readonly serverId: string; readonly filePaths: readonly string[] }],
    PlainResult<ServerLists>
  >;
  CHECK_CAN_SKIP_MOD_BACKUP: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly action: 'enable' | 'disable' }],
    PlainResult<BackupAdvice> & { readonly canSkip: boolean }
  >;
}
