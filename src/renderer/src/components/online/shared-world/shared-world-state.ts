import type { Failure } from '#shared/texts/failures';
import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';
import type { WorldHolder } from '../../../hooks/world-hosts';

/** The state of a shared world: on this computer, in the cloud and with the other members. */
export interface SharedWorldState {
  readonly relation: SyncRelation;
  /** The world was never uploaded. Only its owner can upload it for the first time. */
  readonly waitsForOwner: boolean;
  /** The member who currently hosts or transfers the world. */
  readonly holder?: WorldHolder;
  /** Why the files of the world are missing on this computer. */
  readonly missing?: Failure;
  /** Changes from this computer are not uploaded yet, and block other hosts until then. */
  readonly uploadWaits?: boolean;
  /** A backup was restored in the cloud, which is older than the local copy. */
  readonly isRestored?: boolean;
}

export type MultihostStatusState =
  | 'claimed'
  | 'waitingForHost'
  | 'missing'
  | 'synced'
  | 'downloadAvailable'
  | 'uploadAvailable'
  | 'uploadRequired';

const STATES = {
  synced: 'synced',
  cloud_ahead: 'downloadAvailable',
  local_ahead: 'uploadAvailable',
  no_cloud_upload: 'uploadRequired',
} as const satisfies Record<SyncRelation, MultihostStatusState>;

export function statusOf({
  relation,
  waitsForOwner,
  holder,
  uploadWaits,
  missing,
}: SharedWorldState): MultihostStatusState {
  if (holder) return 'claimed';
  if (missing) return 'missing';
  if (uploadWaits) return 'uploadAvailable';
  return waitsForOwner ? 'waitingForHost' : STATES[relation];
}

/** Why the user cannot upload now; undefined if they can. */
export function uploadObstacle({ relation, waitsForOwner, holder }: SharedWorldState) {
  if (holder && !(holder.isHere && holder.action === 'hosting')) return 'serverControl.inUse';
  if (waitsForOwner) return 'multiHost.toast.waitingHostUploadDesc';
  return relation === 'cloud_ahead' ? 'multiHost.toast.downloadRequiredDesc' : undefined;
}

export function downloadObstacle({ relation, waitsForOwner, holder }: SharedWorldState) {
  if (holder) return 'serverControl.inUse';
  if (waitsForOwner) return 'multiHost.toast.waitingHostUploadDesc';
  if (relation === 'no_cloud_upload') return 'multiHost.toast.nothingToDownloadDesc';
  return relation === 'local_ahead' ? 'multiHost.toast.alreadyUpToDateDesc' : undefined;
}

export function backupObstacle({ relation, waitsForOwner, holder }: SharedWorldState) {
  if (relation === 'no_cloud_upload') {
    return waitsForOwner
      ? 'multiHost.backups.ownerMustUploadTooltip'
      : 'multiHost.backups.uploadBeforeBackupTooltip';
  }
  return holder && !holder.isCurrentUser ? 'multiHost.backups.hostedByAnotherTooltip' : undefined;
}
