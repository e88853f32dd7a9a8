import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import type { PendingRestore } from '../world-files';
import { fetchCloudVersion } from './cloud-index';
import { notifyPlayer } from './player-messages';
import type { SharedWorld } from './shared-world';
import { httpErrorIn, isRefused, rollBackWorld } from './web-api';

/*
 * A request to restore a backup can arrive late, and would then undo newer progress. So this computer records the request
 * before sending it, and does nothing else with the world until the result is known or the request is abandoned.
 */

/** Some gateways never forward the response, and no other member can host while this computer waits. */
const GIVE_UP_MS = 60_000;

/** Works even if the clock was set back meanwhile. */
const isLongAgo = ({ body, sentAt = Date.parse(String(body.rollback_time)) }: PendingRestore): boolean =>
  !(Math.abs(Date.now() - sentAt) < GIVE_UP_MS);

const clearPendingRestore = ({ note }: SharedWorld) =>
  note.update((stored) => ({ ...stored, restore: undefined }));

/** Requests a restore. Whatever its result, the next start downloads the cloud's version. */
export async function recordAndRestore(
  world: SharedWorld,
  restore: PendingRestore,
  signal: AbortSignal,
): Promise<void> {
  const sent = { ...restore, sentAt: Date.now() };
  await world.note.update((stored) => ({ ...stored, version: undefined, restore: sent }));
  await sendRestore(world, sent, signal);
}

async function sendRestore(world: SharedWorld, restore: PendingRestore, signal: AbortSignal): Promise<void> {
  try {
    await rollBackWorld(restore.body, signal);
  } catch (error) {
    throwIfAborted(signal);
    // Some backups can never be restored, and endless attempts would keep all members from hosting.
    const hasFailed = isRefused(error) || httpErrorIn(error)?.status === 500;
    const failure = hasFailed ? error : await outcomeOf(world, restore, error);
    if (knownFailureOf(failure)?.code !== 'restoreWaits') await clearPendingRestore(world);
    if (failure) throw failure;
    return;
  }
  await clearPendingRestore(world);
}

/** Checks by the cloud's version whether a restore without a response has worked. Undefined if it has. */
async function outcomeOf(
  { cloudServerId }: SharedWorld,
  restore: PendingRestore,
  cause: unknown,
): Promise<FailureError | undefined> {
  const values = { detail: messageOf(cause) };
  const waits = new FailureError('restoreWaits', values, { cause });
  try {
    if ((await fetchCloudVersion(cloudServerId)) !== restore.from) return undefined;
  } catch {
    return waits;
  }
  return isLongAgo(restore) ? new FailureError('restoreGivenUp', values, { cause }) : waits;
}

/** Repeats a restore without a response, unless the cloud's version has changed. The caller must have the host role. */
export async function resolvePendingRestore(world: SharedWorld, signal: AbortSignal): Promise<void> {
  const { restore } = await world.note.read();
  if (!restore) return;
  if ((await fetchCloudVersion(world.cloudServerId)) !== restore.from) {
    await clearPendingRestore(world);
    return;
  }
  try {
    await sendRestore(world, restore, signal);
  } catch (error) {
    throwIfAborted(signal);
    const failure = knownFailureOf(error) ?? { code: 'restoreGivenUp', values: { detail: messageOf(error) } };
    if (failure.code === 'restoreWaits') throw error;
    // The caller's upload goes on. The notice of a failed upload would disappear at its end.
    await notifyPlayer(world, { direction: 'upload', phase: 'starting' }, [failure]);
  }
}
