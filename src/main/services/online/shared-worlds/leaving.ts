import { timeLimit } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import type { StoredServer } from '#shared/types/server-record';
import { checkFolderNotLocked } from '../../servers/list';
import { isServerActive, stopExistingServer } from '../../servers/running';
import { leaveWithoutNotice } from '../shared-settings';
import { detectReplacedFiles, listWorld } from '../world-files';
import { type HostedCopy, isCopyGone, isHostingLost } from './copy-sync';
import type { HostedWorld } from './hosted-world';
import { isWorldLost, unsentChangesOf, unsentPlayOf } from './lost-world';
import { isDeletionUnanswered } from './note-rules';
import { stopAutoCloudBackup } from './regular-uploads';
import { isMember, ROLE_TIMEOUT_MS, releaseRole } from './role-requests';
import {
  copyOf,
  forgetWorld,
  hostedWorldOf,
  isShared,
  readSharedServers,
  type SharedServer,
} from './shared-servers';

/* Before the user leaves a group or deletes a copy, the other members get the latest changes. */

interface Leaving {
  /** Ends the membership. */
  readonly end?: () => Promise<void>;
  /** Continues if the upload fails: the latest changes then remain only on this computer. */
  readonly keepsLastPlay?: boolean;
}

/** Uploads the latest changes and releases the host role before the user leaves a group. */
export async function leaveGroup(
  userId: string,
  cloudServerId: string,
  { end, keepsLastPlay }: Leaving = {},
): Promise<void> {
  const copies = await readSharedServers({ userId, cloudServerId });
  for (const server of copies) {
    const { id, name } = server;
    checkFolderNotLocked(server); // while the folder is being moved, its files would seem deleted
    if (isServerActive(id)) await stopExistingServer(id, { waitForFullState: true });
    if (isServerActive(id)) throw new FailureError('serverKeepsRunning', { server: name });
    await uploadBeforeLeaving(server, { staysHere: true }).catch((error) => {
      if (!keepsLastPlay || knownFailureOf(error)?.code !== 'lastPlayStaysHere') throw error;
    });
  }
  if (end) await (copies.length > 0 ? leaveWithoutNotice(cloudServerId, end) : end());
}

/** Uploads the latest changes before the user deletes the files of a copy. */
export async function uploadBeforeRemoval(server: StoredServer): Promise<void> {
  if (isShared(server)) await uploadBeforeLeaving(server, { staysHere: false });
}

/** Releases the host role after the user has removed a server, so that the other members can host. */
export async function releaseAfterRemoval(server: StoredServer): Promise<void> {
  if (!isShared(server)) return;
  stopAutoCloudBackup(server.id);
  await forgetWorld(server);
  await releaseRole(copyOf(server));
}

interface CopyOptions {
  /** The copy remains as the user's own server. */
  readonly staysHere: boolean;
}

/**
 * Uploads the latest changes and releases the host role. Throws when the upload fails. If other members have played on
 * or the membership has ended, only a copy that stays on this computer may keep unsent changes.
 */
async function uploadBeforeLeaving(server: SharedServer, options: CopyOptions): Promise<void> {
  const world = hostedWorldOf(server.id);
  const copy = copyOf(server);
  if (await isWorldLost(copy).catch(isCopyGone)) {
    if (!options.staysHere || !(await world.isLastUploadDue())) return;
    const { message: detail } = new FailureError('sharedWorldLost', { folder: copy.folder });
    throw new FailureError('lastPlayStaysHere', { detail });
  }
  // The cloud may still delete the world, and this would be the last copy.
  if (!options.staysHere && isDeletionUnanswered(await copy.note.read())) {
    throw new FailureError('unlinkUnanswered');
  }
  await world.runUrgently(async () => {
    try {
      await uploadUnsentChanges(world, copy);
    } catch (error) {
      const problem = isCopyGone(error) ? undefined : await problemOf(copy, error, options);
      if (problem) throw problem;
    }
    await world.finishHosting();
  });
}

async function uploadUnsentChanges(world: HostedWorld, copy: HostedCopy): Promise<void> {
  await world.uploadLastChanges();
  const { files } = await listWorld(copy.folder, copy.isSharedFile);
  await detectReplacedFiles(copy.folder, copy.note, files);
  const unsent = await unsentChangesOf(copy);
  if (unsent === 'play') await world.upload();
  if (unsent === 'settings') {
    await world
      .upload()
      .catch((error) => console.warn('[Shared worlds] Some settings were not uploaded:', messageOf(error)));
  }
  if (unsent === 'other world') throw new FailureError('sharedWorldMovedOn');
}

/** Returns why the copy or the membership must be kept, or undefined if it can go. */
async function problemOf(
  copy: HostedCopy,
  cause: unknown,
  { staysHere }: CopyOptions,
): Promise<FailureError | undefined> {
  const code = knownFailureOf(cause)?.code;
  const detail = messageOf(cause);
  // The backend has several errors for a removed member, so the membership is checked directly.
  const isStillMember = () => isMember(copy, timeLimit(ROLE_TIMEOUT_MS)).catch(() => true);
  const isMembershipOver = code === 'notSharedWithYou' || (!isHostingLost(cause) && !(await isStillMember()));
  if (staysHere) {
    // Without a noted version, the application cannot tell whether other members have continued from the changes made
    // here.
    const isUnknown = code === 'sharedWorldMovedOn' && (await copy.note.read()).version === undefined;
    if (isMembershipOver || (isHostingLost(cause) && !isUnknown)) return undefined;
    const why = isUnknown ? new FailureError('unsentPlayHere').message : detail;
    return new FailureError('lastPlayStaysHere', { detail: why }, { cause });
  }
  if (isMembershipOver) {
    const isUnsent = await unsentPlayOf(copy).catch(() => true);
    return isUnsent ? new FailureError('notSharedWithYou', {}, { cause }) : undefined;
  }
  if (code === 'sharedWorldMovedOn') return new FailureError('unsentPlayHere', {}, { cause });
  return new FailureError('lastPlayNotSent', { detail }, { cause });
}
