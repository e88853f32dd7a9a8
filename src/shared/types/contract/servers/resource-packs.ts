import type { Failure } from '../../../texts/failures';
import type { PlainResult } from '../../result';
import type { ResourcePackRecord } from '../../server-record';
import type { Request } from '../request';

/** Whether an archive can be offered to players, and its metadata. */
export interface ResourcePackValidation {
  readonly valid: boolean;
  /** The reason in English; `failure` is the same for translation. */
  readonly error?: string;
  readonly failure?: Failure;
  readonly fileName?: string;
  /** In bytes. */
  readonly size?: number;
  readonly packName?: string;
  readonly iconDataUri?: string;
}

export interface ResourcePackUploadProgress {
  readonly serverId: string;
  readonly phase: 'preparing' | 'uploading' | 'finalizing';
  /** In bytes. */
  readonly loaded: number;
  readonly total: number;
  /** The number of uploaded parts, and the total number. */
  readonly partIndex?: number;
  readonly partCount?: number;
}

export interface ResourcePackChange {
  readonly serverId: string;
  readonly reason:
    | 'removed-by-user'
    | 'removed-by-admin'
    | 'expired-cleared'
    | 'reuploaded'
    | 'reupload-failed';
  /** In English. */
  readonly message: string;
  /** The message as a code for translation. */
  readonly failure: Failure;
}

export type ResourcePackUploadAnswer =
  | PlainResult<{ readonly pack: ResourcePackRecord; readonly replaced: boolean }>
  | { readonly success: false; readonly cancelled: true };

interface OfServer {
  readonly serverId: string;
}

export interface ResourcePackRequests {
  RESOURCE_PACK_VALIDATE: Request<
    [{ readonly filePath: string }],
    { readonly success: boolean } & ResourcePackValidation
  >;
  RESOURCE_PACK_UPLOAD: Request<[OfServer & { readonly filePath: string }], ResourcePackUploadAnswer>;
  RESOURCE_PACK_UPLOAD_CANCEL: Request<[OfServer], { readonly success: true; readonly wasRunning: boolean }>;
  RESOURCE_PACK_REMOVE: Request<[OfServer], PlainResult>;
  RESOURCE_PACK_CHECK_STATUS: Request<[OfServer], PlainResult>;
}

export interface ResourcePackEvents {
  RESOURCE_PACK_UPLOAD_PROGRESS: [ResourcePackUploadProgress];
  RESOURCE_PACK_CHANGED: [ResourcePackChange];
}
