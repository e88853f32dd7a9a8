import { FailureError, knownFailureOf } from '#node/failure';
import { preferLocalCopy, resolveInterruptedMerge } from '../world-files';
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
import { checkServerIsHere, isDifferentWorld, isWorldIncomplete, isWorldLost } from './lost-world';
import { forgetUndoneVersion, keepCloudVersion } from './name-version';
import type { WorldMember } from './role';
import { type Choice, requiredSync } from './turns';

/*
 * Decides which transfers bring a copy and the cloud to the same version. The caller must have the host role and run
 * one of these functions at a time.
 */

/** A copy of a shared world, and the account that added it to this computer. */
export type HostedCopy = SharedWorld & WorldMember;

export interface SyncParts {
  readonly isOwner: (cloudServerId: string) => Promise<boolean>;
  /** Called after a download to create the files that are not stored in the cloud. */
  readonly complete?: (copy: HostedCopy, signal: AbortSignal) => Promise<unknown>;
}

/** Prepares a copy that has no files yet, and downloads the world. */
export type SetUp = (copy: HostedCopy, signal: AbortSignal) => Promise<unknown>;

export interface SyncOptions {
  readonly signal: AbortSignal;
  readonly choice?: Choice;
  /** Called before files are downloaded, which can take long. */
  readonly onFetch?: () => void;
  readonly setUp?: SetUp;
}

/** `isOutdated`: files of the copy are missing or older than its noted version. */
export async function bringUpToDate(
  world: HostedCopy,
  { isOwner, complete }: SyncParts,
  { signal, choice, setUp, onFetch }: SyncOptions,
  isOutdated = false,
): Promise<void> {
  const { cloudServerId, note, isShared } = world;
  await resolvePendingPost(world, signal);
  const cloud = await fetchCloudVersion(cloudServerId);
  await forgetUndoneVersion(world, cloud);
  const isFirst = cloud === undefined && (await isOwner(cloudServerId));
  const isReplaced = !choice && !setUp && (await isDifferentWorld(world));
  const own = isOutdated ? undefined : (await note.read()).version;
  const sync = requiredSync({ cloud, own, isOwner: isFirst, choice, isReplaced });
  if (sync === 'wait') throw new FailureError('ownerUploadsFirst');
  if (sync === 'ask') throw new FailureError('unsentPlay');
  if (setUp) {
    // Checked before the setup, which takes minutes.
    if (cloud === undefined) throw new FailureError('cloudEmpty');
    await setUp(world, signal);
    return;
  }
  if (sync === 'keep own') {
    await keepCloudVersion(cloudServerId, cloud);
    await preferLocalCopy(note, await fetchCloudWorld(cloudServerId), isShared);
  }
  if (sync !== 'fetch') return;
  onFetch?.();
  const confirm = async () => {
    if (choice !== 'cloud') throw new FailureError('unsentPlay');
  };
  await downloadWorld(world, { signal, confirm, keepsLocalChanges: !choice });
  await complete?.(world, signal);
}

interface SendOptions extends UploadOptions, Pick<SyncParts, 'isOwner'> {
  /** Whether a game may write to the copy now. */
  readonly isHosting: () => boolean;
  /** Called before an upload when the copy is based on the newest version. */
  readonly onNewest: () => Promise<void>;
}

/**
 * Uploads local changes. If the local world is a restored or different one, the replaced cloud version is saved as a
 * backup.
 */
export async function sendChanges(
  world: HostedCopy,
  { isOwner, isHosting, onNewest, ...options }: SendOptions,
): Promise<Uploaded> {
  const { cloudServerId, folder, note } = world;
  await resolveInterruptedMerge(folder, note);
  await resolvePendingPost(world, options.signal);
  const { version, isRestored } = await note.read();
  const cloud = await fetchCloudVersion(cloudServerId);
  // Only the owner may upload the first version.
  if (cloud === undefined && !(await isOwner(cloudServerId))) throw new FailureError('ownerUploadsFirst');
  const isNewest = cloud === version;
  // At the next start the user is asked which of the two worlds to play on.
  const hasDifferentWorld = async () =>
    !isHosting() && !(await isWorldLost(world)) && (await isDifferentWorld(world));
  if (isNewest && cloud !== undefined && (isRestored || (await hasDifferentWorld()))) {
    await keepCloudVersion(cloudServerId, cloud);
  }
  if (isNewest) await onNewest();
  const uploaded = await uploadWorld(world, options);
  if (isRestored) await note.update((stored) => ({ ...stored, isRestored: undefined }));
  return uploaded;
}

interface EndOptions extends Pick<SyncOptions, 'signal' | 'setUp'> {
  /** Throws when another member has become the host. */
  readonly confirmRole: () => Promise<unknown>;
  /** Called before files of the copy are replaced. Throws while a game runs. */
  readonly confirmReplace: () => Promise<unknown>;
}

/**
 * Downloads the newest version, then calls `end`, which deletes the world from the cloud. `end` calls `confirm`
 * before each further attempt; `confirm` throws when this copy is no longer the newest version.
 */
export async function endWithNewestVersion(
  world: HostedCopy,
  parts: SyncParts,
  end: (confirm: () => Promise<void>) => Promise<void>,
  options: EndOptions,
): Promise<void> {
  const { cloudServerId, note } = world;
  const { confirmRole, setUp } = options;
  let cloud = await fetchCloudVersion(cloudServerId);
  let downloaded: number | undefined;
  while (cloud !== downloaded) {
    await downloadLastVersion(world, parts, cloud, {
      ...options,
      setUp: downloaded === undefined ? setUp : undefined,
    });
    downloaded = cloud;
    // Another member may have hosted or played during a long download or while this computer was asleep.
    await confirmRole();
    cloud = await fetchCloudVersion(cloudServerId);
  }
  const confirm = async () => {
    await confirmRole();
    if ((await fetchCloudVersion(cloudServerId)) !== downloaded) throw new FailureError('sharedWorldMovedOn');
  };
  const noteDeletionRequest = (endAskedAt?: number) => note.update((stored) => ({ ...stored, endAskedAt }));
  await noteDeletionRequest(Date.now());
  await end(confirm).catch(async (error) => {
    await noteDeletionRequest(knownFailureOf(error)?.code === 'unlinkUnanswered' ? Date.now() : undefined);
    throw error;
  });
}

async function downloadLastVersion(
  world: HostedCopy,
  parts: SyncParts,
  cloud: number | undefined,
  { signal, setUp, confirmReplace }: EndOptions,
): Promise<void> {
  if (!setUp) await checkServerIsHere(world);
  const { version, isRestored } = await world.note.read();
  const isNoted = !setUp && cloud === version;
  const isOutdated = isNoted && (isRestored || (await isWorldIncomplete(world)));
  if (!isNoted || isOutdated) await confirmReplace();
  await bringUpToDate(world, parts, { signal, setUp }, isOutdated).catch((error) => {
    const isAsked = knownFailureOf(error)?.code === 'unsentPlay';
    throw isAsked ? new FailureError('unsentPlayHere', {}, { cause: error }) : error;
  });
}

const LOST = new Set(['sharedWorldMovedOn', 'hostedElsewhere', 'notSharedWithYou', 'ownerUploadsFirst']);

/** Returns true when a transfer failed because another member hosts or has uploaded a newer version. */
export const isLost = (error: unknown): boolean => LOST.has(knownFailureOf(error)?.code ?? '');

const COPY_GONE = new Set(['folderMissing', 'sharedFolderEmpty', 'sharedWorldGone', 'sharedWorldReplaced']);

/**
 * Returns true when this computer no longer has a copy to upload. If the files come back, the next start asks which
 * version to keep.
 */
export const isCopyGone = (error: unknown): boolean => COPY_GONE.has(knownFailureOf(error)?.code ?? '');
