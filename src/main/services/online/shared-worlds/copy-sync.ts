import { FailureError, knownFailureOf } from '#node/failure';
import { checkFolderExists } from '#node/folders/folder-state';
import { listWorld, preferLocalCopy, resolveInterruptedMerge } from '../world-files';
import {
  downloadWorld,
  fetchCloudVersion,
  fetchCloudWorld,
  resolvePendingPost,
  type SharedWorld,
  type Uploaded,
  type UploadOptions,
  uploadWorld,
} from '../world-transfer';
import { ensureCloudVersionBackup, forgetUndoneVersion } from './cloud-version-backups';
import { checkServerIsHere, isDifferentWorld, isWorldLost } from './lost-world';
import type { WorldMember } from './role-requests';
import { type Choice, requiredSync } from './version-comparison';

/*
 * Decides which transfers bring a copy and the cloud to the same version. The caller must have the host role and run
 * one of these functions at a time.
 */

/** A copy of a shared world, and the account that added it to this computer. */
export interface HostedCopy extends SharedWorld, WorldMember {
  /** Whether this account owns the world. */
  readonly isOwner: () => Promise<boolean>;
  /** Called after a download to create the files that are not stored in the cloud. */
  readonly complete?: (signal: AbortSignal) => Promise<unknown>;
  /** Throws when a game would create an empty world, because the one that the settings name was never uploaded. */
  readonly checkWorldName?: (choice?: Choice) => Promise<unknown>;
}

/** Prepares a copy that has no files yet, and downloads the world. */
export type SetUp = (copy: HostedCopy, signal: AbortSignal) => Promise<unknown>;

export interface SyncOptions {
  readonly signal: AbortSignal;
  readonly choice?: Choice;
  /** With the choice "cloud": throws if the download would replace unsent changes of a world. */
  readonly asksFirst?: boolean;
  /** Called before files are downloaded, which can take long. */
  readonly onFetch?: () => void;
  readonly setUp?: SetUp;
  /** Files of the copy are missing or older than its noted version. */
  readonly isOutdated?: boolean;
}

export async function bringUpToDate(
  copy: HostedCopy,
  { signal, choice, asksFirst, setUp, onFetch, isOutdated }: SyncOptions,
): Promise<void> {
  const { cloudServerId, folder, note, isSharedFile } = copy;
  await resolvePendingPost(copy, signal);
  const cloud = await fetchCloudVersion(cloudServerId);
  await forgetUndoneVersion(copy, cloud);
  const isOwner = cloud === undefined && (await copy.isOwner()); // matters only before the first upload
  const isReplaced = !choice && !setUp && (await isDifferentWorld(copy));
  const { version, isRestored } = await note.read();
  const own = isOutdated ? undefined : version;
  const sync = requiredSync({ cloud, own, isOwner, choice, isReplaced, isRestored });
  if (sync === 'wait') throw new FailureError('ownerUploadsFirst');
  if (sync === 'ask') throw new FailureError('unsentPlay');
  if (setUp) {
    // Checked before the setup, which takes minutes.
    if (cloud === undefined) throw new FailureError('cloudEmpty');
    await setUp(copy, signal);
    return;
  }
  if (sync === 'keep own') {
    await ensureCloudVersionBackup(cloudServerId, cloud);
    const local = await listWorld(folder, isSharedFile, { signal });
    await preferLocalCopy(note, { cloud: await fetchCloudWorld(cloudServerId), local, isSharedFile });
  }
  if (sync !== 'fetch') return;
  onFetch?.();
  const confirm = async () => {
    if (choice !== 'cloud' || asksFirst) throw new FailureError('unsentPlay');
  };
  await downloadWorld(copy, { signal, confirm, keepsLocalChanges: !choice });
  await copy.complete?.(signal);
}

interface SendOptions extends UploadOptions {
  /** Whether a game may write to the copy now. */
  readonly isHosting: () => boolean;
  /** Whether no game runs or has started since the upload began. */
  readonly isGameOver: () => boolean;
  /** Called before an upload when the copy is based on the newest version. */
  readonly onNewest: () => Promise<void>;
}

/**
 * Uploads local changes. If the local world is a restored or different one, the replaced cloud version is saved as a
 * backup.
 */
export async function sendChanges(
  copy: HostedCopy,
  { isHosting, isGameOver, onNewest, ...options }: SendOptions,
): Promise<Uploaded> {
  const { cloudServerId, folder, note } = copy;
  await checkFolderExists(folder);
  await resolveInterruptedMerge(folder, note);
  await checkServerIsHere(copy);
  await resolvePendingPost(copy, options.signal);
  const { version, isRestored } = await note.read();
  const cloud = await fetchCloudVersion(cloudServerId);
  // Only the owner may upload the first version.
  if (cloud === undefined && !(await copy.isOwner())) throw new FailureError('ownerUploadsFirst');
  const isNewest = cloud === version;
  // At the next start the user is asked which of the two worlds to play on.
  const hasDifferentWorld = async () =>
    !isHosting() && !(await isWorldLost(copy)) && (await isDifferentWorld(copy));
  if (isNewest && cloud !== undefined && (isRestored || (await hasDifferentWorld()))) {
    await ensureCloudVersionBackup(cloudServerId, cloud);
  }
  if (isNewest) await onNewest();
  const wasOver = isGameOver();
  const uploaded = await uploadWorld(copy, options);
  if (isRestored) await note.update((stored) => ({ ...stored, isRestored: undefined }));
  if (wasOver) {
    await note.update((stored) => ({ ...stored, isPlayed: isGameOver() ? undefined : stored.isPlayed }));
  }
  return uploaded;
}

const HOSTING_LOST = new Set([
  'sharedWorldMovedOn',
  'hostedElsewhere',
  'notSharedWithYou',
  'ownerUploadsFirst',
]);

/** Returns true when a transfer failed because another member hosts or has changed the world, or the user may not host. */
export const isHostingLost = (error: unknown): boolean => HOSTING_LOST.has(knownFailureOf(error)?.code ?? '');

const MISSING = new Set(['folderMissing', 'folderSilent', 'sharedFolderEmpty', 'sharedWorldLost']);
const REPLACED = new Set(['sharedWorldGone', 'sharedWorldReplaced', 'sharedCopyOld']);

/** Returns true when the files of the copy are not there, for example because their drive is disconnected. */
export const isCopyMissing = (error: unknown): boolean => MISSING.has(knownFailureOf(error)?.code ?? '');

/** Returns true when the folder has another world than the last synced one, or none. */
export const isCopyReplaced = (error: unknown): boolean => REPLACED.has(knownFailureOf(error)?.code ?? '');

/**
 * Returns true when this computer has no copy to upload now. If the files come back, the next start asks which version
 * to keep.
 */
export const isCopyGone = (error: unknown): boolean => isCopyMissing(error) || isCopyReplaced(error);
