import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { ServerChange, ServerRecord, StoredServer } from '../../server-record';
import type { Request } from '../request';

type Servers = readonly ServerRecord[];

/** An earlier copy of the server list. */
export interface ServerListBackup {
  readonly name: string;
  readonly path: string;
  /** Counts only servers whose folder still exists. */
  readonly serverCount: number;
  /** ISO 8601. */
  readonly lastModified: string;
  readonly isValid: boolean;
}

/** The contents of a copy of the list with a summary, or the reason why it is unusable. */
export type ServerListBackupAnswer =
  | {
      readonly success: true;
      readonly message: string;
      readonly servers: Servers;
      /** The number of servers that were omitted because their folders are missing. */
      readonly missing: number;
    }
  | { readonly success: false; readonly message: string; readonly failure: Failure };

/** The server was removed from the list; lists the folders that could not be deleted. */
export type RemovalAnswer = PlainResult<{ readonly leftFolders?: readonly string[] }>;

export interface ServerListRequests {
  ADD_SERVER: Request<[server: StoredServer], Servers>;
  REMOVE_SERVER: Request<[serverId: string], RemovalAnswer>;
  RENAME_SERVER: Request<
    [{ readonly serverId: string; readonly newName: string }],
    Servers | Extract<PlainResult, { readonly success: false }>
  >;
  UPDATE_SERVER: Request<
    [{ readonly serverId: string; readonly updates: ServerChange }],
    PlainResult & { readonly servers: Servers }
  >;
  COPY_SERVER: Request<[{ readonly serverId: string }], ServerRecord>;
  GET_SERVER_PATH: Request<[serverId: string], PlainResult<{ readonly serverPath: string }>>;
  /** `newPath` is the parent of the server's new folder. */
  UPDATE_SERVER_PATH: Request<[{ readonly serverId: string; readonly newPath: string }], Servers>;
  UPDATE_BACKUP_PATH: Request<[{ readonly serverId: string; readonly newBackupPath: string }], Servers>;
  DELETE_SERVER_BY_PATH: Request<[serverPath: string], RemovalAnswer>;
  CHECK_PATH_EXISTS: Request<[path: string], { readonly exists: boolean; readonly error?: string }>;

  /** In this and the next four requests, a backup is an earlier copy of the server list, not of a server. */
  CHECK_FOR_BACKUP_FILES: Request<[], { readonly hasBackups: boolean; readonly backupCount: number }>;
  GET_AVAILABLE_BACKUPS: Request<[], readonly ServerListBackup[]>;
  PREVIEW_BACKUP_CONTENT: Request<[path: string], ServerListBackupAnswer>;
  RECOVER_FROM_SPECIFIC_BACKUP: Request<[path: string], ServerListBackupAnswer>;
  RECOVER_SERVERS_FROM_BACKUP: Request<[], ServerListBackupAnswer>;

  /** Whether servers, or those of one type, can be created in a folder: it is allowed, writable, and has enough space. */
  VALIDATE_SERVER_DIRECTORY_PATH: Request<
    [path: string, serverType?: string],
    // `label` is the reason in English, and `failure` the same reason for a translation.
    { readonly ok: true } | { readonly ok: false; readonly label: string; readonly failure?: Failure }
  >;
  /** The names of all subfolders, which a new server in this folder cannot use. */
  GET_EXISTING_SERVERS: Request<[folder: string], readonly string[]>;
  OPEN_FOLDER: Request<[folder: string], { readonly success: true }>;
  JOIN_PATH: Request<string[], string>;
}

export interface ServerListEvents {
  /** "NONE" tells the window that the list was read and is empty. */
  SERVER_LIST_UPDATED: [servers: Servers | 'NONE'];
}
