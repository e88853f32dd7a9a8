import type { Failure } from '../../../texts/failures';
import type { Stage } from '../../../texts/stages';
import type { PlainResult } from '../../result';
import type { SelectedPlugin } from '../../server-record';
import type { Request } from '../request';
import type { LiveStatus } from '../servers/live';

/** Compares the copy on this computer with the one in the cloud. */
export type SyncRelation = 'no_cloud_upload' | 'synced' | 'cloud_ahead' | 'local_ahead';

/** The actions that are currently possible for a shared world. */
export interface MultihostSyncState {
  readonly isLinked: boolean;
  readonly cloudServerId: string | null;
  readonly syncRelation: SyncRelation;
  readonly isOwner: boolean;
  readonly waitingForCreatorUpload: boolean;
  /** The world was not downloaded to this computer yet. */
  readonly multihostSetupPending: boolean;
  readonly canStart: boolean;
  readonly canUpload: boolean;
  /**
   * While the cloud is ahead, false means that this computer has changes that were never sent, and the user must
   * choose.
   */
  readonly canDownload: boolean;
  readonly blockReason?: string;
  /** Why the files of the world are missing on this computer, for example because of a disconnected drive. */
  readonly missing?: Failure;
  readonly hostUserId?: string | null;
  /** Whether this computer hosts the world, and not another one of the same account. */
  readonly isHostedHere?: boolean;
  readonly hostAction?: string | null;
  /** This computer stays the host although no game runs here, because its changes are not uploaded yet. */
  readonly uploadWaits?: boolean;
}

export interface CloudTransferProgressEvent {
  readonly direction: 'upload' | 'download';
  readonly supabaseServerId: string;
  readonly localServerId: string;
  readonly serverName: string;
  readonly phase:
    | 'starting'
    | 'setup'
    | 'compressing'
    | 'uploading'
    | 'downloading'
    | 'complete'
    | 'failed'
    | 'cancelled';
  readonly done: number;
  readonly total: number;
  readonly percent?: number;
  /** Replaces a percentage. */
  readonly statusMessage?: string;
  /** `statusMessage` as a code for translation. */
  readonly stage?: Stage;
  readonly error?: string;
  readonly failure?: Failure;
  /** Messages for the user, such as the place of a copy of replaced files. An event with them reports no progress. */
  readonly notes?: readonly Failure[];
}

/** The values of the setup dialog for a shared world on this computer. */
export interface LocalSetupRequest {
  readonly serverName: string;
  readonly serverType: string;
  readonly minecraftVersion: string;
  readonly saveLocation: string;
  /** In megabytes. */
  readonly ramAllocation: number;
  readonly javaPath: string;
  readonly supabaseId: string;
  readonly isLog4jVulnerable?: boolean;
  readonly paperBuild?: string | number;
  /** Both pairs of names are accepted, for any mod loader. */
  readonly fabricLoaderVersion?: string;
  readonly loaderVersion?: string;
  readonly fabricInstallerVersion?: string;
  readonly installerVersion?: string;
  readonly loaderType?: string;
  readonly enableNogui?: boolean;
  readonly jvmArgs?: readonly string[];
  readonly selectedPlugins?: readonly SelectedPlugin[];
  readonly requiredMods?: readonly Readonly<Record<string, unknown>>[];
  readonly additionalMods?: readonly Readonly<Record<string, unknown>>[];
  readonly curseForgeAdditionalMods?: readonly Readonly<Record<string, unknown>>[];
  readonly autoBackupEnabled?: boolean;
  readonly backupFrequency?: string;
  readonly maxBackupsToKeep?: number;
}

/** `serverId` is the id of the local record; `server_id` and `cloudServerId` are the id of the row in the backend. */
interface OfServer {
  readonly serverId: string;
}

export interface SharedWorldRequests {
  /** Adds a shared server to this computer. Its world is downloaded at the first start. */
  LOCAL_SETUP_SERVER: Request<[LocalSetupRequest], PlainResult<{ readonly serverId: string }>>;
  GET_MULTIHOST_SYNC_STATE: Request<[OfServer], MultihostSyncState>;
  /** `cloudOnly`: names the state that is already in the cloud. */
  CREATE_BACKUP_ENTRY: Request<
    [OfServer & { readonly server_id: string; readonly name?: string; readonly cloudOnly?: boolean }],
    { readonly success: true }
  >;
  /** Several entries may refer to one version and have the same time. */
  DELETE_BACKUP_ENTRY: Request<
    [{ readonly id: string; readonly server_id: string; readonly timestamp: string }],
    PlainResult
  >;
  /**
   * `fullRestore` also restores the settings. The answer names a copy of the server folder from before the restore, if
   * the folder was there.
   */
  RESTORE_BACKUP_ENTRY: Request<
    [
      OfServer & {
        readonly server_id: string;
        readonly backup_time: string;
        readonly fullRestore?: boolean;
      },
    ],
    PlainResult<{ readonly preRestoreSafetyPath?: string }>
  >;
  /** Uploads the changes of a shared world. */
  BACKUP_WORLD_RUN: Request<
    [OfServer & { readonly cloudServerId: string; readonly serverPath?: string }],
    PlainResult<{ readonly noChanges?: true }>
  >;
  /** Downloads the newest version of a shared world. CLOUD_TRANSFER_PROGRESS counts the files, not `downloaded`. */
  DOWNLOAD_BACKUP: Request<
    [
      OfServer & {
        readonly cloudServerId: string;
        readonly serverPath?: string;
        /** Fails with "unsentPlay" instead of replacing unsent changes of a world. */
        readonly asksFirst?: boolean;
      },
    ],
    PlainResult<{ readonly downloaded: 0; readonly message: string }>
  >;
  /** `hashSyncDriftPending`: files that the copy should have are missing. */
  COMPUTE_FOLDER_HASH: Request<
    [{ readonly serverPath: string; readonly serverType?: string; readonly serverId?: string }],
    PlainResult<{ readonly hash: string; readonly hashSyncDriftPending: boolean }>
  >;
  GET_CACHED_SERVER_STATUS: Request<[serverId: string], LiveStatus | undefined>;
  /** Shares a server. The answer contains the id of its row in the backend. */
  LINK_SERVER_FULL: Request<
    [{ readonly localServerId: string }],
    PlainResult<{ readonly data: { readonly id: string } }> & { readonly details?: string }
  >;
  /** Ends sharing: for all members if the user owns the server, otherwise only for this user. */
  UNLINK_SERVER_FULL: Request<
    [{ readonly cloudServerId: string; readonly localServerId?: string }],
    PlainResult
  >;
  UPDATE_MULTIHOST_AUTO_UPLOAD_SETTINGS: Request<
    [
      {
        readonly cloudServerId: string;
        readonly localServerId?: string;
        readonly auto_upload_while_hosting: boolean;
        readonly auto_upload_on_stop: boolean;
      },
    ],
    PlainResult
  >;
}

export interface SharedWorldEvents {
  CLOUD_TRANSFER_PROGRESS: [CloudTransferProgressEvent];
}
