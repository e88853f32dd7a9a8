import { FailureError, knownFailureOf } from '#node/failure';
import { chooseLocal, settleMerge } from '../world-files';
import {
  downloadWorld,
  fetchCloudVersion,
  fetchCloudWorld,
  type SharedWorld,
  settlePost,
  type Uploaded,
  type UploadOptions,
  uploadWorld,
} from '../world-transfer';
import { checkServerIsHere, isOther, isWorldLost, isWorldTorn } from './lost-world';
import { keepCloudVersion, noticeUndone } from './name-version';
import type { Candidate } from './role';
import { type Choice, needOf } from './turns';

/*
 * Which transfers bring a copy and the cloud to the same version. The caller has the role of the host and runs one of
 * these functions at a time.
 */

/** A copy, and the account that has brought it to this computer. */
export type HostedCopy = SharedWorld & Candidate;

export interface SyncParts {
  readonly isOwner: (cloudServerId: string) => Promise<boolean>;
  /** Called after a download: makes the files that every computer makes itself. */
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

/** `isOutdated`: the copy lacks files of the version that it has grown from, or has older ones. */
export async function bringUpToDate(
  world: HostedCopy,
  { isOwner, complete }: SyncParts,
  { signal, choice, setUp, onFetch }: SyncOptions,
  isOutdated = false,
): Promise<void> {
  const { cloudServerId, note, isShared } = world;
  await settlePost(world, signal);
  const cloud = await fetchCloudVersion(cloudServerId);
  await noticeUndone(world, cloud);
  const isFirst = cloud === undefined && (await isOwner(cloudServerId));
  const isReplaced = !choice && !setUp && (await isOther(world));
  const own = isOutdated ? undefined : (await note.read()).version;
  const need = needOf({ cloud, own, isOwner: isFirst, choice, isReplaced });
  if (need === 'wait') throw new FailureError('ownerUploadsFirst');
  if (need === 'ask') throw new FailureError('unsentPlay');
  if (setUp) {
    // Before the preparation, which takes minutes.
    if (cloud === undefined) throw new FailureError('cloudEmpty');
    await setUp(world, signal);
    return;
  }
  if (need === 'keep own') {
    await keepCloudVersion(cloudServerId, cloud);
    await chooseLocal(note, await fetchCloudWorld(cloudServerId), isShared);
  }
  if (need !== 'fetch') return;
  onFetch?.();
  const confirm = async () => {
    if (choice !== 'cloud') throw new FailureError('unsentPlay');
  };
  await downloadWorld(world, { signal, confirm, keepsOwn: !choice });
  await complete?.(world, signal);
}

interface SendOptions extends UploadOptions, Pick<SyncParts, 'isOwner'> {
  /** Whether a game may write to the copy now. */
  readonly isHosting: () => boolean;
  /** Called when the copy has grown from the newest version, before anything is sent. */
  readonly onNewest: () => Promise<void>;
}

/** Sends what has changed in the copy. A version that an older or another world replaces is kept as a backup. */
export async function sendChanges(
  world: HostedCopy,
  { isOwner, isHosting, onNewest, ...options }: SendOptions,
): Promise<Uploaded> {
  const { cloudServerId, folder, note } = world;
  await settleMerge(folder, note);
  await settlePost(world, options.signal);
  const { version, isRestored } = await note.read();
  const cloud = await fetchCloudVersion(cloudServerId);
  // Until the owner has uploaded, the copy of a member is not the world of the group.
  if (cloud === undefined && !(await isOwner(cloudServerId))) throw new FailureError('ownerUploadsFirst');
  const isNewest = cloud === version;
  // At the next start the user is asked which of the two worlds to play on.
  const isOtherWorld = async () => !isHosting() && !(await isWorldLost(world)) && (await isOther(world));
  if (isNewest && cloud !== undefined && (isRestored || (await isOtherWorld()))) {
    await keepCloudVersion(cloudServerId, cloud);
  }
  if (isNewest) await onNewest();
  const uploaded = await uploadWorld(world, options);
  if (isRestored) await note.update((stored) => ({ ...stored, isRestored: undefined }));
  return uploaded;
}

interface EndOptions extends Pick<SyncOptions, 'signal' | 'setUp'> {
  /** Fails when another member hosts by now. */
  readonly confirmRole: () => Promise<unknown>;
  /** Called before files of the copy are replaced. Fails while a game runs. */
  readonly confirmReplace: () => Promise<unknown>;
}

/**
 * Downloads the newest version, and then calls `end`, which deletes what the cloud has. `end` calls `confirm` before it
 * tries again; `confirm` fails when the copy is not the newest version any more.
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
  let brought: number | undefined;
  while (cloud !== brought) {
    await bringLastVersion(world, parts, cloud, {
      ...options,
      setUp: brought === undefined ? setUp : undefined,
    });
    brought = cloud;
    // During a long download, or while this computer was asleep, another member may have taken over and played.
    await confirmRole();
    cloud = await fetchCloudVersion(cloudServerId);
  }
  const confirm = async () => {
    await confirmRole();
    if ((await fetchCloudVersion(cloudServerId)) !== brought) throw new FailureError('sharedWorldMovedOn');
  };
  const noteAsked = (endAskedAt?: number) => note.update((stored) => ({ ...stored, endAskedAt }));
  await noteAsked(Date.now());
  await end(confirm).catch(async (error) => {
    await noteAsked(knownFailureOf(error)?.code === 'unlinkUnanswered' ? Date.now() : undefined);
    throw error;
  });
}

async function bringLastVersion(
  world: HostedCopy,
  parts: SyncParts,
  cloud: number | undefined,
  { signal, setUp, confirmReplace }: EndOptions,
): Promise<void> {
  if (!setUp) await checkServerIsHere(world);
  const { version, isRestored } = await world.note.read();
  const isNoted = !setUp && cloud === version;
  const isOutdated = isNoted && (isRestored || (await isWorldTorn(world)));
  if (!isNoted || isOutdated) await confirmReplace();
  await bringUpToDate(world, parts, { signal, setUp }, isOutdated).catch((error) => {
    const isAsked = knownFailureOf(error)?.code === 'unsentPlay';
    throw isAsked ? new FailureError('unsentPlayHere', {}, { cause: error }) : error;
  });
}

const LOST = new Set(['sharedWorldMovedOn', 'hostedElsewhere', 'notSharedWithYou', 'ownerUploadsFirst']);

/** Whether a transfer has failed because other members go on with the world. */
export const isLost = (error: unknown): boolean => LOST.has(knownFailureOf(error)?.code ?? '');

const COPY_GONE = new Set(['folderMissing', 'sharedFolderEmpty', 'sharedWorldGone', 'sharedWorldReplaced']);

/** Whether this computer has no copy any more that could be sent. A start asks about one that comes back. */
export const isCopyGone = (error: unknown): boolean => COPY_GONE.has(knownFailureOf(error)?.code ?? '');
