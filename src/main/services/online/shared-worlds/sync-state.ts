/*
 * Combines the cached backend row, the note of the local copy and the files in the server's folder
 * into one answer about a shared world. Versions are compared first, then a lost world or unsent
 * play corrects that result, and the permission flags follow from the corrected relation.
 * Separately, it hashes a server folder and reports whether files are missing from it.
 */
import { FailureError } from '#node/failure';
import type { MultihostSyncState } from '#shared/types/contract/online/shared-worlds';
import { getServerRecord } from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { folderHashOf, listWorld, missingPreparedFiles, planDownload, sharedFilesOf } from '../world-files';
import { fetchCloudWorld } from '../world-transfer';
import { isCopyMissing } from './copy-sync';
import { isWorldLost, unsentPlayOf } from './lost-world';
import {
  copyOf,
  hostedWorldOf,
  isOwnerOf,
  isShared,
  readWorldRow,
  worldNotes,
  worldRow,
} from './shared-servers';
import { syncRelationOf } from './version-comparison';

const UNLINKED_SYNC_STATE: MultihostSyncState = {
  isLinked: false,
  cloudServerId: null,
  syncRelation: 'no_cloud_upload',
  isOwner: false,
  waitingForCreatorUpload: false,
  multihostSetupPending: false,
  canStart: true,
  canUpload: false,
  canDownload: false,
};

/** What the user may do with a world according to local data. Each action checks with the backend again. */
export async function getMultihostSyncState(serverId: string): Promise<MultihostSyncState> {
  const server = await getServerRecord(serverId);
  if (!isShared(server)) return UNLINKED_SYNC_STATE;
  const { supabaseLocalServerId: cloudServerId, multihostSetupPending = false } = server;
  // The row is read from the cache again after the fetch and may still be undefined. There is then
  // no cloud time and no host, but a rejected fetch fails the whole call.
  if (!worldRow(cloudServerId)) await readWorldRow(cloudServerId);
  const row = worldRow(cloudServerId);
  const copy = copyOf(server);
  const cloud = row?.last_uploaded ? Date.parse(row.last_uploaded) : undefined;
  const { version: own, role, isRestored } = await copy.note.read();
  const byVersion = syncRelationOf({ cloud, own });
  // A lost world has no local files that a download could replace.
  const isLost = own !== undefined && (await isWorldLost(copy).catch(isCopyMissing));
  const world = hostedWorldOf(serverId);
  const { uploadWaits, state } = world;
  // While a member hosts, unsent local changes do not affect the result.
  const checksLocalChanges =
    byVersion !== 'no_cloud_upload' && !isLost && !multihostSetupPending && !row?.host_user_id;
  // A restored copy behind the cloud counts as played without looking at its files. If the check
  // fails, play is assumed only when the cloud is ahead, because a download could then overwrite
  // it. Without a check, an upload that still waits counts as play.
  const unsent = checksLocalChanges
    ? isRestored && byVersion === 'cloud_ahead'
      ? 'play'
      : await unsentPlayOf(copy).catch(() => (byVersion === 'cloud_ahead' ? 'play' : undefined))
    : uploadWaits
      ? 'play'
      : undefined;
  // The player chooses between the two worlds at the next start.
  const isAsked = isLost || unsent === 'other world';
  // For example, 'synced' with unsent play becomes 'local_ahead': upload is allowed, download is
  // not. 'cloud_ahead' with unsent play stays as it is, and both are refused.
  const syncRelation = isAsked ? 'cloud_ahead' : byVersion === 'synced' && unsent ? 'local_ahead' : byVersion;
  // The backend's row shows the upload only after it has begun.
  const isStopped = state === 'hosting' && getCachedServerStatus(serverId)?.status === 'offline';
  const isUploadDue = (world.isEnding || isStopped) && (await world.isLastUploadDue());
  const isOwner = await isOwnerOf(cloudServerId);
  // Only members wait for the first upload. The owner may start and upload in the same state,
  // since otherwise no first version could appear.
  const waits = !isOwner && syncRelation === 'no_cloud_upload';
  const isBehind = syncRelation === 'cloud_ahead';
  return {
    isLinked: true,
    cloudServerId,
    syncRelation,
    isOwner,
    waitingForCreatorUpload: waits,
    multihostSetupPending,
    canStart: !waits,
    canUpload: !waits && !isBehind,
    canDownload: syncRelation !== 'no_cloud_upload' && !unsent,
    ...(waits && { blockReason: new FailureError('ownerUploadsFirst').message }),
    ...(isLost && { missing: new FailureError('sharedWorldLost', { folder: copy.folder }).failure }),
    hostUserId: row?.host_user_id ?? null,
    isHostedHere: role !== undefined,
    hostAction: isUploadDue ? 'uploading' : (row?.action ?? null),
    uploadWaits,
  };
}

/** `hashSyncDriftPending`: files that the copy should have are missing. */
export async function computeFolderHash({
  serverPath,
  serverType,
  serverId = '',
}: {
  /**
   * Path and type count only when no record is found for the id; otherwise the record's own values
   * are used.
   */
  readonly serverPath: string;
  readonly serverType?: string;
  readonly serverId?: string;
}): Promise<{ readonly hash: string; readonly hashSyncDriftPending: boolean }> {
  const server = await getServerRecord(serverId);
  const isSharedFile = sharedFilesOf(server ?? { serverType });
  const local = await listWorld(server?.serverPath ?? serverPath, isSharedFile);
  const note = server ? await worldNotes.of(serverId).read() : {};
  // Outdated files do not count, only absent ones: if the plan fetches two files and one exists
  // locally, the other makes this true.
  const isPending = async () => {
    if (!isShared(server)) return false;
    const cloud = await fetchCloudWorld(server.supabaseLocalServerId);
    const { fetch } = planDownload({ cloud, local, note, isSharedFile });
    return fetch.some(({ path }) => !local.files.has(path)) || missingPreparedFiles(local, cloud).length > 0;
  };
  // The hash needs no cloud data, so it is still returned when the cloud cannot be read; the flag
  // is then false.
  return {
    hash: await folderHashOf(local, note),
    hashSyncDriftPending: await isPending().catch(() => false),
  };
}
