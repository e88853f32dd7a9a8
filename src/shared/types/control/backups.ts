import type { Failure } from '../../texts/failures';
import type { StoredServer } from '../server-record';
import type { Done, Route } from './route';

export type BackupType = 'manual' | 'automatic';

/** An archive as the host and the window know it. */
export interface BackupInfo {
  readonly id: string;
  readonly name: string;
  /** When it was made, as text. */
  readonly timestamp: string;
  /** The same in milliseconds since the epoch. */
  readonly ts: number;
  readonly size: string;
  readonly type: BackupType;
  readonly path: string;
  /** The game saved its world while the backup was made, which may hold two states of it. */
  readonly isMixed?: true;
}

/** The mods and plugins that the record of a server lists. */
export type ListedContent = Pick<StoredServer, 'required_mods' | 'selectedPlugins'>;

export interface BackupRequest {
  /** Manual when nothing is said. */
  readonly type?: BackupType;
  /** How many automatic backups stay, this one included: 5 when nothing is said. */
  readonly maxBackupsToKeep?: number;
  readonly backupsRoot?: string;
  /** The caller makes the game hold still, and lets it go on. */
  readonly skipSaveBarrier?: boolean;
  /** Answered by the restore of this backup. */
  readonly content?: ListedContent;
}

export interface RestoreRequest {
  /** Chosen by the caller, who may want to cancel it. */
  readonly restoreId?: string;
  readonly backupPath: string;
  /** Also brings back the settings and player lists that the archive has and the server has not. */
  readonly fullRestore?: boolean;
  readonly backupsRoot?: string;
  readonly serverType?: string;
}

/** What a restore has brought back. */
export interface RestoredContent {
  /** The server stayed what it was, and has only another world. */
  readonly isWorldAlone?: true;
  /** The `server.jar` that lies in the folder now, where this application has installed it. */
  readonly program?: { readonly serverType?: string; readonly version: string; readonly build?: number };
  /** What the record listed when the backup was made. Backups of earlier versions do not know. */
  readonly content?: ListedContent;
}

/** Whether a game holds still now, and how much of its files counts meanwhile where not all of them does. */
export interface WorldHold {
  readonly isHeld: boolean;
  readonly savedLengths?: Readonly<Record<string, number>>;
}

export interface BackupRoutes {
  /** For a minute at most, unless it is asked for again. */
  'POST /backups/hold': Route<WorldHold>;
  /** Says whether the game has written nothing meanwhile. */
  'DELETE /backups/hold': Route<{ readonly wasStill: boolean }>;
  'GET /backups': Route<{ readonly backups: readonly BackupInfo[] }>;
  'POST /backups/list': Route<{ readonly backups: readonly BackupInfo[] }, { readonly backupsRoot?: string }>;
  'POST /backups': Route<{ readonly backup: BackupInfo; readonly problem?: Failure }, BackupRequest>;
  'POST /backups/restore': Route<Done & RestoredContent, RestoreRequest>;
  /** Finishes or undoes a restore that was cut short. Answered when the folder is whole. */
  'POST /backups/settle': Route<Done>;
  /** Works until the new content begins to take its place. The restore itself answers what has become of it. */
  'DELETE /backups/restore': Route<Done, { readonly restoreId: string }>;
  'DELETE /backups': Route<Done, { readonly backupPath: string; readonly backupsRoot?: string }>;
}
