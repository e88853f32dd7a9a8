import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError, knownFailureOf } from '#node/failure';
import type { NotedRestore } from '../world-files';
import { fetchCloudVersion } from './cloud-index';
import { tellPlayer } from './notes';
import type { SharedWorld } from './shared-world';
import { isRefused, refusalIn, rollBackWorld } from './web-api';

/*
 * A request to restore a backup can arrive late, and would then undo whatever was played since. So it is noted before it
 * is sent, and nothing else is done with the world before it is known what became of it, or it is given up.
 */

/** Some gateways never pass an answer on. Nobody else can host until then. */
const GIVE_UP_MS = 60_000;

/** Also when the clock was set back meanwhile. */
const isLongAgo = ({ body }: NotedRestore): boolean =>
  !(Math.abs(Date.now() - Date.parse(String(body.rollback_time))) < GIVE_UP_MS);

const strike = ({ note }: SharedWorld) => note.update((stored) => ({ ...stored, restore: undefined }));

/** Notes a restore and asks for it. Whatever becomes of it, the next start fetches what the cloud has then. */
export async function noteAndRestore(
  world: SharedWorld,
  restore: NotedRestore,
  signal: AbortSignal,
): Promise<void> {
  await world.note.update((stored) => ({ ...stored, version: undefined, restore }));
  await send(world, restore, signal);
}

async function send(world: SharedWorld, restore: NotedRestore, signal: AbortSignal): Promise<void> {
  try {
    await rollBackWorld(restore.body, signal);
  } catch (error) {
    throwIfAborted(signal);
    // Some backups can never be restored. Nobody would host again if that were tried for ever.
    const hasFailed = isRefused(error) || refusalIn(error)?.status === 500;
    const failure = hasFailed ? error : await outcomeOf(world, restore, error);
    if (knownFailureOf(failure)?.code !== 'restoreWaits') await strike(world);
    if (failure) throw failure;
    return;
  }
  await strike(world);
}

/** What became of a restore without an answer, by the version that the world has now. Nothing when it was done. */
async function outcomeOf(
  { cloudServerId }: SharedWorld,
  restore: NotedRestore,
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

/** Asks again for a restore without an answer, unless the cloud has another version since. Only for the host. */
export async function settleRestore(world: SharedWorld, signal: AbortSignal): Promise<void> {
  const { restore } = await world.note.read();
  if (!restore) return;
  if ((await fetchCloudVersion(world.cloudServerId)) !== restore.from) {
    await strike(world);
    return;
  }
  try {
    await send(world, restore, signal);
  } catch (error) {
    throwIfAborted(signal);
    const failure = knownFailureOf(error) ?? { code: 'restoreGivenUp', values: { detail: messageOf(error) } };
    if (failure.code === 'restoreWaits') throw error;
    // Whoever waits here wants something else.
    await tellPlayer(world, { direction: 'upload', phase: 'failed' }, [failure]);
  }
}
