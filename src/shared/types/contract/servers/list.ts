import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { ServerChange, ServerRecord, StoredServer } from '../../server-record';
import type { Request } from '../request';

type Servers = readonly ServerRecord[];

/** An older copy of the server list. */
export interface ServerListBackup {
  readonly name: string;
  readonly path: string;
  /** Only servers whose folder still exists count. */
  readonly serverCount: number;
  /** ISO 8601. */
  readonly lastModified: string;
  readonly isValid: boolean;
}

/** What a copy of the list holds, with a sentence that says so, or why it cannot be used. */
export type ServerListBackupAnswer =
  | {
      readonly success: true;
      readonly message: string;
      readonly servers: Servers;
      /** How many were left out, since their folders no longer exist. */
      readonly missing: number;
    }
  | { readonly success: false; readonly message: string; readonly failure: Failure };

/** The server is off the list; folders that could not be deleted are named. */
export type RemovalAnswer = PlainResult<{ readonly leftFolders?: readonly string[] }>;

export interface ServerRuntimeRequests {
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
  /** The path is that of the folder that will hold the server's own one. */
  UPDATE_SERVER_PATH: Request<[{ readonly serverId: string; readonly newPath: string }], Servers>;
  UPDATE_BACKUP_PATH: Request<[{ readonly serverId: string; readonly newBackupPath: string }], Servers>;
  DELETE_SERVER_BY_PATH: Request<[serverPath: string], RemovalAnswer>;
  CHECK_PATH_EXISTS: Request<[path: string], { readonly exists: boolean; readonly error?: string }>;

  CHECK_FOR_BACKUP_FILES: Request<[], { readonly hasBackups: boolean; readonly backupCount: number }>;
  GET_AVAILABLE_BACKUPS: Request<[], readonly ServerListBackup[]>;
  PREVIEW_BACKUP_CONTENT: Request<[path: string], ServerListBackupAnswer>;
  RECOVER_FROM_SPECIFIC_BACKUP: Request<[path: string], ServerListBackupAnswer>;
  RECOVER_SERVERS_FROM_BACKUP: Request<[], ServerListBackupAnswer>;

  /** Whether servers can be made under a folder: it is no forbidden one, and there are rights and room. */
  VALIDATE_SERVER_DIRECTORY_PATH: Request<
    [path: string],
    { readonly ok: true } | { readonly ok: false; readonly label: string; readonly failure?: Failure }
  >;
  GET_EXISTING_SERVERS: Request<[folder: string], readonly string[]>;
  OPEN_FOLDER: Request<[folder: string], { readonly success: true }>;
  JOIN_PATH: Request<string[], string>;
}

export interface ServerRuntimeEvents {
  SERVER_LIST_UPDATED: [servers: Servers | 'NONE'];
}
