import { throwIfAborted } from '#node/cancellation';
import { messageOf } from '#node/errors';
import { FailureError } from '#node/failure';
import type { NotedRestore } from '../world-files';
import { fetchCloudVersion } from './cloud-index';
import type { SharedWorld } from './shared-world';
import { isRefused, refusalIn, rollBackWorld } from './web-api';

/*
 * A request to restore a backup can arrive late, and would then undo whatever was played since. So it is noted before it
 * is sent, and nothing else is done with the world before its answer is known.
 */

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

async function send(world: SharedWorld, { body }: NotedRestore, signal: AbortSignal): Promise<void> {
  try {
    await rollBackWorld(body, signal);
  } catch (error) {
    throwIfAborted(signal);
    // Some backups can never be restored. Nobody would host again if that were tried for ever.
    const hasFailed = isRefused(error) || refusalIn(error)?.status === 500;
    if (!hasFailed) throw new FailureError('restoreWaits', { detail: messageOf(error) }, { cause: error });
    await strike(world);
    throw error;
  }
  await strike(world);
}

/** Asks again for a restore without an answer, unless the cloud has another version since. Only for the host. */
export async function settleRestore(world: SharedWorld, signal: AbortSignal): Promise<void> {
  const { restore } = await world.note.read();
  if (!restore) return;
  if ((await fetchCloudVersion(world.cloudServerId)) === restore.from) await send(world, restore, signal);
  else await strike(world);
}
