import type { BackupSchedule } from '../../../rules/backup-schedule';
import type { Failure } from '../../../texts/failures';
import type { BackupInfo, BackupType } from '../../control/backups';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/** What `CREATE_BACKUP` answers, as JSON. "skipped": another backup of the server is under way, or, as `failure` says, a restore. */
export type CreatedBackup =
  | (Pick<BackupInfo, 'path' | 'size'> & {
      /** Why the backup is not what the user takes it for, and what to do about it. */
      readonly problem?: Failure;
    })
  | { readonly skipped: true; readonly reason: string; readonly failure?: Failure };

export interface BackupRequests {
  /** Without a number, the server's own decides how many automatic backups stay. */
  CREATE_BACKUP: Request<[serverId: string, type?: BackupType, maxBackupsToKeep?: number], string>;
  /**
   * Stops a running server first and starts it again afterwards, without waiting for that. With a `question`, it stays
   * offline until the player has decided to start it.
   */
  RESTORE_BACKUP: Request<
    [backupPath: string, serverId: string, fullRestore?: boolean],
    { readonly success: true; readonly message: string; readonly question?: Failure }
  >;
  /** The server keeps its content, unless that has begun to change. The restore then answers that it was cancelled. */
  CANCEL_RESTORE: Request<[serverId: string], { readonly success: true }>;
  DELETE_BACKUP: Request<[backupPath: string, serverId: string], string>;
  LIST_BACKUPS: Request<[serverId: string], readonly BackupInfo[]>;
  SUBSCRIBE_BACKUPS: Request<[serverId: string], PlainResult>;
  UNSUBSCRIBE_BACKUPS: Request<[serverId: string], PlainResult>;
  AUTO_BACKUPS_UPDATE: Request<
    [change: { readonly serverId: string; readonly updates: BackupSchedule }],
    { readonly success: true; readonly next: string | null }
  >;
}

export interface BackupEvents {
  /** Every backup of the server, the newest first. */
  BACKUPS_UPDATED: [update: { readonly serverId: string; readonly backups: readonly BackupInfo[] }];
}
