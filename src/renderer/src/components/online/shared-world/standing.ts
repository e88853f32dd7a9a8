import type { MultihostServerRow } from '#shared/types/backend-rows';
import type { SyncRelation } from '#shared/types/contract/online/shared-worlds';

/** Where a shared world stands between this computer, the cloud and the other members. */
export interface Standing {
  readonly relation: SyncRelation;
  /** Its owner has not uploaded it yet, and only the owner can. */
  readonly waitsForOwner: boolean;
  /** Who holds the world at the moment, to play or for a transfer. */
  readonly holder?: { readonly id: string; readonly isOneself: boolean; readonly action: string };
  /** What was played here has not arrived in the cloud yet, and nobody else can host until then. */
  readonly uploadWaits?: boolean;
  /** The cloud has an earlier version again than the one here. */
  readonly isRestored?: boolean;
}

export type MultihostStatusState =
  'claimed' | 'waitingForHost' | 'synced' | 'downloadAvailable' | 'uploadAvailable' | 'uploadRequired';

const STATES = {
  synced: 'synced',
  cloud_ahead: 'downloadAvailable',
  local_ahead: 'uploadAvailable',
  no_cloud_upload: 'uploadRequired',
} as const satisfies Record<SyncRelation, MultihostStatusState>;

export function statusOf({ relation, waitsForOwner, holder, uploadWaits }: Standing): MultihostStatusState {
  if (holder) return 'claimed';
  if (uploadWaits) return 'uploadAvailable';
  return waitsForOwner ? 'waitingForHost' : STATES[relation];
}

/** Also somebody who is not known here as a member yet: the backend takes the world from whoever is none any more. */
export function holderOf(
  row: Pick<MultihostServerRow, 'host_user_id' | 'action'> | undefined,
  userId: string | undefined,
): Standing['holder'] {
  const id = row?.host_user_id;
  if (!id) return undefined;
  return { id, isOneself: id === userId, action: row.action ?? '' };
}

/** Why the user cannot upload now; undefined when nothing speaks against it. */
export function whyNoUpload({ relation, waitsForOwner, holder }: Standing) {
  if (holder && !(holder.isOneself && holder.action === 'hosting')) return 'serverControl.inUse';
  if (waitsForOwner) return 'multiHost.toast.waitingHostUploadDesc';
  return relation === 'cloud_ahead' ? 'multiHost.toast.downloadRequiredDesc' : undefined;
}

export function whyNoDownload({ relation, waitsForOwner, holder }: Standing) {
  if (holder) return 'serverControl.inUse';
  if (waitsForOwner) return 'multiHost.toast.waitingHostUploadDesc';
  if (relation === 'no_cloud_upload') return 'multiHost.toast.nothingToDownloadDesc';
  return relation === 'local_ahead' ? 'multiHost.toast.alreadyUpToDateDesc' : undefined;
}

export function whyNoBackup({ relation, waitsForOwner, holder }: Standing) {
  if (relation === 'no_cloud_upload') {
    return waitsForOwner
      ? 'multiHost.backups.ownerMustUploadTooltip'
      : 'multiHost.backups.uploadBeforeBackupTooltip';
  }
  return holder && !holder.isOneself ? 'multiHost.backups.hostedByAnotherTooltip' : undefined;
}
