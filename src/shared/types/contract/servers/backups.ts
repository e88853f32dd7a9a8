import type { BackupSchedule } from '../../../rules/backup-schedule';
import type { Failure } from '../../../texts/failures';
import type { BackupInfo, BackupType } from '../../control/backups';
import type { PlainResult } from '../../result';
import type { Request } from '../request';

/**
 * The answer to `CREATE_BACKUP` as JSON. "skipped": another backup of the server is running or, according to
 * `failure`, a restore.
 */
export type CreatedBackup =
  | (Pick<BackupInfo, 'path' | 'size'> & {
      /** A problem of the backup, and what the user can do about it. */
      readonly problem?: Failure;
    })
  | { readonly skipped: true; readonly reason: string; readonly failure?: Failure };

export interface BackupRequests {
  /** Without a number, the server's own setting limits the automatic backups. */
  CREATE_BACKUP: Request<[serverId: string, type?: BackupType, maxBackupsToKeep?: number], string>;
  /**
   * Stops a running server first and restarts it afterwards in the background. `fullRestore` also brings back settings and
   * player lists that are missing on the server. With a `question`, the server stays
   * offline until the user decides.
   */
  RESTORE_BACKUP: Request<
    [backupPath: string, serverId: string, fullRestore?: boolean],
    { readonly success: true; readonly message: string; readonly question?: Failure }
  >;
  /**
   * Keeps the server's present content, unless the exchange has already begun. The restore then returns that it was
   * cancelled.
   */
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
  /** All backups of the server, the newest first. */
  BACKUPS_UPDATED: [update: { readonly serverId: string; readonly backups: readonly BackupInfo[] }];
}
