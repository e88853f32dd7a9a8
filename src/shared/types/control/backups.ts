import type { Failure } from '../../texts/failures';
import type { StoredServer } from '../server-record';
import type { Done, Route } from './route';

export type BackupType = 'manual' | 'automatic';

/** A backup in the format of host and window. */
export interface BackupInfo {
  readonly id: string;
  readonly name: string;
  /** The time of the backup as text. */
  readonly timestamp: string;
  /** The same time in milliseconds since the epoch. */
  readonly ts: number;
  readonly size: string;
  readonly type: BackupType;
  readonly path: string;
  /** The game has saved during the backup, which may therefore mix two states of the world. */
  readonly isMixed?: true;
  /** The world was not archived, because it lies outside the server's folder. */
  readonly isWorldless?: true;
}

/** The mods and plugins in a server's record, and the loader that runs them. */
export type ContentLists = Pick<
  StoredServer,
  | 'required_mods'
  | 'selectedPlugins'
  | 'vezorivariveContentEnabled'
  | 'serverType'
  | 'loaderType'
  | 'loaderVersion'
  | 'version'
>;

export interface BackupRequest {
  /** "manual" by default. */
  readonly type?: BackupType;
  /** The number of automatic backups to keep, including this one; 5 by default. */
  readonly maxBackupsToKeep?: number;
  readonly backupsRoot?: string;
  /** Another server has its backups there too, and may be writing one. */
  readonly isFolderShared?: boolean;
  /** The service does not pause the game's saves, because the caller does. */
  readonly skipSaveBarrier?: boolean;
  /** Stored in the backup and returned when it is restored. */
  readonly content?: ContentLists;
}

export interface RestoreRequest {
  /** Chosen by the caller, for a later cancellation. */
  readonly restoreId?: string;
  readonly backupPath: string;
  /** Also restores settings and player lists that are missing on the server. */
  readonly fullRestore?: boolean;
  readonly backupsRoot?: string;
  readonly serverType?: string;
}

/** The content that a restore has brought back. */
export interface RestoredContent {
  readonly restoreId?: string;
  /** Only the world was restored. */
  readonly isWorldAlone?: true;
  /** The restored `server.jar`, if this application has installed it. */
  readonly program?: { readonly serverType?: string; readonly version: string; readonly build?: number };
  /** The record's lists at the time of the backup. Missing in backups of earlier versions. */
  readonly content?: ContentLists;
}

/** Whether the game's saves are paused, and the valid lengths of files that are only partly saved. */
export interface WorldHold {
  readonly isHeld: boolean;
  readonly savedLengths?: Readonly<Record<string, number>>;
}

export interface BackupRoutes {
  /** Pauses the saves for at most a minute, unless the request is repeated. */
  'POST /backups/hold': Route<WorldHold>;
  /** Returns whether the game has written nothing meanwhile. */
  'DELETE /backups/hold': Route<{ readonly wasStill: boolean }>;
  'GET /backups': Route<{ readonly backups: readonly BackupInfo[] }>;
  'POST /backups/list': Route<{ readonly backups: readonly BackupInfo[] }, { readonly backupsRoot?: string }>;
  'POST /backups': Route<{ readonly backup: BackupInfo; readonly problem?: Failure }, BackupRequest>;
  /** Fails if a restore of this backup would fail. Changes nothing, and lets a running game continue. */
  'POST /backups/check': Route<Done, Pick<RestoreRequest, 'backupPath' | 'backupsRoot'>>;
  'POST /backups/restore': Route<Done, RestoreRequest>;
  /**
   * Finishes or undoes an interrupted restore. Returns when the folder is complete, with the content of the last restore
   * until the caller has deleted its note from the folder.
   */
  'POST /backups/settle': Route<Done & { readonly restored?: RestoredContent }>;
  /** Has no effect once the exchange of the content has begun. The restore itself returns the result. */
  'DELETE /backups/restore': Route<Done, { readonly restoreId: string }>;
  'DELETE /backups': Route<Done, { readonly backupPath: string; readonly backupsRoot?: string }>;
}
