/*
 * Sends a resource pack to the pack service in parts, then sets it as the pack of a server. One
 * abort controller per server marks the upload as running and carries a cancel down to the loop
 * that sends the parts. The file is validated first, then uploaded, then recorded, and a replaced
 * pack is deleted last, after the current run if there is one. Errors travel up to the exported
 * entry point, which turns them into a refusal or a cancelled answer.
 */
import { type FileHandle, open } from 'node:fs/promises';
import { isAbort, throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { errorOf, FailureError, refusalOf } from '#node/failure';
import type {
  ResourcePackUploadAnswer,
  ResourcePackUploadProgress,
} from '#shared/types/contract/servers/resource-packs';
import { sendToRenderer } from '../../app/broadcast';
import { addStatusListener, getCachedServerStatus } from '../live';
import { validatePackFile } from './archive';
import { deleteHostedPack, serverForPack, setPack } from './configuration';
import {
  abortUpload,
  completeUpload,
  type HostedPack,
  hostedPackIn,
  openUpload,
  type SentPart,
  sendPart,
} from './pack-service';

/**
 * Each part is held in memory whole. A file of 120 MiB is sent as parts of 50, 50 and 20 MiB.
 */
const PART_SIZE_BYTES = 50 * 1024 * 1024;

/** The running uploads by server, for cancelling. */
const activeUploads = new Map<string, AbortController>();

export const isUploading = (serverId: string): boolean => activeUploads.has(serverId);

/**
 * True if there was an upload to cancel. The entry outlives the abort, because it is removed only
 * when the upload has unwound; until then a new upload for the server is refused.
 */
export function cancelUpload(serverId: string): boolean {
  activeUploads.get(serverId)?.abort();
  return activeUploads.has(serverId);
}

interface Archive {
  readonly path: string;
  readonly fileName: string;
  readonly size: number;
}

type Tell = (progress: Omit<ResourcePackUploadProgress, 'serverId' | 'total'>) => void;

/** Reads a part of the file. Throws if the file has become shorter. */
async function readPart(file: FileHandle, from: number, length: number): Promise<Buffer> {
  // This memory is not zeroed, so the buffer may be returned only after the loop has filled all of
  // it.
  const part = Buffer.allocUnsafe(length);
  for (let filled = 0; filled < length; ) {
    // A read may return fewer bytes than asked for, so the next one continues where it stopped.
    const { bytesRead } = await file.read(part, filled, length - filled, from + filled);
    // Zero bytes mean the end of the file. If a file of 120 MiB shrinks to 60, the second part
    // gets 10 MiB and then fails here.
    if (bytesRead === 0) {
      throw new FailureError(from + filled === 0 ? 'resourcePackWithoutData' : 'resourcePackPartTooSmall');
    }
    filled += bytesRead;
  }
  return part;
}

async function sendParts(
  uploadId: string,
  { path, size }: Archive,
  signal: AbortSignal,
  tell: Tell,
): Promise<readonly SentPart[]> {
  const partCount = Math.ceil(size / PART_SIZE_BYTES);
  const parts: SentPart[] = [];
  const file = await open(path);
  try {
    for (let from = 0; from < size; from += PART_SIZE_BYTES) {
      throwIfAborted(signal);
      const part = await readPart(file, from, Math.min(PART_SIZE_BYTES, size - from));
      // Parts are numbered from 1 and sent one after another, so the list is in file order.
      parts.push(await sendPart(uploadId, parts.length + 1, part, signal));
      tell({ phase: 'uploading', loaded: from + part.length, partIndex: parts.length, partCount });
    }
  } finally {
    await file.close();
  }
  // Catches a cancel that came during the last part; completing the upload takes no signal.
  throwIfAborted(signal);
  return parts;
}

/** Uploads an archive to the pack service, and returns the hosted pack. */
async function uploadArchive(archive: Archive, signal: AbortSignal, tell: Tell): Promise<HostedPack> {
  const { fileName, size } = archive;
  tell({ phase: 'preparing', loaded: 0 });
  const uploadId = await openUpload(fileName, size);
  // One `catch` covers both sending and completing. Opening stays outside, since without an id
  // there is nothing to abort.
  const completed = await (async () => {
    const parts = await sendParts(uploadId, archive, signal, tell);
    tell({ phase: 'finalizing', loaded: size });
    return completeUpload(uploadId, parts);
  })().catch((error) => {
    // Not awaited, so the original error is passed on without delay.
    void abortUpload(uploadId);
    throw error;
  });
  return hostedPackIn(completed);
}

/** Calls `work` at once, or when the current run of the server has ended. */
async function afterRun(serverId: string, work: () => Promise<unknown>): Promise<void> {
  const { status = 'offline' } = getCachedServerStatus(serverId) ?? {};
  if (status === 'offline') {
    await work();
    return;
  }
  // The function returns once the listener is set, so the upload's answer does not wait for the
  // game to end.
  const stop = addStatusListener((live) => {
    if (live.serverId !== serverId || !['offline', 'starting'].includes(live.status)) return;
    // Removed before the work starts, so that later status changes do not repeat it.
    stop();
    void work();
  });
}

async function upload(serverId: string, path: string, signal: AbortSignal) {
  const { failure, fileName = '', size = 0, packName = '', iconDataUri } = await validatePackFile(path);
  if (failure) throw errorOf(failure);
  // Awaited before the upload, so a rejection here ends the attempt before anything is sent.
  await serverForPack(serverId);
  // The delete token is split off here to keep it out of the record; `setPack` gets it separately.
  const { deleteToken, ...hosted } = await uploadArchive({ path, fileName, size }, signal, (progress) =>
    sendToRenderer('resource-pack-upload-progress', { serverId, total: size, ...progress }),
  );
  const record = {
    size,
    ...hosted,
    fileName,
    packName,
    ...(iconDataUri && { iconDataUri }),
    uploadedAt: new Date().toISOString(),
  };
  const { pack, before } = await setPack(serverId, record, deleteToken, path);
  // With an unchanged id, deleting the old pack would delete the one just set.
  const replaced = before !== undefined && before.id !== pack.id;
  if (replaced) {
    // Until its restart, a running game still offers the old pack to players who join.
    await afterRun(serverId, () =>
      deleteHostedPack(before, serverId).catch((problem) =>
        console.warn('[resourcePack] Failed to delete replaced pack (continuing):', messageOf(problem)),
      ),
    );
  }
  return { pack, replaced };
}

/** Uploads a resource pack and sets it for a server. */
export async function uploadResourcePack(
  serverId: string,
  filePath: string,
): Promise<ResourcePackUploadAnswer> {
  if (!serverId) return refusalOf(new FailureError('resourcePackWithoutServer'));
  // Nothing is awaited between this check and the `set` below, so two calls for one server cannot
  // both pass.
  if (isUploading(serverId)) return refusalOf(new FailureError('resourcePackUploadRunning'));
  const cancellation = new AbortController();
  activeUploads.set(serverId, cancellation);
  try {
    return { success: true, ...(await upload(serverId, filePath, cancellation.signal)) };
  } catch (error) {
    // Both conditions count: another failure that happens after a cancel is still reported as a
    // refusal.
    if (cancellation.signal.aborted && isAbort(error)) return { success: false, cancelled: true };
    return refusalOf(error);
  } finally {
    activeUploads.delete(serverId);
  }
}
