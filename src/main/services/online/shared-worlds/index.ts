/**
 * Worlds that the members of a group host in turns: who is the host, and when files are uploaded or downloaded.
 * README.md in this folder explains how two hosts and lost changes are prevented.
 */
import { isAbort } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import {
  beforeServerRemoved,
  getServerRecord,
  onServerRemoved,
  setFolderWorkQueue,
} from '../../servers/list';
import { getCachedServerStatus } from '../../servers/live';
import { createEntry, deleteEntry, restoreEntry } from './backup-entries';
import { updateForAll } from './folder-update';
import { releaseAfterRemoval, uploadBeforeRemoval } from './leaving';
import { changeUploadSettings, linkServer, unlinkServer } from './linking';
import { setUpCopy } from './preparation';
import { restoreLocally } from './restore';
import { hostedWorldOf, isShared } from './shared-servers';
import { computeFolderHash, getMultihostSyncState } from './sync-state';
import { skipUploadWait } from './upload-wait';

export { prepareToHost, resumePendingUploads, startLastUpload, startRegularUploads } from './hosting';
export { leaveGroup } from './leaving';
export { endSharing } from './linking';
export { hostsForOthers } from './shared-servers';
export { hasPendingTransfers, showUploadWait, stopSharedServers, waitForUploads } from './upload-wait';

/**
 * Brings the cloud version to this computer through the hosted world and returns the message for
 * the caller. An unknown server id fails before any transfer is started.
 */
async function download(serverId: string, asksFirst?: boolean): Promise<string> {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('serverNotFound', { serverId });
  // Read once before the download, so that the set-up step and the message agree. A missing flag
  // counts as not first.
  const isFirst = server.multihostSetupPending === true;
  await hostedWorldOf(serverId).download({ asksFirst, setUp: isFirst ? setUpCopy() : undefined });
  return isFirst ? 'Multihost setup complete' : 'Download queued successfully';
}

/**
 * Connects the IPC channels and the server list's hooks to shared worlds. The server list calls
 * back into this code, so its folder work and removals follow the rules of a shared world only
 * after this has run.
 */
export function registerSharedWorldHandlers(): void {
  // Work on a server that is not shared runs directly. For a shared one, `update` and `restore`
  // have their own procedures, and any other change goes through `betweenTransfers` of the same
  // hosted world.
  setFolderWorkQueue((server, work, change) => {
    if (!isShared(server)) return work();
    const world = hostedWorldOf(server.id);
    if (change === 'update') return updateForAll(world, work);
    return change === 'restore' ? restoreLocally(world, work) : world.betweenTransfers(work);
  });
  beforeServerRemoved(uploadBeforeRemoval);
  onServerRemoved(releaseAfterRemoval);
  handle(IPC_CHANNELS.GET_MULTIHOST_SYNC_STATE, (_event, { serverId }) => getMultihostSyncState(serverId));
  handle(IPC_CHANNELS.GET_CACHED_SERVER_STATUS, (_event, serverId) => getCachedServerStatus(serverId));
  handlePlain(IPC_CHANNELS.COMPUTE_FOLDER_HASH, (_event, request) => computeFolderHash(request));

  handlePlain(IPC_CHANNELS.LINK_SERVER_FULL, async (_event, { localServerId }) => ({
    data: { id: await linkServer(localServerId) },
  }));
  handlePlain(IPC_CHANNELS.UNLINK_SERVER_FULL, (_event, { cloudServerId }) => unlinkServer(cloudServerId));
  handlePlain(IPC_CHANNELS.UPDATE_MULTIHOST_AUTO_UPLOAD_SETTINGS, (_event, settings) =>
    changeUploadSettings(settings),
  );

  // An upload that the user starts by hand, run through `runUrgently` of the hosted world.
  handlePlain(IPC_CHANNELS.BACKUP_WORLD_RUN, async (_event, { serverId }) => {
    const world = hostedWorldOf(serverId);
    const { hasChanges } = await world
      .runUrgently(() => world.upload())
      .catch((cause) => {
        // An abort becomes a failure of its own that keeps the original error as its cause. Other
        // errors pass through unchanged.
        throw isAbort(cause) ? new FailureError('uploadCancelled', {}, { cause }) : cause;
      });
    // `noChanges` is present only when there was nothing to upload; after an upload with changes
    // the answer is an empty object.
    return hasChanges ? {} : { noChanges: true as const };
  });
  // `downloaded` is 0 whatever was transferred, so only the message tells a first set-up from a
  // later download.
  handlePlain(IPC_CHANNELS.DOWNLOAD_BACKUP, async (_event, { serverId, asksFirst }) => ({
    downloaded: 0 as const,
    message: await download(serverId, asksFirst),
  }));
  // Both ids are taken out first, so `entry` holds only the remaining fields of the request.
  handle(IPC_CHANNELS.CREATE_BACKUP_ENTRY, async (_event, { serverId, server_id, ...entry }) => {
    await createEntry(serverId, server_id, entry);
    return { success: true };
  });
  handlePlain(IPC_CHANNELS.DELETE_BACKUP_ENTRY, (_event, entry) => deleteEntry(entry));
  handlePlain(IPC_CHANNELS.RESTORE_BACKUP_ENTRY, async (_event, { serverId, backup_time, fullRestore }) => {
    const preRestoreSafetyPath = await restoreEntry(serverId, {
      backupTime: backup_time,
      isFull: fullRestore,
    });
    return { preRestoreSafetyPath };
  });
  // Answers at once, without waiting for any upload to end.
  handle(IPC_CHANNELS.AUTH_SIGN_OUT_SKIP, () => {
    skipUploadWait();
    return { success: true };
  });
}
