/*
 * Answers the window's requests about resource packs and keeps configured packs in line with their
 * state on the hosting service. The handlers turn the incoming fields into strings and pass them
 * to the upload, the removal or the status check. The window's status check and the repeating
 * sweep share one path: read the record, ask the service, then do nothing, clear the pack or
 * upload the local copy again. Clearing runs in a queue per server, so it compares the pack id
 * once more when its turn comes.
 */
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import { exists } from '#node/paths';
import { editionOf } from '#shared/rules/server-kinds';
import { IPC_CHANNELS } from '#shared/types/core/ipc-channels';
import { handle, handlePlain } from '../../../channels';
import { checkFolderTakesChanges, getServerRecord, readServerList } from '../list';
import { validatePackFile } from './archive';
import { clearPack, deleteHostedPack, keepTokenApart, localPackOf, sendPackChange } from './configuration';
import { packStatus } from './pack-service';
import { cancelUpload, isUploading, uploadResourcePack } from './upload';

export { offerPack } from './configuration';

const SWEEP_MS = 24 * 60 * 60 * 1000;

/**
 * Deletes the hosted pack before the server's own settings and record. If the service refuses, the
 * error ends the removal with both unchanged, and the user can try again.
 */
async function removeResourcePack(serverId: string): Promise<void> {
  const server = await getServerRecord(serverId);
  if (!server) throw new FailureError('resourcePackServerNotFound');
  const { resourcePack } = server;
  if (!resourcePack) throw new FailureError('resourcePackNoneThere');
  // clearPack checks the folder too, but by then the hosted pack would be gone while
  // server.properties still names it.
  if (server.serverPath) await checkFolderTakesChanges(server);
  await deleteHostedPack(resourcePack, serverId);
  const notice = new FailureError('resourcePackTakenAway', { pack: resourcePack.packName });
  await clearPack(serverId, resourcePack.id, 'removed-by-user', notice);
}

/**
 * A cancelled upload sends no message. After a failed one nothing is cleared here, so a later
 * check can use the same copy again.
 */
async function uploadAgain(serverId: string, archive: string): Promise<void> {
  const answer = await uploadResourcePack(serverId, archive);
  if (answer.success) sendPackChange(serverId, 'reuploaded', new FailureError('resourcePackRenewed'));
  else if (!('cancelled' in answer)) {
    const notice = new FailureError('resourcePackNotRenewed', { detail: answer.error });
    sendPackChange(serverId, 'reupload-failed', notice);
  }
}

/** Checks the hosted pack of a server, and uploads an expired one again. */
export async function reconcileResourcePack(serverId: string): Promise<void> {
  const { resourcePack: asked, serverType } = (await getServerRecord(serverId)) ?? {};
  if (!asked || editionOf(serverType) === 'bedrock') return;
  // Comes before the status request, so the token leaves the server list even if the service
  // cannot be reached.
  await keepTokenApart(serverId, asked);
  const status = await packStatus(asked.id);
  // An undefined status means unknown, and must not cost the server its pack.
  if (!status || status === 'active') return;
  // The user may have chosen another pack during the check.
  const server = await getServerRecord(serverId);
  const pack = server?.resourcePack;
  if (!server?.serverPath || pack?.id !== asked.id) return;
  const named = { pack: pack.packName };
  if (status === 'removed') {
    const notice = new FailureError('resourcePackForbiddenSince', named);
    await clearPack(serverId, pack.id, 'removed-by-admin', notice);
    return;
  }
  await checkFolderTakesChanges(server); // a disconnected drive does not mean that the copy is gone
  const copy = localPackOf({ serverPath: server.serverPath });
  // The saved localPath only tells that a copy was made; the path itself is derived from the
  // server's current folder.
  if (!pack.localPath || !(await exists(copy))) {
    await clearPack(serverId, pack.id, 'expired-cleared', new FailureError('resourcePackExpired', named));
  } else if (!isUploading(serverId)) {
    await uploadAgain(serverId, copy);
  }
}

async function checkAllConfiguredPacks(): Promise<void> {
  for (const { id, resourcePack } of await readServerList()) {
    if (!resourcePack) continue;
    // Catches per server, so that one failure does not end the sweep for the servers after it.
    await reconcileResourcePack(id).catch((error) =>
      console.warn(`[resourcePack] Status sweep failed for ${id}:`, messageOf(error)),
    );
  }
}

/** Missing fields from the window count as empty. */
const text = (value: unknown): string => (typeof value === 'string' ? value : '');

export function registerResourcePackHandlers(): void {
  handle(IPC_CHANNELS.RESOURCE_PACK_VALIDATE, async (_event, { filePath }) => ({
    success: true,
    ...(await validatePackFile(text(filePath))),
  }));
  handle(IPC_CHANNELS.RESOURCE_PACK_UPLOAD, (_event, { serverId, filePath }) =>
    uploadResourcePack(text(serverId), text(filePath)),
  );
  handle(IPC_CHANNELS.RESOURCE_PACK_UPLOAD_CANCEL, (_event, { serverId }) => ({
    success: true,
    wasRunning: cancelUpload(text(serverId)),
  }));
  handlePlain(IPC_CHANNELS.RESOURCE_PACK_REMOVE, (_event, { serverId }) =>
    removeResourcePack(text(serverId)),
  );
  handlePlain(IPC_CHANNELS.RESOURCE_PACK_CHECK_STATUS, (_event, { serverId }) =>
    reconcileResourcePack(text(serverId)),
  );
  // The first sweep runs one interval after the registration, and unref keeps the timer from
  // holding the process open.
  setInterval(() => void checkAllConfiguredPacks(), SWEEP_MS).unref();
}
