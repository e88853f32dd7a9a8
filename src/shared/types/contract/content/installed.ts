import type { ContentSide } from '../../../rules/content-fit';
import type { Failure } from '../../../texts/failures';
import type { ContentToAdd } from '../../content';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** Says which entry of a server's lists is meant. */
export interface ContentKey {
  /** "modrinth", "curseforge", "custom" or "local". */
  readonly source: string;
  readonly id: string;
}

/** Why a backup is to be offered before a mod or plugin is switched. */
export type BackupReason =
  | 'has-dependents'
  | 'server-running'
  | 'no-recent-backup'
  | 'server-started-after-backup'
  | 'server-active-after-backup';

export type BackupAdvice =
  { readonly canSkip: true } | { readonly canSkip: false; readonly reason: BackupReason };

/**
 * What a server has, and what its players need. Each request changes single entries of its record, as it stands at that
 * moment; the window hears of the change through the list of servers.
 */
export interface InstalledContentRequests {
  /** Brings the record in line with the jars that are there. */
  SYNC_SERVER_MOD_FILES: Request<[{ readonly serverId: string }], PlainResult>;
  /**
   * Adds files in the given order, so that what is needed comes first, and ends with the first that cannot be had. Files
   * for players alone are only listed. `warnings`: it is there, and yet there is something to know.
   */
  INSTALL_SERVER_MOD: Request<
    [{ readonly serverId: string; readonly mods: readonly ContentToAdd[]; readonly side: ContentSide }],
    PlainResult<{ readonly warnings: readonly Failure[] }>
  >;
  /** For its players, a mod that the server runs as well stays on the server. */
  REMOVE_SERVER_MOD_FILE: Request<
    [{ readonly serverId: string; readonly mod: ContentKey; readonly side: ContentSide }],
    PlainResult
  >;
  TOGGLE_SERVER_MOD_ENABLED: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly enable: boolean }],
    PlainResult
  >;
  /** Copies ".jar" files of the user's into the server. */
  IMPORT_SERVER_MOD_FILES: Request<
    [{ readonly serverId: string; readonly filePaths: readonly string[] }],
    PlainResult
  >;
  CHECK_CAN_SKIP_MOD_BACKUP: Request<
    [{ readonly serverId: string; readonly fileName: string; readonly action: 'enable' | 'disable' }],
    PlainResult<BackupAdvice>
  >;
}
