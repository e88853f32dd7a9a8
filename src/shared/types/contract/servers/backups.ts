import type { BackupSchedule } from '../../../rules/backup-schedule';
import type { Failure } from '../../../texts/failures';
import type { BackupInfo, BackupType } from '../../control/backups';
import type { PlainResult } from '../../result';
import type { Request } from '../request';
import type { StartResult } from './running';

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

/** A restore, while it runs and until the window has shown how it ended. */
export interface RestoreState {
  readonly restoreId: string;
  readonly serverId: string;
  /** The file of the backup. */
  readonly backupPath: string;
  readonly stage: 'restoring' | 'stopping' | 'starting' | 'ended';
  /** The server was running before, and starts again afterwards. */
  readonly wasRunning: boolean;
  /** The server has the content of the backup. */
  readonly isRestored: boolean;
  /** Why the server was not restored, or what the user has to know about the restored one. */
  readonly failure?: Failure;
  /** The result of the new start. */
  readonly start?: StartResult;
}

export interface BackupRequests {
  /** Without a number, the server's own setting limits the automatic backups. */
  CREATE_BACKUP: Request<[serverId: string, type?: BackupType, maxBackupsToKeep?: number], string>;
  /**
   * Stops a running server first and starts it again afterwards in the background, also after a failure. `fullRestore`
   * also brings back settings and player lists that are missing on the server. The next start asks the `question`.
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
  /** The window has shown how a restore ended. */
  RESTORE_SHOWN: Request<[restoreId: string], { readonly success: true }>;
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
  RESTORE_UPDATED: [RestoreState];
  BACKUPS_UPDATED: [update: { readonly serverId: string; readonly backups: readonly BackupInfo[] }];
}
