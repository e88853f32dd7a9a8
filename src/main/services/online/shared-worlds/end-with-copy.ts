import { FailureError, knownFailureOf } from '#node/failure';
import { fetchCloudVersion } from '../world-transfer';
import { bringUpToDate, type HostedCopy, type SetUp } from './copy-sync';
import type { TaskContext } from './host-transfers';
import type { HostedWorld } from './hosted-world';
import { checkServerIsHere, isWorldIncomplete } from './lost-world';

/**
 * Ends a group: downloads the newest version, then calls `end`, which deletes the world from the cloud, while no
 * member can play. `end` calls `confirm` before each further attempt; `confirm` throws when this copy is no longer the
 * newest version. `setUp`: for a copy that has no files yet.
 */
export async function endWithCopy(
  world: HostedWorld,
  end: (confirm: () => Promise<void>) => Promise<void>,
  setUp?: SetUp,
): Promise<void> {
  // Other transfers, such as a restore, finish first.
  world.cancelUploads();
  const task = { action: 'downloading', about: 'the last version', kind: 'send' } as const;
  await world.asHost(task, async (copy, context) => {
    const version = await downloadLastVersion(copy, context, setUp);
    const confirm = async () => {
      await context.confirmRole();
      if ((await fetchCloudVersion(copy.cloudServerId)) !== version) {
        throw new FailureError('sharedWorldMovedOn');
      }
    };
    const noteRequest = (endAskedAt?: number) => copy.note.update((stored) => ({ ...stored, endAskedAt }));
    await noteRequest(Date.now());
    await end(confirm).catch(async (error) => {
      await noteRequest(knownFailureOf(error)?.code === 'unlinkUnanswered' ? Date.now() : undefined);
      throw error;
    });
  });
}

/** Returns the version that the copy and the cloud have in the end. */
async function downloadLastVersion(
  copy: HostedCopy,
  context: TaskContext,
  setUp?: SetUp,
): Promise<number | undefined> {
  let cloud = await fetchCloudVersion(copy.cloudServerId);
  let downloaded: number | undefined;
  while (cloud !== downloaded) {
    await download(copy, cloud, context, downloaded === undefined ? setUp : undefined);
    downloaded = cloud;
    // Another member may have hosted or played during a long download or while this computer was asleep.
    await context.confirmRole();
    cloud = await fetchCloudVersion(copy.cloudServerId);
  }
  return downloaded;
}

async function download(
  copy: HostedCopy,
  cloud: number | undefined,
  { signal, confirmReplace }: TaskContext,
  setUp?: SetUp,
): Promise<void> {
  if (!setUp) await checkServerIsHere(copy);
  const { version, isRestored } = await copy.note.read();
  const isNoted = !setUp && cloud === version;
  const isOutdated = isNoted && (isRestored || (await isWorldIncomplete(copy)));
  if (!isNoted || isOutdated) await confirmReplace();
  await bringUpToDate(copy, { signal, setUp, isOutdated }).catch((error) => {
    const isAsked = knownFailureOf(error)?.code === 'unsentPlay';
    throw isAsked ? new FailureError('unsentPlayHere', {}, { cause: error }) : error;
  });
}
