import { throwIfAborted } from '#node/cancellation';
import { FailureError } from '#node/failure';
import { type PendingPost, recordUpload } from '../world-files';
import { fetchCloudVersion } from './cloud-index';
import { resolvePendingRestore } from './pending-restore';
import type { SharedWorld } from './shared-world';
import { type BatchPost, isRefused, postBatch } from './web-api';

/*
 * The post of a batch makes it the current version for all members. The response can get lost, and the post can arrive
 * late. So this computer records the post before sending it, and does nothing else with the world until the result is known.
 */

const clearPendingPost = ({ note }: SharedWorld) => note.update((stored) => ({ ...stored, post: undefined }));

export async function recordAndPost(
  world: SharedWorld,
  post: PendingPost,
  signal: AbortSignal,
): Promise<void> {
  await world.note.update((stored) => ({ ...stored, post }));
  await sendPost(world, post, signal);
}

async function sendPost(world: SharedWorld, post: PendingPost, signal: AbortSignal): Promise<void> {
  try {
    await postBatch(post.body as unknown as BatchPost, signal);
  } catch (error) {
    throwIfAborted(signal);
    if (!isRefused(error)) throw new FailureError('uploadUnanswered', undefined, { cause: error });
    // An earlier attempt may have succeeded although its response was lost.
    if ((await fetchCloudVersion(world.cloudServerId)) !== post.ms) {
      await clearPendingPost(world);
      throw error;
    }
  }
  await recordUpload(world.folder, world.note);
}

/**
 * Finds out whether a post or a restore without a response has succeeded, and repeats it if it never arrived. The caller
 * must have the host role.
 */
export async function resolvePendingPost(world: SharedWorld, signal: AbortSignal): Promise<void> {
  await resolvePendingRestore(world, signal);
  const { post, version } = await world.note.read();
  if (!post) return;
  const current = await fetchCloudVersion(world.cloudServerId);
  if (current === post.ms) await recordUpload(world.folder, world.note);
  else if (current === version) await sendPost(world, post, signal);
  else await clearPendingPost(world); // another member has uploaded a newer version
}
